/*
 * Checks which paths may be read and written, and where an edit is saved. The rules depend on
 * environment variables for the project, further folders to read and the list of chats, which the
 * tests set and `afterEach` puts back. Apart from the last test, all share one project folder and
 * one folder outside it. Files made by one test stay for the next, so a name can be taken already.
 */
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { hasLinks, withLinks } from '@agent-vantle/system/testing';
import { afterEach, expect, test, vi } from 'vitest';
import { checkExt, editOutput, resolveRead, resolveWrite, writeInProject } from './paths';
import { testProject } from './testing/project';

const { folder, at, put } = testProject();
/**
 * The folder for temporary files can be a link itself; with its real path the expected addresses
 * equal the resolved ones.
 */
const outside = realpathSync(mkdtempSync(join(tmpdir(), 'av-outside-')));
writeFileSync(join(outside, 'secret.txt'), 'secret');
put('notes/a b.txt', 'text');
// A link within the project that leads out. Where the system can't make links, the cases that use
// it are left out.
if (hasLinks) symlinkSync(outside, at('away'));
afterEach(() => {
  process.env.AV_DOC_PROJECT = folder;
  delete process.env.AV_DOC_READ_ROOTS;
  delete process.env.AV_DOC_CHATS;
});

// Each sentence need only be a part of the message. The last row asks just for the file's name, so
// any refusal that names it will do.
test.each<[unknown, string]>([
  ['', 'Give a file path.'],
  ['  ', 'Give a file path.'],
  [7, 'Give a file path.'],
  ['a\0b', 'Give a file path.'],
  ['gone.txt', 'gone.txt does not exist.'],
  ['notes', 'notes is not a file.'],
  [join(outside, 'secret.txt'), 'is outside the project folder. Ask the person to attach it'],
  ...(hasLinks ? [['away/secret.txt', 'is outside the project folder.'] as [string, string]] : []),
  ['../x/../../etc/passwd', 'passwd'],
])('reading %j is refused', (path, sentence) => expect(() => resolveRead(path)).toThrow(sentence));

test('files are found by relative path, address and in the folders that may be read', () => {
  // Blanks around a path are dropped, those within it stay. In the address below, the blank is
  // written as %20.
  expect(resolveRead(' notes/a b.txt ')).toBe(at('notes/a b.txt'));
  expect(resolveRead(pathToFileURL(at('notes/a b.txt')).href)).toBe(at('notes/a b.txt'));
  // An empty entry and a folder that doesn't exist must not keep the third one from being used.
  process.env.AV_DOC_READ_ROOTS = ['', '/gone', outside].join(delimiter);
  expect(resolveRead(join(outside, 'secret.txt'))).toBe(join(outside, 'secret.txt'));
  // Files in such a folder may be read, but not the folder itself, and nothing may be written
  // there.
  expect(() => resolveRead(outside, { kind: 'any' })).toThrow('is outside the project folder.');
  expect(() => resolveWrite(join(outside, 'secret.txt'))).toThrow('is outside the project folder. Save inside the project');
});

test('a chat in a folder of its own reaches the project around it, and nothing further', () => {
  const own = at('report for Ana');
  mkdirSync(own);
  process.env.AV_DOC_PROJECT = own;
  expect(() => resolveRead('../notes/a b.txt')).toThrow('is outside the project folder.');
  // Only "a" counts: "b" names a project that doesn't hold the chat's folder, and "c" belongs to
  // another folder. If "c" counted, the outside folder would open too, since it lies in the one
  // for temporary files.
  const conversations = { a: { directory: own, project: folder }, b: { directory: own, project: outside }, c: { directory: at('x'), project: tmpdir() } };
  process.env.AV_DOC_CHATS = put('chats.json', JSON.stringify({ conversations }));
  expect(resolveRead('../notes/a b.txt')).toBe(at('notes/a b.txt'));
  expect(resolveWrite('../notes/new.docx')).toBe(at('notes/new.docx'));
  // Plain names still go to the chat's own folder, not to the project around it.
  expect(resolveWrite('new.docx')).toBe(join(own, 'new.docx'));
  for (const path of [join(outside, 'secret.txt'), ...(hasLinks ? ['../away/secret.txt'] : [])])
    expect(() => resolveRead(path)).toThrow('is outside the project folder.');
  // A project that is the home folder is not opened to a chat within it. Windows takes the home
  // folder from USERPROFILE, other systems from HOME.
  vi.stubEnv('HOME', folder).stubEnv('USERPROFILE', folder);
  expect(() => resolveRead('../notes/a b.txt')).toThrow('is outside the project folder.');
  // `afterEach` doesn't put these two back.
  vi.unstubAllEnvs();
});

withLinks('writing makes missing folders, and none through a link that leads out', () => {
  writeInProject(resolveWrite('out/2026/report.docx'), 'x');
  // Nothing else may be left beside the report, such as a file used while writing.
  expect(readdirSync(at('out/2026'))).toEqual(['report.docx']);
  expect(() => resolveWrite('away/new/x.docx')).toThrow('is outside the project folder.');
  // The refusal comes before any folder is made, so "new" must not appear behind the link.
  expect(readdirSync(outside)).toEqual(['secret.txt']);
  expect(() => resolveWrite('notes')).toThrow('notes is a folder, not a file.');
});

test('an edit goes beside the original under a free name, unless something else was asked for', () => {
  const source = put('report.docx');
  expect(editOutput(source)).toBe(at('report-edited.docx'));
  put('report-edited.docx');
  // A folder takes a name as a file does, so the next free one ends in -3. The text "yes" doesn't
  // count as leave to overwrite; only `true` does.
  mkdirSync(at('report-edited-2.docx'));
  expect(editOutput(source, { overwrite: 'yes' })).toBe(at('report-edited-3.docx'));
  expect(editOutput(source, { overwrite: true })).toBe(source);
  expect(editOutput(source, { output: 'b.docx' })).toBe(at('b.docx'));
  put('b.docx');
  expect(() => editOutput(source, { output: 'b.docx' })).toThrow('b.docx exists already.');
  expect(editOutput(source, { output: 'b.docx', overwrite: true })).toBe(at('b.docx'));
  // Naming the original itself as output is enough to change it in place, without `overwrite`.
  expect(editOutput(source, { output: './report.docx' })).toBe(source);
});

test('an attached file is changed as a copy in the project, under its own name', () => {
  process.env.AV_DOC_READ_ROOTS = outside;
  // The file is never written, as only names are worked out here. "original-" is dropped from its
  // name, and even `overwrite` leads to a copy in the project.
  const attached = join(outside, 'original-letter.docx');
  expect(editOutput(attached, { overwrite: true })).toBe(at('letter.docx'));
  put('letter.docx');
  expect(editOutput(attached)).toBe(at('letter-2.docx'));
});

test('extensions are compared in lower case', () => {
  expect(checkExt('/a/Report.DOCX', ['.docx', '.pdf'], 'A document')).toBe('.docx');
  expect(() => checkExt('/a/b.rtf', ['.docx', '.pdf'], 'A document')).toThrow('A document must end in .docx or .pdf.');
});

test("the application's own keys and settings stay closed where the project is a home folder", () => {
  const { folder } = testProject();
  for (const file of ['keys/a', 'config.json', 'attachments/a.txt']) {
    // The ".." takes the last part off again, which leaves the folder that the file needs.
    mkdirSync(join(folder, '.agent-vantle', file, '..'), { recursive: true });
    writeFileSync(join(folder, '.agent-vantle', file), 'x');
  }
  for (const file of ['.agent-vantle/keys/a', '.agent-vantle/config.json']) {
    expect(() => resolveRead(file)).toThrow('closed to you');
    expect(() => resolveWrite(file)).toThrow();
  }
  // Attachments are the exception within the closed folder.
  expect(resolveRead('.agent-vantle/attachments/a.txt')).toContain('a.txt');
});
