/**
 * Carries a plan out so that it can be taken back until it counts: nothing is written over or deleted, files only change
 * their places. What goes waits in a folder of its own, and a note tells every move before the first one is made.
 */
import { chmod, link, mkdir, rm, rmdir, writeFile } from 'node:fs/promises';
import { dirname, join, parse, relative } from 'node:path';
import { createJournal } from '../store/journal';
import { slashes } from '../tools/places';
import { carry, inFolder } from './carry';
import { isBeyondLink, isFile, lookAt, statsOf, versionOf } from './look';
import { namesIn, onDisk } from './names';
import type { Record } from './record';
import type { Plan } from './undo-plan';

/** A newer version of somebody else, and the name it has now. */
export interface Aside {
  file: string;
  name: string;
}

/** Tells whether something is still what was moved. */
interface Mark {
  size: number;
  time: number;
  inode: number;
}

type Act =
  ({ move: string; to: string } & Mark) | { drop: string; mode: number } | { make: string; mode: number } | { allow: string; mode: number; former?: number };
type Note = { chat: string; away: string } | Act;

/** Somebody wrote into a file just now: a new plan takes care of it. */
export class Outdated extends Error {}

/** Where an undo keeps files when the record lies on another disk. */
export const AWAY = '.vantle-undo';

const noteOf = (place: string) => createJournal<Note>(join(place, 'undo.jsonl'));

/** "report.md" makes room as "report (before undo).md". */
export function freeName(path: string, isTaken: (path: string) => boolean = () => false): string {
  const { dir, name, ext } = parse(path);
  const named = (number: number) => join(dir, `${name} (before undo${number > 1 ? ` ${number}` : ''})${ext}`);
  let number = 1;
  while (statsOf(named(number)) || isTaken(named(number))) number++;
  return named(number);
}

/** What a plan means for the disk as it is, without doing anything yet. */
export function actsOf(plan: Plan, { root }: Record, away: string) {
  const at = (file: string) => join(root, file);
  const lost = [...plan.lost];
  // Never through a link: what lies behind it is none of this folder's.
  const taken = new Set(plan.takes.map(({ file }) => file));
  const isReached = (file: string): boolean => {
    const folder = dirname(file);
    return folder === '.' || file === '' || ((taken.has(folder) || !statsOf(at(folder))?.isSymbolicLink()) && isReached(folder));
  };
  const puts = plan.puts.filter(({ file }) => isReached(file) || !lost.push(file));
  const barred = new Set(plan.puts.filter((put) => !puts.includes(put)).flatMap(({ from }) => from ?? []));
  const takes = plan.takes.filter(({ file }) => !barred.has(file));
  const outOf = new Map(takes.map(({ file }, index) => [file, join(away, `out-${index}`)]));

  const made = new Set(plan.madeFolders);
  const isEmptied = (folder: string): boolean =>
    made.has(folder) && namesIn(at(folder)).every((name) => outOf.has(`${folder}/${name}`) || isEmptied(`${folder}/${name}`));
  const acts: Act[] = takes.map(({ file, now: { size, time, inode } }) => ({ move: at(file), to: outOf.get(file)!, size, time, inode }));
  const asides: Aside[] = [];
  const names = new Set<string>();
  const setAside = (file: string, from: string, { size, time, inode }: Mark): Act => {
    const to = freeName(at(file), (path) => names.has(path));
    names.add(to);
    asides.push({ file, name: slashes(relative(root, to)) });
    return { move: from, to, size, time, inode };
  };
  const modeOf = (folder: string) => (statsOf(at(folder))?.mode ?? 0o755) & 0o7777;
  for (const folder of [...made].sort((a, b) => b.length - a.length)) if (isEmptied(folder)) acts.push({ drop: at(folder), mode: modeOf(folder) });

  /** A link that goes still shows what lies behind it. */
  const isBeyond = (file: string): boolean => dirname(file) !== '.' && (outOf.has(dirname(file)) || isBeyond(dirname(file)));
  const dropped = new Set(acts.flatMap((act) => ('drop' in act ? act.drop : [])));
  const isFree = (file: string): boolean => outOf.has(file) || dropped.has(at(file)) || isBeyond(file) || !statsOf(at(file));
  const gone = new Map(plan.goneFolders.filter(({ folder }) => isReached(folder)).map(({ folder, mode }) => [folder, mode]));
  for (const { file } of puts)
    for (let folder = dirname(file); folder !== '.'; folder = dirname(folder)) if (!gone.has(folder) && isFree(folder)) gone.set(folder, 0o755);
  for (const file of [...gone.keys(), ...puts.map(({ file }) => file)]) {
    const found = isFree(file) ? null : statsOf(at(file));
    if (found && !(found.isDirectory() && gone.has(file))) acts.push(setAside(file, at(file), markOf(at(file))));
  }
  const folders = [...gone].filter(([folder]) => isFree(folder) || !statsOf(at(folder))?.isDirectory()).sort(([a], [b]) => a.length - b.length);
  for (const [folder, mode] of folders) acts.push({ make: at(folder), mode });

  for (const [index, { file, look, from }] of puts.entries()) {
    acts.push({ move: from ? outOf.get(from)! : join(away, `in-${index}`), to: at(file), size: look.size, time: look.time, inode: look.inode });
  }
  for (const file of new Set(plan.asides)) {
    const now = takes.find((each) => each.file === file)?.now;
    if (now && (gone.has(file) || puts.some((put) => put.file === file))) acts.push(setAside(file, outOf.get(file)!, now));
  }
  for (const [folder, mode] of folders.toReversed()) acts.push({ allow: at(folder), mode });
  for (const { file, mode, now } of plan.rights) if (!isBeyondLink(root, file)) acts.push({ allow: at(file), mode, former: now });
  return { acts, puts, takes, asides, lost };
}

function markOf(path: string): Mark {
  const found = statsOf(path);
  return { size: found?.size ?? 0, time: found?.mtimeMs ?? 0, inode: found?.ino ?? 0 };
}

async function carryOut(act: Act): Promise<void> {
  if ('move' in act) {
    if (statsOf(act.to)) throw new Outdated(act.to);
    await carry(act.move, act.to);
  } else if ('drop' in act) await inFolder(dirname(act.drop), () => rmdir(onDisk(act.drop)));
  else if ('make' in act) await inFolder(dirname(act.make), () => mkdir(onDisk(act.make), { recursive: true, mode: act.mode | 0o700 }));
  else await chmod(onDisk(act.allow), act.mode);
}

/** Safe for acts that were never carried out, and where somebody went on meanwhile. */
async function takeBack(act: Act, away: string): Promise<void> {
  if ('move' in act) {
    const found = statsOf(act.to);
    const { size, time, inode } = markOf(act.to);
    // What lies in our own folder must return in any case.
    const isOurs = act.to.startsWith(away) || inode === act.inode || (found?.isFile() && size === act.size && Math.abs(time - act.time) < 1);
    if (found && isOurs) await carry(act.to, statsOf(act.move) ? freeName(act.move) : act.move);
  } else if ('drop' in act) {
    if (!statsOf(act.drop)) await inFolder(dirname(act.drop), () => mkdir(onDisk(act.drop), { recursive: true, mode: act.mode }));
  } else if ('make' in act)
    await rmdir(onDisk(act.make)).catch(() => undefined); // somebody works in it
  else if (act.former !== undefined && statsOf(act.allow)) await chmod(onDisk(act.allow), act.former);
}

/** Puts everything back to how it was before an undo that failed or was cut off. `counts`: the chat has noted it already. */
export async function mend(place: string, counts: (chat: string) => boolean = () => false): Promise<void> {
  const note = noteOf(place);
  const [start, ...acts] = note.read();
  if (start && 'away' in start) {
    if (!counts(start.chat)) for (const act of acts.toReversed()) if (!('away' in act)) await takeBack(act, start.away);
    await rm(start.away, { recursive: true, force: true });
  }
  note.remove();
}

const pathsIn = (act: Act) => ('move' in act ? [act.move, act.to] : 'drop' in act ? [act.drop] : 'make' in act ? [act.make] : [act.allow]);

interface Done {
  lost: string[];
  asides: Aside[];
  finish(): Promise<void>;
}

/** The undo counts only after `finish`; until then `mend` takes it back. `tell`: hears which paths it changes. */
export async function putBack(plan: Plan, record: Record, chat: string, tell: (paths: string[]) => void): Promise<Done> {
  const { root, place, contents } = record;
  const away = record.canLink ? join(place, 'undo') : join(root, AWAY);
  const { acts, puts, takes, asides, lost } = actsOf(plan, record, away);
  const note = noteOf(place);
  await rm(away, { recursive: true, force: true });
  note.append({ chat, away });
  try {
    if (acts.length) await mkdir(away, { recursive: true, mode: 0o700 });
    // Two names of one file stay one file.
    const gone = new Set(takes.map(({ file }) => file));
    const same = new Map(puts.length ? [...record.now].flatMap(([file, look]) => (gone.has(file) ? [] : [[versionOf(look), join(root, file)] as const])) : []);
    for (const [index, { look, from, text }] of puts.entries()) {
      const staged = join(away, `in-${index}`);
      if (text !== undefined) {
        await writeFile(staged, text, 'latin1');
        await chmod(staged, look.mode & 0o7777);
      } else if (!from) {
        const twin = isFile(look) ? same.get(versionOf(look)) : undefined;
        await (twin ? link(onDisk(twin), staged).catch(() => contents.restore(look, staged)) : contents.restore(look, staged));
        same.set(versionOf(look), staged);
      }
    }
    for (const act of acts) if ('move' in act && act.move.startsWith(join(away, 'in-'))) Object.assign(act, markOf(act.move));
    for (const { file, now } of takes) {
      const is = lookAt(join(root, file));
      if (!is || is.size !== now.size || is.time !== now.time || is.inode !== now.inode) throw new Outdated(file);
    }
    tell(acts.flatMap(pathsIn));
    note.append(...acts);
    for (const act of acts) await carryOut(act);
  } catch (error) {
    await mend(place);
    throw error;
  }
  return {
    lost,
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
