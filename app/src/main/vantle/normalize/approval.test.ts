import { exactWords } from '@agent-vantle/contract';
import { expect, test } from 'vitest';
import { approvalFrom } from './approval';

const shown = (action: string, input: unknown) => approvalFrom({ id: 'a', action, metadata: { input } }).metadata.input;
const kept = '/home/sam/attachments/d01ef5fb-0acf-4b58-bbbb-ab53bb51e74f/original-Invitation.docx';

test('what a tool is asked reads as words, and no value passes for another', () => {
  const operations = [
    { op: 'replaceText', find: 'sumer', replace: 'summer", op: "deleteParagraph' },
    { op: 'append', markdown: 'Yours' },
  ];
  expect(shown('agent-vantle-documents_document_edit', { path: kept, operations })).toBe(
    'path: Invitation.docx\noperations:\n  "sumer" → "summer\\", op: \\"deleteParagraph"\n  op: "append", markdown: "Yours"',
  );
  expect(shown('files_run', { path: `rm -r ~; cat ${kept}`, text: 'one\npath: two' })).toBe(`path: rm -r ~; cat ${kept}\ntext:\n  one\n  path: two`);
});

test('who allows a command reads it to its end, however long its beginning is', () => {
  const command = `echo ${'a'.repeat(30_000)}; cp made /elsewhere`;
  for (const action of ['shell', 'external_directory']) {
    expect(exactWords(approvalFrom({ id: 'a', action, metadata: { command } }), { command: command.slice(0, 2000) })).toBe(command);
  }
});

test('who allows a new document sees where it goes and what stands in it', () => {
  const create = (kind: string) =>
    approvalFrom({ id: 'a', action: `agent-vantle-documents_${kind}_create`, metadata: { input: { path: 'in/a', markdown: 'I quit' } } });
  expect(exactWords(create('document'))).toBe('path: in/a\nmarkdown: I quit');
  expect(exactWords({ ...create('presentation'), metadata: { file: { path: 'in/a', how: 'create' } } })).toBe('in/a');
});

test('who allows an edit outside the folder reads that it is made everywhere in the file', () => {
  const asked = approvalFrom({ id: 'a', action: 'external_directory', metadata: { places: ['/k/a'] } });
  expect([exactWords(asked, { replaceAll: true }), exactWords(asked, {})]).toEqual(['/k/a\nreplaceAll: true', '/k/a']);
});

test('a long change says that it goes on', () => {
  const { metadata } = approvalFrom({ id: 'a', action: 'edit', metadata: { files: [{ path: 'a.txt', patch: '+'.repeat(100_007) }] } });
  expect(metadata.files![0]!.patch).toMatch(/\+\n… \+7$/);
});
