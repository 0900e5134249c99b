// Makes the files of the design styles from their sources: for the window's page, and as a skill for the agent.
import { join } from 'node:path';

const PAGE = 'app/src/renderer-app/build/design-systems';
const SKILL = 'resources/skills/design-styles';

export default {
  inputs: ['app/src/renderer-app/design-systems'],
  outputs: [`${PAGE}/apple/tokens.css`, `${SKILL}/SKILL.md`, 'app/src/renderer-app/src/styles-screen/catalog.ts'],
  async run({ root }) {
    const { tsImport } = await import('tsx/esm/api');
    const { writeStyles } = await tsImport('./make/write.ts', import.meta.url);
    writeStyles({ window: join(root, PAGE), skill: join(root, SKILL) });
  },
};
