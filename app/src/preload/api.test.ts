/*
 * Checks the object that buildApi gives the window's page, against a channel client held in
 * memory. Calls made on the object are recorded with their channel and arguments, and push plays
 * the main process sending something back. The tests hold each member to its channel in the
 * contract's tables, to the arguments that channel reads, and to handlers that see only the
 * payload.
 */
import { ENGINE_MEMBERS, HOST_MEMBERS } from '@agent-vantle/contract';
import { expect, test } from 'vitest';
import { buildApi } from './api';

function bridge() {
  const sent: unknown[][] = [];
  const listeners = new Map<string, Set<(event: unknown, payload: unknown) => void>>();
  const api = buildApi(
    {
      // The body runs at once, so a test can look at sent right after a call without awaiting it.
      invoke: async (...args) => void sent.push(args),
      on: (channel, listener) => listeners.set(channel, (listeners.get(channel) ?? new Set()).add(listener)),
      removeListener: (channel, listener) => listeners.get(channel)?.delete(listener),
    },
    (file) => (file as unknown as { path: string }).path.toString(),
    'linux',
  );
  // Passes an event object along as Electron does, so a bridge that let it through would show up
  // in what the handlers saw.
  const push = (channel: string, payload: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener({ secret: 'event object' }, payload);
  };
  return { api: api as never as Record<string, (...args: unknown[]) => unknown> & { engine: Record<string, (...args: unknown[]) => unknown> }, sent, push };
}

test('every member asks the channel of the table', () => {
  const { api, sent } = bridge();
  // Called with no arguments at all, so every reader must also cope with undefined.
  for (const member of Object.keys(HOST_MEMBERS)) api[member]();
  for (const member of Object.keys(ENGINE_MEMBERS)) api.engine[member]();
  expect(sent.map(([channel]) => channel)).toEqual([...Object.values(HOST_MEMBERS), ...Object.values(ENGINE_MEMBERS)]);
});

test.each([
  ['remotePermission', ['anything'], ['accessibility']],
  ['themeSet', [{ theme: 'x', appearance: 'dark' }], [{ appearance: 'dark' }]],
  ['themeSet', ['dark'], [{}]],
  ['accountSignOut', [], [{ removeData: false }]],
  ['filesResolve', ['a text', null], [[], [], undefined]],
  ['openExternal', ['https://a.example'], ['https://a.example']],
  ['openLogs', [{ type: 'click' }], []],
])('%s sends only what its channel takes', (member, args, expected) => {
  const { api, sent } = bridge();
  api[member](...args);
  // The first entry is the channel; what follows is what was sent. For openLogs that is nothing,
  // although a click event was passed.
  expect(sent[0].slice(1)).toEqual(expected);
});

test.each([
  ['models', ['yes'], [false]],
  ['models', [true], [true]],
  ['pickFolder', [{ app: true, connect: false }], [{ app: true }]],
  ['reportError', [{ message: 'm' }], [{ message: 'm', detail: '', sessionId: '', code: '' }]],
  ['zipFiles', ['/f', ['a'], 'n', { into: 'elsewhere' }], ['/f', ['a'], 'n', {}]],
])('engine.%s sends only what its channel takes', (member, args, expected) => {
  const { api, sent } = bridge();
  api.engine[member](...args);
  // Here 'yes' becomes false, since only true counts, and missing texts of an error report are
  // filled with "".
  expect(sent[0].slice(1)).toEqual(expected);
});

test('a listener gets the payload alone and stops when removed, others go on', () => {
  const { api, push } = bridge();
  const seen: unknown[] = [];
  const remove = api.engine.onEvent((event: unknown) => seen.push(['first', event])) as () => void;
  api.engine.onEvent((event: unknown) => seen.push(['second', event]));
  push('vantle:event', { type: 'turn.started' });
  remove();
  // Removing twice must do no harm, and the second listener must still hear the next event.
  remove();
  push('vantle:event', { type: 'turn.completed' });
  expect(seen).toEqual([
    ['first', { type: 'turn.started' }],
    ['second', { type: 'turn.started' }],
    ['second', { type: 'turn.completed' }],
  ]);
});

test('a file without a path gives the empty text, a background install without an id is ignored', () => {
  const { api, push } = bridge();
  expect(api.droppedPath({})).toBe('');
  const seen: unknown[] = [];
  api.onToolBackground((need: unknown) => seen.push(need));
  push('tools:background', { title: 'no id' });
  push('tools:background', { id: 'video' });
  expect(seen).toEqual([{ id: 'video', title: '', purpose: '', size: '' }]);
});
