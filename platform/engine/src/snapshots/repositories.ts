/**
 * Repositories in an undo. The files of one only make sense together, so what happens is decided for each as a whole:
 *
 * - Where somebody committed, the history stays, and only deleted files return. Where the steps did no more than switch or
 *   reset, and nobody worked on since, it goes back like other files.
 * - One that the steps made goes whole, unless others work with it; one that they deleted returns whole.
 */
import { readFileSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { isWithin, slashes } from '../tools/places';
import { identityOf, isFile, isFolder, type Look, statsOf, versionOf } from './look';
import { type OwnChange, ownChanges, ownerOf, type Span, stepsSince } from './own-changes';
import { type Batch, folded, gitOf, isInGit, type Record } from './record';
import { NEW_FILE, objectIn, refOf, returnRefs } from './refs';
import { type Aside, freeName } from './settle';
import { type Staged, stagedIn } from './staged';
import type { Item, Kept, Picture } from './take-back';

// Names within a repository's folder.
/** Written only when somebody works with it. Remote branches are not among them: many programs fetch by themselves. */
const WORK =
  /^(?:(?:worktrees|modules)\/.+\/)?(?:(?:MERGE_|CHERRY_PICK_|REVERT_)?HEAD$|packed-refs$|reftable\/|(?:logs\/)?refs\/(?!remotes(?:\/|$))|logs\/HEAD$|rebase-)/;
const SET_UP = /^(?:config$|hooks\/|info\/)/;
const FETCHED = /(?:^|\/)refs\/remotes\//;
const INDEX = /(?:^|\/)index$/;
/** What a repository needs; the rest are notes of git's last command. */
const STATE = /(?:^|\/)(?:HEAD|index|packed-refs|config|config\.worktree|gitdir|refs\/.*|reftable\/.*|hooks\/.*|info\/.*|logs\/.*)$/;
/** Those of a submodule lie deeper. */
const OBJECTS = /^(?:(modules\/.+)\/)?objects(?:\/|$)/;
const AN_OBJECT = /\/objects\//;
/** What git notes while a merge or rebase is under way; commits that came since have ended it. */
const UNDERWAY = /^(?:[A-Z]+_[A-Z_]+$|rebase-|sequencer)/;
const IS_TREE = /\/worktrees\/[^/]+$/;
const TREE = /^worktrees\/[^/]+\/gitdir$/;
/** Of a branch: it is of use only with that. */
const LOG = /(?:^|\/)logs\/refs\//;
const BRANCH = /(?<!\/logs)\/refs\/(?:heads|tags)\//;

/** How the log tells of what changes no history. */
const IS_SWITCH = /^(?:checkout|reset|clone|rebase (?:-i )?\((?:start|abort|finish)\)): |^$/;

interface Undo {
  record: Record;
  /** All that the steps changed, the earliest first. */
  all: readonly OwnChange[];
  /** The folder as it will be. */
  picture: Picture;
  /** The same and all that the chat did since, taken back or not. */
  since(): readonly OwnChange[];
}

interface Repository {
  /** Its ".git", or all of a bare one. */
  folder: string;
  /** Where its history lies: that of a worktree or submodule in another one. */
  home: string;
  changes: OwnChange[];
  /** When others worked with it, in the record's time. */
  uses: number[];
  /** When others committed or switched. */
  commits: number[];
}

/** What is taken back of a change in a repository. */
type Choice = (change: OwnChange) => OwnChange | null;
const nothing: Choice = () => null;

interface Verdict {
  take: Choice;
  /** The same for the files that it keeps the history of, where the steps made their folder: without them it isn't whole. */
  files?: Choice;
  /** The folder whose history stays. */
  history?: string;
  /** It came from elsewhere, and is left. */
  stayed?: string;
  /** Branches whose commits nobody has any more. */
  lost?: string[];
  /** Repositories and branches in whose place others work: they return under other names. */
  asides?: Aside[];
}

export interface Repositories {
  changes: OwnChange[];
  history: string[];
  stayed: string[];
  lost: string[];
  asides: Aside[];
  /** Files that were staged, and are nowhere else. */
  kept: Kept[];
}

/** What is to be taken back of these changes: those in repositories as is decided for each, all others as they are. */
export function keepHistory(record: Record, chat: string, spans: readonly Span[], all: readonly OwnChange[], picture: Picture): Repositories {
  const repositoryOf = createRepositoryOf(record.now, all);
  const repositories = repositoriesIn(record.root, all, repositoryOf);
  if (repositories.size) noteUses([...repositories.values()], repositoryOf, record.batches, chat, spans);
  const first = Math.min(...spans.map(({ from }) => from));
  const undo = { record, all, picture, since: () => ownChanges(record, chat, stepsSince(record, chat, first)) };
  const verdicts = new Map([...repositories].map(([folder, repository]) => [folder, decide(undo, repository)]));
  // The notes on a worktree go with it: git would take its branch for one in use.
  const made = new Set(all.flatMap(({ file, before }) => (before ? [] : file)));
  for (const { folder, home } of repositories.values()) {
    if (!IS_TREE.test(home) || !made.has(home) || picture.has(folder)) continue;
    for (const file of record.now.keys()) if (`${file}/`.startsWith(`${home}/`)) picture.delete(file);
  }
  const projects = [...verdicts].flatMap(([folder, { files }]) => (files ? [{ folder: `${projectOf(folder)}/`, files }] : []));
  const changes = all.flatMap((change) => {
    const choice = verdicts.get(repositoryOf(change.file) ?? '')?.take ?? projects.find(({ folder }) => `${change.file}/`.startsWith(folder))?.files;
    return choice ? (choice(change) ?? []) : change;
  });
  const changed = new Set(changes.map(({ file }) => file));
  const goes = (file: string) => changed.has(file) || !picture.has(file);
  const staged = [...repositories.values()].flatMap((repository) => (goes(`${repository.home}/index`) ? stagedSince(undo, repository) : []));
  const told = [...verdicts.values()];
  return {
    changes,
    history: told.flatMap(({ history }) => history ?? []),
    stayed: told.flatMap(({ stayed }) => stayed ?? []),
    lost: [...told.flatMap(({ lost }) => lost ?? []), ...staged.flatMap(({ file, item }) => (item ? [] : file))],
    asides: told.flatMap(({ asides }) => asides ?? []),
    kept: staged.flatMap(({ file, item }) => (item ? { file, item, isFetched: false } : [])),
  };
}

/** Tells the repository that a file is or lies in. Bare ones have any name: what is in them tells. */
function createRepositoryOf(now: ReadonlyMap<string, Look>, all: readonly OwnChange[]): (file: string) => string | null {
  const known = new Set([...now.keys(), ...all.map(({ file }) => file)]);
  const bare = [...known].flatMap((file) => {
    const folder = file.endsWith('/objects') && !isInGit(file) ? dirname(file) : '';
    return folder && known.has(`${folder}/HEAD`) && known.has(`${folder}/refs`) ? folder : [];
  });
  return (file) => (isInGit(`${file}/`) ? gitOf(`${file}/`) : (bare.find((folder) => `${file}/`.startsWith(`${folder}/`)) ?? null));
}

/** The folder that people know it by. */
const projectOf = (folder: string) => (isInGit(`${folder}/`) ? dirname(folder) : folder);

function repositoriesIn(root: string, all: readonly OwnChange[], repositoryOf: (file: string) => string | null): Map<string, Repository> {
  const found = new Map<string, Repository>();
  for (const change of all) {
    const folder = repositoryOf(change.file);
    if (folder === null) continue;
    const repository = found.get(folder) ?? { folder, home: homeOf(root, folder), changes: [], uses: [], commits: [] };
    repository.changes.push(change);
    found.set(folder, repository);
  }
  return found;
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

/** Finds out when somebody else worked with these repositories since the first of the steps. */
function noteUses(
  repositories: readonly Repository[],
  repositoryOf: (file: string) => string | null,
  batches: readonly Batch[],
  chat: string,
  spans: readonly Span[],
): void {
  const first = Math.min(...spans.map(({ from }) => from));
  for (const { id, by, changes } of batches) {
    if (id <= first) continue;
    for (const [file, , after] of changes) {
      const name = file.slice((repositoryOf(file) ?? file).length + 1);
      const isCleared = !after && OBJECTS.test(name);
      if (!(isCleared || WORK.test(name) || SET_UP.test(name))) continue;
      const timesOf = ({ uses, commits }: Repository) => (name === 'logs/HEAD' ? [uses, commits] : [uses]);
      const unnoted = repositories.flatMap((each) => (file.startsWith(`${each.home}/`) ? timesOf(each).filter((times) => times.at(-1) !== id) : []));
      if (!unnoted.length) continue;
      const { own, isShared } = ownerOf(file, by, chat);
      if (isShared || !own.length) for (const times of unnoted) times.push(id);
    }
  }
}

/** Whether the steps did more than switch or reset. Logs only grow, so that their sizes tell which lines a step wrote. */
function hasCommitted({ record: { root, contents }, all }: Undo, changes: readonly OwnChange[]): boolean {
  const moved = new Map(all.flatMap(({ before }) => (before ? [[identityOf(before), before.size]] : [])));
  return changes.some(({ file, before, after, isNamed }) => {
    // Only an undo names files in repositories.
    if (isNamed || !after || !file.endsWith('logs/HEAD')) return false;
    const from = before?.size ?? moved.get(identityOf(after)) ?? 0;
    const last = changes.findLast((change) => change.file === file)!;
    const log = textIn(join(root, file)) || (last.before && contents.bytes(last.before)?.toString('latin1')) || '';
    if (log.length < after.size) return after.size > from;
    const lines = log.slice(from).split('\n').filter(Boolean);
    return lines.some((line) => !IS_SWITCH.test(line.slice(line.indexOf('\t') + 1 || line.length)));
  });
}

function decide(undo: Undo, repository: Repository): Verdict {
  const { folder, changes } = repository;
  const { now } = undo.record;
  const first = changes.find(({ file }) => file === folder);
  const [was, is] = [first ? first.before : now.get(folder), now.get(folder)];
  if (!was || !is) return ofAnother(undo, repository);
  // Some disks give a folder a new time of birth whenever something in it changes; files that nobody touched tell better.
  const touched = new Set(changes.map(({ file }) => file));
  const hasOld = ['config', 'description', 'HEAD'].some((name) => now.has(`${folder}/${name}`) && !touched.has(`${folder}/${name}`));
  return hasOld || identityOf(was) === identityOf(is) ? ofTheSame(undo, repository) : ofAnother(undo, repository);
}

/** Notes of git's last command are of no use later, and may be gone. */
function canReturn({ record: { contents } }: Undo, { file, before }: OwnChange): boolean {
  if (before && AN_OBJECT.test(file)) contents.keepTime(before);
  return !before || contents.isHeld(before) || STATE.test(file) || AN_OBJECT.test(file);
}

/** All as it was before the first of these changes, in place of whatever is there now. */
function returning(undo: Undo, folder: string, changes: readonly OwnChange[], to = folder): Choice {
  const firsts = new Set(new Map(changes.toReversed().map((change) => [change.file, change])).values());
  return (change) => {
    const file = to + change.file.slice(folder.length);
    undo.picture.delete(file);
    return firsts.has(change) && canReturn(undo, change) ? { ...change, file, after: null, isFetched: false } : null;
  };
}

/** Where the steps deleted it, moved it away or put another in its place. A folder alone may only seem to be another. */
function removalsOf({ folder, changes }: Repository): OwnChange[] {
  const went = changes.filter(({ before, after }) => before && !(after && identityOf(before) === identityOf(after)));
  const emptied = new Set(went.flatMap(({ file, step }) => (file === `${folder}/config` ? step : [])));
  return went.filter(({ file, step, before }) => file === folder && (emptied.has(step) || !isFolder(before!)));
}

/** For one that the steps made, moved, deleted or put in the place of another. */
function ofAnother(undo: Undo, repository: Repository): Verdict {
  const { folder, changes, commits } = repository;
  const is = undo.record.now.get(folder);
  const itself = changes.filter(({ file }) => file === folder);
  const [first, last] = [itself[0], itself.at(-1)];
  // Somebody else deleted it, or put another in its place.
  if (!first || !last) return { take: nothing };
  const isFetched = itself.some((change) => change.isFetched);
  if (is && !first.before && isFetched) return { take: nothing, stayed: folder };

  const removals = removalsOf(repository).filter(({ before }) => !is || identityOf(before!) !== identityOf(is));
  const stays = is !== undefined && holdsMore(undo, repository, is, last, removals.at(-1));
  if (!stays) for (const file of undo.record.now.keys()) if (`${file}/`.startsWith(`${folder}/`)) undo.picture.delete(file);

  const formers = formersOf(undo, repository, removals, first.before !== null, isFetched);
  const latest = formers.at(-1);
  const isProjectMade = !first.before && commits.length > 0 && undo.all.some(({ file, before }) => !before && file !== folder && file === projectOf(folder));
  if (stays && !latest) return { take: nothing, history: projectOf(folder), ...(isProjectMade && { files: nothing }) };
  if (!latest) return { take: nothing };

  const returned = returnFormers(undo, folder, formers, !stays, first.time);
  if (stays) return returned;
  const files: Choice = (change) => (change.step === latest.step ? change : null);
  return { ...returned, ...(isFetched && { stayed: folder }), ...(isProjectMade && latest.wasUsed && { files }) };
}

/** Whether the one that is there now holds more than the steps' own work. */
function holdsMore(undo: Undo, { folder, changes, uses }: Repository, is: Look, last: OwnChange, removal?: OwnChange): boolean {
  if (uses.some((id) => id > (removal?.step.to ?? 0))) return true;
  const isMoved = undo.all.some(({ file, before }) => file !== folder && before && identityOf(before) === identityOf(is));
  if (isMoved) return hasCommitted(undo, changes);
  // Worktrees would be left without their history.
  return !last.isNamed && [...undo.record.now.keys()].some((file) => file.startsWith(`${folder}/worktrees/`));
}

/** One that the steps removed, and that has to return. */
interface Former {
  /** That removed it. */
  step: Span;
  /** Others worked with it. */
  wasUsed: boolean;
  /** To be taken back. */
  changes: OwnChange[];
}

/** The earliest first. What the steps made themselves and nobody else worked with needn't return. */
function formersOf(undo: Undo, { changes, uses }: Repository, removals: readonly OwnChange[], wasThere: boolean, isFetched: boolean): Former[] {
  return removals.flatMap(({ step }, place) => {
    const since = removals[place - 1]?.step.to ?? 0;
    const wasUsed = isFetched || uses.some((id) => id > since && id <= step.to);
    if (!wasUsed && !(wasThere && place === 0)) return [];
    const all = changes.filter(({ step: { to } }) => to > since && to <= step.to);
    // What was committed before it was deleted returns, too.
    const isWhole = wasUsed || hasCommitted(undo, all);
    return { step, wasUsed, changes: isWhole ? all.filter((change) => change.step === step) : all };
  });
}

/** The latest takes its place where that is free; the others come beside it. `since`: when the steps first changed one, in the record's time. */
function returnFormers(undo: Undo, folder: string, formers: readonly Former[], isFree: boolean, since: number): Verdict {
  const { now, batches } = undo.record;
  const touched = new Set(batches.flatMap(({ id, changes }) => (id < since ? [] : changes.map(([file]) => file))));
  const asides: Aside[] = [];
  const choices = formers.toReversed().map(({ changes }, place) => {
    if (isFree && place === 0) return returning(undo, folder, changes);
    const name = freeName(folder, (file) => now.has(file) || asides.some((aside) => aside.name === file));
    asides.push({ file: folder, name });
    // Both have what nobody touched: a clone shares its objects with the one that it was made of.
    for (const [file, look] of now) if (file.startsWith(`${folder}/`) && !touched.has(file)) undo.picture.set(name + file.slice(folder.length), look);
    return returning(undo, folder, changes, name);
  });
  return { take: (change) => choices.reduce<OwnChange | null>((found, choice) => found ?? choice(change), null), asides };
}

/** For one that was there before and still is. */
function ofTheSame(undo: Undo, repository: Repository): Verdict {
  const { folder, changes, uses } = repository;
  const hasWorked = changes.some((change) => WORK.test(nameIn(folder, change)));
  return hasWorked && (uses.length > 0 || hasTreeOutside(undo, repository) || hasCommitted(undo, changes))
    ? { ...onlyDeleted(undo, repository), history: projectOf(folder) }
    : { take: likeFiles(undo, repository, hasWorked) };
}

/** Whether the steps made a worktree outside the folder: it doesn't go back, and needs its repository. */
function hasTreeOutside({ record: { root } }: Undo, { folder, changes }: Repository): boolean {
  return changes.some((change) => {
    const tree = !change.before && TREE.test(nameIn(folder, change)) && textIn(join(root, change.file)).trim();
    return tree && !isWithin(tree, root) && statsOf(tree) !== null;
  });
}

const nameIn = (folder: string, { file }: OwnChange) => file.slice(folder.length + 1);

/** How the steps left each file. */
const lastsOf = (changes: readonly OwnChange[]) => new Map(changes.map(({ file, after }) => [file, after]));

/** What the steps deleted, and nobody has made anew. */
function isMissing(undo: Undo, lasts: ReadonlyMap<string, Look | null>, change: OwnChange): boolean {
  return change.before !== null && !undo.record.now.has(change.file) && !lasts.get(change.file) && canReturn(undo, change);
}

/** Whether the steps left one branch as it was, and are on another. */
function canSwitchBack({ record: { root, contents } }: Undo, folder: string, changes: readonly OwnChange[]): boolean {
  const formerOf = (name: string) => changes.find(({ file }) => file === `${folder}/${name}`)?.before;
  const [head, index] = [formerOf('HEAD'), formerOf('index')];
  const branch = head && /^ref: (\S+)/.exec(contents.bytes(head)?.toString() ?? '')?.[1];
  const isOnBranch = textIn(join(root, folder, 'HEAD')).startsWith('ref: ');
  return Boolean(branch && isOnBranch && index && contents.isHeld(index)) && !changes.some(({ file }) => file === `${folder}/${branch}`);
}

/** The history stays; deleted files return where it still lacks them. */
function onlyDeleted(undo: Undo, repository: Repository): Verdict {
  const { folder, changes, uses } = repository;
  const { record, picture } = undo;
  const lasts = lastsOf(changes);
  // Commits on another branch stay there, while the folder returns to the branch that it was on.
  const switchesBack = !uses.length && canSwitchBack(undo, folder, changes);
  const former = returning(undo, folder, changes);
  /** The last of each file: it returns as it was then. */
  const removals = new Map(changes.flatMap((change) => (change.before && !change.after ? [[change.file, change]] : [])));
  const { returned, asides, lost } = returnRefs(record, picture, folder, changes);
  const isBranch = (file: string) => !(refOf(record, folder, file)?.name ?? 'HEAD').endsWith('HEAD');
  const take: Choice = (change) => {
    const name = nameIn(folder, change);
    if (UNDERWAY.test(name)) return null;
    if (switchesBack && (name === 'HEAD' || name === 'index')) return former(change);
    if (SET_UP.test(name)) return change;
    if (removals.get(change.file) !== change || isBranch(change.file)) return null;
    const isOthers = LOG.test(name) && !returned.has(change.file.replace('/logs/', '/'));
    return !isOthers && isMissing(undo, lasts, change) && record.contents.isHeld(change.before!) ? change : null;
  };
  return { take, asides, lost };
}

/** Null where nobody knows any more. */
function stagedAt({ record: { root, contents } }: Undo, folder: string, index: Look): Staged[] | null {
  const idLength = /objectformat\s*=\s*sha256/i.test(textIn(join(root, folder, 'config'))) ? 32 : 20;
  const bytes = contents.bytes(index);
  return bytes && stagedIn(bytes, idLength);
}

function isStagedAlike(undo: Undo, folder: string, last: Look | null | undefined, is: Look): boolean {
  const [one, other] = [last, is].map((index) => index && stagedAt(undo, folder, index));
  return one?.length === other?.length && one?.every(({ version }, place) => version === other![place]!.version) === true;
}

/** What others staged between the steps or after them, and then changed or deleted: it is nowhere but in the index. */
function stagedSince(undo: Undo, { folder, home }: Repository): { file: string; item: Item | null }[] {
  const { root, now } = undo.record;
  const git = IS_TREE.test(home) ? dirname(dirname(home)) : home;
  const project = projectOf(folder);
  const isIndex = ({ file }: OwnChange) => file === `${home}/index`;
  const is = now.get(`${home}/index`);
  const versionsAt = (index: Look | null | undefined) => new Set(index && stagedAt(undo, git, index)?.map(({ version }) => version));
  const former = versionsAt(undo.all.find(isIndex)?.before);
  const changed = (is ? (stagedAt(undo, git, is) ?? []) : []).flatMap(({ file: name, version, id, mode, size, time }) => {
    const file = slashes(join(project, name));
    const present = now.get(file);
    const item = { ...NEW_FILE, inode: 0, mode };
    if (former.has(version) || !isFile(item) || (present?.size === size && Math.trunc(present.time / 1000) === time)) return [];
    // Whoever made the index may have written anything into it.
    const isFiles = name !== '' && isWithin(join(root, file), join(root, project)) && !isInGit(folded(`${file}/`));
    return isFiles ? { file, version, id, item } : [];
  });
  if (!changed.length) return [];

  const own = undo.since().filter(isIndex);
  /** How a step found the index, but the one before it hadn't left it. */
  const others = own.flatMap(({ after }, place) => {
    const next = place + 1 < own.length ? own[place + 1]!.before : is;
    if (!next || (after && versionOf(after) === versionOf(next))) return [];
    const left = versionsAt(after);
    return [...versionsAt(next)].filter((version) => !left.has(version));
  });
  return changed.flatMap(({ file, version, id, item }) => {
    if (!others.includes(version)) return [];
    const text = objectIn(join(root, git), id);
    return { file, item: text === null ? null : { ...item, text } };
  });
}

/** Nobody committed anything: HEAD, index and branches go back. */
function likeFiles(undo: Undo, { folder, changes, uses }: Repository, hasWorked: boolean): Choice {
  const { now, contents } = undo.record;
  const lasts = lastsOf(changes);
  const former = returning(undo, folder, changes);
  /** Submodules among them, which go with their objects. */
  const made = new Set<string | undefined>(changes.flatMap((change) => (change.before ? [] : nameIn(folder, change))));
  return (change) => {
    const { file, before, after } = change;
    const name = nameIn(folder, change);
    const objects = OBJECTS.exec(name);
    // Objects are never removed: others may need them by now.
    if (objects && !made.has(objects[1])) return isMissing(undo, lasts, change) ? change : null;
    const [last, is] = [lasts.get(file), now.get(file)];
    const isChangedSince = is !== undefined && !(last && contents.isSame(last, is));
    // Git writes it anew whenever somebody looks; it belongs to the HEAD that goes back.
    if (INDEX.test(name) && before) return hasWorked || !isChangedSince || isStagedAlike(undo, folder, last, is) ? former(change) : null;
    // Git may have packed a branch, and written it anew with later commits.
    if ((FETCHED.test(name) || BRANCH.test(file)) && isChangedSince) return null;
    // Commits of others may lead to where the history was cut off.
    if (name === 'shallow' && uses.length) return null;
    const isNote = before !== null && after !== null && !(STATE.test(name) && contents.isHeld(before));
    return isNote ? null : change;
  };
}
