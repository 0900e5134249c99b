/** What the agent has, by the short names that its instructions use. */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { HostState } from '../state';
import type { Ability } from './persona-text';

/** The engine's own skills, which the person never sees. */
export const HIDDEN_SKILLS = ['vantle', 'customize-vantle'];

export type Has = (ability: Ability | 'design-styles') => boolean;

function skillsIn(folder: string | undefined, disabled: string[]): Set<string> {
  let names: string[] = [];
  try {
    names = folder ? readdirSync(folder) : [];
  } catch {
    // No folder, no skills.
  }
  return new Set(names.filter((name) => !disabled.includes(name) && existsSync(join(folder as string, name, 'SKILL.md'))));
}

export function abilitiesOf({ options, settings }: Pick<HostState, 'options' | 'settings'>): Has {
  const tools = new Set((options.builtinMcp ?? []).flatMap((server) => server.tools));
  const skills = skillsIn(settings.skillsRoot, [...HIDDEN_SKILLS, ...settings.disabledSkills]);
  return (ability) => {
    if (ability === 'live-preview') return options.livePreview === true;
    if (ability === 'skill') return skills.size > 0 || settings.externalSkills;
    return tools.has(ability) || skills.has(ability);
  };
}
