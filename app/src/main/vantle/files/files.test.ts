import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { withLinks } from '@agent-vantle/system/testing';
import { beforeEach, describe, expect, test } from 'vitest';
import { chatFolder, createChatFiles, deliveredElsewhere } from './chat-files';
import { copyInto, copyTo, zipFiles } from './copies';
import { previewFile } from './preview';
import { findProjectFile } from './project-search';

let folder: string;
beforeEach(() => {
  // Resolved first because the system's temporary folder can itself be a link, as on macOS.
  // Otherwise a resolved result would differ in spelling from the expected path.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'av-files-')));
});

/**
 * Writes a file with any parent folders and returns its full path. The text defaults to the name;
 * `at` sets the modification time in seconds, for cases where the newest file wins.
 */
function put(name: string, text = name, at?: number): string {
  const path = join(folder, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  if (at) utimesSync(path, at, at);
  return path;
}

describe('a name in a chat', () => {
  test('is found as it is, without leading folders, by pattern and by search', () => {
    const report = put('output/report.pdf');
    expect(findProjectFile(folder, 'output/report.pdf')).toBe(report);
    expect(findProjectFile(folder, '~/files/output/report.pdf')).toBe(report);
    expect(findProjectFile(folder, `file://${report}`)).toBe(report);
    put('a/chart-1.png', 'old', 1000);
    const newest = put('b/Chart-2.PNG', 'new', 2000);
    // This has the latest time of the three charts, so the next check fails if the search enters
    // node_modules.
    put('node_modules/chart-3.png', 'hidden', 3000);
    expect(findProjectFile(folder, 'chart-*.png')).toBe(newest);
    // Without a wildcard the letter case counts, so Chart-2.PNG is no match here.
    expect(findProjectFile(folder, 'chart-2.png')).toBeNull();
    // Each wildcard or brace group takes at least one character. In "chart-1.png" only the "1"
    // stands between "chart-" and ".png", too little for two in a row.
    expect(findProjectFile(folder, 'chart-{1,2}*.png')).toBeNull();
    // Many wildcards over a long run of one letter make a backtracking matcher explode; both the
    // hit and the miss have to come back promptly.
    const long = put(`${'a'.repeat(200)}.md`);
    expect(findProjectFile(folder, '*a*a*a*a*a*a*a*a.md')).toBe(long);
    expect(findProjectFile(folder, '*a*a*a*a*a*a*a*a*b')).toBeNull();
  });

  withLinks('never leads out of the folder, not even through a link', () => {
    const outside = put('outside/secret.txt');
    const project = join(folder, 'project');
    mkdirSync(project);
    symlinkSync(outside, join(project, 'link.txt'));
    const files = createChatFiles({ connectedFolders: () => [], lastFolder: () => null });
    // Three ways out are tried: a full path, a link inside the project and a climb with "..".
    for (const name of [outside, 'link.txt', '../outside/secret.txt']) expect(() => files.projectFile(project, name)).toThrow(/no longer exists|outside/);
    // Attaching a file opens that one file to the chat, though it lies outside the project.
    files.rememberAttachment(outside);
    expect(files.projectFile(project, 'secret.txt')).toBe(outside);
    const other = put('other/secret.txt');
    files.rememberAttachment(other);
    // Full paths still tell the two files apart, while the bare name now means the one attached
    // last.
    expect([outside, other, 'secret.txt'].map((name) => files.projectFile(project, name))).toEqual([outside, other, other]);
  });

  test('that is a full path means that very file, not one of its name in the project', () => {
    const project = join(folder, 'project');
    const inProject = put('project/old/notes.log');
    const outside = put('notes.log');
    const files = (connected: string[]) => createChatFiles({ connectedFolders: () => connected.map((path) => ({ path })), lastFolder: () => null });
    expect(files([folder]).projectFile(project, outside)).toBe(outside);
    // With no connected folder the full path is refused, and its last part is looked up within the
    // project instead.
    expect(files([]).projectFile(project, outside)).toBe(inProject);
    expect(() => files([]).projectFile(project, `/${'x'.repeat(4000)}`)).toThrow('That file no longer exists.');
  });

  test('may be a result elsewhere in the home folder, but nothing hidden', () => {
    // Nothing has been written yet, so the same path that succeeds below gives null here.
    expect(deliveredElsewhere('~/Documents/a.pdf', folder)).toBeNull();
    const result = put('Documents/a.pdf');
    put('.cache/a.pdf');
    put('Documents/key.pem');
    // The link has a harmless name but leads into a hidden folder, so its target must decide.
    symlinkSync(join(folder, '.cache/a.pdf'), join(folder, 'Documents/link.pdf'));
    expect(deliveredElsewhere('~/Documents/link.pdf', folder)).toBeNull();
    expect(deliveredElsewhere('~/Documents/a.pdf', folder)).toBe(result);
    expect(deliveredElsewhere(join(folder, '.cache/a.pdf'), folder)).toBeNull();
    expect(deliveredElsewhere(join(folder, 'Documents/key.pem'), folder)).toBeNull();
  });
});

// The expected names keep at most six words, lose a leading dot and a trailing comma, and fall
// back to the date when no usable character is left.
test.each([
  ['make a page about tides and the moon please', 'make a page about tides and'],
  ['a/b:c*?', 'a b c'],
  ['.env is broken, - please', 'env is broken, - please'],
  ['the test in app1 is failing, fix it', 'the test in app1 is failing'],
  ['???', 'Chat 2026-05-04 09-30'],
])('the folder for "%s" is called "%s"', (task, name) => {
  const now = new Date('2026-05-04T09:30:00Z');
  expect(chatFolder(folder, task, now)).toBe(join(folder, name));
  // Asking again with the same task and time must give a new name, so the first call has to have
  // taken its own.
  expect(chatFolder(folder, task, now)).toBe(join(folder, `${name} 2`));
});

test('a copy never lands on another file, and a file is not copied onto itself', async () => {
  const source = put('report.pdf', 'one');
  put('report (2).pdf', 'two');
  const copies = await Promise.all([copyInto(folder, source), copyInto(folder, source)]);
  // Which call gets which number is not fixed, hence the sorting. "(2)" is already taken, so
  // counting goes on to 3 and 4.
  expect(copies.sort()).toEqual([join(folder, 'report (3).pdf'), join(folder, 'report (4).pdf')]);
  expect(readFileSync(await copyTo(source, source), 'utf8')).toBe('one');
  // Where the file system ignores letter case this is the source itself, elsewhere a second file.
  // The text must survive in both.
  expect(readFileSync(await copyTo(source, join(folder, 'REPORT.pdf')), 'utf8')).toBe('one');
});

test('an archive keeps both of two files with one name and leaves nothing when it fails', async () => {
  const files = [put('a/photo.png', 'first'), put('b/photo.png', 'second')];
  const archive = await zipFiles(files, join(folder, 'out'), 'My:pictures');
  expect(archive).toBe(join(folder, 'out', 'My pictures.zip'));
  // Latin-1 maps each byte to one character, so names and contents can be looked for in the raw
  // archive.
  const bytes = readFileSync(archive, 'latin1');
  for (const text of ['photo.png', 'photo (2).png', 'first', 'second']) expect(bytes).toContain(text);
  const both = await Promise.all([0, 1].map(() => zipFiles(files, join(folder, 'twice'), 'Pictures')));
  expect(both.sort()).toEqual(['Pictures (2).zip', 'Pictures.zip'].map((name) => join(folder, 'twice', name)));
  for (const path of both) expect(readFileSync(path, 'latin1')).toContain('second');
  await expect(zipFiles([], folder, '')).rejects.toThrow('Nothing to save.');
  await expect(zipFiles([join(folder, 'gone')], join(folder, 'out'), 'x')).rejects.toThrow();
  // The failed archive "x" must not leave even a partial file beside the good one.
  expect(readdirSync(join(folder, 'out'))).toEqual(['My pictures.zip']);
});

test.each([
  ['page.html', '<p>', 'web'],
  ['notes.txt', 'hello', 'text'],
  ['data.bin', 'a\0b', 'binary'],
  ['clip.mp4', 'x', 'video'],
  ['song.mp3', 'x', 'sound'],
  ['dot.png', 'x', 'image'],
])('%s holding %j previews as %s', (name, text, kind) => {
  expect(previewFile(put(name, text), () => 'address').kind).toBe(kind);
});
