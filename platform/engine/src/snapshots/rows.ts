/** What changes, and what an undo would change, as lists for people. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WireDiff } from '@agent-vantle/contract/wire';
import { fileChange } from '../tools/file-change';
import { decode } from '../tools/text-file';
import { createIgnored } from './ignored';
import { isFile, isFolder, type Look, pause, versionOf } from './look';
import { onDisk } from './names';
import { ownChanges, type Span, tracesOf } from './own-changes';
import { gitOf, isInGit, type Record } from './record';
import type { Plan } from './undo-plan';

/**
 * In bytes. A file of exactly this size is still read; a larger one gets a row without counts or
 * patch.
 */
const LARGEST_TEXT = 1024 * 1024;
/** Lines are counted in so many files; nobody reads on. */
const MOST_COUNTED = 500;

/**
 * One path on both sides of a change, where null means that nothing is there. With `from` the row
 * counts as a move, whatever the looks say; `text` is used as the new content instead of what is
 * stored or on disk.
 */
export interface Pair {
  file: string;
  before: Look | null;
  after: Look | null;
  from?: string;
  text?: string;
}

const statusOf = ({ before, after }: Pair): WireDiff['status'] => (!before ? 'added' : after ? 'modified' : 'deleted');

export async function rowsOf({ contents, root }: Record, pairs: readonly Pair[], withPatches = false): Promise<WireDiff[]> {
  const rows: WireDiff[] = [];
  // Null stands for an absent file and is compared as such; undefined means that the content can't
  // be shown, which leads to a plain row.
  const textOf = (file: string, look: Look | null) => {
    if (!look) return null;
    if (!isFile(look) || look.size > LARGEST_TEXT) return undefined;
    const read = () => {
      try {
        return readFileSync(onDisk(join(root, file)));
      } catch {
        return null; // gone meanwhile
      }
    };
    const bytes = contents.bytes(look) ?? read();
    // A file that vanished ends as undefined here, not null, or it would be counted as if it had
    // never existed.
    return (bytes && decode(bytes)?.text) ?? undefined;
  };
  for (const pair of pairs) {
    const { file, from, before, after, text } = pair;
    const plain: WireDiff = { file, ...(from ? { from, status: 'moved' } : { status: statusOf(pair) }), additions: 0, deletions: 0, patch: '' };
    // The empty list leaves both sides undefined, so moves and whatever follows the first 500 rows
    // stay plain and nothing is read for them.
    const [old, now] = from || rows.length >= MOST_COUNTED ? [] : [textOf(file, before), text ?? textOf(file, after)];
    if (old === undefined || now === undefined) rows.push(plain);
    else {
      const { additions, deletions, patch } = fileChange(file, old, now);
      rows.push({ ...plain, additions, deletions, patch: withPatches ? patch : '' });
    }
    await pause();
  }
  return rows.sort((a, b) => (a.file < b.file ? -1 : 1));
}

/** The files of a repository count as one. */
export function rowsOfPlan(record: Record, { takes, puts: all, rights, madeFolders, goneFolders, asides }: Plan): Promise<WireDiff[]> {
  // The slash on both ends matches the aside itself and what lies in it, but no neighbour: "a"
  // covers "a" and "a/b", not "ab".
  const puts = all.filter(({ file }) => !asides.some(({ name }) => `${file}/`.startsWith(`${name}/`)));
  // A take at one of these paths is no deletion: something else comes there, or its content lives
  // on under another name.
  const placed = new Set([...puts.flatMap(({ file, from }) => [file, from ?? file]), ...asides.map(({ file }) => file)]);
  const taken = new Map(takes.map(({ file, now }) => [file, now]));
  const pairs: Pair[] = [
    ...takes.flatMap(({ file, now }) => (placed.has(file) ? [] : { file, before: now, after: null })),
    ...puts.map(({ file, look, from, text }) => ({ file, before: taken.get(file) ?? null, after: look, from, text })),
    ...rights.flatMap(({ file }) => {
      // Only the rights change, so the same look on both sides makes the row "modified".
      const look = record.now.get(file);
      return look && !isFolder(look) ? { file, before: look, after: look } : [];
    }),
  ];
  // Git writes its index anew whenever somebody looks.
  const repositories = new Set(pairs.flatMap(({ file }) => (isInGit(file) && !file.endsWith('/index') ? gitOf(file) : [])));
  // Any look would do for a repository, as only its presence decides the status. A folder is no
  // file, so its text is never read.
  const folder = record.now.get('') ?? null;
  const named = [...repositories].map((file) => ({
    file,
    before: goneFolders.some((gone) => gone.folder === file) ? null : folder,
    after: madeFolders.includes(file) ? null : folder,
  }));
  return rowsOf(record, [...pairs.filter(({ file }) => !isInGit(file)), ...named]);
}

/** What has become of files since a chat's steps first changed them; one that only went elsewhere was moved. */
export function changesSince(record: Record, chat: string, spans: readonly Span[], withPatches: boolean) {
  const { contents, now, root } = record;
  const isIgnored = createIgnored(root);
  const pairs: Pair[] = [];
  for (const [file, { was: before, isNamed }] of tracesOf(ownChanges(record, chat, spans))) {
    const after = now.get(file) ?? null;
    const isFolders = [before, after].every((look) => !look || isFolder(look));
    // A file that was made and removed again has null on both sides and counts as the same; a
    // change of mode alone doesn't.
    const isSame = before && after ? contents.isSame(before, after) && before.mode === after.mode : before === after;
    if (!isFolders && !isSame && (isNamed || !isIgnored(file))) pairs.push({ file, before, after });
  }
  const keyOf = (look: Look) => contents.hashOf(look) ?? versionOf(look);
  // Where several deleted files share their content, the last one stays in the map.
  const gone = new Map(pairs.flatMap(({ file, before, after }) => (before && !after ? [[keyOf(before), file] as const] : [])));
  const moved = new Set<string>();
  const joined = pairs.map((pair) => {
    const from = !pair.before && pair.after ? gone.get(keyOf(pair.after)) : undefined;
    // Each deleted file explains one move. If "a" went and "b" and "c" have its content, the first
    // is moved from "a" and the other is added.
    if (!from || moved.has(from)) return pair;
    moved.add(from);
    return { ...pair, from };
  });
  // The row of a move already tells that its source went, so the source's own deletion is dropped.
  return rowsOf(
    record,
    joined.filter(({ file, after }) => after || !moved.has(file)),
    withPatches,
  );
}
