import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { SEEN_FILES } from '@agent-vantle/contract/agent-tools';
import { versionOf } from '@agent-vantle/system/files';
import { hasLinks } from '@agent-vantle/system/testing';
import excel from 'exceljs';
import JSZip from 'jszip';
import { expect, test, vi } from 'vitest';
import { addClaims } from '../../base/evidence/claims';
import { evidenceFile } from '../../base/evidence/store';
import { readDocument } from '../read';
import { testProject } from '../testing/project';
import { answer } from './call';
import { handle, serve } from './protocol';
import { createToolThread } from './threads';
import { READ_ONLY, TOOLS, WRITES } from './tools';

/** What happens when a tool has done its work and is about to write. */
const last = vi.hoisted(() => ({ moment: () => {} }));
vi.mock('../../base/write-into', async (original) => {
  const writer = await original<typeof import('../../base/write-into')>();
  const writeInto: typeof writer.writeInto = (...given) => {
    last.moment();
    return writer.writeInto(...given);
  };
  const fillInto: typeof writer.fillInto = (...given) => {
    last.moment();
    return writer.fillInto(...given);
  };
  return { ...writer, writeInto, fillInto };
});

const { folder, at, put } = testProject();

const OBJECT_NAMES = Object.getOwnPropertyNames(Object).length;

interface Reply {
  result: {
    protocolVersion: string;
    tools: { name: string; annotations: { readOnlyHint: boolean } }[];
    content: { text: string }[];
    _meta?: Record<string, unknown>;
  };
}

/** Sends lines to the server and gives its answers by their ids. */
async function say(...lines: (string | object)[]): Promise<Map<unknown, Reply>> {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const written = text(output);
  input.end(lines.map((line) => `${typeof line === 'string' ? line : JSON.stringify(line)}\n`).join(''));
  await serve(input, output, answer);
  output.end();
  const replies = (await written)
    .trim()
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line));
  return new Map(replies.map(({ id, ...reply }) => [id, reply]));
}
const tool = (id: unknown, name: string, given: unknown) => ({ id, method: 'tools/call', params: { name, arguments: given } });

async function use(name: string, given: unknown): Promise<string> {
  return (await answer(name, given)).text;
}

test('the protocol answers requests and nothing else', async () => {
  const replies = await say(
    { jsonrpc: '2.0', id: 1, method: 'initialize', params: { protocolVersion: '2099-01-01' } },
    { id: 2, method: 'initialize', params: { protocolVersion: '2025-03-26' } },
    '{ broken',
    'null',
    { method: 'notifications/initialized' },
    { id: 'x', method: 'resources/list' },
    { id: null, method: 'ping' },
    { id: 3, method: 'tools/list' },
    tool(4, 'x'.repeat(99), {}),
    tool(5, 'document_read', 'text'),
  );
  expect([...replies.keys()].sort()).toEqual([1, 2, 3, 4, 5, null, 'x'].sort());
  expect([1, 2].map((id) => replies.get(id)!.result.protocolVersion)).toEqual(['2025-06-18', '2025-03-26']);
  expect(replies.get('x')).toEqual({ jsonrpc: '2.0', error: { code: -32601, message: 'Method not found' } });
  expect(replies.get(null)!.result).toEqual({});
  const listed = replies.get(3)!.result.tools;
  expect(listed.map(({ name }) => name)).toEqual(TOOLS.map(({ name }) => name));
  expect(listed.filter(({ annotations }) => annotations.readOnlyHint).map(({ name }) => name)).toEqual(READ_ONLY);
  expect([READ_ONLY, WRITES.length]).toEqual([['document_read'], 9]);
  expect(replies.get(4)!.result).toEqual({ content: [{ type: 'text', text: `Unknown tool ${'x'.repeat(60)}.` }], isError: true });
  expect(replies.get(5)!.result.content[0]!.text).toBe('Give a file path.');
});

test('every kind of file is written and read back', async () => {
  const blocks = [
    { type: 'heading', text: 'Plan' },
    { type: 'list', items: ['one', 'two'], ordered: true },
    { type: 'table', rows: [['a', 'b']] },
  ];
  expect(await use('document_create', { path: 'n/a.txt', title: 'T', blocks })).toBe(`Saved: ${at('n/a.txt')}\nText document.`);
  expect(readFileSync(at('n/a.txt'), 'utf8')).toBe('# T\n\nPlan\n\n- one\n- two\n\n| a | b |\n');
  for (const [path, kind] of [
    ['a.docx', 'Word document: 3 block(s)'],
    ['a.pdf', 'PDF: 3 block(s), 1 page(s)'],
  ] as const) {
    expect(await use('document_create', { path, blocks })).toBe(`Saved: ${at(path)}\n${kind}`);
    expect(await use('document_read', { path })).toContain('Plan');
  }
  const sheets = [{ rows: [['x', 1]] }, { rows: [['y', 2]] }];
  expect(await use('spreadsheet_create', { path: 'a.csv', sheets })).toContain('A CSV file holds one sheet.');
  expect(await use('spreadsheet_create', { path: 'a.csv', sheets: [{ rows: [['x', 1]] }] })).toBe(`Saved: ${at('a.csv')}\nCSV: 1 row(s)`);
  expect(await use('document_create', { path: 'a.rtf', markdown: 'x' })).toBe('A document must end in .docx or .pdf or .md or .txt.');
  expect(existsSync(at('a.rtf'))).toBe(false);
});

test('every file that a call writes or deletes is named beside its answer', async () => {
  const slides = [{ title: 'One' }, { title: 'Two' }];
  const asked = [
    tool(1, 'presentation_create', { path: 'told/deck.pptx', slides }),
    tool(2, 'presentation_edit', { path: 'told/deck.pptx', overwrite: true, operations: [{ op: 'deleteSlide', slide: 2 }] }),
    tool(3, 'document_read', { path: 'told/deck.pptx' }),
  ];
  const written: unknown[] = [];
  for (const each of asked) written.push([...(await say(each)).values()][0]!.result._meta?.['agent-vantle/written']);
  const both = [at('told/deck.pptx'), at('told/deck.pdf')];
  expect(written).toEqual([both, both, undefined]);
  expect(existsSync(at('told/deck.pdf'))).toBe(false);
});

test('edits sent at once all last', async () => {
  await use('document_create', { path: 'e.docx', markdown: 'one two three' });
  const edit = (find: string) => ({ path: 'e.docx', overwrite: true, operations: [{ op: 'replaceText', find, replace: find.toUpperCase() }] });
  const replies = await say(tool(1, 'document_edit', edit('one')), tool(2, 'document_edit', edit('two')), tool(3, 'document_edit', edit('three')));
  expect(replies.get(1)!.result.content[0]!.text).toBe(`Saved: ${at('e.docx')}\nEdited in place: replaced "one" 1 time(s)`);
  expect(await readDocument(at('e.docx'))).toContain('ONE TWO THREE');
  const copy = { ...edit('ONE'), overwrite: undefined };
  await say(tool(1, 'document_edit', copy), tool(2, 'document_edit', copy));
  expect(readdirSync(folder).filter((name) => name.startsWith('e-edited'))).toEqual(['e-edited-2.docx', 'e-edited.docx']);
  expect(await use('document_edit', copy)).toContain('\nEdited copy (original untouched): replaced');
  expect(await use('document_edit', { ...copy, output: 'e.pdf' })).toBe('The output must end in .docx.');
  expect(await use('document_edit', { ...copy, output: 'e-edited.docx' })).toBe(
    'e-edited.docx exists already. Nothing was changed. Give another output, or overwrite: true to replace it.',
  );
});

test('what the person saves while a tool works is never written over', async () => {
  const [edit, slides] = [{ find: 'one', replace: 'two' }, [{ title: 'one' }, { title: 'two' }]];
  const own = (file: string, given: object) => ({ file: `own/${file}`, given: { path: `own/${file}`, ...given } });
  const change = (file: string, ...operations: object[]) => own(file, { overwrite: true, operations });
  const calls: Record<string, { file: string; given: object }> = {
    document_create: own('a.docx', { markdown: 'one' }),
    spreadsheet_create: own('a.xlsx', { rows: [['one']] }),
    presentation_create: own('a.pptx', { slides }),
    document_edit: change('a.docx', { op: 'replaceText', ...edit }),
    spreadsheet_edit: change('a.xlsx', { op: 'set', cell: 'A1', value: 2 }),
    presentation_edit: change('a.pptx', { op: 'replaceText', ...edit }),
    presentation_update: own('a.pptx', { theme: 'dark' }),
    archive_create: own('a.zip', { sources: ['own/a.docx'] }),
    archive_extract: { file: 'own/a.docx', given: { path: 'own/a.zip', destination: 'own', overwrite: true } },
  };
  expect(Object.keys(calls).sort()).toEqual(WRITES.toSorted());
  for (const [name, { file, given }] of Object.entries(calls)) {
    // Into the empty place or over the file of the call before, and once more while the person saves.
    expect(await use(name, given), name).toMatch(/^(?:Saved|Extracted)/);
    const before = readFileSync(at(file));
    last.moment = () => put(file, 'the person wrote this');
    const said = await use(name, given);
    last.moment = () => {};
    expect([name, readFileSync(at(file), 'utf8'), said]).toEqual([
      name,
      'the person wrote this',
      expect.stringContaining('was changed by someone else meanwhile'),
    ]);
    put(file, before);
  }
});

test('a chat makes a file anew only over what it has seen', async () => {
  const program = new URL('../../../build/servers/documents.mjs', import.meta.url);
  let { callTool, stop } = createToolThread(program);
  const markdown = 'one';
  const use = async (name: string, given = {}, chat = 'ses_a') => (await callTool(name, { path: 'again.docx', markdown, ...given }, chat)).text;
  const edit = () => use('document_edit', { overwrite: true, operations: [{ op: 'replaceText', find: 'one', replace: 'one' }] });
  const [saved, unseen] = [expect.stringMatching(/^Saved/), expect.stringContaining('again.docx is there already, and you have not seen it as it is now')];
  const personSaves = async () => put('again.docx', await readFile(at('again.docx')));

  expect([await use('document_create'), await edit(), await use('document_create')]).toEqual([saved, saved, saved]);
  await personSaves();
  expect([await use('document_create'), await use('document_create')]).toEqual([unseen, unseen]);
  expect([await edit(), await use('document_create')]).toEqual([saved, unseen]);
  await use('document_read', {}, 'ses_b');
  expect(await use('document_create')).toEqual(unseen);
  await use('document_read');
  expect(await use('document_create')).toEqual(saved);

  // What can't be looked at any more is none of the next call's business.
  expect(await use('document_create', { path: 'circle.md' })).toEqual(saved);
  rmSync(at('circle.md'));
  if (hasLinks) symlinkSync('circle.md', at('circle.md'));
  expect(await use('document_create')).toEqual(saved);

  // They are ended when nobody needs them for a while.
  await stop();
  ({ callTool, stop } = createToolThread(program));
  expect(await use('document_create')).toEqual(unseen);
  const call = {
    name: 'document_create',
    arguments: { path: 'again.docx', markdown },
    _meta: { [SEEN_FILES]: { [at('again.docx')]: versionOf(at('again.docx')) } },
  };
  expect(await handle({ id: 1, method: 'tools/call', params: call }, callTool)).toMatchObject({ content: [{ text: saved }] });
  rmSync(at('again.docx'));
  expect(await use('document_create')).toEqual(saved);
  await stop();
});

test.each(['.xls', '.xlsx'])('a crafted workbook read as %s leaves the tools as they were', async (extension) => {
  const names = ['__proto__', 'constructor', 'toString'];
  const book = new excel.Workbook();
  const sheet = book.addWorksheet('Costs');
  for (const [row, name] of names.entries()) Object.assign(sheet.getCell(row + 1, 1), { value: name, note: `note ${row}` });
  const zip = await JSZip.loadAsync(await book.xlsx.writeBuffer());
  const notes = await zip.file('xl/comments1.xml')!.async('string');
  zip.file(
    'xl/comments1.xml',
    notes.replace(/ref="A(\d)"/g, (_, row) => `ref="${names[row - 1]}"`),
  );
  put(`crafted${extension}`, await zip.generateAsync({ type: 'uint8array' }));
  await use('document_read', { path: `crafted${extension}` });
  const added: string[] = [];
  for (const key in {}) added.push(key);
  expect([added, Object.getOwnPropertyNames(Object).length]).toEqual([[], OBJECT_NAMES]);
  expect(await use('document_create', { path: 'after.docx', markdown: 'x' })).toContain('Saved');
});

test('a thread in which something unforeseen happened is left for a new one', async () => {
  const program = put(
    'thread.mjs',
    `import { parentPort } from 'node:worker_threads';
    let calls = 0;
    parentPort.on('message', ({ name, given }) => {
      while (given.isEndless);
      parentPort.postMessage({ text: String(++calls), isUnforeseen: name === 'broken' });
    });`,
  );
  const { callTool, stop } = createToolThread(pathToFileURL(program));
  const texts = async (...names: string[]) => (await Promise.all(names.map((name) => callTool(name, {})))).map((given) => given.text);
  expect([await texts('a'), await texts('broken', 'b'), await texts('c'), await texts('d')]).toEqual([['1'], ['2', '1'], ['2'], ['3']]);
  await stop();

  // One that never ends costs the others a moment, and those that write nothing.
  const limited = createToolThread(pathToFileURL(program), { reading: 1000, writing: 60_000 });
  const read = (given = {}) => limited.callTool('document_read', given).then((found) => found.text);
  expect(await Promise.all([read(), read({ isEndless: true }), read(), limited.callTool('b', {})])).toEqual([
    '1',
    expect.stringContaining('takes too long'),
    '1',
    { text: '1', isUnforeseen: false },
  ]);
  await limited.stop();
});

test('an archive goes into a folder named after it', async () => {
  put('stuff/x.txt', 'x');
  expect(await use('archive_create', { path: 'box.zip', sources: ['stuff'] })).toMatch(/^Saved: .*box\.zip\nZip archive: 1 file\(s\), 0\.0 MB$/);
  expect(await use('archive_extract', { path: 'box.zip' })).toBe(`Extracted to: ${at('box')}\n1 file(s), 0.0 MB`);
  put('box/stuff/x.txt', 'changed since');
  expect(await use('archive_extract', { path: 'box.zip' })).toContain('already exist in the destination');
  expect(readFileSync(join(folder, 'box/stuff/x.txt'), 'utf8')).toBe('changed since');
  await use('archive_extract', { path: 'box.zip', overwrite: true });
  expect(readFileSync(join(folder, 'box/stuff/x.txt'), 'utf8')).toBe('x');
  expect(await use('archive_extract', { path: 'box.zip', destination: '../out' })).toContain('is outside the project folder.');
});

test("a ledger block becomes the asking chat's own evidence", async () => {
  const store = mkdtempSync(join(tmpdir(), 'av-evidence-'));
  process.env.AV_EVIDENCE = store;
  for (const chat of ['ses_a', 'ses_b']) {
    const { ledger } = addClaims([], [{ entity: 'Acme', metric: `price in ${chat}`, claim: 'It costs.' }], () => null);
    writeFileSync(evidenceFile(store, folder, chat), JSON.stringify({ pages: [], ledger }));
  }
  const { text } = await answer('document_create', { path: 'found.md', blocks: [{ type: 'ledger' }] }, 'ses_a');
  expect(text).toMatch(/^Saved/);
  const written = readFileSync(at('found.md'), 'utf8');
  expect([written.includes('price in ses_a'), written.includes('price in ses_b')]).toEqual([true, false]);
  delete process.env.AV_EVIDENCE;
});
