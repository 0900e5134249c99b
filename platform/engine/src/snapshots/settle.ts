/** The second step of an undo: what is kept gets a place, and what can't return leaves what is there. */
import { parse } from 'node:path';
import type { Contents } from './contents';
import { identityOf, isFile, isFolder, isLink, type Look, lookAt, statsOf, versionOf } from './look';
import type { OwnChange } from './own-changes';
import type { Record } from './record';
import { type Item, isSame, type Kept, type Picture } from './take-back';

/** A version of somebody else, and the name it has now. */
export interface Aside {
  file: string;
  name: string;
}

export interface Settled {
  asides: Aside[];
  /** Nobody has their content any more. */
  lost: string[];
  /** Made by the steps, perhaps: somebody went on with them, or they are older. */
  stayed: string[];
  /** Files that are no other names of those that return. */
  apart: Set<string>;
}

export const folderOf = (file: string) => file.slice(0, Math.max(0, file.lastIndexOf('/')));

/** In bytes, on most disks. */
const LONGEST_NAME = 255;

/** "report.md" makes room as "report (before undo).md". */
export function freeName(path: string, isTaken: (path: string) => boolean): string {
  const { dir, name, ext } = parse(path);
  const named = (number: number) => {
    const end = ` (before undo)${number > 1 ? ` ${number}` : ''}${ext}`;
    const letters = [...name];
    while (letters.length > 1 && Buffer.byteLength(letters.join('') + end) > LONGEST_NAME) letters.pop();
    return `${dir && dir !== '/' ? `${dir}/` : dir}${letters.join('')}${end}`;
  };
  let number = 1;
  while (isTaken(named(number))) number++;
  return named(number);
}

/** Tells whether the picture holds the same content anywhere. */
function createHolds(contents: Contents, picture: Picture) {
  const keyOf = (item: Item) => item.to ?? contents.hashOf(item) ?? versionOf(item);
  const keys = new Set([...picture.values()].flatMap((item) => (isFolder(item) || item.text !== undefined ? [] : keyOf(item))));
  return { add: (item: Item) => keys.add(keyOf(item)), has: (item: Item) => keys.has(keyOf(item)) };
}

export function settle({ root, now, contents }: Record, picture: Picture, kept: readonly Kept[], changes: readonly OwnChange[]): Settled {
  const at = (file: string) => `${root}/${file}`;
  const settled: Settled = { asides: [], lost: [], stayed: [], apart: new Set() };
  const isTaken = (file: string) => picture.has(file) || now.has(file) || statsOf(at(file)) !== null;
  const setAside = (file: string, item: Item) => {
    const name = freeName(file, isTaken);
    picture.set(name, item);
    settled.asides.push({ file, name });
    settled.apart.add(name);
  };

  const placed = [...picture].filter(([file, item]) => item !== now.get(file));
  const versions = new Map<string, string>();
  const inodes = new Set([...placed.map(([, item]) => item), ...kept.map(({ item }) => item)].map(({ inode }) => inode));
  for (const [file, look] of now) if (isFile(look) && inodes.has(look.inode)) versions.set(versionOf(look), file);
  const isHeld = (item: Item) => item.text !== undefined || contents.isHeld(item) || versions.has(versionOf(item));
  const giveUp = (file: string, item: Item) => {
    settled.lost.push(file);
    picture.delete(file);
    // Neither what is there instead may go, nor what was to come from elsewhere.
    for (const left of [file, versions.get(versionOf(item))]) {
      const look = left === undefined ? undefined : now.get(left);
      if (look && !isFolder(look) && !picture.has(left!)) picture.set(left!, look);
    }
  };
  for (const [file, item] of placed) {
    if (isHeld(item)) continue;
    const is = now.get(file);
    if (is && isSame(contents, is, item)) {
      picture.set(file, { ...is, mode: item.mode });
      continue;
    }
    giveUp(file, item);
    // Something wrote into it, and it was moved or deleted then: better as it was last than not at all.
    const isIt = (look: Look | null): look is Look => look !== null && isFile(look) && identityOf(look) === identityOf(item) && isHeld(look);
    if (picture.has(file) || kept.some((each) => isIt(each.item))) continue;
    const last = changes.flatMap(({ before, after }) => [before, after]).findLast(isIt);
    if (last) picture.set(file, last);
  }

  const holds = kept.length ? createHolds(contents, picture) : null;
  const isElsewhere = createElsewhere(root, now, contents);
  // The earliest first: later steps may have moved it on.
  for (const { file, item, isFetched, source } of kept.toReversed()) {
    if (isFetched && (holds!.has(item) || (source && holds!.has(source)) || isElsewhere(file, item))) continue;
    holds!.add(item);
    const there = picture.get(file);
    if (there && isSame(contents, there, item)) continue;
    if (!isHeld(item)) settled.lost.push(file);
    else if (there) setAside(file, item);
    else {
      picture.set(file, item);
      settled.stayed.push(file);
      settled.apart.add(file);
    }
  }

  const besides = new Map<string, string>();
  const setBeside = (link: string, file: string, item: Item) => {
    const beside = besides.get(link) ?? freeName(link, isTaken);
    besides.set(link, beside);
    const name = beside + file.slice(link.length);
    for (let folder = folderOf(name); folder.length >= beside.length; folder = folderOf(folder)) picture.set(folder, NEW_FOLDER);
    picture.set(name, item);
    settled.asides.push({ file, name });
  };
  // Folders before what is in them.
  for (const [file, item] of [...picture].sort(([a], [b]) => a.length - b.length)) {
    const added: string[] = [];
    for (let folder = folderOf(file); file !== '' && picture.get(file) === item; folder = folderOf(folder)) {
      const there = picture.get(folder);
      if (there && isFolder(there)) break;
      const present = now.get(folder) ?? lookAt(at(folder));
      if (present && isLink(present) && there === now.get(folder)) {
        // Never through a link: what lies behind it is none of this folder's.
        for (const each of [file, ...added]) picture.delete(each);
        if (!isFolder(item)) setBeside(folder, file, item);
        break;
      }
      if (there) setAside(folder, there);
      picture.set(folder, present && isFolder(present) ? present : NEW_FOLDER);
      added.push(folder);
      if (folder === '') break;
    }
  }
  return settled;
}

const NEW_FOLDER: Look = { mode: 0o040755, size: 0, time: 0, born: 0, changed: 0, inode: 0 };

/** Tells whether files have names outside the folder, besides the second names that we gave them. */
function createElsewhere(root: string, now: ReadonlyMap<string, Look>, { linked }: Contents) {
  let names: Map<string, number> | undefined;
  const count = () => {
    names = new Map();
    for (const identity of [...[...now.values()].map(identityOf), ...[...linked].map((version) => version.split('-', 2).join('-'))])
      names.set(identity, (names.get(identity) ?? 0) + 1);
    return names;
  };
  return (file: string, item: Item) => {
    const is = now.get(file);
    if (!is || !isFile(is) || identityOf(is) !== identityOf(item)) return false;
    return (statsOf(`${root}/${file}`)?.nlink ?? 1) > ((names ?? count()).get(identityOf(item)) ?? 0);
  };
}
