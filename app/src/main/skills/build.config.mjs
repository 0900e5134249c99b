// Writes the list of the skills that ship, with their digests: the application trusts only what stands in it.
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const repository = fileURLToPath(new URL('../../../..', import.meta.url));
const SKILLS = 'resources/skills';
const MANIFEST = 'app/build/main/builtin-skills-manifest.json';

const shipped = (root) =>
  existsSync(join(root, SKILLS))
    ? readdirSync(join(root, SKILLS))
        .filter((id) => existsSync(join(root, SKILLS, id, 'SKILL.md')))
        .sort()
    : [];

export default {
  inputs: ['app/src/main/skills', ...(shipped(repository).length > 0 ? [SKILLS] : [])],
  outputs: shipped(repository).length > 0 ? [MANIFEST] : [],
  async run({ root }) {
    const ids = shipped(root);
    if (ids.length === 0) return;
    const { tsImport } = await import('tsx/esm/api');
    const { inspectBuiltin, parseManifest } = await tsImport('./builtin.ts', import.meta.url);
    const items = ids.map((id) => {
      try {
        return inspectBuiltin(join(root, 'resources'), id);
      } catch (error) {
        throw new Error(`The skill "${id}" can't ship: ${error.message}`);
      }
    });
    const manifest = `${JSON.stringify({ schemaVersion: 1, items }, null, 2)}\n`;
    parseManifest(Buffer.from(manifest));
    mkdirSync(dirname(join(root, MANIFEST)), { recursive: true });
    writeFileSync(join(root, MANIFEST), manifest);
  },
};
