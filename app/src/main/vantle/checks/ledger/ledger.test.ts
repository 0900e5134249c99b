/*
 * Drives the whole ledger through `createLedger`, from engine events or direct operations to the
 * batches that `send` receives, with the clock, timers, account and service answers under the
 * test's control. No timer fires by itself, so a test flushes by hand and reads the recorded
 * delays. The benches share one queue file, which lets a second bench play the next start of the
 * application; it is removed before each test so that nothing carries over.
 */
import { existsSync, mkdtempSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineEvent } from '@agent-vantle/contract';
import { isPosix } from '@agent-vantle/system/testing';
import { afterAll, beforeEach, expect, it } from 'vitest';
import { createLedger, type LedgerOptions } from '.';
import type { LedgerOp } from './queue';
import { summary } from './summary';

const folder = mkdtempSync(join(tmpdir(), 'ledger-'));
const file = join(folder, 'ledger-queue.json');
afterAll(() => rmSync(folder, { recursive: true, force: true }));
beforeEach(() => rmSync(file, { force: true }));

/** A ledger on a clock that the test turns. */
function bench(options: Partial<LedgerOptions> = {}) {
  const sent: LedgerOp[][] = [];
  const timers: { run: () => void; delay: number }[] = [];
  // The default answer accepts the whole last batch. Tests change these fields midway, and the
  // ledger sees it because the options below read them at each call.
  const clock = { now: 1_000_000, key: 'ada', on: true, answer: (): object | null => ({ accepted: sent.at(-1)?.length, recording: true }) };
  const ledger = createLedger({
    async send(ops) {
      sent.push(ops);
      return clock.answer();
    },
    enabled: () => clock.on,
    account: () => clock.key,
    file,
    now: () => clock.now,
    // Timers are only noted down. The length that `push` returns serves as the handle, which
    // `cancel` ignores.
    schedule: (run, delay) => timers.push({ run, delay }),
    cancel: () => {},
    ...options,
  });
  const see = (type: string, sessionId: string, data: object = {}, frame: object | null = null) =>
    ledger.observe({ type, sessionId, at: clock.now, data } as EngineEvent, frame as never);
  return { ledger, sent, timers, clock, see };
}

it('writes down who worked in a run, in which steps, and how it ended', () => {
  const { ledger, see, clock, timers } = bench();
  see('session.created', 'root', { session: { id: 'root' } });
  // Usage from before the turn is the baseline that the totals are counted from.
  see('usage.updated', 'root', { input: 100, output: 10, reasoning: 0, cacheRead: 5 });
  see('turn.started', 'root');
  // A second start while the agent is still open must not add another agent.
  see('turn.started', 'root');
  see('turn.step', 'root', { messageId: 'm', model: 'vantle-pro' });
  // The parent and the agent's name come from the raw frame here, not from the event.
  see('session.created', 'helper', { session: { id: 'helper' } }, { data: { parentID: 'root', agent: 'scout' } });
  see('turn.started', 'helper');
  see('turn.completed', 'helper');
  const part = {
    kind: 'tool',
    id: 'c',
    tool: 'agent-vantle-tasks_deliverables',
    status: 'completed',
    input: { files: ['/home/ada/a.pdf'] },
    startedAt: 5,
    endedAt: 9,
  };
  see('turn.part', 'root', { messageId: 'm', part });
  // A failure marked as a step does not end the turn: the list below has no failed agent, and the
  // run still succeeds.
  see('turn.failed', 'root', { error: { code: 'x', message: 'x' }, step: true });
  see('usage.updated', 'root', { input: 150, output: 30, reasoning: 0, cacheRead: 5 });
  clock.now += 50;
  see('turn.completed', 'root');
  const ops = ledger.pending();
  // The first start is the run's, the next two are the agents', in the order in which they began.
  const [run, agent, helper] = ops.filter(({ op }) => op.startsWith('start'));
  expect(ops.map(({ op, role, kind, status, verdict }) => [op, role ?? kind ?? status, verdict].filter(Boolean).join(' '))).toEqual([
    'startRun',
    'startAgent orchestrator',
    'startAgent scout',
    'endAgent done',
    'step tool',
    'artifact deliverable',
    'step model',
    'endAgent done',
    'endRun succeeded turn.completed',
  ]);
  expect(helper).toMatchObject({ runId: run?.id, parentAgentId: agent?.id });
  expect(ops[5]).toMatchObject({ path: 'a.pdf' });
  // The tool took number 1 although the model step began before it, because a model step is
  // written only when it closes, here at the end of the turn, 50 ms on.
  expect(ops[6]).toMatchObject({ seq: 2, name: 'vantle-pro', durationMs: 50 });
  // Differences from the baseline: 150 - 100 in, 30 - 10 out, 5 - 5 cached.
  expect(ops[7]).toMatchObject({ totals: { tokensIn: 50, tokensOut: 20, cachedTokens: 0, rounds: 1 } });
  // The end of a run is urgent, so it replaces the slower timer that the first operation set.
  expect(timers.at(-1)?.delay).toBe(0);
  see('turn.started', 'root');
  see('turn.interrupted', 'root', { reason: 'engine_restart' });
  // The agent ends first, then its run.
  expect(ledger.pending().slice(-2)).toMatchObject([{ status: 'cancelled' }, { status: 'cancelled' }]);
});

// The second number differs from the first in its last digit and so fails the Luhn checksum that
// card numbers satisfy; it has to stay readable. The home folder's name is hidden, while the
// file's name is kept.
it('says nothing private', () => {
  const input = {
    apiKey: 'hunter22',
    content: 'x'.repeat(5000),
    nested: [{ path: '/home/ada/report.pdf', card: '4111 1111 1111 1111', number: '4111111111111112' }],
  };
  expect(summary(input, 500)).toBe(
    '{"apiKey":"[redacted]","content":"[5000 chars]","nested":[{"path":"/home/~/report.pdf","card":"[card]","number":"4111111111111112"}]}',
  );
  // White space shrinks to single spaces, and the limit of 8 includes the ellipsis.
  expect(summary('a  b\nc'.repeat(9), 8)).toBe('a b ca …');
});

it('keeps on disk what could not be sent, for the same account only', async () => {
  const first = bench();
  first.clock.answer = () => null;
  first.ledger.startRun({ surface: 'desktop' });
  expect(await first.ledger.flush()).toBe(0);
  if (isPosix) expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(first.timers.at(-1)?.delay).toBe(30_000);

  // A new bench on the same file finds the operation that was left over and sends it; the emptied
  // queue then removes the file.
  const next = bench();
  expect(await next.ledger.flush()).toBe(1);
  expect(existsSync(file)).toBe(false);

  // The first bench still holds its unsent operation, so two now wait on disk.
  first.ledger.startRun({ surface: 'desktop' });
  await first.ledger.flush();
  const other = bench();
  // The file was read under the other key, and the flush compares owners before it sends, so the
  // leftovers are dropped and not sent as this account's.
  other.clock.key = 'bob';
  await other.ledger.flush();
  expect(other.sent).toEqual([]);
  expect(existsSync(file)).toBe(false);
});

it('sends in batches, holds no more than it may, and pauses when nothing is wanted', async () => {
  const { ledger, sent, clock } = bench();
  for (let count = 0; count < 5100; count += 1) ledger.startRun({ surface: 'desktop' });
  expect(await ledger.flush()).toBe(5000);
  // The 100 oldest were dropped at the limit of 5000; the rest goes out as 12 × 400 + 200.
  expect(sent.map((ops) => ops.length)).toEqual([...Array(12).fill(400), 200]);

  // Such an answer empties the queue and starts a pause. What is pushed during the pause is held,
  // not sent.
  clock.answer = () => ({ accepted: 0, recording: false });
  ledger.startRun({ surface: 'desktop' });
  await ledger.flush();
  ledger.startRun({ surface: 'desktop' });
  expect([await ledger.flush(), ledger.pending().length]).toEqual([0, 1]);
  // Exactly the length of the pause: at that very moment sending is allowed again.
  clock.now += 600_000;
  clock.answer = () => ({ accepted: 1 });
  expect(await ledger.flush()).toBe(1);

  clock.on = false;
  ledger.startRun({ surface: 'desktop' });
  expect(ledger.pending()).toEqual([]);
});
