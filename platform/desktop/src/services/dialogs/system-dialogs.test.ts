/*
 * Runs askSystem against small shell scripts that stand in a temporary folder under the names
 * zenity and kdialog. PATH points to that folder alone, so programs installed on the machine play
 * no part, and each test decides by exit code and output how a dialog ends. PATH is restored and
 * the folder removed after each test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { PickerSettings } from '../../panel/notes';
import { askSystem } from './system-dialogs';

const settings = {
  kind: 'open',
  title: '--help',
  start: '/work',
  name: '',
  folders: true,
  files: false,
  multiple: false,
  filters: [],
} as unknown as PickerSettings;
const { PATH } = process.env;
let folder: string;
const install = (name: string, script: string) => writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
/**
 * The empty environment names no desktop, so zenity is tried before kdialog.
 */
const ask = (more: Partial<PickerSettings> = {}) => askSystem({ ...settings, ...more }, new AbortController().signal, {});

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'av-dialogs-'));
  process.env.PATH = folder;
});
afterEach(() => {
  process.env.PATH = PATH;
  rmSync(folder, { recursive: true });
});

it('takes the first program that works, and leaves it to our own picker when none does', async () => {
  expect(await ask()).toBeUndefined();
  install('zenity', 'exit 255');
  expect(await ask()).toBeUndefined();
  // zenity still fails with 255 here, so kdialog gets its turn. The slash at the end disappears
  // when the path is resolved.
  install('kdialog', 'echo /home/ann/');
  expect(await ask()).toEqual(['/home/ann']);
  // Exit code 1 is a cancel, so the working kdialog must not be asked any more.
  install('zenity', 'exit 1');
  expect(await ask()).toEqual([]);
});

it('keeps unusual names whole and titles out of the options', async () => {
  // The script prints only if the title arrived as one argument in second place; otherwise it
  // exits with 1 and the result would be empty.
  install('zenity', `[ "$2" = "--title=--help" ] && printf '/a\\nb\\n'`);
  expect(await ask()).toEqual(['/a\nb']);
  // The same output is now split at its line break and gives two paths.
  expect(await ask({ multiple: true })).toHaveLength(2);
});
