/**
 * The first step of an undo: in a picture of the folder, the steps' changes are taken back, the latest first. Whatever
 * somebody else may have a part in is kept.
 */
import { parse } from 'node:path';
import { diff3Merge } from 'node-diff3';
import type { Contents } from './contents';
import { isMade } from './ignored';
import { isFile, isFolder, isLink, type Look, rights, versionOf } from './look';
import type { Deleted, OwnChange } from './own-changes';
import { folded } from './record';

/** What a place holds; `text`: instead of what the file held when it looked so. */
export type Item = Look & { text?: string };
export type Picture = Map<string, Item>;

export interface Kept {
  file: string;
  item: Item;
  /** Needed only as long as the folder doesn't hold it elsewhere. */
  isFetched: boolean;
  /** It is a copy of this one, or made of it. */
  source?: Look;
}

const LARGEST_TEXT = 512 * 1024;

/** Each byte is one character, so that any encoding returns as it was. Null for what is no text. */
function textOf(contents: Contents, item: Item): string | null {
  if (item.text !== undefined) return item.text;
  const bytes = isFile(item) && item.size <= LARGEST_TEXT ? contents.bytes(item) : null;
  return bytes && !bytes.includes(0) ? bytes.toString('latin1') : null;
}

export function isSame(contents: Contents, a: Item | null, b: Item | null): boolean {
  if (!a || !b) return a === b;
  return a.text === undefined && b.text === undefined ? contents.isSame(a, b) : textOf(contents, a) === textOf(contents, b);
}

/** The text before a step, with what others wrote after it; null when both touch the same lines, or it is no text. */
function merged(contents: Contents, { before, after }: OwnChange, is: Item): string | null {
  const [present, base, former] = [is, after, before].map((item) => (item ? (textOf(contents, item)?.split('\n') ?? null) : null));
  if (!present || !base || !former) return null;
  const pieces = diff3Merge(present, base, former);
  return pieces.some(({ conflict }) => conflict) ? null : pieces.flatMap(({ ok }) => ok ?? []).join('\n');
}

/** Rights that somebody changed since stay. */
function withRights(item: Item, { after }: OwnChange, is: Item | undefined): Item {
  const isLeft = !is || !after || isFolder(is) !== isFolder(item) || isLink(is) !== isLink(item) || rights(is) === rights(after);
  return isLeft ? item : { ...item, mode: item.mode - rights(item) + rights(is) };
}

const nameOf = (file: string) => folded(parse(file).name);

/**
 * Tells which of these a file is a copy of, by the size where nobody knows what they held; or made of, by the name: so
 * "letter.pdf" comes of "letter.docx", and "photos.zip" of a folder.
 */
function sourcesAmong(contents: Contents, changes: readonly OwnChange[], deleted: readonly Deleted[]): (change: OwnChange) => Look | undefined {
  const made = new Set(changes.flatMap(({ after, isFetched }) => (after && !isFetched ? versionOf(after) : [])));
  const gone = deleted.filter(([, look]) => !made.has(versionOf(look)));
  const held = new Map(gone.flatMap(([, look]) => (look.size ? [[contents.hashOf(look) ?? look.size, look] as const] : [])));
  const named = new Map(gone.flatMap(([file, look]) => (isMade(file) || isLink(look) ? [] : [[nameOf(file), look] as const])));
  return ({ file, before, after, isFetched }) => {
    if (!gone.length || !after || !isFile(after)) return;
    return held.get(contents.hashOf(after) ?? '') ?? held.get(after.size) ?? (before || isFetched ? undefined : named.get(nameOf(file)));
  };
}

export function takeBack(contents: Contents, picture: Picture, changes: readonly OwnChange[], deleted: readonly Deleted[] = []): Kept[] {
  const kept: Kept[] = [];
  const sources = sourcesAmong(contents, changes, deleted);
  for (const change of changes.toReversed()) {
    const { file, before, after, isShared, isFetched } = change;
    const is = picture.get(file);
    const isLeft = !is || isSame(contents, is, after);
    if (before && after && isSame(contents, before, after)) {
      // Only rights, or which other names the file has.
      if (is) picture.set(file, withRights(isLeft ? before : { ...is, mode: is.mode - rights(is) + rights(before) }, change, is));
      continue;
    }
    const text = is && before && !isLeft && !isShared && !isFetched ? merged(contents, change, is) : null;
    const source = is && isLeft ? sources(change) : undefined;
    if (is && !isFolder(is) && text === null && (!isLeft || isShared || isFetched || source))
      kept.push({ file, item: is, isFetched: isLeft && !isShared, ...(source && { source }) });
    if (before) picture.set(file, withRights(text === null ? before : { ...before, text }, change, is));
    else picture.delete(file);
  }
  return kept;
}
