/** Messages that wait survive the page: whatever changes among them is saved at once. */
import { record } from '@agent-vantle/contract/reading';
import { savedValue } from '../saved-value';
import type { Page } from './page';
import type { SpokenCall } from './spoken-call';
import type { AttachedFile, OfflineMessage, QueuedMessage, TopicHold, UnderwayMessage } from './state';

/** The entries of a stored list that are messages. */
const messagesOf =
  <T extends { text: string; files: AttachedFile[] }>() =>
  (stored: unknown): T[] =>
    Array.isArray(stored) ? stored.filter((message) => typeof message?.text === 'string' && Array.isArray(message.files)) : [];

const KEYS = {
  queues: 'av-send-queue',
  queued: 'av-waiting-messages',
  underway: 'av-underway-messages',
  topicHold: 'av-held-message',
  spokenCall: 'av-spoken-call',
} as const;
export const WAITING_KEYS: readonly string[] = Object.values(KEYS);

export type WaitingMessages = ReturnType<typeof createWaitingMessages>;

export function createWaitingMessages({ getState, setState, setChat, subscribe }: Page, onSaved: () => void) {
  const queues = savedValue(KEYS.queues, (stored) =>
    Object.fromEntries(Object.entries(record(stored)).map(([chatId, queue]) => [chatId, messagesOf<QueuedMessage>()(queue)])),
  );
  const queued = savedValue(KEYS.queued, messagesOf<OfflineMessage>());
  const underway = savedValue(KEYS.underway, messagesOf<UnderwayMessage>());
  const topicHold = savedValue(KEYS.topicHold, (stored) => messagesOf<TopicHold>()([stored])[0] ?? null);

  const spokenCall = savedValue(KEYS.spokenCall, (stored) => {
    const { report } = record(stored);
    return Array.isArray(record(report).transcript) ? (stored as SpokenCall) : null;
  });

  let saved = getState();
  subscribe(() => {
    const before = saved;
    const now = getState();
    saved = now;
    if (now.queued !== before.queued) queued.set(now.queued);
    if (now.underway !== before.underway) underway.set(now.underway);
    if (now.topicHold !== before.topicHold) topicHold.set(now.topicHold ?? undefined);
    if (now.spokenCall !== before.spokenCall) spokenCall.set(now.spokenCall ?? undefined);
    if ((['queued', 'underway', 'topicHold', 'spokenCall'] as const).some((key) => now[key] !== before[key])) onSaved();
    if (now.chats === before.chats) return;
    const ids = new Set([...Object.keys(now.chats), ...Object.keys(before.chats)]);
    const hasChanged = [...ids].some((id) => now.chats[id] !== before.chats[id] && (now.chats[id]?.sendQueue ?? []) !== (before.chats[id]?.sendQueue ?? []));
    if (!hasChanged) return;
    queues.set(Object.fromEntries(Object.entries(now.chats).flatMap(([id, { sendQueue }]) => (sendQueue.length > 0 ? [[id, sendQueue]] : []))));
    onSaved();
  });

  return {
    restore(): void {
      const waiting = queues.get();
      setState({ underway: underway.get(), queued: queued.get(), topicHold: topicHold.get(), spokenCall: spokenCall.get() });
      for (const [chatId, sendQueue] of Object.entries(waiting)) setChat(chatId, { sendQueue });
    },
  };
}
