/*
 * Plays one answer through `noteText` and `withOpenTexts` with a shared map: pieces arrive,
 * overtake the stored message, and are let go of when their part or the whole turn ends.
 */
import type { EngineEvent, Message, Part } from '@agent-vantle/contract';
import { expect, it } from 'vitest';
import { noteText, type OpenTexts, withOpenTexts } from './open-texts';

it('completes stored texts with what has streamed since, and lets go of them when they end', () => {
  const open: OpenTexts = new Map();
  const note = (type: EngineEvent['type'], data: object) => noteText(open, { type, data, sessionId: 'ses', at: 0 } as EngineEvent).data;
  const delta = (kind: string, ordinal: number, text: string) => note('turn.delta', { messageId: 'm', kind, ordinal, delta: text });
  const text = (value: string): Part => ({ kind: 'text', text: value, done: true });
  const stored = { id: 'm', role: 'assistant', parts: [text('First.'), { kind: 'reasoning', text: 'Hm', done: true }, text('Sec')] } as Message;
  const shown = () => withOpenTexts(open, [stored])[0]!.parts.map((part) => part.kind !== 'tool' && part.text);

  expect([delta('text', 1, 'Second'), delta('text', 1, ' one')]).toMatchObject([{ from: 0 }, { from: 6 }]);
  // Ordinals count for each kind separately, so text 1 is the third part here.
  expect(shown()).toEqual(['First.', 'Hm', 'Second one']);
  note('turn.part', { messageId: 'm', part: { ...text('Second one'), ordinal: 1 } });
  delta('reasoning', 0, 'Hm, so');
  // The finished text has left the map, so the stored "Sec" shows again.
  expect(shown()).toEqual(['First.', 'Hm, so', 'Sec']);
  // Only a step has failed, so the open reasoning stays.
  note('turn.failed', { error: {}, step: true });
  expect(open.size).toBe(1);
  note('turn.interrupted', {});
  expect(open.size).toBe(0);
});
