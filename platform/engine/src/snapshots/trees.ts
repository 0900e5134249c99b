/** Reading and comparing recorded states. */
import { randomBytes } from 'node:crypto';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import type { Git } from './git';
import { MARKER } from './marks';
import { joinMoves, type RawChange, readDiff, readMarks, readRaw } from './patches';
import { filesOf, marksOf } from './record';

export class StateGone extends Error {}

/** A file in a state. */
export interface Entry {
  mode: string;
  id: string;
  /** How it looked; missing from states that were recorded without. */
  mark?: string;
}

export const isBare = ({ mode }: Entry) => mode === MARKER;

export interface Change extends RawChange {
  /** Only who may use the file has changed. */
  rightsOnly?: true;
}

/** Longest command line that every system takes, with room to spare. */
const LONGEST_LIST = 20_000;

/**
 * Turns git's complaint about a missing or wrong object into StateGone, so that callers can tell
 * it from other failures, which pass through unchanged. The test goes by git's wording.
 */
const known = <T>(reading: Promise<T>) =>
  reading.catch((error: Error) => {
    throw /bad object|not a tree object|Not a valid object/.test(error.message)
      ? new StateGone('The earlier state of these files is no longer stored.')
      : error;
  });

/**
 * No files means no lists, so git isn't called and the map is empty. A file that the tree lacks is
 * simply missing from the result.
 */
async function listed(git: Git, tree: string, files: readonly string[]): Promise<Map<string, Entry>> {
  const wanted = new Set(files);
  // Above 400,000 characters of names, one empty list makes git name the whole tree in a single
  // run, instead of more than twenty runs with a part each.
  const lists = files.join(' ').length > 20 * LONGEST_LIST ? [[]] : chunks(files);
  const found = new Map<string, Entry>();
  for (const list of lists) {
    for (const row of (await known(git.run(['ls-tree', '-r', '-z', '--full-tree', tree, '--', ...list]))).split('\0')) {
      // A row reads "mode type id", a tab, then the path. Cutting at the first tab keeps paths
      // that contain spaces or tabs whole.
      const file = row.slice(row.indexOf('\t') + 1);
      const [mode, , id] = row.split(/[ \t]/, 3);
      // The last split leaves an empty row. Files nobody asked for also come up, when the whole
      // tree is listed or a path names a folder.
      if (row && wanted.has(file)) found.set(file, { mode: mode!, id: id! });
    }
  }
  return found;
}

function chunks(files: readonly string[]): string[][] {
  const lists: string[][] = [];
  // Starts full, so that the first file opens the first list and at(-1) below finds one.
  let length = LONGEST_LIST;
  for (const file of files) {
    length += file.length + 1;
    // Three names of 9,999 characters make two lists: 9,999 + 9,999 + 1 = 19,999 fits, a third
    // would bring 29,999. A name longer than the limit gets a list to itself.
    if (length > LONGEST_LIST) {
      lists.push([]);
      length = file.length;
    }
    lists.at(-1)!.push(file);
  }
  return lists;
}

export function createTrees({ git, gitDir }: { git: Git; gitDir: string }) {
  const compare = (from: string, to: string, how: readonly string[], list: readonly string[] = []) =>
    known(git.run(['diff-tree', '-r', '-z', '--no-renames', ...how, from, to, '--', ...list]));

  /** Runs with an index of its own, so that nobody waits for the folder's. */
  async function withIndex<T>(task: (index: string) => Promise<T>): Promise<T> {
    const index = join(gitDir, `index-${randomBytes(6).toString('hex')}`);
    try {
      return await task(index);
    } finally {
      // With force, an index that git never came to write is no error here, which would hide the
      // one from the task.
      await rm(index, { force: true });
    }
  }

  const indexInfo = (entries: Iterable<readonly [string, Entry]>) => [...entries].map(([file, { mode, id }]) => `${mode} ${id}\t${file}\0`).join('');

  const treeOf = (entries: Iterable<readonly [string, Entry]>) =>
    withIndex(async (index) => {
      // The index starts out empty, so the tree holds just these entries. They go in as input,
      // where the limit for command lines doesn't matter.
      await git.run(['update-index', '-z', '--index-info'], { input: indexInfo(entries), index });
      return (await git.run(['write-tree'], { index })).trim();
    });

  // Takes trees as they are, without looking up their marks as changes() does. Git's own search
  // for renames is off; with withMoves, joinMoves pairs the rows afterwards.
  async function diffTrees(from: string, to: string, { withPatches = false, withMoves = false } = {}): Promise<WireDiff[]> {
    const patch = ['-p', '--no-ext-diff', '--no-textconv', '--no-color', '--ignore-submodules=all', '--diff-filter=AMD'];
    const [raw, numbers, patches] = await Promise.all([
      compare(from, to, ['--raw']),
      compare(from, to, ['--numstat']),
      withPatches ? known(git.run(['diff-tree', '-r', '--no-renames', ...patch, from, to])) : '',
    ]);
    const changes = readRaw(raw);
    const rows = readDiff(changes, numbers, patches);
    return withMoves ? joinMoves(rows, changes) : rows;
  }

  return {
    withIndex,
    indexInfo,
    treeOf,
    diffTrees,

    async entries(state: string, files: readonly string[]): Promise<Map<string, Entry>> {
      const marks = marksOf(state);
      const [found, looks] = await Promise.all([listed(git, filesOf(state), files), marks ? listed(git, marks, files) : null]);
      // A file's mark is the id at the same path in the tree of marks; without such a tree it
      // stays undefined.
      for (const [file, entry] of found) entry.mark = looks?.get(file)?.id;
      return found;
    },

    /** Marks of folders, by path. */
    folders: async (state: string, entries: readonly string[]) => (marksOf(state) ? listed(git, marksOf(state)!, entries) : new Map<string, Entry>()),

    async changes(from: string, to: string): Promise<{ files: Change[]; folders: string[] }> {
      const looks = [marksOf(from), marksOf(to)];
      // Marks count only if both states have them. Otherwise every difference between the files is
      // reported, and none of rights or folders.
      const hasLooks = looks[0] && looks[1];
      const [raw, marks] = await Promise.all([compare(filesOf(from), filesOf(to), ['--raw']), hasLooks ? compare(looks[0]!, looks[1]!, ['--raw']) : '']);
      const { folders, rights, changed } = readMarks(marks);
      // The content of a large file may be stored later than its mark: that is no change of the file.
      const files: Change[] = readRaw(raw).filter(({ file, unstored }) => !hasLooks || !(unstored.before || unstored.after) || changed.has(file));
      // A file whose content changed too is listed once, without rightsOnly. After a mere change
      // of rights, git's comparison may show nothing, so a row with empty ids is added.
      const seen = new Set(files.map(({ file }) => file));
      const plain = { status: 'M', ids: ['', ''] as [string, string], unstored: { before: false, after: false }, made: false, rightsOnly: true } as const;
      return { files: [...files, ...rights.flatMap((file) => (seen.has(file) ? [] : { ...plain, file }))], folders };
    },
  };
}

export type Trees = ReturnType<typeof createTrees>;
