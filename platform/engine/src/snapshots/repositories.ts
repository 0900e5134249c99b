/**
 * Repositories in an undo: what somebody committed stays. Only where a step did no more than switch or reset, and nobody
 * worked on since, a repository goes back like other files.
 */
import { readFileSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { isWithin, slashes } from '../tools/places';
import { identityOf, type Look, statsOf, versionOf } from './look';
import { type OwnChange, ownerOf, type Span } from './own-changes';
import { type Batch, gitOf, isInGit, type Record } from './record';
import { type Aside, freeName } from './settle';
import type { Picture } from './take-back';

/** What git doesn't write unless somebody works with it: many programs fetch by themselves. */
const WORK = /^(?:(?:worktrees|modules)\/.+\/)?(?:(?:MERGE_|CHERRY_PICK_|REVERT_)?HEAD$|packed-refs$|(?:logs\/)?refs\/(?!remotes(?:\/|$))|logs\/HEAD$|rebase-)/;
const SET_UP = /^(?:config$|hooks\/|info\/)/;
const FETCHED = /(?:^|\/)refs\/remotes\//;
const INDEX = /(?:^|\/)index$/;
/** Where git keeps its state; others are notes of its last command. */
const STATE = /(?:^|\/)(?:HEAD|index|packed-refs|config|config\.worktree|refs\/.*|hooks\/.*|info\/.*|logs\/.*)$/;
const IN_OBJECTS = /\/objects\//;
/** Those of a submodule lie deeper. */
const OBJECTS = /^(?:(modules\/.+)\/)?objects(?:\/|$)/;
/** What git notes while a merge or rebase is under way; commits that came since have ended it. */
const UNDERWAY = /^(?:[A-Z]+_[A-Z_]+$|rebase-|sequencer)/;
const TREE = /^worktrees\/[^/]+\/gitdir$/;
const STASH = /^(?:logs\/)?refs\/stash$/;
/** The messages of steps that change no history. */
const IS_SWITCH = /^(?:checkout|reset|clone|rebase (?:-i )?\((?:start|abort|finish)\)): |^$/;

export interface Repositories {
  changes: OwnChange[];
  /** Folders whose repository keeps its history. */
  history: string[];
  stayed: string[];
  asides: Aside[];
}

interface Repository {
  folder: string;
  /** Where its history lies: that of a worktree or submodule in another one. */
  home: string;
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

function homeOf(root: string, folder: string): string {
  const place = textIn(join(root, folder)).match(/^gitdir: (.+)/)?.[1];
  return place ? slashes(relative(root, resolve(root, dirname(folder), place))) : folder;
}

/** The repository that a file lies in. Bare ones have any name: what is in them tells. */
function createFolderOf(now: ReadonlyMap<string, Look>, changes: readonly OwnChange[]): (file: string) => string | null {
  const known = new Set([...now.keys(), ...changes.map(({ file }) => file)]);
  const bare = [...known].flatMap((file) => {
    const folder = file.endsWith('/objects') && !isInGit(file) ? dirname(file) : '';
    return folder && known.has(`${folder}/HEAD`) && known.has(`${folder}/refs`) ? folder : [];
  });
  return (file) => (isInGit(`${file}/`) ? gitOf(`${file}/`) : (bare.find((folder) => `${file}/`.startsWith(`${folder}/`)) ?? null));
}

/** When somebody else worked with these repositories since the first of the steps. */
function tellUsed(
  found: readonly Repository[],
  folderOf: (file: string) => string | null,
  batches: readonly Batch[],
  chat: string,
  spans: readonly Span[],
): void {
  const first = Math.min(...spans.map(({ from }) => from));
  for (const { id, by, changes } of batches) {
    if (id <= first) continue;
    for (const [file] of changes) {
      const name = file.slice((folderOf(file) ?? file).length + 1);
      if (!(WORK.test(name) || SET_UP.test(name))) continue;
      const unused = found.filter(({ home, uses }) => uses.at(-1) !== id && file.startsWith(`${home}/`));
      if (!unused.length) continue;
      const { own, isShared } = ownerOf(file, by, chat);
      if (isShared || !own.length) for (const { uses } of unused) uses.push(id);
    }
  }
}

/** Logs only grow, so that their sizes tell which lines a step wrote. */
function hasCommitted({ root, contents }: Record, changes: readonly OwnChange[], all: readonly OwnChange[]): boolean {
  const moved = new Map(all.flatMap(({ before }) => (before ? [[identityOf(before), before.size]] : [])));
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

/** What is taken back of a change in a repository. */
type Choice = (change: OwnChange) => OwnChange | null;
const nothing: Choice = () => null;

export function keepHistory(record: Record, chat: string, spans: readonly Span[], all: readonly OwnChange[], picture: Picture): Repositories {
  const { root, now, batches, contents } = record;
  const result: Repositories = { changes: [], history: [], stayed: [], asides: [] };
  const folderOf = createFolderOf(now, all);
  const keepsHistory = (folder: string) => result.history.push(isInGit(`${folder}/`) ? dirname(folder) : folder);
  const found = new Map<string, Repository>();
  for (const change of all) {
    const folder = folderOf(change.file);
    if (folder === null) continue;
    const repository = found.get(folder) ?? { folder, home: homeOf(root, folder), changes: [], uses: [] };
    repository.changes.push(change);
    found.set(folder, repository);
  }
  if (found.size) tellUsed([...found.values()], folderOf, batches, chat, spans);

  const choices = new Map([...found].map(([folder, repository]) => [folder, choose(repository)]));
  for (const change of all) {
    const folder = folderOf(change.file);
    const changed = folder === null ? change : choices.get(folder)!(change);
    if (changed) result.changes.push(changed);
  }
  return result;

  function choose(repository: Repository): Choice {
    const { folder, changes } = repository;
    const first = changes.find(({ file }) => file === folder);
    const [was, is] = [first ? first.before : now.get(folder), now.get(folder)];
    // Some disks give a folder a new time of birth whenever something in it changes; files that nobody touched tell better.
    const touched = new Set(changes.map(({ file }) => file));
    const hasOld = ['config', 'description', 'HEAD'].some((name) => now.has(`${folder}/${name}`) && !touched.has(`${folder}/${name}`));
    return was && is && (hasOld || identityOf(was) === identityOf(is)) ? ofSame(repository) : ofOther(repository);
  }

  /** Notes of git's last command are of no use later, and may be gone. */
  function canReturn({ file, before }: OwnChange): boolean {
    if (before && IN_OBJECTS.test(file)) contents.keepTime(before);
    return !before || contents.isHeld(before) || STATE.test(file) || IN_OBJECTS.test(file);
  }

  /** All as it was before the first of these changes, whatever is there now. */
  function returning(folder: string, changes: readonly OwnChange[], to = folder): Choice {
    const firsts = new Set(new Map(changes.toReversed().map((change) => [change.file, change])).values());
    return (change) =>
      firsts.has(change) && canReturn(change) ? { ...change, file: to + change.file.slice(folder.length), after: null, isFetched: false } : null;
  }

  /** One that the steps made, moved, deleted or put in the place of another. */
  function ofOther(repository: Repository): Choice {
    const { folder, changes, uses } = repository;
    const itself = changes.filter(({ file }) => file === folder);
    const last = itself.at(-1);
    const is = now.get(folder);
    const isThis = (look: Look | null) => Boolean(look && is && identityOf(look) === identityOf(is));
    // Somebody else deleted it, or put another in its place.
    if (!last || (!is && last.after)) return nothing;
    if (is && !itself[0]!.before && itself.some(({ isFetched }) => isFetched)) {
      result.stayed.push(folder);
      return nothing;
    }
    const removal = itself.findLast(({ before }) => before && !isThis(before));
    const isUsed = uses.some((id) => !removal || id > removal.step.to);
    const isMoved = is !== undefined && all.some(({ file, before }) => file !== folder && isThis(before));

    const hasTrees = () => !last.isNamed && !isMoved && [...now.keys()].some((file) => file.startsWith(`${folder}/worktrees/`));
    const stays = is !== undefined && (isUsed || (isMoved && hasCommitted(record, changes, all)) || hasTrees());
    if (!stays) for (const file of now.keys()) if (file === folder || file.startsWith(`${folder}/`)) picture.delete(file);
    const isFetched = itself.some((change) => change.isFetched);
    const wasUsed = removal !== undefined && (isFetched || uses.some((id) => id <= removal.step.to));
    if (!removal || !(itself[0]!.before || wasUsed)) {
      if (stays) keepsHistory(folder);
      return nothing;
    }
    // What was committed before it was deleted returns, too.
    const former = changes.filter(({ step }) => step.to <= removal.step.to);
    const wanted = wasUsed || hasCommitted(record, former, all) ? former.filter(({ step }) => step === removal.step) : changes;
    if (!stays && isFetched) result.stayed.push(folder);
    if (!stays) return returning(folder, wanted);
    const name = freeName(folder, (file) => now.has(file));
    result.asides.push({ file: folder, name });
    return returning(folder, wanted, name);
  }

  /** Whether the steps left one branch as it was, and are on another. */
  function canSwitchBack(folder: string, changes: readonly OwnChange[]): boolean {
    const head = changes.find(({ file }) => file === `${folder}/HEAD`)?.before;
    const index = changes.find(({ file }) => file === `${folder}/index`)?.before;
    const branch =
      head &&
      contents
        .bytes(head)
        ?.toString()
        .match(/^ref: (\S+)/)?.[1];
    const isOnBranch = textIn(join(root, folder, 'HEAD')).startsWith('ref: ');
    return Boolean(branch && isOnBranch && index && contents.isHeld(index)) && !changes.some(({ file }) => file === `${folder}/${branch}`);
  }

  /** Branches that the steps deleted and that had no file of their own return as one. */
  function returnPacked(folder: string, changes: readonly OwnChange[], packed: string): void {
    const refsIn = (text: string) => new Map([...text.matchAll(/^([0-9a-f]+) (.+)$/gm)].map(([, id, name]) => [name!, id!]));
    const present = refsIn(packed);
    for (const { file, before, after } of changes) {
      const [was, is] = [before, after].map((look) => look && contents.bytes(look)?.toString('latin1'));
      if (file !== `${folder}/packed-refs` || !before || !was || typeof is !== 'string') continue;
      const left = refsIn(is);
      for (const [name, id] of refsIn(was)) {
        const isThere = left.has(name) || present.has(name) || now.has(`${folder}/${name}`);
        if (!isThere) picture.set(`${folder}/${name}`, { ...before, text: `${id}\n` });
      }
    }
  }

  /** One that was there before and still is. */
  function ofSame(repository: Repository): Choice {
    const { folder, changes, uses } = repository;
    const lasts = new Map(changes.map(({ file, after }) => [file, after]));
    const wasDeleted = (change: OwnChange) => change.before !== null && !now.has(change.file) && !lasts.get(change.file) && canReturn(change);
    const nameOf = ({ file }: { file: string }) => file.slice(folder.length + 1);
    const hasWorked = changes.some((change) => WORK.test(nameOf(change)));
    // What lies outside the folder doesn't go back, and a worktree is of no use without its repository.
    const hasTreeOutside = changes.some(({ file, before }) => {
      const tree = !before && TREE.test(nameOf({ file })) && textIn(join(root, file)).trim();
      return tree && !isWithin(tree, root) && statsOf(tree) !== null;
    });
    if (hasWorked && (uses.length > 0 || hasTreeOutside || hasCommitted(record, changes, all))) {
      keepsHistory(folder);
      const packed = textIn(join(root, folder, 'packed-refs'));
      // Commits on another branch stay there, while the folder returns to the branch that it was on.
      const hasSwitched = !uses.length && canSwitchBack(folder, changes);
      if (hasSwitched) for (const name of ['HEAD', 'index']) picture.delete(`${folder}/${name}`);
      const former = returning(folder, changes);
      returnPacked(folder, changes, packed);
      return (change) => {
        const name = nameOf(change);
        const [last, is] = [lasts.get(change.file), now.get(change.file)];
        if (UNDERWAY.test(name)) return null;
        if (STASH.test(name) && change.before && last && is && versionOf(last) === versionOf(is)) return change;
        if (hasSwitched && (name === 'HEAD' || name === 'index')) return former(change);
        if (SET_UP.test(name)) return change;
        const isPacked = packed.includes(` ${name.replace(/^logs\//, '')}\n`);
        return wasDeleted(change) && contents.isHeld(change.before!) && !isPacked ? change : null;
      };
    }
    const afresh = returning(folder, changes);
    const made = new Set<string | undefined>(changes.flatMap((change) => (change.before ? [] : nameOf(change))));
    return (change) => {
      const { file, before, after } = change;
      const name = nameOf(change);
      const objects = OBJECTS.exec(name);
      if (objects && !made.has(objects[1])) return wasDeleted(change) ? change : null;
      const [last, is] = [lasts.get(file), now.get(file)];
      if (INDEX.test(name) && before && is && !(last && versionOf(last) === versionOf(is))) {
        // Git writes it anew whenever somebody looks; it belongs to the HEAD that goes back.
        if (!hasWorked) return null;
        picture.delete(file);
        return afresh(change);
      }
      if (FETCHED.test(name) && is && !(last && versionOf(last) === versionOf(is))) return null;
      return before && after && !(STATE.test(name) && contents.isHeld(before)) ? null : change;
    };
  }
}
