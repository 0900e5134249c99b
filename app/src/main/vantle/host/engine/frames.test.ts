/*
 * Drives a whole runtime host against a faked engine: the launch is mocked, `fetch` answers
 * requests from memory, and frames are pushed as text into the event stream. Before each test the
 * root chat's turn has ended at the engine while its helper still works, so the host is holding
 * that end back. The tests then let the helper finish, fall silent or be stopped, or let the
 * engine die. They judge by what the window saw (`seen`), what the engine was asked (`posted`) and
 * what the checks were told (`observed`).
 */
import { setTimeout as realSleep } from 'node:timers/promises';
import type { EngineFrame } from '@agent-vantle/contract/wire';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createRuntimeHost } from '..';
import { fakeParts } from '../testing/fake-engine';

/** A frame of the engine, sent through the host's own stream. */
let send: (type: EngineFrame['type'], chat: string, data?: object) => Promise<void>;
let host: ReturnType<typeof createRuntimeHost>;
let posted: string[];
let refuse: (request: string) => boolean;
const seen: string[] = [];
const observed: string[] = [];

let die: () => void = () => {};

vi.mock('@agent-vantle/engine-host/launch', () => ({
  launchEngine: async () => {
    const exited = new Promise<object>((resolve) => {
      // Set anew at each launch, so `die` ends the engine that was launched last.
      die = () => resolve({ code: 1, signal: null });
    });
    return { url: 'http://engine', headers: {}, pid: 1, readyMs: 1, exited, stop: async () => die() };
  },
}));

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'Date'] });
  posted = [];
  seen.length = 0;
  observed.length = 0;
  refuse = () => false;
  let push: (text: string) => void = () => {};
  vi.stubGlobal('fetch', async (url: string | URL, init: RequestInit = {}) => {
    const { pathname } = new URL(url);
    if (pathname === '/api/event') {
      const start = (stream: ReadableStreamDefaultController) => {
        // `start` runs while the stream is constructed, so `push` is ready before the host has the
        // response; a reconnect points it at the newer stream.
        push = (text) => stream.enqueue(new TextEncoder().encode(text));
      };
      return new Response(new ReadableStream({ start }));
    }
    // The prompt that wakes a chat is told from others by its text, since the path is the same.
    const request = `${init.method ?? 'GET'} ${pathname}${String(init.body ?? '').includes('helpers are done') ? ' helpers done' : ''}`;
    // Noted before `refuse` is asked, so a refused request counts as posted too.
    if (init.method === 'POST') posted.push(request);
    return refuse(request) ? new Response('no', { status: 500 }) : Response.json({});
  });
  const { options } = fakeParts().state;
  host = createRuntimeHost({
    ...options,
    startRelay: async () => ({ origin: 'http://relay', token: 't', close: async () => {} }),
    // Events the host makes itself come with a null frame, as in `engineLost`.
    turnChecks: () => ({ observe: (event, frame) => void observed.push(`${event.type}${frame ? '' : ' of the host'}`) }),
  });
  host.on((event) => void (event.sessionId && event.type.startsWith('turn.') && seen.push(`${event.sessionId} ${event.type}`)));
  await host.start();
  send = async (type, chat, data = {}) => {
    push(`data: ${JSON.stringify({ type, created: Date.now(), data: { sessionID: chat, ...data } })}\n\n`);
    // Five faked milliseconds let the host read the frame and finish what it sets off.
    await vi.advanceTimersByTimeAsync(5);
  };
  await send('session.created', 'ses_root', { location: { directory: '/w' }, title: 'Root' });
  await send('session.execution.started', 'ses_root');
  await send('session.created', 'ses_helper', { location: { directory: '/w' }, title: 'Helper', parentID: 'ses_root' });
  await send('session.execution.started', 'ses_helper');
  // This order matters: the root's end comes while its helper is still running.
  await send('session.execution.succeeded', 'ses_root');
});
afterEach(async () => {
  await host.stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const WAKE = 'POST /api/session/ses_root/prompt helpers done';
const STARTS = ['ses_root turn.started', 'ses_helper turn.started'];

describe('a turn end with helpers at work', () => {
  it('is held until they are done, and then wakes the chat', async () => {
    // The root's end has been sent by now, but no `turn.completed` has shown up.
    expect(seen).toEqual(STARTS);
    // The one is the helper: `awaitHelpers` took the root out of `busy` when it held its end.
    expect(host.busyCount()).toBe(1);
    await send('session.execution.succeeded', 'ses_helper');
    expect(posted).toEqual([WAKE]);
    // The wake leads to another turn of the root, whose end has no helper left to wait for.
    await send('session.execution.started', 'ses_root');
    await send('session.execution.succeeded', 'ses_root');
    expect(seen.at(-1)).toBe('ses_root turn.completed');
  });

  it('reaches the window when the chat cannot be woken', async () => {
    refuse = (request) => request === WAKE;
    await send('session.execution.succeeded', 'ses_helper');
    // With the prompt refused no further turn will come, so `wake` emits the held end itself.
    expect(seen.at(-1)).toBe('ses_root turn.completed');
  });

  it('is waited for no longer than five silent minutes', async () => {
    await vi.advanceTimersByTimeAsync(290_000);
    expect(posted).toEqual([]);
    // That makes 330 s of silence, past the limit of 300 s, where 290 s was still short of it.
    await vi.advanceTimersByTimeAsync(40_000);
    expect(posted).toEqual([WAKE]);
  });

  it('is over when the person stops the chat: the helpers stop, and nothing wakes it', async () => {
    await host.sessions.abort('ses_root');
    expect(posted).toEqual(['POST /api/session/ses_root/interrupt', 'POST /api/session/ses_helper/interrupt']);
    expect(seen.at(-1)).toBe('ses_root turn.interrupted');
    // The last helper's end would wake a chat that waits; after the stop the root waits no more.
    await send('session.execution.interrupted', 'ses_helper', { reason: 'user' });
    await vi.advanceTimersByTimeAsync(400_000);
    expect(posted).toHaveLength(2);
  });
});

it('ends with the engine, for the window and for the records of the run', async () => {
  die();
  await vi.advanceTimersByTimeAsync(5);
  // Chats still busy come first, then those that only waited for helpers, hence the helper before
  // its root.
  expect(seen.slice(STARTS.length)).toEqual(['ses_helper turn.interrupted', 'ses_root turn.interrupted']);
  expect(observed.filter((event) => event === 'turn.interrupted of the host')).toHaveLength(2);
  expect(host.health()).toMatchObject({ state: 'restarting', restarts: 1, pid: null });
  // The supervisor's own pause is not on the faked clock.
  await realSleep(600);
  expect(host.health().state).toBe('ready');
  // Longer than the silence limit: a wait left over from the lost engine would post a wake here.
  await vi.advanceTimersByTimeAsync(400_000);
  expect(posted).toEqual([]);
});
