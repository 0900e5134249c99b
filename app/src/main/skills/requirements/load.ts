/** Finds the skills that say what they require. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { record } from '@agent-vantle/contract/reading';
import { readJson } from '../../programs/json-file';
import { namesIn } from '../disk';
import { type Requirements, validate } from './rules';

export interface RequirementEntry {
  skill: string;
  manifest: Requirements;
  dir: string;
  /** Ships with the application. */
  builtin: boolean;
}

/**
 * `builtin` is copied to each entry found in the folder, and it lets `ensure` run checks and
 * install without asking.
 */
export interface SkillRoot {
  folder: string;
  builtin: boolean;
}

/** The first root with a valid file for a skill wins. */
export function loadAll(roots: readonly SkillRoot[], log: (line: string) => void = () => {}): Map<string, RequirementEntry> {
  const entries = new Map<string, RequirementEntry>();
  for (const { folder, builtin } of roots) {
    for (const skill of namesIn(folder)) {
      const dir = join(folder, skill);
      const file = join(dir, 'requirements.json');
      // Only an accepted file takes the name. A skill refused in an earlier root can therefore
      // still be supplied by a later one.
      if (entries.has(skill) || !existsSync(file)) continue;
      const manifest = readJson(file);
      // Undefined stands for a file that could not be read as JSON; it gets its own message below
      // instead of a list of problems.
      const problems = manifest === undefined ? [] : validate(manifest);
      if (manifest === undefined) log(`requirements: ${skill}/requirements.json is not valid JSON`);
      else if (problems.length > 0) log(`requirements: ${skill} refused: ${problems.slice(0, 3).join('; ')}`);
      else entries.set(skill, { skill, manifest: manifest as Requirements, dir, builtin });
    }
  }
  return entries;
}

/** The skill that governs videos of this type. */
export function forVideoType(entries: ReadonlyMap<string, RequirementEntry>, type: string): RequirementEntry | null {
  // `validate` does not look at `applies`, so its shape is tested here before use.
  const governs = ({ manifest }: RequirementEntry) => {
    const types = record(manifest.applies).video_types;
    return Array.isArray(types) && types.includes(type);
  };
  // If several skills name the type, the first in the map's order wins, which is the order of the
  // roots and then of the names within each.
  return [...entries.values()].find(governs) ?? null;
}
