/**
 * The record of a folder: how everything in it looks now, and what has changed since when, with all who were at work
 * then. It only grows, so a kill at any moment loses nothing but what the next look finds anyway.
 */
import { dirname, join, relative } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { createJournal } from '../store/journal';
import { isWithin, slashes } from '../tools/places';
import { isDiskFull } from './carry';
import { createContents } from './contents';
import { holdsFiles, isBeyondLink, isFile, isUntouched, type Look, lookAt, lookOver, pause, statsOf, versionOf } from './look';

export type Source = [path: string, identity: string];

/** Somebody's step that may change files while it is open. */
export interface Worker {
  chat: string;
  since: number;
  /** The chat's own folder: what others do at the same time doesn't count there. */
  home: string;
  /** Whole paths: it can change nothing else. */
  files?: string[];
  /** It didn't wait until the folder was looked at. */
  isLate?: true;
  /** Nobody saw its end: others may have had a part in its changes. */
  isCutOff?: true;
  /** Files and folders elsewhere: once they are gone, what it made of them here may be all that is left. */
  sources?: Source[];
  isOver?: true;
  /** Folders whose record knows already what it changed. */
  noted: Set<string>;
}

/** Paths are relative to the folder here. */
export type By = Omit<Worker, 'noted' | 'isOver'>;
export type Change = [file: string, before: Look | null, after: Look | null];

/** What changed between two looks at the folder, and the steps that were open in that time. */
export interface Batch {
  /** The time of the look in ms, or a little more: no two have the same. */
  id: number;
  by: By[];
  changes: Change[];
  /** The chat whose tool said at once that it wrote these files. */
  told?: string;
}

/** One line of the journal must not keep other chats waiting. */
const LINE = 1000;
/** How long other chats may have to wait, in ms. */
const SLICE = 10;
/** Second names that nobody works with are given up after this time: deleted files take room until then. */
const REST = 20_000;

/** Some disks keep time in steps of two seconds, others of milliseconds: a file may change again and still look the same. */
const isFresh = ({ time }: Look, now: number) => time > now - (time % 1000 === 0 ? 2500 : 20);

/** Renamed, unplugged or deleted, and not by the chat. */
export class FolderGone extends Error {}

/** Names that some disks take for the same. */
export const folded = (file: string) => file.normalize('NFC').toLowerCase();
export const isInGit = (file: string) => /(?:^|\/)\.git\//.test(file);
/** Most of a repository is never changed in place: a second name keeps what these files held. */
const isReplaced = (file: string) => isInGit(file) && /\/(?:objects\/|index$)/.test(file);
/** The folder of the repository that such a file lies in. */
export const gitOf = (file: string) => file.slice(0, `/${file}`.indexOf('/.git/') + '.git'.length);

interface Place {
  /** The folder, with links resolved. */
  root: string;
  /** Where the record lies. */
  place: string;
  /** The application's own data, left out. */
  own: ReadonlySet<string>;
  most: number;
  workers: ReadonlySet<Worker>;
  log(message: string): void;
}

export function createRecord({ root, place, own, most, workers, log }: Place) {
  const journal = createJournal<Batch>(join(place, 'changes.jsonl'));
  const contents = createContents(place);
  const diskOf = () => (statsOf(root) ?? statsOf(dirname(root)))?.dev;
  let disk = diskOf();
  const canLink = disk === statsOf(place)?.dev;
  let batches = journal.read();
  const now = new Map<string, Look>();
  /** Files of which there is no copy. */
  const bare = new Map<string, Look>();
  for (const { changes } of batches) apply(now, changes);
  for (const [file, look] of now) if (isFile(look) && !contents.isCopied(look)) bare.set(file, look);
  const present = () => new Set([...now.values()].map(versionOf));
  contents.count(present());
  let lookedAt = 0;
  let isBehind = false;
  let isWhole = true;
  let queue: Promise<unknown> = Promise.resolve();
  let next: Promise<number> | null = null;
  const named = new Set<string>();
  let copying: Promise<void> | null = null;
  let hasNews = false;
  let resting: NodeJS.Timeout | undefined;

  const last = () => batches.at(-1)?.id ?? 0;
  const paths = (files: Iterable<readonly [string, Look]>) => [...files].map(([file, look]) => [join(root, file), look] as const);

  function inTurn<T>(task: () => Promise<T>): Promise<T> {
    const mine = queue.then(task);
    queue = mine.catch(() => undefined); // told to whoever asked for it
    return mine;
  }

  const within = (path: string) => (isWithin(path, root) ? slashes(relative(root, path)) : []);

  const byIn = ({ noted: _, isOver: __, files, home, ...worker }: Worker): By => {
    const [place = ''] = [home].flatMap(within);
    return { ...worker, home: folded(place), ...(files && { files: files.flatMap(within).map(folded) }) };
  };

  /** Steps that were open at any time since the last look, as far as they can reach into this folder. */
  const atWork = () =>
    [...workers].flatMap((worker) => (worker.noted.has(root) || !(isWithin(worker.home, root) || isWithin(root, worker.home)) ? [] : byIn(worker)));

  /** On a full disk the record goes on in memory, and is written when there is room again. */
  function save(batch: Batch): void {
    try {
      if (isBehind) journal.rewrite(batches);
      else journal.append([batch]);
      isBehind = false;
    } catch (error) {
      if (!isDiskFull(error)) throw error;
      isBehind = true;
    }
  }

  async function look(): Promise<Map<string, Look>> {
    const all = isWhole ? await lookOver(root, own, most) : null;
    if (!all) {
      isWhole = false;
      const files = [...new Set([...now.keys(), ...named])];
      return new Map(files.flatMap((file) => (isBeyondLink(root, file) ? [] : [[file, lookAt(join(root, file))] as const])).filter(hasLook));
    }
    // What lies in a folder that is closed to us is still there.
    for (const folder of all.closed) {
      for (const [file, before] of now) if (file && (!folder || file.startsWith(`${folder}/`))) all.found.set(file, before);
    }
    return all.found;
  }

  /** What became of a file that is there since it was last looked at. */
  function changeOf(file: string, after: Look): Change | null {
    const before = now.get(file) ?? null;
    if (before && isUntouched(before, after) && !isFresh(before, lookedAt)) return null;
    if (before?.inode === after.inode && isFile(after)) {
      if (before.size === after.size && before.time === after.time && before.edition !== undefined) after.edition = before.edition;
      // Somebody may have given it the size and time that it had before.
      const isSuspect = before.changed !== after.changed || isFresh(before, lookedAt);
      if (isSuspect && contents.hasOther(join(root, file), after)) after.edition = after.changed;
    }
    if (!before || before.mode !== after.mode || versionOf(before) !== versionOf(after) || before.to !== after.to) return [file, before, after];
    before.changed = after.changed;
    return null;
  }

  async function note(changes: readonly Change[], told?: string, by = atWork()): Promise<void> {
    for (let from = 0; from < changes.length; from += LINE) {
      // Even if the journal should lack some after a kill, no other change may ever take their place.
      const batch = { id: Math.max(last() + 1, Date.now()), by, changes: changes.slice(from, from + LINE), ...(told && { told }) };
      batches.push(batch);
      save(batch);
      apply(now, batch.changes);
      await pause();
    }
    for (const [file, , after] of changes) {
      if (after && isFile(after) && !contents.isCopied(after)) bare.set(file, after);
      else bare.delete(file);
    }
  }

  /** An unplugged disk is no reason to believe that somebody deleted everything. Plugged in again it may have another number. */
  function isGone(): boolean {
    const found = diskOf();
    if (found !== disk && holdsFiles(root)) disk = found;
    return disk === undefined || found !== disk;
  }

  async function update(): Promise<number> {
    next = null;
    if (isGone()) throw new FolderGone(`The folder ${root} is no longer there.`);
    const over = [...workers].filter(({ isOver }) => isOver);
    const started = Date.now();
    const found = await look();
    const changes: Change[] = [];
    let from = performance.now();
    for (const [file, after] of found) {
      if (performance.now() - from > SLICE) {
        await pause();
        from = performance.now();
      }
      const change = changeOf(file, after);
      if (change) changes.push(change);
    }
    for (const [file, before] of now) if (!found.has(file)) changes.push([file, before, null]);
    lookedAt = started;

    await note(changes);
    for (const worker of over) worker.noted.add(root);
    void copy();
    return last();
  }

  /** Where not all is recorded, nobody knows what these files were before. */
  async function wrote(worker: Worker, paths: readonly string[]): Promise<void> {
    if (isGone() || !isWhole) return;
    const files = paths.flatMap(within);
    // The tool may have made these, too.
    const folders = new Set<string>();
    for (const file of files) for (let folder = dirname(file); folder !== '.'; folder = dirname(folder)) folders.add(folder);
    const changes = [...folders, ...files].flatMap((file): Change[] => {
      const [before, after] = [now.get(file) ?? null, lookAt(join(root, file))];
      if (!after) return [[file, before, null]];
      // A look may have come between the work and this word: then the same again says whose it was.
      return [changeOf(file, after) ?? [file, after, after]];
    });
    await note(changes, worker.chat, [...atWork(), ...(worker.files ? [byIn({ ...worker, files: [...paths] })] : [])]);
    void copy();
  }

  /** On a full disk second names are left. */
  const copyNow = (files: Iterable<readonly [string, Look]>, all?: boolean) =>
    contents.copy(paths(files), all).catch((error: Error) => log(`copies for undo: ${error.message}`));

  /** Goes on behind the steps. */
  function copy(): Promise<void> {
    hasNews = true;
    copying ??= (async () => {
      while (hasNews) {
        hasNews = false;
        // It costs little, and whatever is deleted from here on can return.
        if (canLink) await contents.name(paths(bare));
        // Later ones are more likely to be needed.
        const files = [...bare].filter(([file]) => !(canLink && isReplaced(file))).sort(([, a], [, b]) => b.time - a.time);
        await copyNow(files);
        for (const [file, look] of files) if (contents.isCopied(look) && bare.get(file) === look) bare.delete(file);
      }
    })().finally(() => {
      copying = null;
    });
    return copying;
  }

  /** `makesRoom`: on a full disk the copies of files that nobody changed give way. */
  async function rest(makesRoom = false): Promise<void> {
    if (atWork().length) return;
    const needed = new Map<string, number>();
    for (const { id, changes } of batches.filter(({ by }) => by.length).toReversed()) {
      const versions = changes.flatMap(([, before, after]) => [before, after].flatMap((look) => (look ? versionOf(look) : [])));
      for (const version of versions) if (!needed.has(version)) needed.set(version, id);
    }
    await contents.tidy(needed, makesRoom ? new Set() : present());
    if (makesRoom) for (const [file, look] of now) if (isFile(look) && !contents.isCopied(look)) bare.set(file, look);
  }

  return {
    root,
    place,
    canLink,
    contents,
    inTurn,
    now: now as ReadonlyMap<string, Look>,
    get batches(): readonly Batch[] {
      return batches;
    },
    get last() {
      return last();
    },
    get isWhole() {
      return isWhole;
    },

    /** Brings the record up to date and gives its place in time. */
    update(): Promise<number> {
      next ??= inTurn(update);
      clearTimeout(resting);
      resting = setTimeout(() => void inTurn(() => rest()).catch((error: Error) => log(`copies for undo: ${error.message}`)), REST).unref();
      return next;
    },

    /** Notes what a chat's tool says it has just done to these files: what comes later may be others' work. */
    wrote: (worker: Worker, paths: readonly string[]) => inTurn(() => wrote(worker, paths)),

    /** Where there are too many files, only those that the agent names are looked at. */
    name(files: readonly string[]): void {
      for (const file of files) named.add(file);
    },

    /** Only copies tell whether a file is the same again. */
    copyAll: (files: readonly (readonly [file: string, look: Look | null])[]) => copyNow(files.filter(hasLook), true),

    /** Sees to it that what a step deletes can return, and as far as there is time also what it writes over. */
    async guard(until: number, targets: readonly string[]): Promise<void> {
      if (canLink) await contents.name(paths(bare), until);
      const large = targets.map((file) => [file, now.get(file) ?? null] as const).filter(hasLook);
      await contents.copyLarge(paths(large)).catch((error: Error) => log(`copies for undo: ${error.message}`));
      await Promise.race([copy(), wait(Math.max(0, until - Date.now()))]);
    },

    rest,

    /** Forgets what no chat can go back to; true when nothing is left that one could. */
    async tidy(hasChat: (id: string) => boolean): Promise<boolean> {
      const first = batches.findIndex(({ by }) => by.some(({ chat }) => hasChat(chat)));
      if (first < 0) return true;
      const state = new Map<string, Look>();
      for (const { changes } of batches.slice(0, first)) apply(state, changes);
      const changes = [...state].map(([file, look]): Change => [file, null, look]);
      const lines = Math.ceil(changes.length / LINE);
      if (lines < first) {
        const base = Array.from({ length: lines }, (_, line) => ({
          id: batches[first]!.id - lines + line,
          by: [],
          changes: changes.slice(line * LINE, (line + 1) * LINE),
        }));
        batches = [...base, ...batches.slice(first)];
        journal.tidy(batches);
      }
      await rest();
      return false;
    },
    close() {
      clearTimeout(resting);
    },
  };
}

const hasLook = (entry: readonly [string, Look | null]): entry is [string, Look] => entry[1] !== null;

function apply(state: Map<string, Look>, changes: readonly Change[]): void {
  for (const [file, , after] of changes) {
    if (after) state.set(file, after);
    else state.delete(file);
  }
}

export type Record = ReturnType<typeof createRecord>;
