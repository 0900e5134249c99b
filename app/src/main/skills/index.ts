/** Skills: what the agent can read up on for a kind of work. The folder is the person's own; this part keeps the shipped ones in it up to date. */

import { join } from 'node:path';
import { messageOf } from '@agent-vantle/contract/reading';
import { skillsFolder } from '@agent-vantle/system/own-folder';
import type { Parts, Subsystem } from '../subsystem';
import { installSkillChannels } from './channels';
import { createSkillsFolder, type SkillsFolder } from './folder';

export interface Skills extends Subsystem {
  folder: SkillsFolder;
  /** The account's tools say here which skills are theirs. */
  protect(owned: (name: string) => boolean): void;
}

export function createSkills(parts: Parts): Skills {
  const { config, resourcesDir, runtime, log } = parts;
  const folder = createSkillsFolder({ home: config.HOME, skillsHome: skillsFolder() });
  let owned = (_name: string): boolean => false;
  const { stop } = installSkillChannels({ ...parts, skills: folder, owned: (name) => owned(name) });

  /** Before each start of the engine; whatever goes wrong here, the agent starts with the skills there are. */
  function prepare(): void {
    try {
      if (process.env.AV_SMOKE === '1') folder.cleanView(log, { repair: false });
      else folder.sync(join(resourcesDir, 'skills'), log);
    } catch (error) {
      log(`The skills could not be brought up to date: ${messageOf(error)}`);
    }
  }
  runtime.offer({
    settings() {
      prepare();
      return { skillsRoot: folder.home() };
    },
  });

  return {
    folder,
    stop,
    protect(next) {
      owned = next;
    },
  };
}
