/**
 * Taking back what the agent wrote without losing what others wrote into the same files since: the person in an
 * editor, or another chat.
 */
import { lstat, rename } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { applyPatch, structuredPatch } from 'diff';
import type { Step } from '../tool';
import { replaceFile } from '../tools/text-file';
import type { RawChange } from './patches';

interface Folder {
  workTree: string;
  changes(from: string, to: string): Promise<RawChange[]>;
  textAt(state: string, file: string): Promise<string>;
}

const exists = (path: string) =>
  lstat(path).then(
    () => true,
    () => false,
  );

/** "report.md" makes room as "report (before undo).md". */
async function setAside(path: string): Promise<void> {
  const { dir, name, ext } = parse(path);
  const named = (number: number) => join(dir, `${name} (before undo${number > 1 ? ` ${number}` : ''})${ext}`);
  let number = 1;
  while (await exists(named(number))) number++;
  await rename(path, named(number));
}

/** The first text with the edits made between the others; null when they touch what the agent changed, or are no text. */
async function withEdits(first: string, edits: readonly (readonly [Promise<string>, Promise<string>])[]): Promise<string | null> {
  const isText = (content: string) => !/[\0\ufffd]/.test(content);
  let text = first;
  for (const edit of edits) {
    const [before, after] = await Promise.all(edit);
    if (![text, before, after].every(isText)) return null;
    const patch = structuredPatch('', '', before, after, '', '', { context: 2, timeout: 500 });
    const edited = patch && applyPatch(text, patch, { autoConvertLineEndings: false });
    if (typeof edited !== 'string') return null;
    text = edited;
  }
  return text;
}

/**
 * Settles the files that others edited after one of the steps. The rest is `plain`: by the state to put them back to.
 * A file that the agent made and somebody went on with stays; where edits can't be kept in the old text, their file
 * is set aside under another name.
 */
export async function mixWithLaterEdits(
  steps: readonly Step[],
  now: string,
  folder: Folder,
): Promise<{ settled: string[]; plain: Map<string, string[]>; stayed: boolean }> {
  const unclear = new Set(steps.flatMap((step) => (step.cutOff ? step.files : [])));
  const origin = new Map<string, string>();
  const removed = new Set<string>();
  const edits = new Map<string, [from: string, to: string][]>();
  for (const [index, step] of steps.entries()) {
    for (const file of step.files) if (!origin.has(file)) origin.set(file, step.from);
    const next = steps[index + 1]?.from ?? now;
    if (next === step.to) continue;
    for (const { file, status } of await folder.changes(step.to, next)) {
      if (status === 'D') removed.add(file);
      else removed.delete(file);
      if (origin.has(file)) edits.set(file, [...(edits.get(file) ?? []), [step.to, next]]);
    }
  }

  const settled: string[] = [];
  const plain = new Map<string, string[]>();
  let stayed = false;
  for (const [file, state] of origin) {
    const path = join(folder.workTree, file);
    const others = edits.get(file) ?? [];
    if ((others.length || unclear.has(file)) && !removed.has(file) && (await exists(path))) {
      const at = (each: string) => folder.textAt(each, file);
      const original = await at(state).catch(() => null); // the agent made it
      if (original === null) {
        stayed = true;
        continue;
      }
      const pairs = others.map(([from, to]) => [at(from), at(to)] as const);
      const text = unclear.has(file) ? null : await withEdits(original, pairs).catch(() => null); // it was away in between
      if (text !== null) {
        await replaceFile(path, Buffer.from(text));
        settled.push(file);
        continue;
      }
      await setAside(path);
    }
    plain.set(state, [...(plain.get(state) ?? []), file]);
  }
  return { settled, plain, stayed };
}
