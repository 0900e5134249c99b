// Checks the types of every package at once; names given as arguments narrow it to folders that contain them.
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const FOLDERS = [
  'packages/contract',
  'packages/system',
  'packages/shell-words',
  'packages/ui',
  'app',
  'app/browser-extension',
  'app/src/preload',
  'app/src/renderer',
  'app/src/renderer-app',
  'app/packages/engine-host',
  'platform/engine',
  'platform/desktop',
  'platform/service',
  'e2e',
];
const wanted = process.argv.slice(2);
/**
 * Matches any part of the path: "engine" picks both app/packages/engine-host and platform/engine.
 * Without arguments every folder stays.
 */
const folders = FOLDERS.filter((folder) => wanted.length === 0 || wanted.some((name) => folder.includes(name)));

const check = (folder) =>
  new Promise((resolve) => {
    // A folder without a tsconfig.json counts as passed, and no compiler is started for it.
    if (!existsSync(join(root, folder, 'tsconfig.json'))) return resolve(0);
    const child = spawn(process.execPath, [join(root, 'node_modules/typescript/bin/tsc'), '-p', folder, '--pretty', 'false'], { cwd: root, stdio: 'inherit' });
    // The code is null when a signal ended the compiler; that must count as a failure, hence 1.
    child.on('exit', (code) => resolve(code ?? 1));
  });

const codes = await Promise.all(folders.map(check));
process.exitCode = codes.some((code) => code !== 0) ? 1 : 0;
// Printed only on success; otherwise the compilers' own output, passed straight through, tells
// what failed.
if (!process.exitCode) console.log(`types: ${folders.length} packages checked`);
