/**
 * What has to be done to take a chat's steps back. Nothing is thrown away that somebody else may have made: a file goes
 * only when the step certainly made it, and what others wrote since stays in it or beside it.
 */
import { dirname, join } from 'node:path';
import { diff3Merge } from 'node-diff3';
import type { Contents } from './contents';
import { identityOf, isFile, isFolder, type Look, rights, statsOf, versionOf } from './look';
import { type By, folded, isInGit, type Record } from './record';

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
  since: number;
  isNamed: boolean;
  /** Others were at work at the same time. */
  isShared: boolean;
}

/** Clocks of disks tick slower. */
const TICK = 10;
const LARGEST_TEXT = 512 * 1024;

const isIn = (file: string, folder: string) => folder !== '' && (file === folder || file.startsWith(`${folder}/`));

/** Whose change it was: the chat's, perhaps the chat's, or somebody else's. */
function ownerOf(file: string, by: readonly By[], chat: string): { own: By[]; isShared: boolean } {
  const name = folded(file);
  const able = by.filter(({ files }) => !files || files.some((each) => isIn(each, name)));
  const [own, others] = [able.filter((each) => each.chat === chat), able.filter((each) => each.chat !== chat)];
  const sure = (steps: readonly By[]) => steps.some(({ files, home }) => files || isIn(name, home));
  if (sure(others) && !sure(own)) return { own: [], isShared: false };
  return { own, isShared: own.some(({ isCutOff }) => isCutOff) || (others.length > 0 && !(sure(own) && !sure(others))) };
}

/** Every file that a chat's steps changed in these times. */
export function tracesOf({ batches, now }: Pick<Record, 'batches' | 'now'>, chat: string, spans: readonly Span[]): Map<string, Trace> {
  const traces = new Map<string, Trace>();
  for (const { id, by, changes } of batches) {
    if (!spans.some(({ from, to }) => id > from && id <= to)) continue;
    for (const [file, before, after] of changes) {
      const { own, isShared } = ownerOf(file, by, chat);
      // A step that didn't wait for the first look has nothing to do with what was there.
      if (!own.length || own.every(({ isLate, since }) => isLate && after && after.changed < since - TICK)) continue;
      const trace = traces.get(file);
      if (!trace) {
        const since = Math.min(...own.map((step) => step.since));
        traces.set(file, { was: before, last: after, edits: [], since, isNamed: own.some(({ files }) => files), isShared });
        continue;
      }
      // Of a file that was removed in between nothing is left of anybody.
      if (!before) trace.edits = [];
      else if (!isSameLook(trace.last, before)) trace.edits.push([trace.last, before]);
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

/** A repository stays as it is, with all that was committed; one that was deleted returns. */
function keepHistory(traces: Map<string, Trace>, now: ReadonlyMap<string, Look>): string[] {
  const history = new Set<string>();
  const repositories = new Map<string, string[]>();
  for (const file of traces.keys()) {
    if (!isInGit(file)) continue;
    const folder = file.slice(0, `/${file}`.indexOf('/.git/') + '.git'.length);
    repositories.set(folder, [...(repositories.get(folder) ?? []), file]);
  }
  for (const [folder, files] of repositories) {
    const own = traces.get(folder);
    if (own && !own.was) continue; // made by the steps
    const isWhole = ['HEAD', 'objects', 'refs'].every((name) => now.has(`${folder}/${name}`));
    for (const file of files) {
      const { was, last } = traces.get(file)!;
      if (isWhole && file === `${folder}/logs/HEAD` && (last?.size ?? 0) > (was?.size ?? 0)) history.add(dirname(folder));
      if (isWhole || now.has(file)) traces.delete(file);
    }
  }
  return [...history];
}

export function planUndo(record: Record, chat: string, spans: readonly Span[], leave: ReadonlySet<string> = new Set()): Plan {
  const { now, contents, root } = record;
  const traces = tracesOf(record, chat, spans);
  const plan: Plan = { takes: [], puts: [], madeFolders: [], goneFolders: [], rights: [], asides: [], lost: [], stayed: [], history: keepHistory(traces, now) };
  for (const file of leave) traces.delete(file);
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

  for (const [file, trace] of traces) {
    const { was, isShared } = trace;
    const is = now.get(file);
    if (!was) continue;
    if (isFolder(was) || (is && isSame(was, is))) safe.add(identityOf(was)).add(contents.hashOf(was));
    if (is && isSame(was, is)) {
      if (rights(was) !== rights(is) && trace.last?.mode === is.mode && !was.to) plan.rights.push({ file, mode: rights(was), now: rights(is) });
      continue;
    }
    if (isFolder(was)) {
      if (is && (isShared || editsOf(trace).length)) plan.asides.push(file);
      take(file, is);
      plan.goneFolders.push({ folder: file, mode: rights(was) });
      continue;
    }
    const source = moved.get(versionOf(was));
    if (!source && !contents.isHeld(was)) {
      plan.lost.push(file);
      continue;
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
        continue;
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
  }

  const names = new Map<string, number>();
  for (const [file, look] of now) {
    names.set(identityOf(look), (names.get(identityOf(look)) ?? 0) + 1);
    if (isFile(look) && !traces.has(file)) safe.add(contents.hashOf(look));
  }
  safe.delete(undefined);
  const isElsewhere = (file: string, look: Look) =>
    isFile(look) && (statsOf(join(root, file))?.nlink ?? 1) - (contents.hasLink(look) ? 1 : 0) > names.get(identityOf(look))!;
  /** Whether it can't be anybody's only copy that was moved here from elsewhere. */
  const isMade = (file: string, look: Look, { since, isNamed }: Trace) =>
    isNamed ||
    (look.born >= since - TICK && (isFolder(look) || look.time >= since - TICK)) ||
    safe.has(identityOf(look)) ||
    safe.has(contents.hashOf(look)) ||
    isElsewhere(file, look);

  for (const [file, trace] of traces) {
    const is = now.get(file);
    if (trace.was || !is || taken.has(file)) continue;
    if (isFolder(is)) {
      if (isMade(file, is, trace)) plan.madeFolders.push(file);
    } else if (trace.isShared || editsOf(trace).length || !isMade(file, is, trace)) plan.stayed.push(file);
    else take(file, is);
  }
  return plan;
}
