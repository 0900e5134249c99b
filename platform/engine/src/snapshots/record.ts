/** Records a folder as it is now, within limits of time and size. */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Git } from './git';
import { isFolder, isLink, MARKER, markOf, readMark } from './marks';
import { canRead, createLook, FOLDER_ENTRY, look, walk } from './walk';

export const LARGEST_FILE = 20 * 1024 * 1024;
/** Of a file that a step of the agent names. */
const LARGEST_NAMED = 100 * 1024 * 1024;
/** What one snapshot may store: the first one of a folder full of photographs must not copy them all. */
const LARGEST_SHARE = 256 * 1024 * 1024;
/** Of that for what the project's .gitignore names: mostly made by programs, yet also databases and keys. */
const IGNORED_SHARE = 48 * 1024 * 1024;
const LONGEST = 30_000;
/** How long a folder with too many files isn't looked over again. */
const PAUSE = 10 * 60_000;
/** In a larger folder only the files that the agent names are recorded. */
export const MOST_FILES = 200_000;
const BATCH = 2000;
/** Many files at once go into one pack instead of as many small files. */
const PACKED_FROM = 500;
/** Some disks keep time in steps of two seconds: a file may change again and still look the same. */
const TIME_STEP = 2_000_000;
const GONE = `0 ${'0'.repeat(40)}`;

/** A folder's state: the tree of its files, and a tree of marks that tells how each of them looked. */
export const stateOf = (files: string, marks: string) => `${files}-${marks}`;
export const filesOf = (state: string) => state.split('-')[0]!;
/** Missing from states that were recorded without them. */
export const marksOf = (state: string) => state.split('-')[1];

export interface Recorder {
  /** Brings the record up to date with the folder and gives its state; `known`: without looking for files that it doesn't have yet. */
  record(known?: boolean): Promise<string>;
  /** Makes sure of these files, of the `exact` ones whatever the limits say; null when that changed nothing. */
  cover(files: readonly string[], exact?: readonly string[]): Promise<string | null>;
  /** False when only files named to `cover` are recorded. */
  isWhole(): boolean;
}

/** Those of the files that the project's .gitignore names, but for settings written by hand. */
export async function ignoredOf(git: Git, files: readonly string[]): Promise<Set<string>> {
  if (!files.length) return new Set();
  const input = files.map((file) => `./${file}\0`).join('');
  const output = await git.run(['check-ignore', '-z', '--no-index', '--stdin'], { input }).catch((error: Error) => {
    // It fails when there are none, and refuses files beyond a link.
    if (/^git check-ignore: $|symbolic link/.test(error.message)) return '';
    throw error;
  });
  const ignored = output.split('\0').flatMap((path) => path.slice(2) || []);
  return new Set(ignored.filter((file) => !/(?:^|\/)\.env(?:\.[^/]*)?$/.test(file)));
}

interface Place {
  git: Git;
  gitDir: string;
  workTree: string;
  own: string | null;
  most: number;
}

export function createRecorder({ git, gitDir, workTree, own, most }: Place): Recorder {
  const marksIndex = join(gitDir, 'marks-index');
  /** The mark of each file, and which of them are known by their mark only; null when it must be read first. */
  let known: { marks: Map<string, string>; bare: Set<string>; fresh: Set<string>; state: string | null } | null = null;
  let whole = true;
  let pausedUntil = 0;

  async function load() {
    const entries = async (index?: string) =>
      (await git.run(['ls-files', '-s', '-z'], { index })).split('\0').flatMap((entry) => {
        const [mode, id] = entry.split(' ', 2);
        return entry ? [{ mode, id: id!, path: entry.slice(entry.indexOf('\t') + 1) }] : [];
      });
    const [files, looks] = await Promise.all([entries(), entries(marksIndex)]);
    const marks = new Map([...files.map(({ path }) => [path, ''] as const), ...looks.map(({ path, id }) => [path, id] as const)]);
    const bare = new Set(files.flatMap(({ mode, path }) => (mode === MARKER ? path : [])));
    const written = await stat(marksIndex).then(
      ({ mtimeMs }) => mtimeMs * 1000,
      () => 0,
    );
    const fresh = new Set(looks.flatMap(({ path, id }) => (readMark(id).time > written - TIME_STEP ? path : [])));
    return { marks, bare, fresh, state: null };
  }

  /** Which of the files to store, within the limits. */
  async function choose(changed: readonly string[], found: ReadonlyMap<string, string>, named: ReadonlySet<string>): Promise<Set<string>> {
    const sizes = new Map<string, number>();
    for (const path of changed) {
      const mark = readMark(found.get(path)!);
      if (isFolder(mark) || (!isLink(mark) && !canRead(join(workTree, path)))) continue;
      if (isLink(mark) || mark.size <= (named.has(path) ? LARGEST_NAMED : LARGEST_FILE)) sizes.set(path, isLink(mark) ? 0 : mark.size);
    }
    const total = [...sizes.values()].reduce((sum, size) => sum + size, 0);
    if (total <= IGNORED_SHARE) return new Set(sizes.keys());
    const ignored = await ignoredOf(git, [...sizes.keys()]);
    const chosen = new Set<string>();
    let share = 0;
    let ignoredShare = 0;
    const latestFirst = [...sizes].map(([path, size]) => ({ path, size, time: readMark(found.get(path)!).time })).sort((a, b) => b.time - a.time);
    for (const { path, size } of latestFirst) {
      const isIgnored = ignored.has(path);
      if (!named.has(path) && (isIgnored ? ignoredShare + size > IGNORED_SHARE : share + size > LARGEST_SHARE)) continue;
      if (isIgnored) ignoredShare += size;
      else share += size;
      chosen.add(path);
    }
    return chosen;
  }

  async function store(found: ReadonlyMap<string, string>, changed: readonly string[], gone: readonly string[], named = new Set<string>()): Promise<string> {
    const { marks, bare, fresh } = known!;
    const files = changed.filter((path) => !path.endsWith(`/${FOLDER_ENTRY}`));
    const contents = await choose(files, found, named);
    const begun = Date.now();
    // First of all: a folder may have come in the place of a file, which git takes only when the file is gone.
    const removed = gone.map((path) => `${GONE}\t${path}\0`).join('');
    const asMarks = (paths: readonly string[]) => paths.map((path) => `${MARKER} ${found.get(path)}\t${path}\0`).join('');
    const change = async (input: string, index?: string) => {
      if (input) await git.run(['update-index', '-z', '--index-info'], { input, index });
    };
    try {
      await Promise.all([change(removed), change(removed + asMarks(changed), marksIndex)]);
      const stored = [...contents];
      const packed = stored.length > PACKED_FROM ? ['-c', 'core.bigFileThreshold=1'] : ['-c', 'core.bigFileThreshold=20m'];
      for (let at = 0; at < stored.length; at += BATCH) {
        const batch = stored.slice(at, at + BATCH);
        if (Date.now() - begun > LONGEST) for (const path of batch) contents.delete(path);
        else await git.run([...packed, 'update-index', '--add', '--remove', '--replace', '-z', '--stdin'], { input: `${batch.join('\0')}\0` });
      }
      const unstored = files.filter((path) => !contents.has(path));
      await change(asMarks(unstored));
      const [tree, looks] = await Promise.all([git.run(['write-tree']), git.run(['write-tree'], { index: marksIndex })]);

      for (const path of gone) for (const each of [marks, bare, fresh]) each.delete(path);
      const settled = (begun - 100) * 1000 - TIME_STEP;
      for (const path of changed) {
        marks.set(path, found.get(path)!);
        fresh.delete(path);
        if (readMark(found.get(path)!).time > settled) fresh.add(path);
      }
      for (const path of contents) bare.delete(path);
      for (const path of unstored) bare.add(path);
      known!.state = stateOf(tree.trim(), looks.trim());
      return known!.state;
    } catch (error) {
      known = null; // what the record holds now has to be read again
      throw error;
    }
  }

  /** Also takes the entries that stand for folders. */
  function createKnownLook() {
    const lookAt = createLook(workTree);
    return (path: string) => {
      if (!path.endsWith(`/${FOLDER_ENTRY}`)) return lookAt(path);
      const found = look(join(workTree, path.slice(0, -FOLDER_ENTRY.length - 1)));
      return found?.isDirectory() ? found : null;
    };
  }

  /** The files recorded so far, as they are now. */
  function lookAgain(withFolders: boolean): Map<string, string> {
    const found = new Map<string, string>();
    const lookAt = createKnownLook();
    for (const path of known!.marks.keys()) {
      const now = withFolders || !path.endsWith(`/${FOLDER_ENTRY}`) ? lookAt(path) : null;
      if (now) found.set(path, markOf(now));
    }
    return found;
  }

  return {
    async record(onlyKnown = false) {
      known ??= await load();
      const { marks, fresh, state } = known;
      const all = onlyKnown || Date.now() < pausedUntil ? null : await walk(workTree, { own, most, known: marks });
      if (!onlyKnown) whole = all !== null;
      if (!whole && Date.now() >= pausedUntil) pausedUntil = Date.now() + PAUSE;
      const found = all ?? lookAgain(onlyKnown);
      const gone = [...marks.keys()].filter((path) => !found.has(path));
      const changed = [...found].flatMap(([path, mark]) => (marks.get(path) !== mark || fresh.has(path) ? path : []));
      return state && !gone.length && !changed.length ? state : store(found, changed, gone);
    },
    async cover(files, exact = files) {
      known ??= await load();
      const { marks, bare } = known;
      const found = new Map<string, string>();
      const named = new Set(exact);
      const lookAt = createKnownLook();
      for (const path of files) {
        const now = lookAt(path);
        if (now && (!marks.has(path) || (bare.has(path) && named.has(path)))) found.set(path, markOf(now));
      }
      return found.size ? store(found, [...found.keys()], [], named) : null;
    },
    isWhole: () => whole,
  };
}
