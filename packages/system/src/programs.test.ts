/*
 * Checks the search for a program by name, and that one found this way gets its arguments
 * unchanged. Small scripts are written into one temporary folder, which stays until the last test
 * is over. The first test asks the search directly; the second goes through `start` and compares
 * what the script prints.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { findProgram, pathFolders } from './programs.mjs';
import { start } from './start';

const base = mkdtempSync(join(tmpdir(), 'programs-'));
afterAll(() => rmSync(base, { recursive: true, force: true }));

const windows = process.platform === 'win32';
/** Prints its second argument. */
function program(folder: string, name: string): string {
  mkdirSync(join(base, folder), { recursive: true });
  const file = join(base, folder, windows ? `${name}.cmd` : name);
  writeFileSync(file, windows ? `@"${process.execPath}" -p "process.argv[2]" %*\r\n` : `#!/bin/sh\necho "$2"\n`, { mode: 0o755 });
  return file;
}

it('finds a program on the PATH and never in the working folder', () => {
  const [stranger, project] = [program('project', 'tool'), join(base, 'project')];
  const real = program('installed here', 'tool');
  mkdirSync(join(base, 'first', 'tool'), { recursive: true });
  // Only the last entry may win. The first three are not absolute, `first` holds a folder called
  // `tool` rather than a file, and `project` is the working folder itself.
  const folders = ['', '.', 'installed here', join(base, 'first'), project, join(base, 'installed here')];
  for (const name of ['PATH', 'Path'].slice(0, windows ? 2 : 1)) {
    expect(findProgram('tool', pathFolders({ [name]: folders.join(delimiter) }, project), project)).toBe(real);
  }
  expect(findProgram('tool', [project], project)).toBeNull();
  expect(findProgram(stranger)).toBe(stranger);
});

it('starts it with its arguments as they are', async () => {
  program('installed here', 'say');
  const env = { ...process.env, PATH: join(base, 'installed here') };
  // Spaces, `&`, quotes, `^` and a backslash at the end are what a Windows shell would read as its
  // own signs.
  const text = 'two words & "quoted" ^ end\\';
  const child = start('say', ['-', text], { env, stdio: ['ignore', 'pipe', 'inherit'] });
  let output = '';
  child.stdout.on('data', (data) => (output += data));
  await new Promise((resolve) => child.once('close', resolve));
  expect(output.trim()).toBe(text);
  expect(() => start('absent', [], { env })).toThrow('absent is not installed.');
});
