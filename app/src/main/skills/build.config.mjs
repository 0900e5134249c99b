// Writes the list of the skills that ship, with their digests: the application trusts only what stands in it.
import { copyFileSync, existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const repository = fileURLToPath(new URL('../../../..', import.meta.url));
const SKILLS = 'resources/skills';
const MANIFEST = 'app/build/main/builtin-skills-manifest.json';
const PDF = 'resources/skills/pdf-files/scripts/build';
const TABLES = 'resources/skills/data-analysis/scripts/build';
const PDF_FONTS = { latin: '@expo-google-fonts/arimo/400Regular/Arimo_400Regular.ttf', arabic: '@expo-google-fonts/almarai/400Regular/Almarai_400Regular.ttf' };

/** A skill is copied to where there are no packages, so its script has its library beside it. */
async function buildPdfLibrary(root) {
  const { build } = await import('esbuild');
  const entry = fileURLToPath(new URL('./pdf-library.mjs', import.meta.url));
  // Made for pages, it needs no other files.
  await build({
    entryPoints: [entry],
    outfile: join(root, PDF, 'library.mjs'),
    bundle: true,
    minify: true,
    format: 'esm',
    platform: 'browser',
    logLevel: 'error',
  });
  const { resolve } = createRequire(import.meta.url);
  for (const [name, font] of Object.entries(PDF_FONTS)) copyFileSync(resolve(font), join(root, PDF, `${name}.ttf`));
}

/** The scripts for tables read them with the reader of the document tools. */
async function buildTableReader(root) {
  const { build } = await import('esbuild');
  await rm(join(root, TABLES), { recursive: true, force: true });
  await build({
    entryPoints: { tables: fileURLToPath(new URL('../../documents/tables-library.ts', import.meta.url)) },
    outdir: join(root, TABLES),
    outExtension: { '.js': '.mjs' },
    chunkNames: 'tables-[hash]',
    bundle: true,
    splitting: true,
    minify: true,
    format: 'esm',
    platform: 'node',
    target: 'node20',
    // Some libraries of the older kind ask for Node's own parts.
    banner: { js: "import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);" },
    logLevel: 'error',
  });
}

const shipped = (root) =>
  existsSync(join(root, SKILLS))
    ? readdirSync(join(root, SKILLS))
        .filter((id) => existsSync(join(root, SKILLS, id, 'SKILL.md')))
        .sort()
    : [];

export default {
  inputs: ['app/src/main/skills', 'app/src/documents', 'packages/contract/src', ...(shipped(repository).length > 0 ? [SKILLS] : [])],
  outputs: shipped(repository).length > 0 ? [MANIFEST, `${PDF}/library.mjs`, `${TABLES}/tables.mjs`] : [],
  async run({ root }) {
    const ids = shipped(root);
    if (ids.length === 0) return;
    await Promise.all([buildPdfLibrary(root), buildTableReader(root)]);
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
