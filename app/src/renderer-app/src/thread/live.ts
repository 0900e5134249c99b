/** What has streamed since a chat's history was last loaded, and how it gives way to the history. */
import type { EngineEvent, EventData, Message, Part, TextPart, ToolPart } from '@agent-vantle/contract';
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
  /** An attempt at an answer that broke off and will be made again. */
  failed?: true;
  /** Its text goes on where the answer before was cut off. */
  continues?: true;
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

/** A text with a later piece of it, which may begin inside what is known already. */
function joined(text: string, from: number, piece: string): string {
  return from + piece.length <= text.length ? text : text.slice(0, from) + piece;
}

function withDelta(parts: Part[], { kind, ordinal, delta = '', from }: EventData['turn.delta'], at: number): Part[] {
  const index = indexOfText(parts, kind, ordinal);
  if (index < 0) {
    const started: TextPart = { kind, text: delta, done: false, ordinal };
    if (kind === 'reasoning') started.startedAt = at;
    if (from) started.from = from;
    return [...parts, started];
  }
  const old = parts[index] as TextPart;
  const place = from === undefined ? old.text.length : Math.max(0, from - (old.from ?? 0));
  return parts.with(index, { ...old, text: joined(old.text, place, delta), done: false });
}

/** A stored message's parts, numbered as the stream numbers them. */
function storedParts({ parts }: Message): Part[] {
  const count = { text: 0, reasoning: 0 };
  return parts.map((part) => (part.kind === 'tool' ? part : { ...part, ordinal: count[part.kind]++ }));
}

/** A page that was opened in the middle of an answer has only its end on the stream; the stored message has the rest. */
function withStored(message: LiveMessage, stored: Message): LiveMessage {
  let parts = storedParts(stored);
  for (const part of message.parts) {
    if (part.kind === 'tool') {
      parts = withToolPart(parts, part);
      continue;
    }
    const index = indexOfText(parts, part.kind, part.ordinal);
    if (index < 0) {
      parts = [...parts, part];
      continue;
    }
    const { from = 0, ...live } = part;
    parts = parts.with(index, { ...live, text: part.done ? part.text : joined((parts[index] as TextPart).text, from, part.text) });
  }
  return { ...message, ...goingOn(stored), parts };
}

const goingOn = (stored: Message | undefined) => (stored?.role === 'assistant' && stored.continues ? { continues: true as const } : {});

function begin(id: string, at: number, history: readonly Message[]): LiveMessage {
  const stored = history.findLast((message) => message.id === id);
  const parts = stored ? storedParts(stored) : [];
  return { id, role: 'assistant', parts, streaming: true, createdAt: stored?.createdAt ?? at, ...goingOn(stored) };
}

/** The live list after one streamed event; the very same list when the event changes nothing. */
export function applyLive(live: LiveMessage[], event: EngineEvent, history: readonly Message[] = []): LiveMessage[] {
  if (event.type === 'turn.step') {
    const { messageId, continues } = event.data;
    return continues && !live.some(({ id }) => id === messageId) ? [...live, { ...begin(messageId, event.at, history), continues }] : live;
  }
  if (event.type !== 'turn.delta' && event.type !== 'turn.part') return live;
  const id = event.data?.messageId;
  if (!id) return live;
  const index = live.findLastIndex((message) => message.id === id);
  const message = live[index] ?? begin(id, event.at, history);
  let parts: Part[];
  if (event.type === 'turn.delta') parts = withDelta(message.parts, event.data, event.at);
  else {
    const { part } = event.data;
    if (!part) return live;
    parts = part.kind === 'tool' ? withToolPart(message.parts, part) : withFinishedText(message.parts, part, event.at);
  }
  const next = { ...message, parts };
  // A new attempt takes the place of the one that failed.
  const others = message.parts.length > 0 ? live : live.filter(({ failed }) => !failed);
  return index < 0 ? [...others, next] : others.map((each) => (each === message ? next : each));
}

/**
 * The live messages that stay beside a freshly loaded history in the middle of a turn.
 * Each stored message takes the place of one bubble only: of two messages sent within seconds,
 * the second bubble has to wait for its own.
 */
export function keepLive(live: LiveMessage[], history: Message[]): LiveMessage[] {
  const stored = new Map(history.map((message) => [message.id, message]));
  let taken = -1;
  const kept: LiveMessage[] = [];
  for (const message of live) {
    if (!isPending(message.id)) {
      const known = stored.get(message.id);
      if (!known && !message.failed) kept.push(message);
      else if (known && message.streaming) kept.push(withStored(message, known));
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
