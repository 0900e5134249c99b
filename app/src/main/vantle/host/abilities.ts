/** What the agent has, by the short names that its instructions use. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { HostState } from './state';

export type Has = (name: string) => boolean;

export function abilitiesOf({ options, settings }: Pick<HostState, 'options' | 'settings'>): Has {
  const tools = new Set((options.builtinMcp ?? []).flatMap((server) => server.tools));
  const { skillsRoot, disabledSkills } = settings;
  // The disk is looked at on each call that gets this far, so a SKILL.md added or removed later
  // counts at once, whereas the set of tools is fixed when `abilitiesOf` runs.
  const hasSkill = (name: string) => !!skillsRoot && !disabledSkills.includes(name) && existsSync(join(skillsRoot, name, 'SKILL.md'));
  return (name) => tools.has(name) || (name === 'live-preview' ? options.livePreview === true : hasSkill(name));
}
