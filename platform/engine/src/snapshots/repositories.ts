/**
 * Repositories in an undo: what somebody committed stays. Only where a step did no more than switch or reset, and nobody
 * worked on since, a repository goes back like other files.
 */
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { identityOf, type Look, versionOf } from './look';
import { type OwnChange, ownerOf, type Span } from './own-changes';
import { type Batch, gitOf, isInGit, type Record } from './record';
import { type Aside, freeName } from './settle';
import type { Picture } from './take-back';

/** What git doesn't write unless somebody works with it. */
const WORK = /^(?:HEAD$|packed-refs$|refs\/|logs\/|worktrees\/|modules\/)/;
const SET_UP = /^(?:config$|hooks\/|info\/)/;
const INDEX = /(?:^|\/)index$/;
/** Where git keeps its state; others are notes of its last command. */
const STATE = /(?:^|\/)(?:HEAD|index|packed-refs|config|config\.worktree|refs\/.*|hooks\/.*|info\/.*|logs\/.*)$/;
const IN_OBJECTS = /\/objects\//;
/** The messages of steps that change no history. */
const IS_SWITCH = /^(?:checkout|reset): |^$/;

export interface Repositories {
  changes: OwnChange[];
  /** Folders whose repository keeps its history. */
  history: string[];
  stayed: string[];
  asides: Aside[];
}

interface Repository {
  folder: string;
  changes: OwnChange[];
  /** When others worked with it, in the record's time. */
  uses: number[];
}

function textIn(path: string): string {
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return ''; // most repositories have none
  }
}

/** When somebody else worked with these repositories since the first of the steps. */
function tellUsed(found: ReadonlyMap<string, Repository>, batches: readonly Batch[], chat: string, spans: readonly Span[]): void {
  const first = Math.min(...spans.map(({ from }) => from));
  for (const { id, by, changes } of batches) {
    if (id <= first) continue;
    for (const [file] of changes) {
      const repository = isInGit(file) && found.get(gitOf(file));
      if (!repository || repository.uses.at(-1) === id) continue;
      const name = file.slice(repository.folder.length + 1);
      if (!(WORK.test(name) || SET_UP.test(name))) continue;
      const { own, isShared } = ownerOf(file, by, chat);
      if (isShared || !own.length) repository.uses.push(id);
    }
  }
}

/** Logs only grow, so that their sizes tell which lines a step wrote. */
function hasCommitted({ root, contents }: Record, { changes }: Repository): boolean {
  const moved = new Map(changes.flatMap(({ before }) => (before ? [[identityOf(before), before.size]] : [])));
  return changes.some(({ file, before, after, isNamed }) => {
    if (isNamed || !after || !file.endsWith('logs/HEAD')) return false;
    const from = before?.size ?? moved.get(identityOf(after)) ?? 0;
    const last = changes.findLast((change) => change.file === file)!;
    const log = textIn(join(root, file)) || (last.before && contents.bytes(last.before)?.toString('latin1')) || '';
    if (log.length < after.size) return after.size > from;
    const lines = log.slice(from, after.size).split('\n').filter(Boolean);
    return lines.some((line) => !IS_SWITCH.test(line.slice(line.indexOf('\t') + 1 || line.length)));
  });
}

export function keepHistory(record: Record, chat: string, spans: readonly Span[], all: readonly OwnChange[], picture: Picture): Repositories {
  const { root, now, batches, contents } = record;
  const result: Repositories = { changes: [], history: [], stayed: [], asides: [] };
  const found = new Map<string, Repository>();
  for (const change of all) {
    const folder = isInGit(`${change.file}/`) ? gitOf(`${change.file}/`) : null;
    if (folder === null) continue;
    const repository = found.get(folder) ?? { folder, changes: [], uses: [] };
    repository.changes.push(change);
    found.set(folder, repository);
  }
  if (!found.size) return { ...result, changes: [...all] };
  tellUsed(found, batches, chat, spans);

  const plans = new Map([...found].map(([folder, repository]) => [folder, planOf(repository)]));
  for (const change of all) {
    const folder = isInGit(`${change.file}/`) ? gitOf(`${change.file}/`) : null;
    const changed = folder === null ? change : plans.get(folder)!(change);
    if (changed) result.changes.push(changed);
  }
  return result;

  /** What is taken back of each change. */
  function planOf(repository: Repository): (change: OwnChange) => OwnChange | null {
    const { folder, changes, uses } = repository;
    const nameOf = ({ file }: OwnChange) => file.slice(folder.length + 1);
    const itself = changes.filter(({ file }) => file === folder);
    const is = now.get(folder);
    const was = itself[0] ? itself[0].before : is;
    const isStill = (look: Look | null | undefined) => Boolean(look && is && identityOf(look) === identityOf(is));
    const keep = () => {
      result.history.push(dirname(folder));
      return () => null;
    };
    /** As it was at the first of these changes, whatever came of it. */
    const before = (wanted: readonly OwnChange[], to = folder) => {
      const firsts = new Set(new Map(wanted.toReversed().map((change) => [change.file, change])).values());
      return (change: OwnChange) =>
        firsts.has(change) && isKept(change) ? { ...change, file: to + change.file.slice(folder.length), after: null, isFetched: false } : null;
    };
    const isKept = ({ file, before }: OwnChange) => {
      if (before && IN_OBJECTS.test(file)) contents.keepTime(before);
      return !before || contents.isHeld(before) || STATE.test(file) || IN_OBJECTS.test(file);
    };

    if (!isStill(was)) {
      const removal = itself.findLast((change) => change.before && !isStill(change.before));
      const isUsed = uses.some((id) => !removal || id > removal.step.to);
      const isMoved = is && all.some((change) => change.file !== folder && isStill(change.before));
      if (is && !was && itself.some(({ isFetched }) => isFetched)) {
        result.stayed.push(folder);
        return () => null;
      }
      if (isMoved && !isUsed && !hasCommitted(record, repository)) return (change) => change;
      // Somebody else deleted it.
      if (!is && itself.at(-1)?.after !== null) return () => null;

      const hasTrees = !itself.at(-1)?.isNamed && [...now.keys()].some((file) => file.startsWith(`${folder}/worktrees/`));
      const stays = is && (isUsed || hasTrees || isMoved);
      const wasUsed = removal && uses.some((id) => id <= removal.step.to);
      if (!removal || (!was && !wasUsed)) {
        if (stays) return keep();
        wipe(folder);
        return () => null;
      }
      const isHistory = wasUsed || hasCommitted(record, { ...repository, changes: changes.filter(({ step }) => step.to <= removal.step.to) });
      const wanted = isHistory ? changes.filter(({ step }) => step === removal.step) : changes;
      if (!stays) {
        wipe(folder);
        return before(wanted);
      }
      // The one that it took the place of comes beside it.
      const name = freeName(folder, (file) => now.has(file));
      result.asides.push({ file: folder, name });
      return before(wanted, name);
    }

    const hasWorked = changes.some((change) => WORK.test(nameOf(change)));
    const isDeleted = ({ file }: OwnChange) => !now.has(file) && changes.findLast((change) => change.file === file)!.after === null;
    if (hasWorked && (uses.length > 0 || hasCommitted(record, repository))) {
      const packed = textIn(join(root, folder, 'packed-refs'));
      keep();
      return (change) => {
        const name = nameOf(change);
        if (SET_UP.test(name)) return change;
        const isPacked = packed.includes(` ${name.replace(/^logs\//, '')}\n`);
        return change.before && isDeleted(change) && isKept(change) && contents.isHeld(change.before) && !isPacked ? change : null;
      };
    }
    const afresh = before(changes);
    return (change) => {
      const { file } = change;
      const name = nameOf(change);
      const look = now.get(file);
      if (/(?:^|\/)objects(?:\/|$)/.test(name)) return change.before && isDeleted(change) && isKept(change) ? change : null;
      if (INDEX.test(name) && change.before && look && !isLast(changes, file, look)) {
        // Git writes it anew whenever somebody looks; it belongs to the HEAD that goes back.
        if (!hasWorked) return null;
        picture.delete(file);
        return afresh(change);
      }
      return change.before && change.after && !(STATE.test(name) && contents.isHeld(change.before)) ? null : change;
    };
  }

  function wipe(folder: string): void {
    for (const file of now.keys()) if (file === folder || file.startsWith(`${folder}/`)) picture.delete(file);
  }
}

/** Whether a file looks as the steps left it. */
function isLast(changes: readonly OwnChange[], file: string, look: Look): boolean {
  const last = changes.findLast((change) => change.file === file)?.after;
  return last != null && versionOf(last) === versionOf(look);
}
