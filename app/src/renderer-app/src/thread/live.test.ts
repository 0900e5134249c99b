import type { EngineEvent, Message, Part } from '@agent-vantle/contract';
import { describe, expect, it } from 'vitest';
import { applyLive, keepLive, type LiveMessage } from './live';

const event = (type: string, data: object, at = 0) => ({ type, data, at, sessionId: 's' }) as EngineEvent;
const delta = (kind: string, ordinal: number, text: string, at = 0) => event('turn.delta', { messageId: 'm', kind, ordinal, delta: text }, at);
const part = (value: object, at = 0) => event('turn.part', { messageId: 'm', part: value }, at);
const stream = (...events: EngineEvent[]): Part[] => events.reduce((live: LiveMessage[], next) => applyLive(live, next), [])[0]!.parts;

describe('applying the stream', () => {
  it('joins deltas by kind and number, and measures how long the agent thought', () => {
    const parts = stream(
      delta('text', 0, 'a'),
      delta('reasoning', 0, 'r', 1_000),
      delta('text', 0, 'b'),
      delta('text', 1, 'c'),
      part({ kind: 'reasoning', ordinal: 0, text: 'why' }, 4_500),
    );
    expect(parts).toMatchObject([
      { kind: 'text', text: 'ab' },
      { kind: 'reasoning', text: 'why', done: true, durationMs: 3_500 },
      { kind: 'text', text: 'c' },
    ]);
  });

  it('keeps a call’s name and arguments through its end', () => {
    const call = { kind: 'tool', id: 'c', status: 'running' };
    const parts = stream(
      part({ ...call, tool: 'shell', input: {} }),
      part({ ...call, tool: 'shell', input: { command: 'ls' } }),
      part({ ...call, tool: '', input: {}, status: 'completed', output: 'a' }),
    );
    expect(parts).toEqual([{ kind: 'tool', id: 'c', tool: 'shell', input: { command: 'ls' }, status: 'completed', output: 'a' }]);
  });

  it('lets the next attempt take the place of one that broke off, from its first words', () => {
    const broken = [{ ...applyLive([], delta('text', 0, 'Half'))[0]!, failed: true as const }];
    expect(keepLive(broken, [])).toEqual([]);
    const next = event('turn.delta', { messageId: 'n', kind: 'text', ordinal: 0, delta: 'Whole' });
    expect(applyLive(broken, next).map(({ id }) => id)).toEqual(['n']);
  });

  it('knows from its first word that an answer goes on with the one before', () => {
    const begun = applyLive([], event('turn.step', { messageId: 'm', continues: true }));
    expect(applyLive(begun, delta('text', 0, 'ns'))).toMatchObject([{ id: 'm', continues: true, parts: [{ text: 'ns' }] }]);
    expect(applyLive(begun, event('turn.step', { messageId: 'm', continues: true }))).toBe(begun);
    // A page that was opened in the middle of it has this from the history only.
    const stored: Message = { id: 'm', role: 'assistant', createdAt: 1, text: '', parts: [{ kind: 'text', text: 'n' }], continues: true } as unknown as Message;
    expect(applyLive([], delta('text', 0, 's'), [stored])).toMatchObject([{ continues: true }]);
    expect(keepLive(applyLive([], delta('text', 0, 's')), [stored])).toMatchObject([{ continues: true }]);
  });

  it.each([event('turn.step', { messageId: 'm' }), event('turn.delta', { delta: 'x' })])('answers the same list for %j', (other) => {
    const live: LiveMessage[] = [];
    expect(applyLive(live, other)).toBe(live);
  });
});

describe('a reload in the middle of a turn', () => {
  const user = (id: string, createdAt: number, text = id): Message => ({ id, role: 'user', createdAt, text, files: [], parts: [] });
  const bubble = (createdAt: number, after?: string): LiveMessage => ({
    id: `pending-${createdAt}`,
    role: 'user',
    text: '',
    parts: [],
    streaming: false,
    createdAt,
    ...(after ? { after } : {}),
  });
  const kept = (live: LiveMessage[], history: Message[]) => keepLive(live, history).map(({ id }) => id);

  it.each([
    ['waits for a stored message of its own', [bubble(20_000)], [user('old', 14_999)], 1],
    ['goes when its message is stored, also by a clock that runs behind', [bubble(20_000)], [user('new', 15_000)], 0],
    ['is not taken for the message before it', [bubble(20_000, 'old')], [user('old', 19_000)], 1],
    ['is not taken for a follow-up of the application', [bubble(20_000)], [user('n', 20_000, '<harness_note>x</harness_note>')], 1],
    ['each needs one stored message', [bubble(20_000), bubble(21_000)], [user('one', 20_000)], 1],
  ])('a bubble %s', (_case, live, history, count) => {
    expect(kept(live, history)).toHaveLength(count);
  });

  describe('that the page saw only the end of', () => {
    const whole = 'One two three four.';
    const call: Part = { kind: 'tool', id: 'c', tool: 'shell', status: 'completed', input: { command: 'ls' }, output: 'a' };
    const stored = (text: string): Message[] => [
      {
        id: 'm',
        role: 'assistant',
        createdAt: 5,
        completedAt: null,
        model: null,
        agent: null,
        finish: null,
        parts: [call, { kind: 'text', text, done: true }],
      },
    ];
    const piece = (from: number, to: number) => event('turn.delta', { messageId: 'm', kind: 'text', ordinal: 0, delta: whole.slice(from, to), from });
    const texts = (live: LiveMessage[]) => live.map(({ parts }) => parts.map((one) => (one.kind === 'tool' ? one.output : one.text)));

    it.each([
      ['before the history', 8, 8],
      ['with what both know', 4, 12],
      ['behind the history', 4, 19],
    ])('keeps every word when the stream begins %s', (_case, from, known) => {
      const late = applyLive(applyLive([], piece(from, 14)), piece(14, 16));
      const merged = applyLive(keepLive(late, stored(whole.slice(0, known))), piece(16, 19));
      expect(texts(merged)).toEqual([['a', whole]]);
      // The history came first, and some pieces again.
      const seeded = [piece(from, 14), piece(14, 19)].reduce((live: LiveMessage[], next) => applyLive(live, next, stored(whole.slice(0, known))), []);
      expect(texts(seeded)).toEqual([['a', whole]]);
    });
  });

  it('remembers which stored message a bubble must not be taken for', () => {
    const first = keepLive([bubble(20_000), bubble(21_000)], [user('one', 20_000)]);
    expect(kept(first, [user('one', 20_000)])).toHaveLength(1);
    expect(kept(first, [user('one', 20_000), user('two', 21_000)])).toEqual([]);
  });
});
