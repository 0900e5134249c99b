/*
 * Checks what a step is said to do to the files in a folder, against real files on disk. One
 * temporary folder is filled first, then a table of tool calls runs through `writtenFile`, each
 * with the answer expected of it. Nothing is written while the table runs, because `writtenFile`
 * only looks and reads; the cases can therefore share the folder and stand in any order.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writtenFile } from './written-files';

test('the file that a step writes, and what becomes of one that is there', () => {
  const folder = mkdtempSync(join(tmpdir(), 'av-written-'));
  // Line ends are "\r\n" on purpose. The last one is cut before counting, so 401 repeats give 401
  // lines and not 402.
  writeFileSync(join(folder, 'customers.csv'), 'name\r\n'.repeat(401));
  // The zero byte marks the content as not text, so replacing this file is reported without any
  // line counts.
  writeFileSync(join(folder, 'photo.png'), Buffer.from([0, 1]));
  // Empty files lose nothing when written over, so "empty.txt" counts as created; an edit in place
  // still counts as a change, as that is checked before the size. "old-edited.docx" occupies the
  // first name for a copy and pushes the next one to "old-edited-2.docx".
  for (const name of ['review.pptx', 'old.docx', 'old-edited.docx', 'empty.txt']) writeFileSync(join(folder, name), '');
  mkdirSync(join(folder, 'work'));
  const documents = 'agent-vantle-documents_';
  const cases: [string, Record<string, unknown>, ReturnType<typeof writtenFile>][] = [
    [
      `${documents}spreadsheet_create`,
      { path: 'customers.csv', sheets: [{ rows: [['name']] }] },
      { path: 'customers.csv', how: 'replace', lines: { before: 401, after: 1 } },
    ],
    // Of a long input only the beginning is known.
    [`${documents}spreadsheet_create`, { path: './customers.csv' }, { path: 'customers.csv', how: 'replace', lines: { before: 401 } }],
    ['write', { filePath: join(folder, 'customers.csv'), content: 'name\nSam\n' }, { path: 'customers.csv', how: 'replace', lines: { before: 401, after: 2 } }],
    ['write', { filePath: 'new.txt', content: 'x' }, { path: 'new.txt', how: 'create' }],
    ['write', { filePath: 'empty.txt', content: 'x' }, { path: 'empty.txt', how: 'create' }],
    [`${documents}presentation_edit`, { path: 'review.pptx' }, { path: 'review-edited.pptx', how: 'create' }],
    [`${documents}presentation_edit`, { path: 'review.pptx', overwrite: true }, { path: 'review.pptx', how: 'change' }],
    [`${documents}presentation_update`, { path: 'review.pptx' }, { path: 'review.pptx', how: 'change' }],
    [`${documents}document_edit`, { path: 'old.docx' }, { path: 'old-edited-2.docx', how: 'create' }],
    [`${documents}document_edit`, { path: 'old.docx', output: 'photo.png' }, { path: 'photo.png', how: 'replace' }],
    [`${documents}document_edit`, { path: `/home/attachments/${randomUUID()}/original-letter.docx`, overwrite: true }, { path: 'letter.docx', how: 'create' }],
    [`${documents}document_edit`, { path: `/home/attachments/${randomUUID()}/original-old.docx` }, { path: 'old-2.docx', how: 'create' }],
    ['agent-vantle-browser_brand_book', { brand: 'brands/harbour.json' }, { path: 'work/brand/harbour/guidelines.html', how: 'create' }],
    ['agent-vantle-browser_brand_analyze', { out: 'photo.png' }, { path: 'photo.png/brand-analysis.json', how: 'create' }],
    ['write', { filePath: 'x'.repeat(300), content: 'x' }, { path: 'x'.repeat(300), how: 'create' }],
    ['agent-vantle-media_compose_image', { save_as: 'photo.png' }, { path: 'photo.png', how: 'replace' }],
    [`${documents}archive_extract`, { path: 'a.zip' }, undefined],
    ['tickets_write', { path: 'customers.csv' }, undefined],
    ['shell', { command: 'ls' }, undefined],
  ];
  // Tool and input stand on both sides of the comparison, so a failure shows which row of the
  // table it belongs to.
  for (const [tool, input, expected] of cases) expect([tool, input, writtenFile(tool, input, folder)]).toEqual([tool, input, expected]);
});
