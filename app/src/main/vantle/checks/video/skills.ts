/** What the shipped film skills say about a job: its rules, the skill for its kind of film, and the stages that this skill wants to see. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { forVideoType, loadAll, type RequirementEntry, type SkillRoot } from '../../../skills/requirements/load';
import type { Gate } from '../../../skills/requirements/rules';
import { stepProblems } from '../../../skills/requirements/stages';
import type { VideoPlan } from './plan';

/**
 * Entries exactly 60,000 ms old are still used; a reload needs them to be older than that.
 */
const RELOAD_MS = 60_000;

export interface FilmSkills {
  rules(): string;
  governing(plan: VideoPlan | null): RequirementEntry | null;
  openStages(folder: string, plan: VideoPlan | null, gate: Gate): string[];
}

export function createFilmSkills(resourcesDir: string, own: () => string | undefined, now: () => number): FilmSkills {
  let rulesText: string | undefined;
  let loaded: { at: number; entries: ReturnType<typeof loadAll> } | null = null;

  // Reads the skill folders when asked, and again only after RELOAD_MS. `own` is asked at each
  // reload, so a person's folder that was set or changed meanwhile counts from the next reload on,
  // at most a minute late for a caller who asks then.
  function entries() {
    if (!loaded || now() - loaded.at > RELOAD_MS) {
      const folder = own();
      const roots: SkillRoot[] = [{ folder: join(resourcesDir, 'skills'), builtin: true }, ...(folder ? [{ folder, builtin: false }] : [])];
      loaded = { at: now(), entries: loadAll(roots) };
    }
    return loaded.entries;
  }

  // Leaves out a heading at the very start and the blank lines after it. The result is kept for
  // good by `rules`, even the empty text of a failed read, since `??=` tries again only on null or
  // undefined.
  function readRules(): string {
    try {
      const text = readFileSync(join(resourcesDir, 'skills', 'video-director', 'policy', 'AGENT-RULES.md'), 'utf8');
      return text.replace(/^#.*(?:\r?\n\s*)*/, '').trim();
    } catch {
      // The skill itself says the most important part.
      return '';
    }
  }

  const governing = (plan: VideoPlan | null) => forVideoType(entries(), String(plan?.type ?? ''));

  return {
    rules: () => (rulesText ??= readRules()),
    governing,
    openStages(folder, plan, gate) {
      const skill = governing(plan);
      return skill ? stepProblems(skill.manifest, folder, plan, gate) : [];
    },
  };
}
