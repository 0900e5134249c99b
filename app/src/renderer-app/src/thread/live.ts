/** What has streamed since a chat's history was last loaded, and how it gives way to the history. */
import type { EngineEvent, Message, Part, TextPart, ToolPart } from '@agent-vantle/contract';
import { isHarnessNote } from './person-text';

export interface LiveMessage {
  /** The engine's message id, or "pending-" and the time for the bubble of a message just sent. */
  id: string;
  role: 'user' | 'assistant';
  text?: string;
  files?: { name: string; path?: string }[];
  parts: Part[];
  streaming: boolean;
  createdAt: number;
  /** Bubbles only: the newest stored message that was written before this one. */
  after?: string;
}

export const PENDING = 'pending-';
export const isPending = (id: string) => id.startsWith(PENDING);

const CLOCK_SLACK_MS = 5_000;

function withToolPart(parts: Part[], next: ToolPart): Part[] {
  const at = parts.findIndex((part) => part.kind === 'tool' && part.id === next.id);
  if (at < 0) return [...parts, next];
  const old = parts[at] as ToolPart;
  // A call's start and end events carry no arguments, and its end may carry no name.
  const merged: ToolPart = {
    ...old,
    ...next,
    tool: next.tool || old.tool,
    input: Object.keys(next.input ?? {}).length > 0 ? next.input : old.input,
  };
  return parts.with(at, merged);
}

const indexOfText = (parts: Part[], kind: TextPart['kind'], ordinal: number | undefined) =>
  parts.findLastIndex((part) => part.kind === kind && (part as TextPart).ordinal === ordinal);

function withFinishedText(parts: Part[], next: TextPart, at: number): Part[] {
  const index = indexOfText(parts, next.kind, next.ordinal);
  const startedAt = index < 0 ? undefined : (parts[index] as TextPart).startedAt;
  const finished: TextPart = { ...next, done: true };
  if (next.kind === 'reasoning' && startedAt !== undefined) finished.durationMs = Math.max(0, at - startedAt);
  return index < 0 ? [...parts, finished] : parts.with(index, finished);
}

function withDelta(parts: Part[], kind: TextPart['kind'], ordinal: number, delta: string, at: number): Part[] {
  const index = indexOfText(parts, kind, ordinal);
  if (index < 0) {
    const started: TextPart = { kind, text: delta, done: false, ordinal };
    if (kind === 'reasoning') started.startedAt = at;
    return [...parts, started];
  }
  const old = parts[index] as TextPart;
  return parts.with(index, { ...old, text: old.text + delta });
}

/** The live list after one streamed event; the very same list when the event changes nothing. */
export function applyLive(live: LiveMessage[], event: EngineEvent): LiveMessage[] {
  if (event.type !== 'turn.delta' && event.type !== 'turn.part') return live;
  const id = event.data?.messageId;
  if (!id) return live;
  const index = live.findLastIndex((message) => message.id === id);
  const message: LiveMessage = index < 0 ? { id, role: 'assistant', parts: [], streaming: true, createdAt: event.at } : live[index]!;
  let parts: Part[];
  if (event.type === 'turn.delta') {
    const { kind, ordinal, delta } = event.data;
    parts = withDelta(message.parts, kind === 'reasoning' ? 'reasoning' : 'text', ordinal, delta ?? '', event.at);
  } else {
    const { part } = event.data;
    if (!part) return live;
    parts = part.kind === 'tool' ? withToolPart(message.parts, part) : withFinishedText(message.parts, part, event.at);
  }
  const next = { ...message, parts };
  return index < 0 ? [...live, next] : live.with(index, next);
}

/**
 * The live messages that stay beside a freshly loaded history in the middle of a turn.
 * Each stored message takes the place of one bubble only: of two messages sent within seconds,
 * the second bubble has to wait for its own.
 */
export function keepLive(live: LiveMessage[], history: Message[]): LiveMessage[] {
  const stored = new Set(history.map((message) => message.id));
  let taken = -1;
  const kept: LiveMessage[] = [];
  for (const message of live) {
    if (!isPending(message.id)) {
      if (message.streaming || !stored.has(message.id)) kept.push(message);
      continue;
    }
    const from = Math.max(taken, message.after ? history.findIndex(({ id }) => id === message.after) : -1);
    const match = history.findIndex(
      (candidate, index) =>
        index > from && candidate.role === 'user' && candidate.createdAt >= message.createdAt - CLOCK_SLACK_MS && !isHarnessNote(candidate.text),
    );
    if (match >= 0) taken = match;
    else kept.push(taken >= 0 ? { ...message, after: history[taken]!.id } : message);
  }
  return kept;
}
