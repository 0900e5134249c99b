/** Measures the files that a turn has made and lists what looks wrong in them, or in what the reply says about them. */
import { readFile, stat } from 'node:fs/promises';
import { relative } from 'node:path';
import type { ToolPart } from '@agent-vantle/contract';
import { inventions } from '../validators/inventions';
import { contradictions, faultsIn } from './findings';
import { describeFile, type ManifestEntry } from './manifest';

export interface TurnCheckInput {
  reply: string;
  /** The chat's folder. */
  root: string;
  /** What the turn has made. */
  files: string[];
  /** What the agent was told and has read. */
  known: string;
  steps: ToolPart[];
}

export interface TurnCheckResult {
  manifest: ManifestEntry[];
  findings: string[];
}

const TOO_LARGE = 60 * 1024 * 1024;

async function measure(paths: string[], root: string): Promise<ManifestEntry[]> {
  const manifest: ManifestEntry[] = [];
  for (const path of paths) {
    const size = (await stat(path).catch(() => null))?.size ?? TOO_LARGE;
    const bytes = size < TOO_LARGE ? await readFile(path).catch(() => null) : null;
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
    `${name}: ${invented.join('; ')}. Unless somebody gave you these, mark each one as "[PLACEHOLDER]" or label it visibly as a sample in the file itself, or remove it`,
  ];
}

export async function turnCheck({ reply, root, files, known, steps }: TurnCheckInput): Promise<TurnCheckResult> {
  const manifest = await measure(files, root);
  const written = steps.flatMap(({ input }) => textsIn(input)).join('\n');
  const findings = [...faultsIn(manifest, written), ...contradictions(reply, manifest), ...manifest.flatMap((entry) => inventedIn(entry, known, written))];
  return { manifest, findings: [...new Set(findings)] };
}

/** Every text in a step's record. */
export function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value];
  return value && typeof value === 'object' ? Object.values(value).flatMap(textsIn) : [];
}
