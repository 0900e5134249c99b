/*
 * Checks which files count as delivered and how a copy of each delivered state is kept beside the
 * file. The tests work on real files in one temporary folder, which is removed at the end. File
 * times are set by hand, so results do not depend on how fast the tests run. The first two tests
 * call the copying directly, the third reads deliveries out of messages, and the last goes through
 * the hooks that a host calls.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineEvent, Message } from '@agent-vantle/contract';
import { afterAll, expect, it } from 'vitest';
import type { CheckHost, SentPrompt } from '../host/options';
import { changesSince } from './deliverables/changed-files';
import { createVersions, deliveredFiles, keepVersions } from './versions';

const root = mkdtempSync(join(tmpdir(), 'versions-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));
/**
 * In seconds, as `utimesSync` takes it. Each write moves it on by ten, so two writes never share a
 * time; `changesSince` gets it times 1000.
 */
let time = 1_700_000_000;
function write(name: string, content: string): void {
  writeFileSync(join(root, name), content);
  time += 10;
  utimesSync(join(root, name), time, time);
}

it('each delivered state is kept once, beside the file', async () => {
  mkdirSync(join(root, 'deliveries'));
  write('deliveries/report.pdf', 'one');
  // Names the same file twice, once relative and once absolute, and still expects a single copy.
  const keep = () => keepVersions(root, ['deliveries/report.pdf', join(root, 'deliveries/report.pdf')]);
  expect(await keep()).toEqual(['deliveries/report_v1.pdf']);
  expect(await keep()).toEqual([]);
  write('deliveries/report.pdf', 'two');
  expect(await keep()).toEqual(['deliveries/report_v2.pdf']);
  // The agent keeps its next version by itself, and uses it as the current one.
  write('deliveries/report_v3.pdf', 'three');
  // The content equals the agent's own `report_v3.pdf`, so this state is kept already and no `_v4`
  // is made. The next change then takes number 4, after the agent's file.
  write('deliveries/report.pdf', 'three');
  expect(await keep()).toEqual([]);
  write('deliveries/report.pdf', 'four');
  expect(await keep()).toEqual(['deliveries/report_v4.pdf']);
  // A copy is as old as what it holds: no later job has made it.
  expect((await changesSince(root, time * 1000 + 5000)).files).toEqual([]);
});

it('only real deliverables inside the folder are copied', async () => {
  const outside = mkdtempSync(join(tmpdir(), 'outside-'));
  writeFileSync(join(outside, 'secret.pdf'), 'x');
  // Makes a path that looks as if it lay inside the folder but leads out of it.
  symlinkSync(outside, join(root, 'linked'));
  write('empty.pdf', '');
  write('notes.txt', 'x');
  write('plan_v2025.pdf', 'x');
  // The cases in turn: an empty file, a plain text file, a name that already ends like a version,
  // a way out through a link, one through "..", a missing file and a folder.
  expect(await keepVersions(root, ['empty.pdf', 'notes.txt', 'plan_v2025.pdf', 'linked/secret.pdf', '../x.pdf', 'gone.pdf', 'deliveries'])).toEqual([]);
  expect(readdirSync(outside)).toEqual(['secret.pdf']);
  rmSync(outside, { recursive: true });
});

it('what counts as delivered follows from the steps', () => {
  const step = (tool: string, input: Record<string, unknown>) => ({ kind: 'tool' as const, id: 'c', tool, status: 'completed' as const, input });
  const parts = [
    step('agent-vantle-tasks_deliverables', { files: ['a.pdf', 4] }),
    step('write', { filePath: 'site/Final/index.html' }),
    step('read', { filePath: 'final/page.html' }),
    step('agent-vantle-documents_document_read', { path: 'output/offer.docx' }),
    step('agent-vantle-documents_document_create', { path: 'output/letter.docx' }),
    step('write', { path: 'finals/index.html' }),
    { ...step('agent-vantle-tasks_deliverables', { files: ['refused.pdf'] }), status: 'error' as const },
  ];
  // The number 4 is dropped from the list of files, both reading steps are left out, "finals" is
  // not taken for "final", and the refused step does not count. The folder name may be in
  // capitals, and the path may come as `filePath` or `path`.
  expect(deliveredFiles([{ id: 'm', role: 'system', kind: 'compaction', createdAt: 0, text: '', parts }] as Message[])).toEqual([
    'a.pdf',
    'site/Final/index.html',
    'output/letter.docx',
  ]);
});

it('what a helper hands over is delivered, too', async () => {
  // The history is empty and each session belongs to "chat", so the file can become known through
  // the observed event alone.
  const host = { log: () => {}, history: async () => ({ messages: [] }), rootOf: () => 'chat' } as unknown as CheckHost;
  const versions = createVersions(host);
  const prepare = () => versions.prepare!({ chat: 'chat', folder: root } as SentPrompt);
  await prepare();
  write('team.pdf', 'x');
  const part = { kind: 'tool', id: 'c', tool: 'agent-vantle-tasks_deliverables', status: 'completed', input: { files: ['team.pdf'] } };
  // Comes from the session "helper", not from the chat itself, and has to be booked under the chat
  // that `rootOf` names.
  versions.observe!({ type: 'turn.part', sessionId: 'helper', at: 0, data: { messageId: 'm', part } } as EngineEvent, null);
  // The copy is made here, when the next prompt is prepared, not when the event arrives.
  await prepare();
  expect(readdirSync(root)).toContain('team_v1.pdf');
});
