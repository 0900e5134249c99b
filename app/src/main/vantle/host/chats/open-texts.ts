/**
 * The texts that the agent is writing now. The engine stores them with a delay, so a window opened in the middle of an
 * answer gets them from here, and each piece that follows tells where it belongs.
 */
import type { EngineEvent, Message, TextPart } from '@agent-vantle/contract';

interface OpenText {
  chat: string | undefined;
  text: string;
}

export type OpenTexts = Map<string, OpenText>;

const keyOf = (messageId: string, kind: TextPart['kind'], ordinal = 0) => `${messageId} ${kind} ${ordinal}`;

/** The event as the window gets it. */
export function noteText(open: OpenTexts, event: EngineEvent): EngineEvent {
  const chat = event.sessionId;
  if (event.type === 'turn.delta') {
    const { messageId, kind, ordinal, delta } = event.data;
    const key = keyOf(messageId, kind, ordinal);
    const before = open.get(key)?.text ?? '';
    open.set(key, { chat, text: before + delta });
    return { ...event, data: { ...event.data, from: before.length } };
  }
  if (event.type === 'turn.part' && event.data.part.kind !== 'tool') open.delete(keyOf(event.data.messageId, event.data.part.kind, event.data.part.ordinal));
  const isEnd = event.type === 'turn.completed' || event.type === 'turn.interrupted' || (event.type === 'turn.failed' && !event.data.step);
  if (isEnd) for (const [key, text] of open) if (text.chat === chat) open.delete(key);
  return event;
}

/** Stored messages with the texts that are ahead of them. */
export function withOpenTexts(open: OpenTexts, messages: Message[]): Message[] {
  if (open.size === 0) return messages;
  return messages.map((message) => {
    if (message.role !== 'assistant') return message;
    const count = { text: 0, reasoning: 0 };
    const parts = message.parts.map((part) => {
      if (part.kind === 'tool') return part;
      const text = open.get(keyOf(message.id, part.kind, count[part.kind]++))?.text ?? '';
      return text.length > part.text.length ? { ...part, text } : part;
    });
    return { ...message, parts };
  });
}
