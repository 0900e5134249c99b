/**
 * What files held, for as long as somebody may want it back: small ones as copies; the others, and all that couldn't be
 * copied yet, under a second name, which costs nothing and outlives the first. Writing into the file changes both: a
 * second name counts only while the file looks as it did.
 */
import { createHash } from 'node:crypto';
import {
  closeSync,
  constants,
  fstatSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { copyFile, link, rename, rm, statfs, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { createJournal } from '../store/journal';
import { likeBefore, timeOf } from './carry';
import { identityOf, isFile, isLink, type Look, lookAt, pause, statsOf, versionOf } from './look';
import { onDisk } from './names';

export const LARGEST_COPY = 20 * 1024 * 1024;
/** What the copies of the files in one folder may take; files that the agent names have room in any case. */
const MOST_COPIED = 1024 ** 3;
/** What went takes room that the person may want: beyond the latest, only so much, and for so long; more for an hour. */
const MOST_LATEST = MOST_COPIED / 2;
const MOST_GONE = 8 * 1024 ** 3;
const LONGEST_GONE = 7 * 24 * 3_600_000;
const LEAST_GONE = 3_600_000;
/** How long other chats may have to wait for a batch, in ms. */
const SLICE = 10;

type Copied = { version: string; hash: string; size: number };

export function createContents(place: string) {
  const copies = join(place, 'copies');
  const links = join(place, 'links');
  for (const folder of [copies, links]) mkdirSync(folder, { recursive: true, mode: 0o700 });
  const journal = createJournal<Copied>(join(place, 'copies.jsonl'));
  const hashes = new Map<string, string>();
  const sizes = new Map<string, number>();
  const linked = new Set(namesOf(links));
  // After a power cut the newest may be empty.
  const whole = new Map<string, boolean>();
  for (const { version, hash, size } of journal.read()) {
    if (!whole.has(hash)) whole.set(hash, statsOf(join(copies, hash))?.size === size);
    if (whole.get(hash)) note(version, hash, size);
  }
  let total = 0;
  function note(version: string, hash: string, size: number): void {
    hashes.set(version, hash);
    sizes.set(hash, size);
  }

  const nameOf = (look: Look) => join(links, versionOf(look));
  function linkOf(look: Look): string | null {
    if (!linked.has(versionOf(look))) return null;
    const found = lookAt(nameOf(look));
    return found && found.size === look.size && Math.abs(found.time - look.time) < 0.01 && look.edition === undefined ? nameOf(look) : null;
  }

  /** Whether a kept file has other names than those that we gave it. */
  function isUsed(look: Look, held: string): boolean {
    const ours = [...linked].filter((version) => version.startsWith(`${identityOf(look)}-`));
    return statsOf(held)!.nlink > ours.length;
  }

  /** The file's bytes, unless it has changed since it was looked at. */
  function read(path: string, look: Look): Buffer | null {
    let file: number;
    try {
      file = openSync(onDisk(path), constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
    } catch {
      return null; // gone, or closed to us
    }
    try {
      const isSame = () => {
        const { ino, size, mtimeMs } = fstatSync(file);
        return ino === look.inode && size === look.size && mtimeMs === look.time;
      };
      if (!isSame()) return null;
      const bytes = readFileSync(file);
      return isSame() ? bytes : null;
    } catch {
      return null; // a bad disk, or a folder by now
    } finally {
      closeSync(file);
    }
  }

  /** Null when the file can't be had as it looked. */
  function copyOf(path: string, look: Look): Copied | null {
    const bytes = read(linkOf(look) ?? path, look) ?? read(path, look);
    if (!bytes) return null;
    const hash = createHash('sha256').update(bytes).digest('hex');
    if (!sizes.has(hash)) {
      writeFileSync(join(copies, hash), bytes, { mode: 0o600 });
      total += bytes.length;
    }
    note(versionOf(look), hash, bytes.length);
    return { version: versionOf(look), hash, size: bytes.length };
  }

  const isCopied = (look: Look) => hashes.has(versionOf(look));
  const isHeld = (look: Look) => !isFile(look) || isCopied(look) || linkOf(look) !== null;

  /** Copies files, as far as there is room; `all`: whatever room they take. */
  async function copy(files: Iterable<readonly [path: string, look: Look]>, all = false): Promise<void> {
    let done: Copied[] = [];
    let from = performance.now();
    const save = () => {
      if (done.length) journal.append(done);
      done = [];
    };
    try {
      for (const [path, look] of files) {
        const isWanted = isFile(look) && !isCopied(look) && look.size <= LARGEST_COPY && (all || total + look.size <= MOST_COPIED);
        const copied = isWanted ? copyOf(path, look) : null;
        if (copied) done.push(copied);
        if (performance.now() - from < SLICE) continue;
        save();
        await pause();
        from = performance.now();
      }
    } finally {
      save();
    }
  }

  /** Only copies of files that are there count towards their limit. */
  function count(present: Iterable<string>): void {
    const copied = new Set([...present].flatMap((version) => hashes.get(version) ?? []));
    total = [...copied].reduce((sum, hash) => sum + sizes.get(hash)!, 0);
  }

  return {
    isHeld,
    isCopied,
    copy,
    count,

    /** Gives files that aren't copied a second name, until the time is over. */
    async name(files: Iterable<readonly [path: string, look: Look]>, until = Number.POSITIVE_INFINITY): Promise<void> {
      let from = performance.now();
      for (const [path, look] of files) {
        if (!isFile(look) || isCopied(look) || linked.has(versionOf(look))) continue;
        try {
          linkSync(onDisk(path), nameOf(look));
          linked.add(versionOf(look));
        } catch (error) {
          // No file has a second name on another disk, such as one that is mounted in the folder.
          if ((error as NodeJS.ErrnoException).code === 'EEXIST') linked.add(versionOf(look));
        }
        if (performance.now() - from < SLICE) continue;
        if (Date.now() > until) return;
        await pause();
        from = performance.now();
      }
    },

    /** In place of their second names, which would change with them, as far as there is room. */
    async copyLarge(files: Iterable<readonly [path: string, look: Look]>): Promise<void> {
      for (const [path, look] of files) {
        if (!isFile(look) || look.size <= LARGEST_COPY || look.size > MOST_COPIED) continue;
        const held = linkOf(look);
        if (held && statsOf(held)?.ino !== look.inode) continue;
        const { bavail, bsize } = await statfs(place);
        if (bavail * bsize < look.size * 2) continue;
        const half = `${nameOf(look)}-half`;
        await copyFile(onDisk(path), half, constants.COPYFILE_FICLONE);
        await likeBefore(half, look);
        await rename(half, nameOf(look));
        linked.add(versionOf(look));
      }
    },

    /** Whether two looks certainly stand for the same content: of different files only copies tell. */
    isSame(a: Look, b: Look): boolean {
      if (isLink(a) && isLink(b)) return a.to === b.to;
      if (isFile(a) !== isFile(b) || isLink(a) !== isLink(b)) return false;
      if (!isFile(a) || versionOf(a) === versionOf(b)) return true;
      if (a.size !== b.size) return false;
      const [one, other] = [a, b].map((look) => hashes.get(versionOf(look)));
      if (one && other) return one === other;
      return identityOf(a) === identityOf(b) && a.edition === b.edition && Math.abs(a.time - b.time) < 0.01;
    },

    /** Whether a file that looks the same was written anew meanwhile; only copies tell. */
    hasOther(path: string, look: Look): boolean {
      const hash = hashes.get(versionOf(look));
      const bytes = hash ? read(path, look) : null;
      return bytes !== null && createHash('sha256').update(bytes).digest('hex') !== hash;
    },

    hashOf: (look: Look) => hashes.get(versionOf(look)),
    /** Versions that have a second name. */
    linked: linked as ReadonlySet<string>,

    bytes(look: Look): Buffer | null {
      const hash = hashes.get(versionOf(look));
      const held = linkOf(look);
      if (hash) return readFileSync(join(copies, hash));
      return held ? read(held, look) : null;
    },

    /** Of a file that gets new times but never other content: its second name counts again. */
    keepTime(look: Look): void {
      const found = linked.has(versionOf(look)) ? statsOf(nameOf(look)) : null;
      if (found?.size === look.size && !isHeld(look)) utimesSync(nameOf(look), timeOf(look), timeOf(look));
    },

    /** Makes the file as it was, at a free place. */
    async restore(look: Look, to: string): Promise<void> {
      if (look.to !== undefined) return symlink(onDisk(look.to), onDisk(to));
      const hash = hashes.get(versionOf(look));
      const held = linkOf(look);
      if (hash) await copyFile(join(copies, hash), onDisk(to), constants.COPYFILE_FICLONE);
      else if (held) {
        // Where the file went on under another name, writing into one must not change the other.
        const isLinked =
          !isUsed(look, held) &&
          (await link(held, onDisk(to)).then(
            () => true,
            () => false, // the record lies on another disk
          ));
        if (!isLinked) await copyFile(held, onDisk(to), constants.COPYFILE_FICLONE);
      } else throw Object.assign(new Error('No copy was kept.'), { code: 'ENOENT' });
      if (statsOf(to)?.size !== look.size) throw new Error('A stored copy is damaged.');
      await likeBefore(to, look);
    },

    /** Keeps files that are about to go, however large. */
    async keep(files: Iterable<readonly [path: string, look: Look]>): Promise<void> {
      await copy(files, true);
      for (const [path, look] of files) {
        if (isHeld(look)) continue;
        await rm(nameOf(look), { force: true });
        await link(onDisk(path), nameOf(look)).catch(async () => {
          await copyFile(onDisk(path), nameOf(look));
          await likeBefore(nameOf(look), look);
        });
        linked.add(versionOf(look));
      }
    },

    /**
     * Lets go of what nobody needs, and of second names of files that are still there. `needed`: versions that steps changed,
     * the latest first, and when that was; `present`: those that are in the folder.
     */
    async tidy(needed: ReadonlyMap<string, number>, present: ReadonlySet<string>): Promise<void> {
      const { bavail, bsize } = await statfs(place);
      let room = Math.min(MOST_GONE, bavail * bsize);
      const hasRoom = (size: number, since: number) => {
        room -= size;
        return Date.now() - since < (room > 0 ? LONGEST_GONE : LEAST_GONE);
      };

      const kept = new Map<string, Copied>();
      let latest = 0;
      for (const version of new Set([...present, ...needed.keys()])) {
        const hash = hashes.get(version);
        if (!hash) continue;
        const size = sizes.get(hash)!;
        if (!present.has(version)) latest += size;
        if (latest <= MOST_LATEST || hasRoom(size, needed.get(version)!)) kept.set(version, { version, hash, size });
      }
      if (kept.size < hashes.size) {
        journal.tidy([...kept.values()]);
        hashes.clear();
        sizes.clear();
        for (const { version, hash, size } of kept.values()) note(version, hash, size);
      }
      count(present);
      // Copies are made meanwhile: nothing may come between looking and removing.
      for (const name of namesOf(copies)) if (!sizes.has(name)) rmSync(join(copies, name), { force: true });

      const names = namesOf(links);
      const gone = names.filter((name) => needed.has(name) && !present.has(name) && !hashes.has(name));
      const looks = gone.map((name) => ({ name, size: 0, changed: 0, ...lookAt(join(links, name)) })).sort((a, b) => a.size - b.size);
      const left = new Set(looks.flatMap(({ name, size, changed }) => (hasRoom(size, changed) ? name : [])));
      const unneeded = names.filter((name) => !left.has(name));
      for (const name of unneeded) linked.delete(name);
      let from = performance.now();
      for (const name of unneeded) {
        try {
          // Somebody may have wanted it again meanwhile.
          if (!linked.has(name)) unlinkSync(join(links, name));
        } catch {
          // gone already, or in use: then it goes the next time
        }
        if (performance.now() - from < SLICE) continue;
        await pause();
        from = performance.now();
      }
    },
  };
}

function namesOf(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // nothing was kept yet
  }
}

export type Contents = ReturnType<typeof createContents>;
