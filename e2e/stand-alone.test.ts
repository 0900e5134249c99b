/*
 * Runs the engine host directly in the test process and talks to it through its sessions,
 * approvals, settings and terminals. A scripted model supplies the answers, while events and log
 * lines are gathered in two lists that the tests read. The first test creates the project and the
 * chat that the second continues, and the last one stops the host, so the order is fixed.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createEngineHost, type StandAloneHost } from '@agent-vantle/engine-host';
import { createControls, type ServiceControls } from '@agent-vantle/service/client';
import { Agent, fetch as anyFetch } from 'undici';
import { afterAll, beforeAll, expect, test } from 'vitest';
import * as relay from '../app/src/main/relay';
import { root, startService } from '../scripts/launch.mjs';
import { until } from './harness';

/** The engine host without the application: the real engine, relay and service. */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'agent-vantle-host-')));
/**
 * Only the path; the first test creates the folder.
 */
const project = join(folder, 'project');
const log: string[] = [];
const events: { type: string; data: Record<string, unknown> }[] = [];
let service: Awaited<ReturnType<typeof startService>>;
let model: ServiceControls;
let host: StandAloneHost;

/**
 * Events are never cleared, so one count means little by itself; what matters is that it grows.
 */
const turnEnds = () => events.filter(({ type }) => type === 'turn.completed').length;
const text = (value: unknown) => JSON.stringify(value);

/**
 * Runs one whole turn. The count is taken before the prompt is sent, so even a turn that ends at
 * once is noticed: with two ends before, it waits for the third.
 */
async function ask(chat: string, words: string, script: string): Promise<void> {
  const before = turnEnds();
  await model.script(script, { match: words });
  await host.sessions.promptAsync(chat, { text: words });
  await until('the end of the turn', () => turnEnds() > before);
}

beforeAll(async () => {
  service = await startService({ data: join(folder, 'service') });
  model = createControls(service.controls, service.ca);
  const key = await model.key('paid');
  // Gives the service's own certificate authority to the connections made through this agent, and
  // leaves the rest of the process with its usual ones.
  const dispatcher = new Agent({ connect: { ca: readFileSync(service.ca, 'utf8') } });
  host = createEngineHost({
    binary: join(root, 'app/build/engine-vantle', `${process.platform}-${process.arch}`, 'vantle-engine'),
    dataRoot: join(folder, 'data'),
    account: { apiKey: () => key },
    relay,
    surface: 'cli',
    clientVersion: '1.2.3',
    gatewayOrigin: service.origin,
    fetchImpl: ((address: string, init: object) => anyFetch(address, { ...init, dispatcher })) as unknown as typeof fetch,
    log: (line) => log.push(line),
  });
  // Subscribed before the start, so that events from the start itself are not lost.
  host.on((event) => events.push(event));
  await host.start();
});
afterAll(async () => {
  // Either can be missing when the setup failed half-way; the folder is removed even so.
  await host?.stop();
  service?.stop();
  rmSync(folder, { recursive: true, force: true });
});

test('a chat reads by itself, asks before it writes, and tells what it did', async () => {
  mkdirSync(project);
  writeFileSync(join(project, 'notes.txt'), 'The tide turns at six.');
  expect(host.health()).toMatchObject({ state: 'ready', apiVersion: 1, engineVersion: expect.any(String) });
  expect(host.models().map(({ id }) => id)).toContain('vantle-flash');

  const { id: chat } = await host.sessions.create(project);
  // This stays subscribed after the test, so later requests for approval would be answered too and
  // not hold up a turn.
  host.on('approval.requested', ({ data }) => void host.approvals.reply(chat, data.requestId as string, 'once'));
  await ask(chat, 'copy the notes', 'call read {"path": "notes.txt"}\n---\ncall write {"path": "copy.txt", "content": "six"}\n---\nsay The copy is there.');

  expect(readFileSync(join(project, 'copy.txt'), 'utf8')).toBe('six');
  // The script reads and then writes, yet only the write may have asked.
  expect(events.filter(({ type }) => type === 'approval.requested').map(({ data }) => data.action)).toEqual(['edit']);
  expect(events.find(({ type }) => type === 'files.changed')?.data).toEqual({ files: [{ path: 'copy.txt', status: 'added', additions: 0, deletions: 0 }] });
  const messages = await host.sessions.messages(chat);
  expect(text(messages[0])).toContain('copy the notes');
  expect(text(messages)).toContain('The tide turns at six.');
  expect(text(messages.at(-1))).toContain('The copy is there.');
  expect((await host.sessions.list(project)).map(({ id }) => id)).toEqual([chat]);
});

test('a changed setting restarts the engine, a changed mode does not; chats outlive both', async () => {
  const [chat] = (await host.sessions.list(project)).map(({ id }) => id as string) as [string];
  const { pid } = host.health();
  // The same process id means that the engine went on running through this change.
  expect((await host.configure({ mode: 'coding' })).pid).toBe(pid);
  const after = await host.configure({ allowEditsInProject: true });
  expect(after).toMatchObject({ state: 'ready', restarts: 1 });
  expect(after.pid).not.toBe(pid);

  // Counted because a request would be granted silently by the listener from the first test; only
  // an unchanged number shows that nothing was asked.
  const asked = events.filter(({ type }) => type === 'approval.requested').length;
  await ask(chat, 'write again', 'call write {"path": "second.txt", "content": "seven"}\n---\nsay Written.');
  expect(readFileSync(join(project, 'second.txt'), 'utf8')).toBe('seven');
  expect(events.filter(({ type }) => type === 'approval.requested')).toHaveLength(asked);
});

test('a terminal answers, and its end is told', async () => {
  const { id } = await host.pty.create(project, { cols: 90, rows: 20, command: '/bin/sh' });
  const terminal = await host.pty.connect(id);
  let shown = '';
  terminal.onData((words) => (shown += words));
  // Set up before `exit` is typed, so the end cannot pass unnoticed.
  const ended = new Promise((resolve) => terminal.onExit(resolve));
  // The terminal echoes what is typed, but the typed line does not contain `42-project`. Only the
  // shell's answer does, and it also shows that the shell started in the project folder.
  terminal.write('echo $((40 + 2))-$(basename $PWD)\n');
  await until('the answer', () => shown.includes('42-project'));
  terminal.write('exit\n');
  expect(await ended).toEqual({ code: 1000 });
});

test('without an engine every call says so, and no key was logged', async () => {
  // Comes last because the shared host is of no use afterwards. `afterAll` stops it a second time,
  // which has to be harmless.
  await host.stop();
  expect(host.health().state).toBe('stopped');
  await expect(host.sessions.list()).rejects.toMatchObject({ code: 'not_started' });
  // Looks through the log of the whole run. `av_[` may appear, while `av_` followed by anything
  // else, or by nothing, fails the test.
  expect(log.join('\n')).not.toMatch(/av_(?!\[)/);
});
