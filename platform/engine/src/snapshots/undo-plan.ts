/**
 * What has to be done to take the agent's steps back without losing what others wrote into the same files since: the
 * person in an editor, or another chat.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Step } from '../tool';
import type { Git } from './git';
import { isFolder, type Mark, readMark, rights } from './marks';
import { marksOf } from './record';
import { type Entry, isBare, type Trees } from './trees';
import { FOLDER_ENTRY } from './walk';

export interface Plan {
  /** Each with the way it looks now, as anything else on the disk is newer than this plan. */
  writes: { file: string; entry: Entry; now: Entry | null; isNewer?: boolean }[];
  moves: { from: string; to: string; now: Entry }[];
  removals: { file: string; now: Entry }[];
  /** Files and folders that only get their former rights back. */
  rights: { file: string; mode: number }[];
  /** Folders that the agent made, and those that it removed. */
  madeFolders: string[];
  goneFolders: { folder: string; mode: number }[];
  /** Somebody's newer versions, which make room under another name. */
  asides: string[];
  /** Nobody has their content any more. */
  lost: string[];
  /** Made by the agent, and somebody went on with them or they could never return. */
  stayed: string[];
}

interface Sources {
  git: Git;
  trees: Trees;
}

const rightsOf = ({ mark }: Entry) => (mark ? rights(readMark(mark)) : null);
const contentOf = (entry: Entry) => (isBare(entry) ? Object.values({ ...readMark(entry.id), mode: 0 }).join() : entry.id);
const isSame = (a: Entry, b: Entry) => (a.mode === b.mode || rightsOf(a) !== rightsOf(b)) && isBare(a) === isBare(b) && contentOf(a) === contentOf(b);

function groupedBy<T>(items: Iterable<T>, keyOf: (item: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const item of items) groups.set(keyOf(item), [...(groups.get(keyOf(item)) ?? []), item]);
  return groups;
}

/** The same file under another name: what a move keeps, or, for the only one like it, a copy. */
function createMoves(sources: ReadonlyMap<string, Entry>) {
  const keys = ({ inode, size, time }: Mark) => [`${inode} ${size} ${time}`, size > 0 ? `${size} ${time}` : ''];
  const places = new Map<string, string[]>();
  for (const [file, { mark }] of sources) {
    for (const key of mark ? keys(readMark(mark)) : []) if (key) places.set(key, [...(places.get(key) ?? []), file]);
  }
  const taken = new Set<string>();
  return {
    taken,
    take({ mark, id, mode }: Entry): string | null {
      const [same, alike] = mark ? keys(readMark(mark)) : [];
      const free = (key: string | undefined) => (key && places.get(key)?.filter((file) => !taken.has(file))) || [];
      const likely = free(same).concat(free(alike).length === 1 ? free(alike) : []);
      const found = likely.find((file) => {
        const source = sources.get(file)!;
        return isBare({ mode, id }) || isBare(source) || source.id === id;
      });
      if (found) taken.add(found);
      return found ?? null;
    },
  };
}

/** The first text with the edits made between the others; null when they touch what the agent changed, or are no text. */
async function withEdits(git: Git, first: Entry, edits: readonly (readonly [Entry, Entry])[]): Promise<Entry | null> {
  const folder = await mkdtemp(join(tmpdir(), 'vantle-undo-'));
  try {
    const place = (name: string) => join(folder, name);
    const put = async (name: string, { id }: Entry) => writeFile(place(name), await git.run(['cat-file', 'blob', id], { encoding: 'latin1' }), 'latin1');
    await put('text', first);
    for (const [before, after] of edits) {
      await Promise.all([put('before', before), put('after', after)]);
      // It ends with the number of places where both sides differ.
      await git.run(['merge-file', '--quiet', place('text'), place('before'), place('after')]);
    }
    const id = (await git.run(['hash-object', '-w', '--no-filters', place('text')])).trim();
    return { ...first, id };
  } catch (error) {
    if (/^git merge-file/.test((error as Error).message)) return null;
    throw error;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

export async function planUndo(steps: readonly Step[], now: string, { git, trees }: Sources): Promise<Plan> {
  const unclear = new Set(steps.flatMap((step) => (step.cutOff ? step.files : [])));
  const origin = new Map<string, string>();
  const folderOrigin = new Map<string, string>();
  /** What commands did to files that the project's .gitignore names: only losses are mended. */
  const quiet = new Set<string>();
  const removed = new Set<string>();
  const edits = new Map<string, [from: string, to: string][]>();
  for (const [index, step] of steps.entries()) {
    const own = new Set(step.files);
    const during = step.to === step.from || !marksOf(step.from) ? { files: [], folders: [] } : await trees.changes(step.from, step.to);
    if (!step.named) {
      for (const { file, status, made } of during.files) {
        if (own.has(file) || (status === 'A' && !made) || step.others?.includes(file)) continue;
        own.add(file);
        quiet.add(file);
      }
    }
    for (const folder of during.folders) {
      const isOwn = !step.named || step.files.some((file) => file.startsWith(`${folder}/`));
      if (isOwn && !folderOrigin.has(folder)) folderOrigin.set(folder, step.from);
    }
    for (const file of own) if (!origin.has(file)) origin.set(file, step.from);
    const next = steps[index + 1]?.from ?? now;
    if (next === step.to) continue;
    for (const { file, status, rightsOnly } of (await trees.changes(step.to, next)).files) {
      if (status === 'D') removed.add(file);
      else removed.delete(file);
      if (origin.has(file) && !rightsOnly) edits.set(file, [...(edits.get(file) ?? []), [step.to, next]]);
    }
  }

  const files = [...origin.keys()];
  const byState = groupedBy(files, (file) => origin.get(file)!);
  const before = new Map<string, Entry>();
  for (const [state, group] of byState) for (const [file, entry] of await trees.entries(state, group)) before.set(file, entry);
  const present = await trees.entries(now, files);

  const isTouched = (file: string) => (edits.has(file) || unclear.has(file)) && !removed.has(file) && present.has(file);
  const isBack = (file: string) => {
    const [was, is] = [before.get(file), present.get(file)];
    return was && is ? isSame(was, is) : !was && !is;
  };
  const sources = new Map(files.flatMap((file) => (!isBack(file) && !isTouched(file) && present.has(file) ? [[file, present.get(file)!] as const] : [])));
  const moves = createMoves(sources);
  const plan: Plan = { writes: [], moves: [], removals: [], rights: [], madeFolders: [], goneFolders: [], asides: [], lost: [], stayed: [] };

  for (const file of files) {
    const [was, is = null] = [before.get(file), present.get(file)];
    if (!was) continue;
    if (is && isSame(was, is)) {
      const [former, current] = [rightsOf(was), rightsOf(is)];
      if (former !== null && current !== null && former !== current && !edits.has(file)) plan.rights.push({ file, mode: former });
    } else if (is && isTouched(file)) {
      const merged = isBare(was) || quiet.has(file) || unclear.has(file) ? null : await mergedOf(file, was);
      if (merged) {
        if (merged.id !== is.id) plan.writes.push({ file, entry: { ...merged, mark: is.mark }, now: is, isNewer: true });
      } else if (isBare(was) || quiet.has(file)) plan.stayed.push(file);
      else {
        plan.asides.push(file);
        plan.writes.push({ file, entry: was, now: is });
      }
    } else {
      // One that only changed where it is gets its stored content: others may look the same.
      const from = is && !isBare(was) ? null : moves.take(was);
      if (from && from !== file) plan.moves.push({ from, to: file, now: present.get(from)! });
      else if (isBare(was)) plan.lost.push(file);
      else plan.writes.push({ file, entry: was, now: is });
    }
  }
  for (const [file, is] of present) {
    if (before.has(file) || moves.taken.has(file)) continue;
    if (isBare(is) && isFolder(readMark(is.id))) continue;
    if (isTouched(file) || isBare(is)) plan.stayed.push(file);
    else {
      plan.removals.push({ file, now: is });
      // A state without marks doesn't tell which folders there were: those that hold nothing else go.
      if (!marksOf(origin.get(file)!)) for (let folder = dirname(file); folder !== '.'; folder = dirname(folder)) plan.madeFolders.push(folder);
    }
  }

  async function mergedOf(file: string, was: Entry): Promise<Entry | null> {
    const pairs: [Entry, Entry][] = [];
    for (const [from, to] of edits.get(file)!) {
      const [earlier, later] = await Promise.all([from, to].map(async (state) => (await trees.entries(state, [file])).get(file)));
      if (!earlier || !later || [earlier, later].some((entry) => isBare(entry) || entry.mode === '120000')) return null; // it was away in between
      pairs.push([earlier, later]);
    }
    return withEdits(git, was, pairs);
  }

  const entryOf = (folder: string) => `${folder}/${FOLDER_ENTRY}`;
  const presentFolders = await trees.folders(now, [...folderOrigin.keys()].map(entryOf));
  for (const [state, folders] of groupedBy(folderOrigin.keys(), (folder) => folderOrigin.get(folder)!)) {
    const former = await trees.folders(state, folders.map(entryOf));
    for (const folder of folders) {
      const [was, is] = [former, presentFolders].map((at) => at.get(entryOf(folder)));
      if (!was) plan.madeFolders.push(folder);
      else if (!is) plan.goneFolders.push({ folder, mode: rights(readMark(was.id)) });
      else if (rights(readMark(was.id)) !== rights(readMark(is.id))) plan.rights.push({ file: folder, mode: rights(readMark(was.id)) });
    }
  }
  return plan;
}
