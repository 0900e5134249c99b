/** The third step of an undo: what has to be done so that the folder looks like the picture. */
import type { Contents } from './contents';
import { identityOf, isFile, isFolder, type Look, rights, versionOf } from './look';
import { type Item, isSame, type Picture } from './take-back';

export interface Put {
  file: string;
  look: Look;
  text?: string;
  /** A taken file that only moves. */
  from?: string;
  /** All names of one file have the same. */
  group: string;
}

export interface Moves {
  /** Files that leave their place: they go, make room, or move. */
  takes: { file: string; now: Look }[];
  /** What comes there: a file that was taken elsewhere, a text, or what a file held. */
  puts: Put[];
  madeFolders: string[];
  goneFolders: { folder: string; mode: number }[];
  rights: { file: string; mode: number; now: number }[];
  /** Where a file that is there already has one of its names. */
  present: Map<string, string>;
}

/** `apart`: files that are no other names of those that return. */
export function compare(contents: Contents, now: ReadonlyMap<string, Look>, picture: Picture, apart: ReadonlySet<string>): Moves {
  const moves: Moves = { takes: [], puts: [], madeFolders: [], goneFolders: [], rights: [], present: new Map() };
  const { takes, puts, present } = moves;
  const groupOf = (file: string, item: Item) => `${apart.has(file) ? file : ''}/${identityOf(item)}/${item.text ?? contents.hashOf(item) ?? versionOf(item)}`;

  const changed = [...picture].filter(([file, item]) => item !== now.get(file));
  /** Files on disk, and as which of those in the picture they stay. */
  const owners = new Map<string, string>();
  const stay = (file: string, item: Item, look: Look) => {
    const group = groupOf(file, item);
    if (!present.has(group)) present.set(group, file);
    if (!owners.has(identityOf(look))) owners.set(identityOf(look), group);
  };
  const inodes = new Set(changed.flatMap(([file, { inode }]) => [inode, now.get(file)?.inode]));
  for (const [file, look] of now) if (isFile(look) && inodes.has(look.inode) && picture.get(file) === look) stay(file, look, look);

  // All names of a file have the same rights: those under which nobody changes it decide.
  const fixed = new Set(owners.keys());
  const allow = (file: string, item: Item, look: Look) => {
    if (rights(look) !== rights(item) && !fixed.has(identityOf(look))) moves.rights.push({ file, mode: rights(item), now: rights(look) });
  };

  const stays = (file: string, item: Item, look: Look) => {
    if (!isFile(item)) return true;
    const group = groupOf(file, item);
    const twin = present.get(group);
    if (twin !== undefined ? identityOf(now.get(twin)!) !== identityOf(look) : (owners.get(identityOf(look)) ?? group) !== group) return false;
    stay(file, item, look);
    return true;
  };
  const wanted: [string, Item][] = [];
  // Files that are the very same before those that only hold the same.
  const isVery = ([file, item]: [string, Item]) => Number(identityOf(now.get(file) ?? item) === identityOf(item));
  for (const [file, item] of changed.sort((a, b) => isVery(b) - isVery(a))) {
    const look = now.get(file);
    if (isFolder(item)) {
      if (!look || !isFolder(look)) moves.goneFolders.push({ folder: file, mode: rights(item) });
    } else if (!look || !isSame(contents, look, item) || !stays(file, item, look)) {
      wanted.push([file, item]);
      continue;
    }
    if (look && isFolder(look) === isFolder(item) && !item.to) allow(file, item, look);
  }

  const placed = new Set(wanted.map(([file]) => file));
  const free = new Map<string, { file: string; now: Look }>();
  for (const [file, look] of now) {
    const item = picture.get(file);
    if (item && !placed.has(file) && isFolder(item) === isFolder(look)) continue;
    if (isFolder(look)) moves.madeFolders.push(file);
    else {
      takes.push({ file, now: look });
      free.set(versionOf(look), { file, now: look });
    }
  }
  const begun = new Set(present.keys());
  for (const [file, item] of wanted) {
    const { text, ...look } = item;
    const group = groupOf(file, item);
    const source = text === undefined && !begun.has(group) ? free.get(versionOf(look)) : undefined;
    free.delete(source ? versionOf(look) : '');
    begun.add(group);
    puts.push({ file, look, group, ...(text !== undefined && { text }), ...(source && { from: source.file }) });
    if (source && !item.to) allow(file, item, source.now);
  }
  return moves;
}
