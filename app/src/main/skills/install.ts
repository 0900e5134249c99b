/** Adds a skill that a person hands over: a `SKILL.md`, a folder or a ZIP archive of one. */
import { lstatSync, mkdtempSync, readFileSync, rmSync, type Stats, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { type FrontMatter, parse } from '../../base/front-matter';
import { TooLarge, unpackZip } from '../programs/archive';
import { holdsSkill, namesIn, present } from './disk';
import { type Answer, type Library, SOURCE_RECORD } from './library';
import { validName } from './names';
import type { Shelf } from './shelf';

/**
 * A good answer for a ZIP comes with an unpacked temp folder, which stays until `install` gets
 * past its checks or `discard` is called.
 */
export type InspectedSkill =
  | {
      ok: true;
      kind: 'file' | 'zip' | 'folder';
      /** The folder that holds the skill's `SKILL.md`. */
      source: string;
      /** What was unpacked for the inspection and has to go afterwards. */
      cleanup?: string;
      /** The path that was given; without one the skill can't be updated from there. */
      origin?: string;
      name: string;
      description: string;
      error?: undefined;
    }
  | { ok: false; error: string };

/** `kept`: where the skill is that gave way. */
export type InstallAnswer = { ok: true; name: string; path: string; kept?: string } | { ok: false; error: string; exists?: true };

/**
 * The limits hold while unpacking: an archive with 5001 entries is refused as too large.
 */
const MAX_ENTRIES = 5000;
const MAX_BYTES = 256 * 1024 * 1024;

export const refuse = (error: string): { ok: false; error: string } => ({ ok: false, error });

/**
 * An unreadable file, a missing description and a name that can't be a folder all give null, so
 * callers can't tell them apart.
 */
export function readFrontmatter(file: string): FrontMatter | null {
  try {
    const found = parse(readFileSync(file, 'utf8'));
    return found?.description && validName(found.name) ? found : null;
  } catch {
    return null;
  }
}

/** The folder itself, its one sub-folder with a skill, or that of a chain of single folders. */
function locateSkillDir(folder: string): string | null {
  if (holdsSkill(folder)) return folder;
  // Hidden folders such as `.git` don't count, and `lstatSync` keeps links from being followed out
  // of the folder.
  const folders = namesIn(folder)
    .filter((name) => !name.startsWith('.'))
    .map((name) => join(folder, name))
    .filter((path) => lstatSync(path).isDirectory());
  const skills = folders.filter(holdsSkill);
  // Two skills side by side are ambiguous, so neither is taken. Only when no sub-folder holds one,
  // and there is just one sub-folder, does the search go deeper.
  if (skills.length > 0) return skills.length === 1 ? skills[0]! : null;
  return folders.length === 1 ? locateSkillDir(folders[0]!) : null;
}

export function createInstaller(shelf: Shelf, library: Library) {
  const { changes, live } = shelf;

  async function inspectZip(archive: string): Promise<InspectedSkill> {
    const cleanup = mkdtempSync(join(tmpdir(), 'av-skill-drop-'));
    // For each refusal after this point: the unpacked files go before the answer does.
    const give = (error: string) => {
      rmSync(cleanup, { recursive: true, force: true });
      return refuse(error);
    };
    try {
      await unpackZip(archive, cleanup, { maxEntries: MAX_ENTRIES, maxBytes: MAX_BYTES });
    } catch (error) {
      return give(error instanceof TooLarge ? `That zip is too large for a skill: it holds ${error.message}.` : 'That zip could not be opened.');
    }
    const source = locateSkillDir(cleanup);
    if (!source) return give('No SKILL.md found inside that zip.');
    const found = readFrontmatter(join(source, 'SKILL.md'));
    return found ? { ok: true, kind: 'zip', source, cleanup, origin: archive, ...found } : give('The SKILL.md in that zip has no valid name and description.');
  }

  async function inspect(path: string): Promise<InspectedSkill> {
    // `statSync` follows links, so a link to a skill is judged by what it leads to.
    let status: Stats;
    try {
      status = statSync(path);
    } catch {
      return refuse('That path does not exist.');
    }
    if (status.isFile() && basename(path).toLowerCase() === 'skill.md') {
      const found = readFrontmatter(path);
      return found
        ? { ok: true, kind: 'file', source: dirname(path), origin: path, ...found }
        : refuse('That SKILL.md has no valid name and description in its frontmatter.');
    }
    // Only a file counts as an archive; a folder whose name ends in `.zip` is searched like any
    // other folder.
    if (status.isFile() && path.toLowerCase().endsWith('.zip')) return inspectZip(path);
    if (!status.isDirectory()) return refuse('Drop a skill folder, a SKILL.md, or a .zip of one.');
    const source = locateSkillDir(path);
    if (!source) return refuse('No SKILL.md found in that folder.');
    const found = readFrontmatter(join(source, 'SKILL.md'));
    return found ? { ok: true, kind: 'folder', source, origin: path, ...found } : refuse('That SKILL.md has no valid name and description.');
  }

  // Takes refusals and skills without a `cleanup` too, and a second call does no harm.
  function discard(skill: InspectedSkill | null | undefined): void {
    if (skill?.ok && skill.cleanup) rmSync(skill.cleanup, { recursive: true, force: true });
  }

  // Builds the whole copy under a staging name first, then puts it in place, so a copy that fails
  // half-way leaves the installed skill as it was.
  function install(skill: InspectedSkill | null | undefined, { replace = false }: { replace?: boolean } = {}): InstallAnswer {
    if (!skill?.ok) return refuse('Nothing valid to install.');
    const { name, kind, origin } = skill;
    if (!validName(name)) return refuse('That skill has a name that cannot be used as a folder.');
    const target = live(name);
    const found = library.exists(name);
    // This answer comes before the `finally` below, so an unpacked ZIP is still there: the caller
    // can pass the same skill again with `replace`, or has to call `discard`.
    if ((found.live || found.parked) && !replace) return { ok: false, exists: true, error: `A skill called "${name}" is already installed.` };

    changes.makeFolder(shelf.home());
    const staged = shelf.stagingPath(target, 'new');
    let kept: string | undefined;
    // It may hold the only copy of what somebody wrote.
    const setAside = (path: string) => {
      const place = shelf.setAside(path, name);
      // Both a live and a parked copy may give way. Each is put aside, but only the first place is
      // reported.
      kept ??= place;
    };
    try {
      if (kind === 'file') {
        changes.makeFolder(staged);
        // The path that was given may be spelled `skill.md`; the copy gets the spelling that is
        // looked for elsewhere.
        changes.copy(origin ?? join(skill.source, 'SKILL.md'), join(staged, 'SKILL.md'));
      } else changes.copy(skill.source, staged);
      const source = { installedFrom: kind, installedAt: new Date(shelf.now()).toISOString(), origin: origin || null };
      // A folder that was itself installed from somewhere brings its own record along, which would
      // name the wrong origin.
      changes.remove(join(staged, SOURCE_RECORD));
      changes.write(join(staged, SOURCE_RECORD), JSON.stringify(source, null, 2));
      if (!present(target)) changes.rename(staged, target);
      else if (!shelf.swapDir(staged, target, setAside)) {
        return refuse(`The installed "${name}" folder is in use. Close anything reading it and try again.`);
      }
    } finally {
      // Runs after success, refusal and error alike. After a rename nothing is left under the
      // staging name.
      changes.remove(staged);
      discard(skill);
    }
    // Waits until the new copy is in place, so a failed swap leaves the parked one and its
    // switched-off state alone.
    if (replace) library.unpark(name, setAside);
    return { ok: true, name, path: target, ...(kept && { kept }) };
  }

  // Inspects the recorded origin again and installs it over the present copy, whether that is live
  // or parked.
  async function updateFromOrigin(name: string): Promise<InstallAnswer | Answer> {
    const row = library.list().find((known) => known.name === name);
    if (!row) return refuse('No such skill.');
    if (!row.origin) return refuse('This skill was not installed from a path, so it cannot be updated.');
    const skill = await inspect(row.origin);
    if (!skill.ok) return skill;
    if (skill.name !== name) {
      // `install` won't run for this skill, so its unpacked files have to go here.
      discard(skill);
      return refuse(`The source now contains a different skill (${skill.name}).`);
    }
    const installed = install(skill, { replace: true });
    // `row` was read before the install, so `enabled` still tells the earlier state. Installing
    // makes the skill live; one that was off is parked again, and if that fails, its error is the
    // answer.
    if (!installed.ok || row.enabled) return installed;
    const parked = library.setEnabled(name, false);
    return parked.ok ? installed : parked;
  }

  return { inspect, install, discard, updateFromOrigin };
}

export type Installer = ReturnType<typeof createInstaller>;
