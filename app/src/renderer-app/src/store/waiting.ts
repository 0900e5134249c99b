/** What the person has written and not yet sent survives the page: whatever changes among them is saved at once. */
import { isText, record } from '@agent-vantle/contract/reading';
import { recordOf, savedValue } from '../saved-value';
import { withoutChat } from './entries';
import type { Page } from './page';
import { isPageNotes } from './page-notes';
import { proposalsOf } from './proposals';
import { chatOf, type State } from './slices';
import type { SpokenCall } from './spoken-call';
import type { AttachedFile, OfflineMessage, QueuedMessage, TopicHold, UnderwayMessage } from './state';

/** The entries of a stored list that are messages. */
const messagesOf =
  <T extends { text: string; files: AttachedFile[] }>() =>
  (stored: unknown): T[] =>
    Array.isArray(stored) ? stored.filter((message) => typeof message?.text === 'string' && Array.isArray(message.files)) : [];

/**
 * The names under which each value is stored. With another name, what an earlier page saved would
 * no longer be found.
 */
const KEYS = {
  queues: 'av-send-queue',
  queued: 'av-waiting-messages',
  underway: 'av-underway-messages',
  topicHold: 'av-held-message',
  spokenCall: 'av-spoken-call',
  pageNotes: 'av-page-notes',
  proposals: 'av-skill-proposals',
  designStyle: 'av-new-chat-style',
} as const;
export const WAITING_KEYS: readonly string[] = Object.values(KEYS);

/** The next page has no card to put them on at once: there they are words on their way, like others. */
const begunAnswers = ({ chats }: Pick<State, 'chats'>): UnderwayMessage[] =>
  Object.entries(chats).flatMap(([chatId, { begun }]) =>
    Object.values(begun).flatMap(({ typed }) => typed.flatMap((text) => (text?.trim() ? [{ chatId, text, files: [] }] : []))),
  );

export type WaitingMessages = ReturnType<typeof createWaitingMessages>;

/**
 * Storage is read only in restore, and written by the subscription, which compares each new state
 * with the one before it by reference. A change made in place, without a new object, would
 * therefore go unsaved.
 */
export function createWaitingMessages({ getState, setState, setChat, subscribe, onChatDeleted }: Page, onSaved: () => void) {
  // Each chat's queue is checked by itself: one that is not a list becomes empty and the other
  // chats keep theirs.
  const queues = savedValue(KEYS.queues, (stored) =>
    Object.fromEntries(Object.entries(record(stored)).map(([chatId, queue]) => [chatId, messagesOf<QueuedMessage>()(queue)])),
  );
  const queued = savedValue(KEYS.queued, messagesOf<OfflineMessage>());
  const underway = savedValue(KEYS.underway, messagesOf<UnderwayMessage>());
  // The single message is wrapped in a list to pass the same check as the others; a stored value
  // that fails it reads as null.
  const topicHold = savedValue(KEYS.topicHold, (stored) => messagesOf<TopicHold>()([stored])[0] ?? null);

  const spokenCall = savedValue(KEYS.spokenCall, (stored) => {
    const { report } = record(stored);
    return Array.isArray(record(report).transcript) ? (stored as SpokenCall) : null;
  });

  const pageNotes = savedValue(KEYS.pageNotes, recordOf(isPageNotes));
  const proposals = savedValue(KEYS.proposals, proposalsOf);
  /** The words of the next chat may speak of it. */
  const designStyle = savedValue(KEYS.designStyle, (stored) => (isText(stored) ? stored : null));
  // Only the state is changed here. The subscription below notices the new records and writes them
  // to storage.
  onChatDeleted((chatId) => setState((now) => ({ pageNotes: withoutChat(now.pageNotes, chatId), proposals: withoutChat(now.proposals, chatId) })));

  let saved = getState();
  subscribe(() => {
    // The remembered state moves on before anything is written, so that a state change set off by
    // onSaved is compared with this state and does not write the same fields again.
    const before = saved;
    const now = getState();
    saved = now;
    // The ids of both states are joined so that a chat that has just been removed is compared as
    // well. While the chats object is the same, no chat is looked at.
    const hasChanged = (field: 'sendQueue' | 'begun') =>
      now.chats !== before.chats && Object.keys({ ...before.chats, ...now.chats }).some((id) => chatOf(now, id)[field] !== chatOf(before, id)[field]);
    const isQueued = hasChanged('sendQueue');
    const isBegun = hasChanged('begun');
    if (now.queued !== before.queued) queued.set(now.queued);
    // Two sources share this key, so a change in either writes both. One message underway and two
    // typed answers are stored as three entries, and after a restore all three are in underway.
    if (now.underway !== before.underway || isBegun) underway.set([...now.underway, ...begunAnswers(now)]);
    if (now.topicHold !== before.topicHold) topicHold.set(now.topicHold ?? undefined);
    if (now.spokenCall !== before.spokenCall) spokenCall.set(now.spokenCall ?? undefined);
    if (now.pageNotes !== before.pageNotes) pageNotes.set(now.pageNotes);
    if (now.proposals !== before.proposals) proposals.set(now.proposals);
    if (now.designStyle !== before.designStyle) designStyle.set(now.designStyle ?? undefined);
    // Chats with an empty queue are left out: with two messages waiting in one chat and none in
    // another, only the first is stored.
    if (isQueued) queues.set(Object.fromEntries(Object.entries(now.chats).flatMap(([id, { sendQueue }]) => (sendQueue.length > 0 ? [[id, sendQueue]] : []))));
    // Called once for a state change, after all its writes, however many fields were saved.
    if (
      isQueued ||
      isBegun ||
      (['queued', 'underway', 'topicHold', 'spokenCall', 'pageNotes', 'proposals', 'designStyle'] as const).some((key) => now[key] !== before[key])
    )
      onSaved();
  });

  return {
    restore(): void {
      // Read before any state is set: each setChat below can make the subscription write the
      // queues anew, with only the chats restored so far. The loop runs over this copy and so
      // still reaches the rest.
      const waiting = queues.get();
      setState({ underway: underway.get(), queued: queued.get(), topicHold: topicHold.get(), spokenCall: spokenCall.get() });
      setState({ pageNotes: pageNotes.get(), proposals: proposals.get(), designStyle: designStyle.get() });
      for (const [chatId, sendQueue] of Object.entries(waiting)) setChat(chatId, { sendQueue });
    },
  };
}
