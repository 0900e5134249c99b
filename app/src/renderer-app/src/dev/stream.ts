/** The events that the runtime sends while an answer is written, as it would have sent them for a stored part. */
import type { EngineEventType, EventData, Part } from '@agent-vantle/contract';

export type Streamed = { [T in EngineEventType]: { type: T; data: EventData[T] } }[EngineEventType];

const WORDS = /\s*\S+\s*/g;

export function streamOf(messageId: string, part: Part, ordinal: number): Streamed[] {
  if (part.kind === 'tool') {
    const { id, tool, startedAt, status, input } = part;
    const started: Streamed = { type: 'turn.part', data: { messageId, part: { kind: 'tool', id, tool, status: 'running', input: {}, startedAt } } };
    const called: Streamed = { type: 'turn.part', data: { messageId, part: { kind: 'tool', id, tool, status: 'running', input, startedAt } } };
    // The end of a call repeats neither its name nor its arguments.
    const ended: Streamed = { type: 'turn.part', data: { messageId, part: { ...part, tool: '', input: {} } } };
    return status === 'running' ? [started, called] : [started, called, ended];
  }
  const { kind, text } = part;
  const deltas = (text.match(WORDS) ?? []).map((delta): Streamed => ({ type: 'turn.delta', data: { messageId, kind, ordinal, delta } }));
  return [...deltas, { type: 'turn.part', data: { messageId, part: { kind, text, done: true, ordinal } } }];
}

/** A part's number within its message and kind, as the engine counts. */
export const ordinalOf = (parts: readonly Part[], kind: Part['kind']) => parts.filter((part) => part.kind === kind).length;
