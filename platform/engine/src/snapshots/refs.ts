/**
 * Branches and tags in an undo that leaves a repository's history. Those that the steps deleted return, and each commit that
 * one of them stood for before still has a name: where it is in no other's history, it gets one of its own.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { inflateSync } from 'node:zlib';
import { isFile, type Look } from './look';
import type { OwnChange } from './own-changes';
import { folded, type Record } from './record';
import type { Aside } from './settle';
import type { Picture } from './take-back';

/** Within a repository's folder; submodules have their own there. */
const REF = /^((?:modules\/.+?\/)?)((?:worktrees\/[^/]+\/)?HEAD|packed-refs|refs\/.+|logs\/refs\/stash)$/;
const STASH = 'refs/stash';
const STASHES = 'logs/refs/stash';
const ID = /^[0-9a-f]{40,}$/;
/** How git's logs tell that the former commit is in the history of the new one. */
const GROWTH = /^(?:commit(?! \(amend)|cherry-pick|revert|am\b|(?:merge|pull|fetch)[^:]*: (?:fast-forward|merge made))/i;
/** In bytes: git and we add to it. */
const LONGEST_NAME = 200;

/** The git folder that a branch or the list of packed ones lies in, and its name there; null for all other files. */
export function refOf({ now }: Record, folder: string, file: string): { git: string; name: string } | null {
  const [, inner = '', name] = REF.exec(file.slice(folder.length + 1)) ?? [];
  const git = `${folder}/${inner}`.replace(/\/$/, '');
  return name && now.has(`${git}/objects`) ? { git, name } : null;
}

function bytesIn(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch {
    return Buffer.alloc(0); // most repositories have none
  }
}

const listed = (text: string) => new Map([...text.matchAll(/^([0-9a-f]+) (.+)$/gm)].map(([, id, name]) => [name!, id!]));

/** Tells what was packed, and what a branch stood for, after a change of that number in the record. */
function createPast({ root, now, batches, contents }: Record, git: string, first: number) {
  const past = new Map<string, { id: number; before: Look | null }[]>();
  for (const { id, changes } of batches) {
    if (id < first) continue;
    for (const [file, before] of changes) if (file.startsWith(`${git}/`)) past.set(file, [...(past.get(file) ?? []), { id, before }]);
  }
  const nextOf = (name: string, time: number) => past.get(`${git}/${name}`)?.find(({ id }) => id > time);
  const textAt = (name: string, time: number, encoding?: BufferEncoding) => {
    const file = `${git}/${name}`;
    const next = nextOf(name, time);
    const look = next ? next.before : now.get(file);
    if (!look || !isFile(look)) return '';
    return (next ? contents.bytes(look) : bytesIn(join(root, file)))?.toString(encoding) ?? '';
  };
  /** By the change that ended each: it may be long, and stay the same for years. */
  const lists = new Map<ReturnType<typeof nextOf>, Map<string, string>>();
  const packedAt = (time: number) => {
    const next = nextOf('packed-refs', time);
    const list = lists.get(next) ?? listed(textAt('packed-refs', time));
    lists.set(next, list);
    return list;
  };
  return { textAt, packedAt, refAt: (name: string, time: number) => textAt(name, time).trim() || packedAt(time).get(name) };
}

type Past = ReturnType<typeof createPast>;
type RefChange = OwnChange & { name: string };

interface Former {
  name: string;
  /** A commit or tag, or the name of another branch. */
  target: string;
  isDeleted: boolean;
  /** The steps had set it themselves. */
  isOwn: boolean;
}

/** What the steps deleted or moved, the earliest first. */
function formersOf({ packedAt, refAt }: Past, changes: readonly RefChange[]): Former[] {
  const own = new Set<string>();
  const seen = new Set<string>();
  return changes.flatMap(({ name, time, isShared }) => {
    if (name === STASHES) return [];
    const [before, after] = [packedAt(time - 1), packedAt(time)];
    const names = name === 'packed-refs' ? [...before].flatMap(([ref, id]) => (after.get(ref) === id ? [] : ref)) : [name];
    return names.flatMap((name) => {
      const [target, later] = [refAt(name, time - 1), refAt(name, time)];
      if (target === later || name === STASH || seen.has(`${time} ${name}`)) return [];
      seen.add(`${time} ${name}`);
      const isOwn = own.has(`${name} ${target}`);
      if (later && !isShared) own.add(`${name} ${later}`);
      return target ? { name, target, isDeleted: !later, isOwn } : [];
    });
  });
}

/** In the record's time. */
const NOW = Number.POSITIVE_INFINITY;
export const NEW_FILE = { mode: 0o100644, size: 0, time: 0, born: 0, changed: 0 };
const objectOf = (git: string, id: string) => `${git}/objects/${id.slice(0, 2)}/${id.slice(2)}`;

/** Each byte is one character. Null where the object is packed or damaged. */
export function objectIn(git: string, id: string): string | null {
  try {
    const object = inflateSync(readFileSync(objectOf(git, id)));
    return object.toString('latin1', object.indexOf(0) + 1);
  } catch {
    return null;
  }
}

/** What a commit or tag names. */
function parentsIn(object: string): string[] {
  const [head = ''] = object.split('\n\n', 1);
  return [...head.matchAll(/^(?:parent|object) (\w+)$/gm)].map(([, id]) => id!);
}

/** Commits that others lead to, as git's logs and the commits themselves tell. Packed ones can't be read: one name too many does no harm. */
function createHistory(root: string, git: string, files: readonly string[]) {
  const formers = new Map<string, string[]>();
  for (const file of files.filter((file) => file.includes('/logs/'))) {
    for (const [, was, id, message] of bytesIn(join(root, file))
      .toString('latin1')
      .matchAll(/^(\w+) (\w+) .*\t(.*)$/gm)) {
      if (GROWTH.test(message!)) formers.set(id!, [...(formers.get(id!) ?? []), was!]);
    }
  }
  /** The nearest first: mostly it is one of these that is looked for. */
  const found = new Set<string>();
  const order: string[] = [];
  let next = 0;
  function add(id: string): void {
    if (found.has(id) || !ID.test(id)) return;
    found.add(id);
    order.push(id);
  }
  function has(wanted: string): boolean {
    for (; !found.has(wanted) && next < order.length; next++) {
      const id = order[next]!;
      for (const former of [...(formers.get(id) ?? []), ...parentsIn(objectIn(join(root, git), id) ?? '')]) add(former);
    }
    return found.has(wanted);
  }
  return { add, has };
}

/** Git can't have the branches "idea" and "idea/one" at once, and some disks take "Idea" for the same. */
function createNames(present: Iterable<string>) {
  const taken = new Set<string>();
  const folders = new Set<string>();
  const foldersOf = (ref: string) => [...ref.matchAll(/\//g)].map(({ index }) => ref.slice(0, index));
  function take(name: string): void {
    const ref = folded(name);
    taken.add(ref);
    for (const folder of foldersOf(ref)) folders.add(folder);
  }
  function isFree(name: string): boolean {
    const ref = folded(name);
    return !taken.has(ref) && !folders.has(ref) && !foldersOf(ref).some((folder) => taken.has(folder));
  }
  for (const name of present) take(name);
  return (name: string): string => {
    const [, kind = '', rest = ''] = /^(refs\/[^/]+\/)(.+)$/.exec(name) ?? [];
    const short = Buffer.from(rest.replaceAll('/', '-'))
      .subarray(0, LONGEST_NAME)
      .toString()
      .replace(/\ufffd+$/, '');
    let free = name;
    for (let number = 1; !isFree(free); number++) free = `${kind}${short}-before-undo${number > 1 ? `-${number}` : ''}`;
    take(free);
    return free;
  };
}

/** Tells whether a repository has a commit, or will have it again. */
function createHas({ root, now, contents }: Record, git: string, files: readonly string[], changes: readonly OwnChange[]) {
  const returning = changes.filter(({ file, before, after }) => before && !after && file.startsWith(`${git}/objects/`) && contents.isHeld(before));
  const names = new Set([...files, ...returning.map(({ file }) => file)]);
  let lists: Buffer[] | undefined;
  return (id: string) => {
    if (names.has(objectOf(git, id)) || now.has(`${git}/objects/info/alternates`)) return true;
    lists ??= [
      ...files.flatMap((file) => (file.endsWith('.idx') ? bytesIn(join(root, file)) : [])),
      ...returning.flatMap(({ file, before }) => (file.endsWith('.idx') ? (contents.bytes(before!) ?? []) : [])),
    ];
    return lists.some((list) => list.includes(id, 0, 'hex'));
  };
}

/** All stashes are in one log, the newest last. Those that the steps dropped return to their place in it. */
function returnStashes({ textAt }: Past, changes: readonly RefChange[], has: (id: string) => boolean): { log: string; last: string } | null {
  const stashesIn = (time: number) => new Map([...textAt(STASHES, time, 'latin1').matchAll(/^\w+ (\w+)( .*\n)/gm)].map(([, id, rest]) => [id!, rest!]));
  const present = stashesIn(NOW);
  const former = new Map<string, string>();
  const dropped = new Set<string>();
  for (const { time } of changes.filter(({ name }) => name === STASHES)) {
    const left = stashesIn(time);
    for (const [id, rest] of stashesIn(time - 1)) {
      former.set(id, rest);
      if (!left.has(id) && !present.has(id) && has(id)) dropped.add(id);
    }
  }
  if (!dropped.size) return null;
  const all = [...new Map([...former, ...present])].filter(([id]) => present.has(id) || dropped.has(id));
  // Each line begins with the stash before it.
  const log = all.map(([id, rest], index) => `${all[index - 1]?.[0] ?? '0'.repeat(id.length)} ${id}${rest}`).join('');
  return { log, last: all.at(-1)![0] };
}

interface Returned {
  /** The files of those that have their former names. */
  returned: Set<string>;
  /** Those that have new ones. */
  asides: Aside[];
  /** Those whose commits are gone. */
  lost: string[];
}

/** Puts them into the picture. */
export function returnRefs(record: Record, picture: Picture, folder: string, all: readonly OwnChange[]): Returned {
  const returned = new Set<string>();
  const asides: Aside[] = [];
  const lost: string[] = [];
  const repositories = new Map<string, RefChange[]>();
  for (const change of all) {
    const ref = refOf(record, folder, change.file);
    if (!ref) continue;
    const changes = repositories.get(ref.git) ?? [];
    changes.push({ ...change, name: ref.name });
    repositories.set(ref.git, changes);
  }
  const made = new Set(all.flatMap(({ file, before, isShared }) => (before || isShared ? [] : file)));
  for (const [git, changes] of repositories) {
    const past = createPast(record, git, changes[0]!.time);
    const formers = formersOf(past, changes);
    if (!formers.length && changes.every(({ name }) => name !== STASHES)) continue;
    const files = [...record.now.keys()].filter((file) => file.startsWith(`${git}/`));
    const names = files.flatMap((file) => (isFile(record.now.get(file)!) && refOf(record, git, file)?.git === git ? file.slice(git.length + 1) : []));
    const present = new Set([...past.packedAt(NOW).keys(), ...names.filter((name) => name.startsWith('refs/'))]);
    const freeName = createNames(present);
    const history = createHistory(record.root, git, files);
    for (const name of [...present, ...names]) history.add(past.refAt(name, NOW) ?? '');
    const has = createHas(record, git, files, all);
    const put = (name: string, text: string) => picture.set(`${git}/${name}`, { ...NEW_FILE, inode: -picture.size, text });
    const stashes = returnStashes(past, changes, has);
    if (stashes) {
      put(STASHES, stashes.log);
      put(STASH, `${stashes.last}\n`);
    }
    for (const { name, target, isDeleted, isOwn } of formers.toReversed()) {
      const isHead = !name.startsWith('refs/');
      const isMissing = isDeleted && !isOwn && !isHead && !present.has(name);
      // Remote branches are the server's, and a worktree returns with its own HEAD where there is no other.
      const isOthers = name.startsWith('refs/remotes/') || (isHead && isDeleted && !names.includes(name));
      // A tag stands for one commit, a branch for all that led to it.
      const isKept = name.startsWith('refs/tags/') ? isOwn || past.refAt(name, NOW) === target : made.has(objectOf(git, target)) || history.has(target);
      const isNameless = ID.test(target) && !isOthers && !isKept;
      if (!isMissing && !isNameless) continue;
      if (ID.test(target) && !has(target)) {
        lost.push(`${git}/${name}`);
        continue;
      }
      const place = freeName(isHead ? 'refs/heads/detached' : name);
      present.add(place);
      history.add(target);
      put(place, Buffer.from(`${target}\n`).toString('latin1'));
      if (place === name) returned.add(`${git}/${name}`);
      else asides.push({ file: `${git}/${name}`, name: `${git}/${place}` });
    }
  }
  return { returned, asides, lost };
}
