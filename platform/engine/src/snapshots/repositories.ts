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
  isUsed: boolean;
}

function textIn(path: string): string {
  try {
    return readFileSync(path, 'latin1');
  } catch {
    return ''; // most repositories have none
  }
}

/** Whether somebody else worked with these repositories since the first of the steps. */
function tellUsed(found: ReadonlyMap<string, Repository>, batches: readonly Batch[], chat: string, spans: readonly Span[]): void {
  const first = Math.min(...spans.map(({ from }) => from));
  for (const { id, by, changes } of batches) {
    if (id <= first) continue;
    for (const [file] of changes) {
      const repository = isInGit(file) && found.get(gitOf(file));
      if (!repository || repository.isUsed) continue;
      const name = file.slice(repository.folder.length + 1);
      if (!(WORK.test(name) || SET_UP.test(name))) continue;
      const { own, isShared } = ownerOf(file, by, chat);
      repository.isUsed = isShared || !own.length;
    }
  }
}

/** Logs only grow, so that their sizes tell which lines a step wrote. */
function hasCommitted({ root }: Record, { changes }: Repository): boolean {
  const moved = new Map(changes.flatMap(({ before }) => (before ? [[identityOf(before), before.size]] : [])));
  return changes.some(({ file, before, after, isNamed }) => {
    if (isNamed || !after || !file.endsWith('logs/HEAD')) return false;
    const from = before?.size ?? moved.get(identityOf(after)) ?? 0;
    const log = textIn(join(root, file));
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
    const repository = found.get(folder) ?? { folder, changes: [], isUsed: false };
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
    const { folder, changes, isUsed } = repository;
    const isKept = ({ file, before }: OwnChange) => {
      if (before && IN_OBJECTS.test(file)) contents.keepTime(before);
      return !before || contents.isHeld(before) || STATE.test(file) || IN_OBJECTS.test(file);
    };
    const firsts = new Map(changes.toReversed().map((change) => [change.file, change]));
    const isFirst = (change: OwnChange) => firsts.get(change.file) === change;
    const itself = changes.filter(({ file }) => file === folder);
    const [was, is] = [itself[0] ? itself[0].before : (now.get(folder) ?? null), now.get(folder) ?? null];
    const keep = () => {
      result.history.push(dirname(folder));
      return () => null;
    };
    // Deleted, or its work tree moved on: all that lay in it returns.
    if (!is) return (change) => (isKept(change) ? change : null);

    if (!was || identityOf(was) !== identityOf(is)) {
      if (!was && itself.some(({ isFetched }) => isFetched)) {
        result.stayed.push(folder);
        return () => null;
      }
      const hasTrees = !itself.at(-1)?.isNamed && [...now.keys()].some((file) => file.startsWith(`${folder}/worktrees/`));
      const isMoved = all.some(({ file, before }) => before && file !== folder && identityOf(before) === identityOf(is));
      const stays = isUsed || hasTrees || (isMoved && hasCommitted(record, repository));
      if (stays && !was) return keep();
      if (stays) {
        // The one that it took the place of comes beside it.
        const name = freeName(folder, (file) => now.has(file));
        result.asides.push({ file: folder, name });
        return (change) => (isFirst(change) ? { ...change, file: name + change.file.slice(folder.length), after: null } : null);
      }
      if (isMoved) return (change) => change;
      for (const file of now.keys()) if (file === folder || file.startsWith(`${folder}/`)) picture.delete(file);
      return (change) => (isFirst(change) ? { ...change, after: null, isFetched: false } : null);
    }

    const nameOf = ({ file }: OwnChange) => file.slice(folder.length + 1);
    const hasWorked = changes.some((change) => WORK.test(nameOf(change)));
    if (hasWorked && (isUsed || hasCommitted(record, repository))) {
      const packed = textIn(join(root, folder, 'packed-refs'));
      result.history.push(dirname(folder));
      return (change) => {
        const name = nameOf(change);
        if (SET_UP.test(name)) return change;
        const isPacked = packed.includes(` ${name.replace(/^logs\//, '')}\n`);
        return change.before && !now.has(change.file) && isKept(change) && contents.isHeld(change.before) && !isPacked ? change : null;
      };
    }
    return (change) => {
      const { file, before, after } = change;
      const name = nameOf(change);
      const look = now.get(file);
      if (/(?:^|\/)objects(?:\/|$)/.test(name)) return before && !look && isKept(change) ? change : null;
      if (INDEX.test(name) && before && look && !isLast(changes, file, look)) {
        // Git writes it anew whenever somebody looks; it belongs to the HEAD that goes back.
        if (!hasWorked) return null;
        picture.delete(file);
        return isFirst(change) ? { ...change, after: null } : null;
      }
      return before && after && !(STATE.test(name) && contents.isHeld(before)) ? null : change;
    };
  }
}

/** Whether a file looks as the steps left it. */
function isLast(changes: readonly OwnChange[], file: string, look: Look): boolean {
  const last = changes.findLast((change) => change.file === file)?.after;
  return last != null && versionOf(last) === versionOf(look);
}
