import { createHash } from 'node:crypto';
import { chmodSync, copyFileSync, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { rgPath } from '@vscode/ripgrep';

const folder = `app/build/engine-vantle/${process.platform}-${process.arch}`;
const program = process.platform === 'win32' ? 'vantle-engine.exe' : 'vantle-engine';

const search = `resources/rg/${basename(rgPath)}`;

/** One executable file, and beside it the manifest that the application checks it against. */
export default {
  inputs: [
    'platform/engine/src',
    'platform/engine/build.config.mjs',
    'packages/contract/src',
    'packages/system/src',
    'packages/shell-words/src',
    'app/package.json',
  ],
  outputs: [`${folder}/${program}`, `${folder}/manifest.json`, search],
  async run({ root }) {
    const { build } = await import('esbuild');
    const target = join(root, folder);
    mkdirSync(target, { recursive: true });
    const { vantleEngine } = JSON.parse(readFileSync(join(root, 'app/package.json'), 'utf8'));
    const { outputFiles } = await build({
      entryPoints: [join(root, 'platform/engine/src/main.ts')],
      bundle: true,
      write: false,
      platform: 'node',
      target: 'node20',
      format: 'cjs',
      minifySyntax: true,
      minifyWhitespace: true,
      legalComments: 'none',
      define: { 'process.env.ENGINE_TAG': JSON.stringify(vantleEngine.tag) },
      banner: { js: '#!/usr/bin/env node' },
      // Hold compiled code, found among the installed packages at run time.
      external: ['@lydell/node-pty', 'sharp'],
      logLevel: 'warning',
    });
    const bytes = Buffer.from(outputFiles[0].contents);
    // A running engine keeps its file: the new one takes its place in one step.
    const next = join(target, `${program}.next`);
    writeFileSync(next, bytes);
    chmodSync(next, 0o755);
    renameSync(next, join(target, program));
    // A name without ending is read by the nearest package's module type.
    writeFileSync(join(target, 'package.json'), '{ "type": "commonjs" }\n');
    const manifest = {
      platform: process.platform,
      arch: process.arch,
      engineLine: vantleEngine.line,
      engineTag: vantleEngine.tag,
      bytes: bytes.length,
      sha256: createHash('sha256').update(bytes).digest('hex'),
    };
    writeFileSync(join(target, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`);

    // The application puts this folder on the agent's PATH. One that a search is using can't be written over.
    const shipped = join(root, search);
    if (existsSync(shipped) && readFileSync(shipped).equals(readFileSync(rgPath))) return;
    mkdirSync(join(root, 'resources/rg'), { recursive: true });
    copyFileSync(rgPath, `${shipped}.next`);
    renameSync(`${shipped}.next`, shipped);
  },
};
