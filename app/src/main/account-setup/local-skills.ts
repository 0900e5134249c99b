/** The skills on this computer as an account's tools see them: where one is, and whether it is still as it was put there. */
import { lstatSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { changes } from '../skills/disk';
import { skillFingerprint } from '../skills/fingerprint';
import type { SkillsFolder } from '../skills/folder';

export interface LocalSkill {
  path: string;
  enabled: boolean;
}

/** A folder of ours, level by level: a link in its place could lead anywhere. */
export function ownFolder(home: string, ...levels: string[]): string {
  let path = home;
  for (const level of levels) {
    path = join(path, level);
    mkdirSync(path, { recursive: true, mode: 0o700 });
    if (!lstatSync(path).isDirectory()) throw new Error('Unsafe skill directory');
  }
  return path;
}

function isThere(path: string): boolean {
  try {
    lstatSync(path);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false;
    throw error;
  }
}

export function createLocalSkills({ home, skills }: { home: string; skills: Pick<SkillsFolder, 'home' | 'places'> }) {
  const STAGING = 'catalog-staging';

  /** A fresh folder; whoever asks removes it. */
  const stage = () => mkdtempSync(join(ownFolder(home, STAGING), 'skill-'));

  return {
    stage,
    /** What a run that was killed has left. */
    clearStaging: () => rmSync(join(home, STAGING), { recursive: true, force: true }),

    find(name: string): LocalSkill | null {
      const live = join(skills.home(), name);
      const parked = join(skills.places.parked, name);
      const enabled = isThere(live);
      if (isThere(parked)) {
        if (enabled) throw new Error('Skill ownership conflict');
        return { path: parked, enabled };
      }
      return enabled ? { path: live, enabled } : null;
    },

    /** Whether the skill is in one of these states. What its own scripts leave behind when they run is no change of it. */
    isAmong(path: string, fingerprints: readonly string[]): boolean {
      if (fingerprints.includes(skillFingerprint(path))) return true;
      const folder = stage();
      try {
        const copy = join(folder, 'copy');
        changes.copy(path, copy);
        return fingerprints.includes(skillFingerprint(copy));
      } finally {
        rmSync(folder, { recursive: true, force: true });
      }
    },
  };
}
