/**
 * The folders that skills live in, and how a skill moves between them. A skill is only ever copied beside its place and
 * renamed into it, so a stop at any moment leaves the old one or the new one, whole.
 */
import { statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { realPath } from '@agent-vantle/system/programs';
import { type Changes, namesIn, present } from './disk';
import { type StagingKind, stagedName, stagingName } from './names';
import { createRecords, type Leftover } from './records';

const RETRY_DELAYS = [0, 50, 250, 1000];
const STAGING_MAX_AGE_MS = 3_600_000;

export interface ShelfOptions {
  /** The application's own folder. */
  home: string;
  /** The person's skills folder, which other agents on this computer may share. */
  skillsHome: string;
  changes: Changes;
  now: () => number;
  /** Blocks, as everything here does: nobody may see a skill half way. */
  pause: (ms: number) => void;
}

export function createShelf({ home, skillsHome, changes, now, pause }: ShelfOptions) {
  const fallbackHome = join(home, 'agents-home');
  const places = {
    configured: skillsHome,
    /** Stands in while the person's folder has entries that can't be opened. */
    fallback: join(fallbackHome, 'skills'),
    /** Switched off, or of no use on this computer. */
    parked: join(home, 'skills-disabled'),
    /** Skills of the person's that gave way to another one without a question. */
    replaced: join(home, 'skills-replaced'),
    /** Beside the person's folder, so that relative links in it still lead somewhere. */
    unreadable: join(dirname(realPath(skillsHome)), 'skills-unreadable'),
  };
  const manifests = { configured: join(home, 'skills.json'), fallback: join(fallbackHome, 'skills.json') };
  const records = createRecords({ changes, stateFile: join(home, 'skills-state.json') });

  let root = places.configured;
  const live = (name: string) => join(root, name);
  const parked = (name: string) => join(places.parked, name);
  /** Beside the real folder: only there a rename is one step. */
  const stagingHome = () => join(dirname(realPath(root)), '.skills-staging');

  function stagingPath(target: string, kind: StagingKind, id?: string): string {
    changes.makeFolder(stagingHome());
    return join(stagingHome(), stagingName(basename(target), kind, id));
  }

  function recordLeftover(name: string, path: string): void {
    try {
      const { leftovers } = records.readState();
      if (leftovers.some((known) => known.path === path)) return;
      records.writeState({ leftovers: [...leftovers, { name, path, at: new Date(now()).toISOString() }].slice(-32) });
    } catch {
      // It is only told to the person; the folder itself stays where it is.
    }
  }

  function liveLeftovers(): Leftover[] {
    const { leftovers } = records.readState();
    const there = leftovers.filter(({ path }) => present(path));
    if (there.length < leftovers.length) records.writeState({ leftovers: there });
    return there;
  }

  /** A file may be held for a moment by a scanner or by the program that reads it. */
  function patiently(step: () => void, done: () => boolean): boolean {
    for (const delay of RETRY_DELAYS) {
      pause(delay);
      try {
        step();
        if (done()) return true;
      } catch {
        // Tried again after the next delay.
      }
    }
    return false;
  }

  function discard(path: string, name = basename(path)): boolean {
    const gone = patiently(
      () => changes.remove(path),
      () => !present(path),
    );
    if (!gone) recordLeftover(name, path);
    return gone;
  }

  /** Takes a skill out in one step; what can't be deleted at once is out of the way all the same. */
  function throwAway(path: string): void {
    const old = dirname(path) === root ? stagingPath(path, 'old') : join(dirname(path), stagingName(basename(path), 'old'));
    changes.rename(path, old);
    discard(old, basename(path));
  }

  function move(from: string, to: string): void {
    changes.makeFolder(dirname(to));
    try {
      changes.rename(from, to);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
      const draft = join(dirname(to), stagingName(basename(to), 'new'));
      changes.copy(from, draft);
      changes.rename(draft, to);
      throwAway(from);
    }
  }

  /** Keeps a skill of the person's that has to give way. */
  function setAside(path: string, name = basename(path)): string {
    const stamp = new Date(now()).toISOString().replace(/[:.]/g, '-');
    let kept = join(places.replaced, `${name}-${stamp}`);
    while (present(kept)) kept += '-2';
    move(path, kept);
    return kept;
  }

  /** Both copies carry one id while they change places: that is how an interrupted swap is known later. */
  function swapDir(fresh: string, target: string, keep?: (old: string) => unknown): boolean {
    const old = stagingPath(target, keep ? 'kept' : 'old', stagedName(basename(fresh))?.id);
    try {
      changes.rename(target, old);
    } catch {
      return false;
    }
    try {
      changes.rename(fresh, target);
    } catch {
      const restored = patiently(
        () => changes.rename(old, target),
        () => true,
      );
      if (!restored) setAside(old, basename(target));
      return false;
    }
    if (keep) keep(old);
    else discard(old, basename(target));
    return true;
  }

  function replaceDir(source: string, target: string): boolean {
    const fresh = stagingPath(target, 'new');
    changes.copy(source, fresh);
    const swapped = swapDir(fresh, target);
    if (!swapped) discard(fresh, basename(target));
    return swapped;
  }

  /** Copies a skill to a place that is free. */
  function placeDir(source: string, target: string): void {
    const fresh = stagingPath(target, 'new');
    try {
      changes.copy(source, fresh);
      changes.rename(fresh, target);
    } catch (error) {
      discard(fresh, basename(target));
      throw error;
    }
  }

  /** Puts back what a swap had taken out when the program was stopped, or keeps it where it was to go. */
  function finishSwaps(): void {
    const staged = namesIn(stagingHome());
    for (const entry of staged) {
      const { name, kind, id } = stagedName(entry) ?? {};
      if (!name || kind === 'new' || (kind === 'old' && !staged.includes(stagingName(name, 'new', id)))) continue;
      const old = join(stagingHome(), entry);
      if (present(live(name))) setAside(old, name);
      else changes.rename(old, live(name));
    }
  }

  function sweepStaging(folder: string): void {
    for (const entry of namesIn(folder)) {
      if (!stagedName(entry)) continue;
      const path = join(folder, entry);
      try {
        if (now() - statSync(path).mtimeMs <= STAGING_MAX_AGE_MS) continue;
      } catch {
        // Broken, and ours: it goes.
      }
      try {
        changes.remove(path);
      } catch {
        // The next sweep tries again.
      }
    }
  }

  const manifestFile = () => (root === places.fallback ? manifests.fallback : manifests.configured);

  return {
    places,
    manifests,
    records,
    changes,
    now,
    home: () => root,
    use(next: string): void {
      root = next;
    },
    live,
    parked,
    stagingHome,
    stagingPath,
    readManifest: () => records.readManifest(manifestFile()),
    writeManifest: (manifest: Parameters<typeof records.writeManifest>[1]) => records.writeManifest(manifestFile(), manifest),
    liveLeftovers,
    discard,
    throwAway,
    move,
    setAside,
    swapDir,
    replaceDir,
    placeDir,
    tidy(): void {
      try {
        finishSwaps();
      } catch {
        // Nothing is swept while a skill still waits there for its place.
        return;
      }
      for (const folder of [root, stagingHome(), places.parked]) sweepStaging(folder);
    },
  };
}

export type Shelf = ReturnType<typeof createShelf>;
