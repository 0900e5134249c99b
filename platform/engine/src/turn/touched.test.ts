/*
 * Checks `touchedBy` against a real temporary folder, because it looks each path up on disk. The
 * tree is built once and shared: the commands are only parsed, so no case changes it for the next.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { touchedBy } from './touched';

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'av-touched-'));
  mkdirSync(join(folder, 'films/old'), { recursive: true });
  for (const file of ['a b.txt', 'notes.md', 'films/one.mov', 'films/two.mov', 'films/old/three.mov']) writeFileSync(join(folder, file), '');
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

it.each([
  ['a command', { command: 'rm "a b.txt" notes.md' }, ['a b.txt', 'notes.md']],
  ['a pattern', { command: 'rm films/*.mov' }, ['films/one.mov', 'films/two.mov']],
  ['a folder entered before', { command: 'cd films && rm one.mov' }, ['films/one.mov']],
  ['a tool with paths of its own', { edits: [{ workbook: 'notes.md' }] }, ['notes.md']],
  ['places outside, and the folder itself', { command: 'cat /etc/hostname ../x; ls . ..' }, []],
])('finds the files named by %s', (_, input, files) => {
  // With `false`, `cd films` makes that folder a base for `one.mov` without adding its other
  // files. Sorted, since the order follows the words and the disk.
  expect(touchedBy(folder, [input], false).files.sort()).toEqual(files);
});

it('finds what lies in a folder that is named, and what is not there yet', () => {
  const { files, free } = touchedBy(folder, [{ command: 'mv films/old archive' }], true);
  expect(files).toEqual(['films/old/three.mov']);
  // Not an exact match: `mv`, the whole command and `films/old/archive` are free too, as a named
  // folder becomes a further base.
  expect(free).toContain('archive');
  expect(touchedBy(folder, [{ command: 'mv notes.md ~/Desktop/' }], true).outside).toEqual([join(homedir(), 'Desktop')]);
});
