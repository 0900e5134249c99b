/*
 * Puts an unfinished voice call into localStorage, boots a window store on a fake bridge, and
 * looks at which voice steps went out and whether the saved call is still there. `startAfter` does
 * all of this; a test only chooses how the steps are answered.
 */
import { beforeEach, expect, it } from 'vitest';
import { createFakeBridge } from '../dev/fake-bridge';
import { Refusal } from '../dev/fake-engine';
import { createWindowStore } from './window-store';

const report = { sessionId: 'call-1', conversationId: null, transcript: [{ role: 'user', text: 'Remember this' }] };
const steps: unknown[][] = [];

beforeEach(() => {
  localStorage.clear();
  steps.length = 0;
});

/** Starts the window after a run that ended within a call. */
async function startAfter(chatId: string | null, answer: (step: string) => object) {
  localStorage.setItem('av-spoken-call', JSON.stringify({ chatId, report }));
  const fake = createFakeBridge({ pace: 0 });
  fake.operations.voice = (...args) => {
    steps.push(args);
    return answer(args[0]) as never;
  };
  await createWindowStore({ host: () => fake.bridge }).boot();
  // Lets promises that boot left pending run on for one turn of the event loop before storage is
  // read.
  await new Promise((resolve) => setTimeout(resolve, 0));
  return localStorage.getItem('av-spoken-call') !== null;
}

it('ends the call of the last run, and writes its words into the chat', async () => {
  expect(await startAfter('chat-1', () => ({ status: 200, body: {} }))).toBe(false);
  expect(steps).toEqual([
    ['end', report],
    ['log', { sessionId: 'chat-1', call: 'call-1', lines: report.transcript, conversationId: null }],
  ]);
});

it.each([
  ['the chat can’t be written', 'chat-1', 'log'],
  ['a call without a chat finds no service', null, 'end'],
])('keeps the words while %s', async (_when, chatId, failing) => {
  // A call without a chat has nothing to log, so `end` is the step whose refusal must keep the
  // words.
  const refuse = (step: string) => {
    if (step === failing) throw new Refusal('Not now.', '');
    return { status: 200, body: {} };
  };
  expect(await startAfter(chatId, refuse)).toBe(true);
});
