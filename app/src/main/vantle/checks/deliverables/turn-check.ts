/** Measures the files that a turn has made and lists what is wrong in them, or in what the reply says about them. */
import { readFile } from 'node:fs/promises';
import { relative } from 'node:path';
import { inventions } from '../validators/inventions';
import { changedFiles } from './changed-files';
import { contradictions, faultsIn } from './findings';
import { describeFile, type ManifestEntry } from './manifest';

export interface TurnCheckInput {
  reply: string;
  /** The chat's folder. */
  root: string;
  /** When the agent began to act; null when it only looked and talked. */
  since: number | null;
  /** Paths that the agent's steps name: work may be saved outside the folder. */
  named: string[];
  /** Files that the person handed over, which prove nothing. */
  given: string[];
  /** What the agent was told and has read; null when that can't be read here, so that nothing counts as invented. */
  known: string | null;
  /** The texts of the agent's own steps. */
  written: string;
}

export interface TurnCheckResult {
  manifest: ManifestEntry[];
  findings: string[];
}

async function measure(paths: string[], root: string): Promise<ManifestEntry[]> {
  const manifest: ManifestEntry[] = [];
  for (const path of paths) {
    const bytes = await readFile(path).catch(() => null);
    if (bytes) manifest.push(await describeFile(path, relative(root, path).replaceAll('\\', '/'), bytes));
  }
  return manifest;
}

/** Only a text that speaks for somebody can invent them: elsewhere years, prices and places are what the agent knows of the world. */
const SPEAKS_FOR = /^(?:a street address|a phone number|an e-mail address|a credential|reviews)/;

function inventedIn({ name, text }: ManifestEntry, known: string, written: string): string[] {
  const isOwn = (finding: string) => written.toLowerCase().includes((/"[“”"]?(.+?)[“”"]?"/.exec(finding)?.[1] ?? finding).toLowerCase());
  const invented = text ? inventions(text, known).filter(isOwn) : [];
  if (!invented.some((finding) => SPEAKS_FOR.test(finding))) return [];
  return [
    `${name}: ${invented.join('; ')}. Nobody gave you these: mark each one as "[PLACEHOLDER]" or label it visibly as a sample in the file itself, or remove it`,
  ];
}

export async function turnCheck({ reply, root, since, named, given, known, written }: TurnCheckInput): Promise<TurnCheckResult> {
  const paths = (since === null ? [] : await changedFiles(root, since, { named })).filter((path) => !given.includes(path));
  const manifest = await measure(paths, root);
  const findings = [
    ...faultsIn(manifest, written),
    ...contradictions(reply, manifest),
    ...(known === null ? [] : manifest.flatMap((entry) => inventedIn(entry, known, written))),
  ];
  return { manifest, findings: [...new Set(findings)] };
}
