/** Whether a job's files are there, sound, and as the reply says. */
import { readFile } from 'node:fs/promises';
import { relative } from 'node:path';
import { inventions } from '../validators/inventions';
import { changedFiles } from './changed-files';
import { missingDeliverables, replyContradictions } from './findings';
import { describeFile, type ManifestEntry } from './manifest';
import { type Checklist, isEmptyChecklist, parseDeliverables } from './request';
import { wanted } from './wanted';

export interface TurnCheckInput {
  request: string;
  reply: string;
  /** The chat's folder. */
  root: string;
  since: number;
  /** Paths that the agent's steps name: work may be saved outside the folder. */
  named?: string[];
  /** Files that the person handed over, which prove nothing. */
  given?: string[];
  /** What the agent was told besides the request; null when that can't be read, so that nothing counts as invented. */
  known?: string | null;
}

export interface TurnCheckResult {
  checklist: Checklist;
  manifest: ManifestEntry[];
  findings: string[];
}

const TEXT_WORK = /\b(?:translat\w*|tradu\w*|caption|posts?|carousel|scripts?|blog|article|landing|website|site|ad copy|newsletter|brochure|flyer)\b|ترجم/i;
const APP_FILE = /\.(?:jsx|tsx|vue|svelte|astro|php)$/i;
const WITH_TEXT = new Set<ManifestEntry['kind']>(['website', 'document', 'zip']);

async function measure(paths: string[], root: string): Promise<ManifestEntry[]> {
  const manifest: ManifestEntry[] = [];
  for (const path of paths) {
    const bytes = await readFile(path).catch(() => null);
    if (bytes) manifest.push(await describeFile(path, relative(root, path).replaceAll('\\', '/'), bytes));
  }
  return manifest;
}

function inventedIn({ name, kind, text }: ManifestEntry, known: string): string[] {
  const invented = text && WITH_TEXT.has(kind) ? inventions(text, known) : [];
  if (!invented.length) return [];
  return [
    `${name}: ${invented.join('; ')}. Nobody gave you these: mark each one as "[PLACEHOLDER]" or label it visibly as a sample in the file itself, or remove it`,
  ];
}

/** Null when the request asks for no file that could be checked. */
export async function turnCheck({ request, reply, root, since, named = [], given = [], known = '' }: TurnCheckInput): Promise<TurnCheckResult | null> {
  const asked = wanted(request, parseDeliverables(request));
  // An app has its pages made when it is built or run.
  const checklist = { ...asked, website: asked.website && !named.some((path) => APP_FILE.test(path)) };
  if (isEmptyChecklist(checklist) || !root) return null;
  const paths = (await changedFiles(root, since, { named })).filter((path) => !given.includes(path));
  const manifest = await measure(paths, root);
  const judgesText = known !== null && TEXT_WORK.test(request);
  const findings = [
    ...missingDeliverables(checklist, manifest),
    ...replyContradictions(reply, manifest),
    ...(judgesText ? manifest.flatMap((entry) => inventedIn(entry, `${request}\n${known}`)) : []),
  ];
  return { checklist, manifest, findings: [...new Set(findings)] };
}
