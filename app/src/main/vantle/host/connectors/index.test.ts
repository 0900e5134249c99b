/*
 * Runs the connectors against a fake engine and a fake clock, and checks when they retry, what
 * chats and their step logs hear of an outage, and what a prompt is told. The engine's answer
 * about its servers is built from one shared table at each request, so a test causes or ends an
 * outage by changing an entry there. The change is noticed at the next poll, which comes only as
 * the test lets time pass. Attempts are counted from the requests that the fake engine has
 * received.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { ConnectionCheck } from '../options';
import { createSteer } from '../steer';
import { fakeParts } from '../testing/fake-engine';
import { createConnectors } from '.';

type Status = { status: string; error?: string };
/**
 * What the fake engine reports, by server id. The tests change it in place, because the answer in
 * watch() reads this same object.
 */
const servers: Record<string, Status> = {};

/**
 * Sets up two connectors and one built-in server, and starts the polling. Without listTools the
 * tool lists stay null, so a connector counts as settled without them.
 */
function watch(listTools?: () => Promise<ConnectionCheck>) {
  const parts = fakeParts({
    settings: {
      mcpServers: [
        { id: 'mail', command: ['mail'] },
        { id: 'maps', command: ['maps'] },
      ],
    },
    connectorCatalog: [{ id: 'mail', name: 'Post Office', aliases: ['البريد'] }],
    builtinMcp: [{ id: 'agent-vantle-tasks', tools: [], command: ['tasks'] }],
    listTools,
  });
  const { state, events, calls, steps } = parts;
  // The entries are read per request, so a change made after watch() shows at the next poll. Other
  // paths get null.
  parts.answer(({ path }) => (path === '/api/mcp' ? Object.entries(servers).map(([name, status]) => ({ name, status })) : null));
  // The built-in server is missing here on purpose of the later cases: a reconnect refuses an id
  // that has no entry in this map.
  state.launchServers = state.servers = { mail: { type: 'local', command: ['mail'] }, maps: { type: 'local', command: ['maps'] } };
  const connectors = createConnectors({
    state,
    events,
    calls,
    steer: createSteer(state, calls, { permissions: async () => {}, agentSet: async () => null }),
    steps,
  });
  connectors.engineStarted();
  // The texts sent to agents, taken from the prompt requests in the order they were made.
  const notes = () => parts.made.flatMap(({ path, body }) => (path.endsWith('/prompt') ? [String((body as { text: string }).text)] : []));
  return { ...parts, connectors, notes, connects: (id: string) => parts.sent().filter((call) => call === `POST /api/experimental/mcp/${id}/connect`).length };
}

beforeEach(() => {
  // The fake clock has to be in place before watch() starts its polling interval, or that interval
  // would run on real time.
  vi.useFakeTimers();
  for (const id of Object.keys(servers)) delete servers[id];
  servers.mail = { status: 'connected' };
  servers.maps = { status: 'connected' };
});
afterEach(() => void vi.useRealTimers());

/**
 * The async variant also lets promises run between timers, which the polls and retries need to get
 * from one step to the next.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

describe('a connector that fails', () => {
  it('is tried again after 2, 4, 8, 16 and then every 30 seconds', async () => {
    servers.maps = { status: 'failed', error: 'no route' };
    const { connectors, connects } = watch();
    await connectors.poll();
    expect(connectors.mcp.connectors()[1]).toMatchObject({ status: 'failed', error: 'no route', retrying: true });
    const tries: number[] = [];
    for (let second = 1; second <= 95; second += 1) {
      const before = connects('maps');
      await pass(1);
      if (connects('maps') > before) tries.push(second);
    }
    // The waits add up: 2, then 4 more is 6, 8 more is 14, 16 more is 30. The next would be 32
    // seconds but is capped at 30, which gives 60 and 90.
    expect(tries).toEqual([2, 6, 14, 30, 60, 90]);
  });

  it('is not tried again once its sign-in has expired, until the person reconnects it', async () => {
    const { connectors, connects } = watch();
    await connectors.poll();
    connectors.mcp.authExpired('mail');
    // The failure comes after the expiry, so the poll does record it, but an expired connector
    // gets no retry and its view goes on saying expired.
    servers.mail = { status: 'failed', error: '401' };
    await pass(120);
    expect(connects('mail')).toBe(0);
    expect(connectors.mcp.connectors()[0]?.status).toBe('expired');
    servers.mail = { status: 'connected' };
    expect(await connectors.mcp.reconnect('mail')).toMatchObject({ status: 'connected' });
    await expect(connectors.mcp.reconnect('agent-vantle-tasks')).rejects.toThrow('That connector is not set up.');
  });

  it('bothers a chat that uses it only when it stays away', async () => {
    const { state, steps, connectors, notes } = watch();
    await connectors.poll();
    state.busy.add('chat-uses').add('chat-other');
    state.usedConnectors.set('chat-uses', new Set(['mail']));
    const outage = async (seconds: number) => {
      servers.mail = { status: 'failed', error: 'gone' };
      await pass(seconds);
      servers.mail = { status: 'connected' };
      // Ten seconds are enough for a poll, which comes every three, to see that the connector is
      // back.
      await pass(10);
    };
    await outage(20);
    expect(notes()).toEqual([]);
    // The short outage is in the steps of the chat that uses the connector, though its agent was
    // told nothing.
    expect(steps.read('chat-uses').map((step) => step.kind === 'connection' && step.state)).toEqual(['disconnected', 'reconnected']);
    await outage(70);
    expect(notes()).toEqual([expect.stringContaining('Post Office stopped working'), expect.stringContaining('Post Office is back')]);
    expect(steps.read('chat-other')).toEqual([]);
  });

  // Both ways of losing a connector mark it as lost, and a reconnect keeps that mark, so the next
  // connected state is announced as a return.
  it.each(['failed', 'expired'])('is announced as back when the person reconnects it after it %s', async (how) => {
    const { state, connectors, notes } = watch();
    await connectors.poll();
    state.busy.add('chat-uses');
    state.usedConnectors.set('chat-uses', new Set(['mail']));
    if (how === 'expired') connectors.mcp.authExpired('mail');
    else servers.mail = { status: 'failed', error: 'gone' };
    await pass(70);
    servers.mail = { status: 'connected' };
    await connectors.mcp.reconnect('mail');
    await pass(70);
    expect(notes()).toEqual([expect.stringMatching(/stopped working|expired/), expect.stringContaining('Post Office is back')]);
  });
});

it('revives a built-in server six times, ever more slowly', async () => {
  servers['agent-vantle-tasks'] = { status: 'failed' };
  const { connects, log } = watch();
  const tries: number[] = [];
  for (let second = 1; second <= 1500; second += 1) {
    const before = connects('agent-vantle-tasks');
    await pass(1);
    if (connects('agent-vantle-tasks') > before) tries.push(second);
  }
  // The first poll, after 3 seconds, finds the failure. The gaps then double: 15, 30, 60, 120 and
  // 240 seconds. The loop runs on to 1500 to show that no seventh try follows.
  expect(tries).toEqual([3, 18, 48, 108, 228, 468]);
  expect(log).toContain('built-in agent-vantle-tasks: still failing after 6 restarts, left stopped');
});

describe('a prompt', () => {
  // The preparation isn't awaited before time moves, since it sleeps on the fake clock and would
  // never end. Four seconds exceed the longest wait of three.
  const note = async (connectors: ReturnType<typeof watch>['connectors'], text: string) => {
    const prepared = connectors.prepareChat('chat-1234', '/w', text);
    await pass(4);
    return prepared;
  };

  it('tells the tools of the connectors that it names, in any script, and how to get those of the others', async () => {
    const { connectors } = watch(async () => ({ ok: true, tools: ['send', 'read'] }));
    // The word "snailmail" contains the id "mail" but doesn't name the connector, so its tools are
    // not listed, only the way to get them.
    expect(await note(connectors, 'Send it by snailmail')).toContain('Post Office (also called البريد): connected; `more_tools` with "mail"');
    const named = await note(connectors, 'أرسلها عبر البريد');
    expect(named).toContain('(2: mail_send, mail_read)');
    expect(named).toContain('`more_tools` with "maps"');
  });

  it('waits three seconds for a slow one, the first time', async () => {
    servers.maps = { status: 'pending' };
    const { connectors, steps } = watch();
    await pass(2);
    const started = Date.now();
    let ended = 0;
    connectors.prepareChat('chat-1234', '/w', 'Hello').then(() => {
      ended = Date.now() - started;
    });
    await pass(5);
    // A pending server gets no connection entry and so stays unsettled. Twelve rounds of 250 ms
    // use up the 3000 ms for a chat without steps.
    expect(ended).toBe(3000);
    expect(steps.read('chat-1234')).toMatchObject([
      { kind: 'connectors', loaded: [{ id: 'mail', tools: null }], failed: [{ id: 'maps', reason: 'still starting' }] },
    ]);
  });
});
