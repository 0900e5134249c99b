/**
 * What has to be done to take a chat's steps back. Nothing is thrown away that somebody else may have made: a file goes
 * only when the step certainly made it, and what others wrote since stays in it or beside it.
 */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { diff3Merge } from 'node-diff3';
import type { Contents } from './contents';
import { identityOf, isFile, isFolder, type Look, rights, statsOf, versionOf } from './look';
import { type By, folded, gitOf, isInGit, type Record } from './record';

/** A time between two places in the record. */
export interface Span {
  from: number;
  to: number;
}

export interface Plan {
  /** Files that leave their place: they go, make room, or were moved there. */
  takes: { file: string; now: Look }[];
  /** What comes: a file that was taken elsewhere, a text, or what a file held. */
  puts: { file: string; look: Look; from?: string; text?: string }[];
  madeFolders: string[];
  goneFolders: { folder: string; mode: number }[];
  rights: { file: string; mode: number; now: number }[];
  /** Of the files taken: somebody's newer versions, which stay under another name. */
  asides: string[];
  /** Nobody has their content any more. */
  lost: string[];
  /** Made by the step, perhaps: somebody went on with them, or they are older than it. */
  stayed: string[];
  /** Repositories whose history grew, which is never rolled back. */
  history: string[];
}

/** What became of a file in the steps. */
interface Trace {
  was: Look | null;
  /** How the steps left it. */
  last: Look | null;
  /** What others did to it between them. */
  edits: (readonly [Look | null, Look | null])[];
  /** What came here in the steps, though they may not have made it; `isOlder`: they certainly didn't. */
  came?: { look: Look; isOlder: boolean };
  isNamed: boolean;
  /** Others were at work at the same time. */
  isShared: boolean;
}

/** Clocks of disks tick slower. */
const TICK = 10;
const LARGEST_TEXT = 512 * 1024;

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
function ownerOf(file: string, by: readonly By[], chat: string): { own: By[]; isShared: boolean } {
  const name = folded(file);
  const able = by.filter(({ files }) => !files || reachOf(files).has(name));
  const [own, others] = [able.filter((each) => each.chat === chat), able.filter((each) => each.chat !== chat)];
  const sure = (steps: readonly By[]) => steps.some(({ files, home }) => files || isIn(name, home));
  if (sure(others) && !sure(own)) return { own: [], isShared: false };
  return { own, isShared: own.some(({ isCutOff }) => isCutOff) || (others.length > 0 && !(sure(own) && !sure(others))) };
}

/** Every file that a chat's steps changed in these times. */
export function tracesOf({ batches, now }: Pick<Record, 'batches' | 'now'>, chat: string, spans: readonly Span[]): Map<string, Trace> {
  const traces = new Map<string, Trace>();
  const made = new Set<string>();
  /** Files that others had a part in, wherever they went then. */
  const edited = new Set<string>();
  for (const { id, by, changes } of batches) {
    if (!spans.some(({ from, to }) => id > from && id <= to)) continue;
    for (const [file, before] of changes) {
      const trace = traces.get(file);
      if (trace && before && !(trace.last && versionOf(trace.last) === versionOf(before))) edited.add(identityOf(before));
    }
    for (const [file, before, after] of changes) {
      const { own, isShared } = ownerOf(file, by, chat);
      // A step that didn't wait for the first look has nothing to do with what was there.
      if (!own.length || own.every(({ isLate, since }) => isLate && after && after.changed < since - TICK)) continue;
      const isNamed = own.some(({ files }) => files);
      let came: Trace['came'];
      const isNew = after && !(before && identityOf(before) === identityOf(after));
      if (isNew && !made.has(identityOf(after))) {
        const since = Math.min(...own.map((step) => step.since)) - TICK;
        const isOlder = after.born < since;
        if (isNamed || !(isOlder || (!isFolder(after) && after.time < since))) made.add(identityOf(after));
        else came = { look: after, isOlder };
      }
      const edits: Trace['edits'] = isNew && edited.has(identityOf(after)) ? [[null, after]] : [];
      if (after && isShared) edited.add(identityOf(after));
      const trace = traces.get(file);
      if (!trace) {
        traces.set(file, { was: before, last: after, edits, ...(came && { came }), isNamed, isShared });
        continue;
      }
      if (came) trace.came = came;
      // Of a file that was removed in between nothing is left of anybody.
      if (!before) trace.edits = [];
      else if (!isSameLook(trace.last, before)) trace.edits.push([trace.last, before]);
      trace.edits.push(...edits);
      trace.last = after;
      trace.isShared ||= isShared;
    }
  }
  for (const [file, trace] of traces) {
    const is = now.get(file) ?? null;
    if (!isSameLook(trace.last, is)) trace.edits.push([trace.last, is]);
  }
  return traces;
}

const isSameLook = (a: Look | null, b: Look | null) => (a && b ? a.mode === b.mode && versionOf(a) === versionOf(b) && a.to === b.to : a === b);

/** A text with the edits made between the others; null when they touch what the steps changed, or are no text. */
function withEdits(contents: Contents, first: Look, edits: Trace['edits']): string | null {
  const textOf = (look: Look | null) => {
    const bytes = look && isFile(look) && look.size <= LARGEST_TEXT ? contents.bytes(look) : null;
    // Each byte is one character, so that any encoding returns as it was.
    return bytes && !bytes.includes(0) ? bytes.toString('latin1').split('\n') : null;
  };
  let text = textOf(first);
  for (const [before, after] of edits) {
    const [earlier, later] = [textOf(before), textOf(after)];
    if (!text || !earlier || !later) return null;
    const pieces = diff3Merge(text, earlier, later);
    if (pieces.some(({ conflict }) => conflict)) return null;
    text = pieces.flatMap(({ ok }) => ok ?? []);
  }
  return text?.join('\n') ?? null;
}

const HISTORY = /^(?:HEAD$|packed-refs$|refs\/|logs\/)/;
/** What people set up by hand in a repository, and what can return to it whatever was committed since. */
const SET_UP = /^(?:config$|hooks\/|info\/)/;
const RETURNS = /^(?:objects|modules|worktrees|refs|logs)(?:\/|$)/;

/** A repository in which something was committed stays as it is: only what was deleted of it returns. */
function keepHistory({ root, now }: Record, traces: Map<string, Trace>): string[] {
  const history = new Set<string>();
  const repositories = new Map<string, string[]>();
  for (const file of traces.keys()) {
    if (!isInGit(file)) continue;
    const files = repositories.get(gitOf(file));
    if (files) files.push(file);
    else repositories.set(gitOf(file), [file]);
  }
  for (const [folder, files] of repositories) {
    const [was, is] = [traces.get(folder)?.was, now.get(folder)];
    // Made by the steps, perhaps in the place of another.
    if (traces.has(folder) && !(was && is && identityOf(was) === identityOf(is)) && (!was || is)) continue;
    const inside = files.flatMap((file) => {
      const trace = traces.get(file)!;
      const name = file.slice(folder.length + 1);
      // Git writes its index whenever somebody looks, and gives objects a new time.
      const isGits = name === 'index' ? trace.edits.length > 0 : name.startsWith('objects/') && trace.was && now.has(file);
      if (isGits) traces.delete(file);
      return isGits ? [] : { file, name, trace };
    });
    const isAlone = inside.every(({ trace }) => !trace.isShared && !trace.edits.length);
    // Only an undo names its files: it is taken back to the letter.
    if (isAlone && inside.every(({ name, trace }) => trace.isNamed || !HISTORY.test(name))) continue;
    const isWhole = ['HEAD', 'objects', 'refs'].every((name) => now.has(`${folder}/${name}`));
    const packed = isWhole ? textIn(join(root, folder, 'packed-refs')) : '';
    for (const { file, name } of inside) {
      const returns = SET_UP.test(name) || !isWhole || (RETURNS.test(name) && !packed.includes(` ${name.replace(/^logs\//, '')}\n`));
      if (now.has(file) ? isWhole && SET_UP.test(name) : returns) continue;
      traces.delete(file);
      if (isWhole && HISTORY.test(name)) history.add(dirname(folder));
    }
  }
  return [...history];
}

function textIn(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return ''; // most repositories have none
  }
}

export function planUndo(record: Record, chat: string, spans: readonly Span[], leave: ReadonlySet<string> = new Set()): Plan {
  const { now, contents, root } = record;
  const traces = tracesOf(record, chat, spans);
  const plan: Plan = {
    takes: [],
    puts: [],
    madeFolders: [],
    goneFolders: [],
    rights: [],
    asides: [],
    lost: [],
    stayed: [],
    history: keepHistory(record, traces),
  };
  for (const file of traces.keys()) if (leave.has(file) || (isInGit(file) && leave.has(gitOf(file)))) traces.delete(file);
  const isSame = (a: Look | null, b: Look | null) => (a && b ? contents.isSame(a, b) : a === b);
  const editsOf = ({ edits }: Trace) => edits.filter(([before, after]) => !isSame(before, after));

  /** Files whose present place is the steps' work alone, by what they are. */
  const moved = new Map<string, string>();
  for (const [file, trace] of traces) {
    const is = now.get(file);
    if (is && isFile(is) && !isSame(trace.was, is) && !trace.isShared && !editsOf(trace).length) moved.set(versionOf(is), file);
  }
  /** What is in the folder after the undo in any case, by file and by content. */
  const safe = new Set<string | undefined>();
  const taken = new Set<string>();
  const take = (file: string, look: Look | undefined) => {
    if (look && !isFolder(look) && !taken.has(file)) plan.takes.push({ file, now: look });
    taken.add(file);
  };

  const goBack = (file: string, trace: Trace, was: Look) => {
    const { isShared } = trace;
    const is = now.get(file);
    if (isFolder(was) || (is && isSame(was, is))) safe.add(identityOf(was)).add(contents.hashOf(was));
    if (is && isSame(was, is)) {
      if (rights(was) !== rights(is) && trace.last?.mode === is.mode && !was.to) plan.rights.push({ file, mode: rights(was), now: rights(is) });
      return;
    }
    if (isFolder(was)) {
      if (is && (isShared || editsOf(trace).length)) plan.asides.push(file);
      take(file, is);
      plan.goneFolders.push({ folder: file, mode: rights(was) });
      return;
    }
    const source = moved.get(versionOf(was));
    if (!source && !contents.isHeld(was)) {
      plan.lost.push(file);
      return;
    }
    safe.add(identityOf(was)).add(contents.hashOf(was));
    const edits = editsOf(trace);
    if (is && !isFolder(is) && (edits.length || isShared)) {
      const text = isShared ? null : withEdits(contents, was, edits);
      if (text === null) plan.asides.push(file);
      else {
        if (text !== contents.bytes(is)?.toString('latin1')) {
          take(file, is);
          plan.puts.push({ file, look: was, text });
        }
        return;
      }
    }
    take(file, is);
    if (is && isFolder(is)) plan.madeFolders.push(file);
    if (source) {
      moved.delete(versionOf(was));
      const look = now.get(source)!;
      take(source, look);
      if (rights(look) !== rights(was)) plan.rights.push({ file, mode: rights(was), now: rights(look) });
    }
    plan.puts.push({ file, look: was, ...(source && { from: source }) });
  };
  for (const [file, trace] of traces) if (trace.was) goBack(file, trace, trace.was);

  // Our own second names are no other place, even where the file has changed since.
  const names = new Map<string, number>();
  for (const version of contents.linked) {
    const identity = version.split('-', 2).join('-');
    names.set(identity, (names.get(identity) ?? 0) + 1);
  }
  for (const [file, look] of now) {
    names.set(identityOf(look), (names.get(identityOf(look)) ?? 0) + 1);
    if (isFile(look) && !traces.has(file)) safe.add(contents.hashOf(look));
  }
  safe.delete(undefined);
  const isElsewhere = (file: string, look: Look) => isFile(look) && (statsOf(join(root, file))?.nlink ?? 1) > names.get(identityOf(look))!;
  /** Whether a file that came in the steps may be somebody's only copy, moved here from elsewhere. */
  const isOnly = (file: string, { came }: Trace, is: Look | undefined) =>
    came !== undefined &&
    (came.isOlder || (is !== undefined && identityOf(is) === identityOf(came.look))) &&
    !(safe.has(identityOf(came.look)) || safe.has(contents.hashOf(came.look)) || isElsewhere(file, came.look));

  for (const [file, trace] of traces) {
    const { was, came, last } = trace;
    const is = now.get(file);
    if (was) {
      if (is && taken.has(file) && came?.isOlder && identityOf(is) === identityOf(came.look) && isOnly(file, trace, is)) plan.asides.push(file);
    } else if (taken.has(file) || (!is && last)) continue;
    else if (is && isFolder(is)) {
      if (!isOnly(file, trace, is)) plan.madeFolders.push(file);
    } else if (is && (trace.isShared || editsOf(trace).length)) plan.stayed.push(file);
    else if (isOnly(file, trace, is)) {
      if (is) plan.stayed.push(file);
      // As it was when it came.
      if (!isFolder(came!.look)) goBack(file, trace, came!.look);
    } else if (is) take(file, is);
  }
  return plan;
}
