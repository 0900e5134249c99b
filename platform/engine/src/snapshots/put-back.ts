/**
 * Carries a plan out so that it can be taken back until it counts: nothing is written over or deleted, files only change
 * their places. What goes waits in a folder of its own, and a note tells every move before the first one is made.
 */
import { existsSync } from 'node:fs';
import { chmod, copyFile, link, mkdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { createJournal } from '../store/journal';
import { slashes } from '../tools/places';
import { carry, likeBefore } from './carry';
import type { Put } from './compare';
import { createContents } from './contents';
import { isClosed, isFile, type Look, lookAt, statsOf, versionOf } from './look';
import { namesIn, onDisk } from './names';
import { folded, type Record } from './record';
import { type Aside, folderOf, freeName } from './settle';
import type { Plan } from './undo-plan';

/** Tells whether something is still what was moved. */
interface Mark {
  size: number;
  time: number;
  inode: number;
}

type Allow = { allow: string; mode: number; former?: number };
type Act = ({ move: string; to: string } & Mark) | { drop: string; mode: number } | { make: string; mode: number } | Allow;
type Note = { chat: string; away: string } | Act;

/** Somebody wrote into a file just now: a new plan takes care of it. */
export class Outdated extends Error {
  constructor(readonly file: string) {
    super(`${file} has just changed.`);
  }
}

/** Where an undo keeps files when the record lies on another disk. */
export const AWAY = '.vantle-undo';

const noteOf = (place: string) => createJournal<Note>(join(place, 'undo.jsonl'));

/** Folders that are closed even to their owner are opened on the way to what changes. */
function openings({ takes, puts, madeFolders, goneFolders, rights }: Plan, { root, now }: Record): Required<Allow>[] {
  const folders = new Set(madeFolders);
  const changed = [...[...takes, ...puts, ...rights].map(({ file }) => file), ...madeFolders, ...goneFolders.map(({ folder }) => folder)];
  for (const file of changed) for (let folder = folderOf(file); !folders.has(folder); folder = folderOf(folder)) folders.add(folder);
  const closed = [...folders].filter((folder) => now.has(folder) && isClosed(join(root, folder)));
  return closed
    .sort((a, b) => a.length - b.length)
    .map((folder) => {
      const former = now.get(folder)!.mode & 0o7777;
      return { allow: join(root, folder), mode: former | 0o700, former };
    });
}

/** `opened`: folders that have to be closed again. */
export function actsOf({ takes, puts, madeFolders, goneFolders, rights }: Plan, { root, now }: Record, away: string, opened: Required<Allow>[] = []) {
  const at = (file: string) => join(root, file);
  const outOf = new Map(takes.map(({ file }, index) => [file, join(away, `out-${index}`)]));
  const acts: Act[] = takes.map(({ file, now: { size, time, inode } }) => ({ move: at(file), to: outOf.get(file)!, size, time, inode }));

  // Something may lie there that nobody records, such as a socket.
  const made = new Set(madeFolders);
  const isEmptied = (folder: string): boolean =>
    made.has(folder) && !isClosed(at(folder)) && namesIn(at(folder)).every((name) => outOf.has(`${folder}/${name}`) || isEmptied(`${folder}/${name}`));
  const dropped = new Set(madeFolders.filter(isEmptied));
  const modeOf = (folder: string) => (statsOf(at(folder))?.mode ?? 0o755) & 0o7777;
  for (const folder of [...dropped].sort((a, b) => b.length - a.length)) acts.push({ drop: at(folder), mode: modeOf(folder) });

  // Many disks take "Report" and "report" for the same.
  const going = new Map([...outOf.keys(), ...dropped].map((file) => [folded(file), statsOf(at(file))?.ino]));
  /** A link that goes still shows what lies behind it. */
  const isFree = (file: string): boolean => {
    const found = outOf.has(file) || dropped.has(file) ? null : statsOf(at(file));
    return !found || going.get(folded(file)) === found.ino || (file !== '' && isFree(folderOf(file)));
  };
  const asides: Aside[] = [];
  const planned = new Set(puts.map(({ file }) => folded(file)));
  const setAside = (file: string) => {
    const name = freeName(file, (path) => planned.has(folded(path)) || statsOf(at(path)) !== null);
    planned.add(folded(name));
    asides.push({ file, name });
    return at(name);
  };
  const makeRoom = (file: string) => acts.push({ move: at(file), to: setAside(file), ...markOf(at(file)) });
  const folders = goneFolders.filter(({ folder }) => isFree(folder) || !statsOf(at(folder))?.isDirectory()).sort((a, b) => a.folder.length - b.folder.length);
  for (const { folder } of folders) if (!isFree(folder)) makeRoom(folder);
  for (const { file } of puts) if (!isFree(file)) makeRoom(file);
  for (const { folder, mode } of folders) acts.push({ make: at(folder), mode });

  const names = [...folders.map(({ folder }) => folder), ...puts.map(({ file }) => file)];
  const isFolding = new Set(names.map(folded)).size < names.length && foldsNames(root, now);
  const placed = new Set(folders.map(({ folder }) => folded(folder)));
  for (const [index, { file, look, from }] of puts.entries()) {
    const to = isFolding && placed.has(folded(file)) ? setAside(file) : at(file);
    placed.add(folded(file));
    acts.push({ move: from ? outOf.get(from)! : join(away, `in-${index}`), to, size: look.size, time: look.time, inode: look.inode });
  }
  const allowed: Allow[] = [
    ...folders.map(({ folder, mode }) => ({ allow: at(folder), mode })),
    ...rights.map(({ file, mode }) => ({ allow: at(file), mode, former: modeOf(file) })),
  ];
  const known = new Set([...allowed.map(({ allow }) => allow), ...[...dropped].map(at)]);
  for (const { allow, mode, former } of opened) if (!known.has(allow)) allowed.push({ allow, mode: former, former: mode });
  // Folders after what is in them: they may be closed then.
  acts.push(...allowed.sort((a, b) => b.allow.length - a.allow.length));
  return { acts, asides };
}

/** Whether the disk finds files also by their names in capitals. */
const foldsNames = (root: string, now: ReadonlyMap<string, Look>) =>
  [...now].some(([file, { inode }]) => {
    const other = file === file.toUpperCase() ? file.toLowerCase() : file.toUpperCase();
    return other !== file && statsOf(join(root, other))?.ino === inode;
  });

function markOf(path: string): Mark {
  const found = statsOf(path);
  return { size: found?.size ?? 0, time: found?.mtimeMs ?? 0, inode: found?.ino ?? 0 };
}

async function carryOut(act: Act, root: string): Promise<void> {
  if ('move' in act) {
    if (statsOf(act.to)) throw new Outdated(slashes(relative(root, act.to)));
    await carry(act.move, act.to);
  } else if ('drop' in act) await rmdir(onDisk(act.drop));
  else if ('make' in act) await mkdir(onDisk(act.make), { recursive: true, mode: act.mode | 0o700 });
  else await chmod(onDisk(act.allow), act.mode);
}

/** Safe for acts that were never carried out, and where somebody went on meanwhile. */
async function takeBack(act: Act, away: string): Promise<void> {
  if ('move' in act) {
    const found = statsOf(act.to);
    const { size, time, inode } = markOf(act.to);
    // What lies in our own folder must return in any case.
    const isOurs = act.to.startsWith(away) || inode === act.inode || (found?.isFile() && size === act.size && Math.abs(time - act.time) < 1);
    if (found && isOurs) await carry(act.to, statsOf(act.move) ? freeName(act.move, (path) => statsOf(path) !== null) : act.move);
  } else if ('drop' in act) {
    if (!statsOf(act.drop)) await mkdir(onDisk(act.drop), { recursive: true, mode: act.mode });
  } else if ('make' in act)
    await rmdir(onDisk(act.make)).catch(() => undefined); // somebody works in it
  else if (act.former !== undefined && statsOf(act.allow)) await chmod(onDisk(act.allow), act.former);
}

/** Puts everything back to how it was before an undo that failed or was cut off. `counts`: the chat has noted it already. */
export async function mend(place: string, counts: (chat: string) => boolean = () => false): Promise<void> {
  const note = noteOf(place);
  const [start, ...acts] = note.read();
  if (start && 'away' in start) {
    if (counts(start.chat)) await keepGone(place, start.away);
    else for (const act of acts.toReversed()) if (!('away' in act)) await takeBack(act, start.away);
    await rm(start.away, { recursive: true, force: true });
  }
  note.remove();
}

/** What went is needed to bring the steps back. */
async function keepGone(place: string, away: string): Promise<void> {
  const looks = existsSync(away) ? namesIn(away).map((name) => [join(away, name), lookAt(join(away, name))] as const) : [];
  const files = looks.filter((entry): entry is readonly [string, Look] => entry[1] !== null && isFile(entry[1]));
  await createContents(place)
    .keep(files)
    .catch(() => undefined); // the undo counts also where the disk is full
}

const pathsIn = (act: Act) => ('move' in act ? [act.move, act.to] : 'drop' in act ? [act.drop] : 'make' in act ? [act.make] : [act.allow]);

interface Done {
  asides: Aside[];
  finish(): Promise<void>;
}

/** Makes a file as it was, at a free place; all names of one file stay one. */
async function stage({ look, text, group }: Put, staged: string, { contents, now, root }: Record, names: Map<string, string>): Promise<void> {
  const twin = names.get(group);
  if (
    twin &&
    (await link(onDisk(twin), staged).then(
      () => true,
      () => false,
    ))
  )
    return;
  names.set(group, staged);
  if (text !== undefined) {
    await writeFile(staged, text, 'latin1');
    await chmod(staged, look.mode & 0o7777);
    return;
  }
  const other = contents.isHeld(look) ? undefined : [...now].find(([, each]) => versionOf(each) === versionOf(look));
  if (!other) return contents.restore(look, staged);
  await copyFile(onDisk(join(root, other[0])), staged);
  await likeBefore(staged, look);
}

/** The undo counts only after `finish`; until then `mend` takes it back. `tell`: hears which paths it changes. */
export async function putBack(plan: Plan, record: Record, chat: string, tell: (paths: string[]) => void): Promise<Done> {
  const { root, place, contents } = record;
  const { puts, takes, present } = plan;
  const away = record.canLink ? join(place, 'undo') : join(root, AWAY);
  const note = noteOf(place);
  await rm(away, { recursive: true, force: true });
  note.append([{ chat, away }]);
  let asides: Aside[];
  try {
    const opened: Required<Allow>[] = [];
    for (const act of openings(plan, record)) {
      const isOpened = await carryOut(act, root).then(
        () => true,
        () => false, // some disks give no rights, and need none
      );
      if (isOpened) opened.push(act);
    }
    note.append(opened);
    const { acts, ...told } = actsOf(plan, record, away, opened);
    asides = told.asides;
    if (acts.length) await mkdir(away, { recursive: true, mode: 0o700 });
    const names = new Map([...present].map(([group, file]) => [group, join(root, file)]));
    for (const { from, group } of puts) if (from) names.set(group, join(root, from));
    for (const [index, put] of puts.entries()) if (!put.from) await stage(put, join(away, `in-${index}`), record, names);
    for (const act of acts) if ('move' in act && act.move.startsWith(join(away, 'in-'))) Object.assign(act, markOf(act.move));
    for (const { file, now } of takes) {
      const is = lookAt(join(root, file));
      if (!is || is.size !== now.size || is.time !== now.time || is.inode !== now.inode) throw new Outdated(file);
    }
    tell(acts.flatMap(pathsIn));
    note.append(acts);
    for (const act of acts) await carryOut(act, root);
  } catch (error) {
    await mend(place);
    throw error;
  }
  return {
    asides,
    async finish() {
      // What went is needed to bring the steps back.
      const left = takes.flatMap(({ now }, index) => (statsOf(join(away, `out-${index}`)) ? [[join(away, `out-${index}`), now] as const] : []));
      await contents.keep(left);
      note.remove();
      await rm(away, { recursive: true, force: true });
    },
  };
}
