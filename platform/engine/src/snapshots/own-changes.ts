/** Which of the recorded changes a chat's steps made. */
import { dirname } from 'node:path';
import { holdsFiles, identityOf, isFolder, isUntouched, type Look, statsOf, versionOf } from './look';
import { type Batch, type By, folded, type Record, type Source } from './record';

/** A time between two places in the record. */
export interface Span {
  from: number;
  to: number;
}

export interface OwnChange {
  file: string;
  before: Look | null;
  after: Look | null;
  step: Span;
  /** Its number in the record. */
  time: number;
  /** The step said that it writes to this file. */
  isNamed: boolean;
  /** Nobody needs to doubt that it was the chat's. What an undo does is the same: the tool may have changed what a command had just fetched. */
  isSure: boolean;
  /** Others were at work at the same time, and it may be theirs. */
  isShared: boolean;
  /** What came is older than the step, which took it from outside the folder, or may be made of such. */
  isFetched: boolean;
}

/** Clocks of disks tick slower. */
const TICK = 10;
/** What unpacking gives to files without a date, such as those in office documents: it makes them no older. */
const NO_DATE = new Date(1980, 0, 1).getTime();

const isIn = (file: string, folder: string) => folder !== '' && (file === folder || file.startsWith(`${folder}/`));

/** The files that a step names, and the folders they lie in; an undo may name as many as it changes. */
const reaches = new WeakMap<readonly string[], ReadonlySet<string>>();
function reachOf(files: readonly string[]): ReadonlySet<string> {
  const known = reaches.get(files);
  if (known) return known;
  const reach = new Set<string>();
  for (const file of files) for (let path = file; path !== '.' && path !== '' && !reach.has(path); path = dirname(path)) reach.add(path);
  reaches.set(files, reach);
  return reach;
}

/** Whose change it was: the chat's, perhaps the chat's, or somebody else's. */
export function ownerOf(file: string, by: readonly By[], chat: string): { own: By[]; isShared: boolean } {
  if (!by.length) return { own: [], isShared: false };
  const name = folded(file);
  const able = by.filter(({ files }) => !files || reachOf(files).has(name));
  const [own, others] = [able.filter((each) => each.chat === chat), able.filter((each) => each.chat !== chat)];
  const sure = (steps: readonly By[]) => steps.some(({ files, home }) => files || isIn(name, home));
  if (sure(others) && !sure(own)) return { own: [], isShared: false };
  return { own, isShared: own.some(({ isCutOff }) => isCutOff) || (others.length > 0 && !(sure(own) && !sure(others))) };
}

const isAlike = (a: Look | null, b: Look | null) => (a && b ? versionOf(a) === versionOf(b) : a === b);

/** Another card may have a folder of the same name; a file that was saved anew is still what it was. */
function isThere([path, identity]: Source): boolean {
  const found = statsOf(path);
  return holdsFiles(path) && !(found?.isDirectory() && identityOf({ inode: found.ino, born: found.birthtimeMs }) !== identity);
}

/** Tells whether something may be all that is left of these: they are gone from elsewhere, and at most it took the place of one that moved here. */
function createAreGone({ batches, contents }: Pick<Record, 'batches' | 'contents'>): (sources: By['sources'], look: Look) => boolean {
  const keyOf = (look: Look) => contents.hashOf(look) ?? versionOf(look);
  const known = new Map<By['sources'], { isLost: boolean; here: Set<string> }>([[undefined, { isLost: false, here: new Set() }]]);
  let arrived: ReadonlyMap<string, Look> | undefined;
  const find = (sources: readonly Source[]) => {
    arrived ??= new Map(batches.flatMap(({ changes }) => changes.flatMap(([, , after]) => (after ? [[identityOf(after), after] as const] : []))));
    const gone = sources.filter((source) => !isThere(source));
    const here = gone.flatMap(([, identity]) => arrived!.get(identity) ?? []);
    return { isLost: here.length < gone.length, here: new Set(here.map(keyOf)) };
  };
  return (sources, look) => {
    if (!known.has(sources)) known.set(sources, find(sources!));
    const { isLost, here } = known.get(sources)!;
    return isLost || here.has(keyOf(look));
  };
}

/** The earliest first. */
export function ownChanges({ batches, contents }: Pick<Record, 'batches' | 'contents'>, chat: string, spans: readonly Span[]): OwnChange[] {
  const found: OwnChange[] = [];
  /** What looks older than the step that it came with, or may be made of what does. */
  const older: { change: OwnChange; since: number; span: Span }[] = [];
  /** What each step found in the folder and changed or moved, and where. */
  const touched = new Map<Span, { items: Set<string>; places: Set<string> }>();
  /** Seen before a tool had said that it was its work. */
  const early = new Map<string, { before: Look | null; after: Look | null }>();
  const areGone = createAreGone({ batches, contents });
  for (const { id, by, changes, told } of batches) {
    const span = spans.find(({ from, to }) => id > from && id <= to);
    if (!span) continue;
    const inside = touched.get(span) ?? { items: new Set(), places: new Set() };
    touched.set(span, inside);
    for (const [file, was, after] of changes) {
      const { own, isShared } = ownerOf(file, by, chat);
      // The tool's word for what was seen before it came.
      const isAgain = was && after ? isUntouched(was, after) : was === after;
      if (isAgain && told && told !== chat && !(after && isFolder(after))) {
        const seen = found.findLastIndex((change) => change.file === file);
        if (seen >= 0 && isAlike(found[seen]!.after, after)) found.splice(seen, 1);
        continue;
      }
      if (!own.length && by.some((step) => step.chat === chat)) early.set(file, { before: was, after });
      // A step that didn't wait for the first look has nothing to do with what was there.
      if (!own.length || own.every(({ isLate, since }) => isLate && after && after.changed < since - TICK)) continue;
      const isNamed = own.some(({ files }) => files);
      const isSure = isNamed || told === chat;
      const missed = isAgain ? early.get(file) : undefined;
      const before = missed ? missed.before : was;
      if (isAgain && !(missed && isAlike(missed.after, after))) {
        const seen = found.findLast((change) => change.file === file);
        if (seen) seen.isSure = isSure;
        continue;
      }
      const change: OwnChange = { file, before, after, step: span, time: id, isNamed, isSure, isShared, isFetched: false };
      found.push(change);
      const isNew = !(before && after && identityOf(before) === identityOf(after));
      if (isNew || !contents.isSame(before!, after!)) {
        // Later in the step it may hold what came from elsewhere.
        if (before && !inside.places.has(file)) inside.items.add(identityOf(before));
        inside.places.add(file);
      }
      const since = Math.min(...own.map((step) => step.since)) - TICK;
      // Network disks often keep no time of birth.
      const isOld = (look: Look) => (look.born > 0 && look.born < since) || (!isFolder(look) && look.time < since && look.time !== NO_DATE);
      const isAllThatIsLeft = !before && after !== null && own.some(({ sources }) => areGone(sources, after));
      if (isNew && after && !isNamed && (isAllThatIsLeft || isOld(after))) older.push({ change, since, span });
    }
  }
  if (!older.length) return found;

  const isTakenOver = births(batches, new Set(older.map(({ change }) => change.file)));
  for (const { change, since, span } of older) {
    const after = change.after!;
    change.isFetched = !touched.get(span)!.items.has(identityOf(after)) && (after.time < since || !isTakenOver(change.file, after));
  }
  // What an earlier one of the steps made is nobody else's, under whatever name. Copies may have its time, and so has what an undo made anew.
  const made = new Set<string>();
  for (const change of found) {
    const { before, after, isShared } = change;
    // New rights make no file.
    if (!after || (before && contents.isSame(before, after))) continue;
    const [version, hash] = [versionOf(after), contents.hashOf(after)];
    const content = after.to ?? (hash ? `${hash}-${Math.floor(after.time)}` : version);
    if (made.has(version) || made.has(content)) change.isFetched = false;
    else if (!change.isFetched && !isShared) made.add(version).add(content);
  }
  return found;
}

/** The chat's steps since a time in the record, undos among them. */
export function stepsSince({ batches }: Pick<Record, 'batches'>, chat: string, from: number): Span[] {
  const steps = new Map<number, Span>();
  for (const { id, by } of batches) {
    const own = id > from ? by.find((each) => each.chat === chat) : undefined;
    if (own) steps.set(own.since, { from: steps.get(own.since)?.from ?? id - 1, to: id });
  }
  return [...steps.values()];
}

export type Deleted = [file: string, look: Look];

/** What others deleted since the first of the steps: what the steps made of it may be all that is left. */
export function deletedByOthers({ batches, now }: Pick<Record, 'batches' | 'now'>, chat: string, spans: readonly Span[]): Deleted[] {
  const first = Math.min(...spans.map(({ from }) => from));
  const gone = batches.flatMap(({ id, by, changes }) => {
    if (id <= first) return [];
    const deleted = changes.flatMap(([file, before, after]): Deleted[] => (before && !after ? [[file, before]] : []));
    return deleted.filter(([file]) => !ownerOf(file, by, chat).own.length);
  });
  // Most were only moved, or were replaced in two steps.
  const present = gone.length ? new Set([...now.values()].map(versionOf)) : new Set();
  return gone.filter(([file, look]) => !now.has(file) && !present.has(versionOf(look)));
}

/** On Windows a file that soon takes the place of another takes over when that was made. */
function births(batches: readonly Batch[], files: ReadonlySet<string>) {
  const former = new Map<string, Look[]>();
  if (process.platform !== 'win32') return () => false;
  for (const { changes } of batches) {
    for (const [file, before] of changes) if (before && files.has(file)) former.set(file, [...(former.get(file) ?? []), before]);
  }
  return (file: string, { born, inode }: Look) => former.get(file)?.some((each) => each.born === born && each.inode !== inode) === true;
}

/** What the steps made of each file, from the first change to the last. */
export interface Trace {
  was: Look | null;
  last: Look | null;
  isNamed: boolean;
}

export function tracesOf(changes: readonly OwnChange[]): Map<string, Trace> {
  const traces = new Map<string, Trace>();
  for (const { file, before, after, isNamed } of changes) traces.set(file, { was: traces.has(file) ? traces.get(file)!.was : before, last: after, isNamed });
  return traces;
}
