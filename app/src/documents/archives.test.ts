/*
 * Runs createZip and extractZip on real files in a temporary project and compares what lands on
 * disk, along with the exact messages. Archives that no ordinary writer would make come from the
 * helper archive, which changes the bytes of a finished ZIP. The tests share one project folder,
 * so each needs file and folder names of its own. The refusals also check what is left behind:
 * nothing when the plan is refused, the earlier files when damage shows up midway.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, symlinkSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { withLinks } from '@agent-vantle/system/testing';
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { createZip, entryName, extractZip } from './archives';
import { testProject } from './testing/project';

const { at, put } = testProject();
/**
 * Target for links that lead out of the project. No test puts a file here, so one that turns up
 * came through a link.
 */
const outside = realpathSync(mkdtempSync(join(tmpdir(), 'av-outside-')));

/** An archive as it stands, with names that a careful writer would refuse. */
async function archive(name: string, entries: Record<string, string>): Promise<string> {
  const zip = new JSZip();
  // Each entry is first zipped under a temporary name of equal length: "../evil.txt" as second
  // entry becomes "1" and ten underscores. Equal length keeps the offsets and length fields of the
  // ZIP valid after the swap.
  const plain = Object.keys(entries).map((entry, index) => [`${index}`.padEnd(entry.length, '_'), entry] as const);
  for (const [stand, entry] of plain) zip.file(stand, entries[entry]!, { createFolders: false });
  // latin1 turns each byte into one character and back, so the binary data survives the
  // replacement of text.
  let bytes = (await zip.generateAsync({ type: 'nodebuffer' })).toString('latin1');
  // All places must change, since a ZIP holds each name both before the data and in its central
  // directory.
  for (const [stand, entry] of plain) bytes = bytes.replaceAll(stand, entry);
  return put(name, Buffer.from(bytes, 'latin1'));
}
function folder(name: string): string {
  mkdirSync(at(name));
  return at(name);
}

test('files and folders come back as they went in', async () => {
  put('a/x.txt', 'one');
  put('b/x.txt', 'two');
  put('b/deep/y.txt', 'three');
  symlinkSync(outside, at('b/link'));
  // Four files: the two given by name and the two in b. The link in b is left out, and the second
  // x.txt becomes "x (2).txt".
  expect(await createZip(at('all.zip'), ['a/x.txt', 'b/x.txt', 'b'])).toBe('4 file(s), 0.0 MB');
  expect(await extractZip(at('all.zip'), folder('back'))).toBe('4 file(s), 0.0 MB');
  expect(['x.txt', 'x (2).txt', 'b/x.txt', 'b/deep/y.txt'].map((path) => readFileSync(at('back', path), 'utf8'))).toEqual(['one', 'two', 'two', 'three']);
  expect(existsSync(at('back/b/link'))).toBe(false);
  await expect(extractZip(at('all.zip'), at('back'))).rejects.toThrow('4 file(s) already exist in the destination (first: x.txt).');
  await extractZip(at('all.zip'), at('back'), { overwrite: true });
});

test("the application's own keys go into no archive", async () => {
  put('whole/.agent-vantle/keys/account', 'secret');
  put('whole/notes.txt', 'x');
  await createZip(at('whole.zip'), ['whole']);
  expect(Object.keys((await JSZip.loadAsync(readFileSync(at('whole.zip')))).files)).toEqual(['whole/', 'whole/notes.txt']);
});

test('an archive refuses what it can not hold', async () => {
  const old = put('old.zip', 'old');
  put('huge.bin');
  // Stretches the empty file to one byte over the limit without writing a gigabyte.
  truncateSync(at('huge.bin'), 1024 ** 3 + 1);
  await expect(createZip(old, [])).rejects.toThrow('Give sources');
  await expect(createZip(old, ['old.zip'])).rejects.toThrow('An archive cannot contain itself.');
  await expect(createZip(old, ['huge.bin'])).rejects.toThrow('The files add up to more than 1 GB');
  // A failed attempt leaves the earlier archive as it was, and no draft beside it.
  expect(readFileSync(old, 'utf8')).toBe('old');
  expect(readdirSync(at('.')).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

test.each(['../evil.txt', '/etc/evil', 'C:/evil', 'a\\..\\..\\evil'])('%s leads nowhere', async (name) => {
  expect(entryName(name)).toBeUndefined();
  // The harmless entry comes first, so an empty folder at the end proves that names are checked
  // before anything is written.
  const file = await archive('evil.zip', { 'fine.txt': 'x', [name]: 'bad' });
  // The folder is named after the length of the entry's name, 11, 9, 7 and 12 here; a new case
  // needs another length to get a folder of its own.
  const target = at('evil', String(name.length));
  mkdirSync(target, { recursive: true });
  await expect(extractZip(file, target)).rejects.toThrow(
    `Refused: the archive entry "${name}" would be written outside the destination folder. Nothing was extracted.`,
  );
  expect(readdirSync(target)).toEqual([]);
});

withLinks('a link in the destination is not followed out of it', async () => {
  symlinkSync(outside, join(folder('linked'), 'sub'));
  const file = await archive('sub.zip', { 'sub/new/x.txt': 'x' });
  await expect(extractZip(file, at('linked'))).rejects.toThrow('Refused: a folder in the destination links outside it.');
  expect(readdirSync(outside)).toEqual([]);
});

test('names in older encodings are read as they were written, and no file takes the place of another', async () => {
  // The escapes are raw bytes: two names in the old DOS code page, one in a Windows encoding, one
  // in UTF-8 without its mark.
  const names = { '\x8erger.txt': 'a', '\x99l.txt': 'b', 'Gr\xf6\xdfe.txt': 'c', 'J\xc3\xb6.txt': 'd', 'same1.txt': 'e', 'same2.txt': 'f' };
  const file = await archive('names.zip', names);
  // An object can't hold one key twice, so the double name is made in the bytes.
  put('names.zip', Buffer.from(readFileSync(file, 'latin1').replaceAll('same2', 'same1'), 'latin1'));
  expect(await extractZip(file, folder('names'))).toBe('6 file(s), 0.0 MB. Names that stand twice in the archive got a number: same1 (2).txt');
  // Some disks give accents back as separate characters; NFC makes the names comparable.
  const found = Object.fromEntries(readdirSync(at('names')).map((name) => [name.normalize('NFC'), readFileSync(at('names', name), 'utf8')]));
  expect(found).toEqual({ 'Ärger.txt': 'a', 'Öl.txt': 'b', 'Größe.txt': 'c', 'Jö.txt': 'd', 'same1.txt': 'e', 'same1 (2).txt': 'f' });
});

test('a damaged archive is named as one', async () => {
  await expect(extractZip(put('bad.zip', 'PK no'), folder('bad'))).rejects.toThrow('This is not a zip archive, or it is damaged.');
  const file = await archive('worn.zip', { 'a.txt': 'paid', 'b.txt': 'open' });
  // JSZip stores without compression by default, so the text can be found and changed; its
  // checksum then no longer fits.
  put('worn.zip', Buffer.from(readFileSync(file, 'latin1').replace('open', 'oven'), 'latin1'));
  await expect(extractZip(file, folder('worn'))).rejects.toThrow('Stopped: the archive is damaged at "b.txt". 1 file(s) were extracted.');
  expect(readdirSync(at('worn'))).toEqual(['a.txt']);
});
