/** The skills on this computer, as the composer offers them. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SkillRow } from '@agent-vantle/contract';
import { record, text } from '@agent-vantle/contract/reading';
import { parse } from 'yaml';

function describe(file: string): { name?: string; description: string } | null {
  try {
    const [, matter = ''] = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---/.exec(readFileSync(file, 'utf8')) ?? [];
    const { name, description } = record(parse(matter));
    return { name: text(name, 64) || undefined, description: text(description, 600) };
  } catch {
    // A folder without a readable SKILL.md is no skill.
    return null;
  }
}

export function listSkills(folder: string): SkillRow[] {
  let names: string[] = [];
  try {
    names = readdirSync(folder).filter((name) => !name.startsWith('.'));
  } catch {
    // No folder, no skills.
  }
  return names
    .flatMap((folderName) => {
      const found = describe(join(folder, folderName, 'SKILL.md'));
      return found ? [{ name: found.name ?? folderName, description: found.description, enabled: true }] : [];
    })
    .sort((a, b) => a.name.localeCompare(b.name));
}
