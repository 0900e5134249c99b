/** Messages that wait: for the agent to finish in their chat, or for the engine to be ready. */
import { t } from '../i18n';
import type { QueueActions } from './actions';
import type { Drafts } from './drafts';
import type { Page } from './page';
import type { Sending } from './sending';
import type { ChatState, State } from './slices';
import type { OfflineMessage, QueuedMessage } from './state';
import type { Turns } from './turns';

const MOST_RETRIES = 5;
/** After a start the host first carries on the work that the end of the application interrupted. */
const RESUMED_BY_MS = 3_000;

export type Queue = ReturnType<typeof createQueue>;

/** The message that waits for the engine in the place on screen. */
export const offlineHere = ({ queued, activeId, folder }: Pick<State, 'queued' | 'activeId' | 'folder'>): OfflineMessage | null =>
  queued.find((message) => message.sessionId === activeId && (activeId !== null || !message.folder || message.folder === folder)) ?? null;

/**
 * What waits was written for after the work before it. Where that failed, was stopped or taken back, it waits until the
 * person has said how to go on.
 */
export function isQueueHeld({ busy, error, messages }: Pick<ChatState, 'busy' | 'error' | 'messages'>): boolean {
  const last = messages.at(-1);
  return !busy && (error !== null || (last?.role === 'system' && last.kind !== 'compaction'));
}

export function createQueue(page: Page, sending: Sending, turns: Turns, drafts: Drafts) {
  const { getState, setState, toast, fail } = page;
  /** Chats whose queue could not go on because the engine was away. */
  const waiting = new Set<string>();

  const queueOf = (chatId: string): QueuedMessage[] => page.chat(chatId).sendQueue;
  const change = (chatId: string, next: (queue: QueuedMessage[]) => QueuedMessage[]) =>
    page.setChat(chatId, ({ sendQueue }) => ({ sendQueue: next(sendQueue) }));

  function take(chatId: string, itemId: string): { item: QueuedMessage; at: number } | null {
    const at = queueOf(chatId).findIndex(({ id }) => id === itemId);
    if (at < 0) return null;
    const item = queueOf(chatId)[at]!;
    change(chatId, (queue) => queue.filter(({ id }) => id !== itemId));
    return { item, at };
  }

  const putFirst = (chatId: string, item: QueuedMessage) => change(chatId, (queue) => [item, ...queue.filter(({ id }) => id !== item.id)]);

  /** Sends the chat's first waiting message. The engine may refuse one just after a turn's end, so a refusal is tried again. */
  async function sendNextQueued(chatId: string, retries = 0): Promise<void> {
    const item = queueOf(chatId)[0];
    if (!item || turns.isHeld(chatId) || page.chat(chatId).busy) return;
    if (getState().health.state !== 'ready') {
      waiting.add(chatId);
      return;
    }
    change(chatId, (queue) => queue.filter(({ id }) => id !== item.id));
    const result = await sending.deliver({ ...item, chatId }, { topic: chatId === getState().activeId });
    if (result.sent) return;
    putFirst(chatId, item);
    if (retries < MOST_RETRIES) setTimeout(() => void sendNextQueued(chatId, retries + 1), 1_000 * (retries + 1));
    else fail(result.error);
  }

  function goOn(chatId: string): void {
    if (!isQueueHeld(page.chat(chatId))) void sendNextQueued(chatId);
  }

  /** The turn that a queue waited for may have ended while no page was there to see it. */
  function continueQueue(chatId: string): void {
    if (queueOf(chatId).length > 0) setTimeout(goOn, RESUMED_BY_MS, chatId);
  }

  /** The engine is ready: what was written while it was away goes to the chat it was written for. */
  async function flushQueued(): Promise<void> {
    for (const chatId of waiting) void sendNextQueued(chatId);
    waiting.clear();
    for (;;) {
      const { queued, health, activeId } = getState();
      // New chats come last: one may wait for the person to choose its folder.
      const message = queued.find(({ sessionId }) => sessionId !== null) ?? queued[0];
      if (!message || health.state !== 'ready') return;
      setState({ queued: queued.filter((other) => other !== message) });
      const { sessionId, folder, text, files, quote, place } = message;
      if (sessionId && (sessionId !== activeId || page.chat(sessionId).busy)) {
        sending.enqueue(sessionId, text, files, quote);
        void sendNextQueued(sessionId);
        continue;
      }
      const result = await sending.deliver(
        { chatId: sessionId, folder, text, files, ...(quote ? { quote } : {}), ...(place ? { place } : {}) },
        { topic: true },
      );
      if (result.sent) continue;
      if (result.error) fail(result.error);
      drafts.putBack(result.chatId, text, files);
    }
  }

  /** The turn that these waited for may have ended while they were gone. */
  function bringBack(chatId: string, next: (queue: QueuedMessage[]) => QueuedMessage[]): void {
    change(chatId, next);
    goOn(chatId);
  }

  const actions: QueueActions = {
    cancelQueued() {
      const message = offlineHere(getState());
      if (!message) return;
      setState(({ queued }) => ({ queued: queued.filter((other) => other !== message) }));
      drafts.request(message.text, message.files);
    },
    removeQueued(chatId, itemId) {
      const taken = take(chatId, itemId);
      if (!taken) return;
      toast(t('Queued message removed.'), t('Undo'), () => bringBack(chatId, (queue) => queue.toSpliced(taken.at, 0, taken.item)));
    },
    moveQueued(chatId, from, to) {
      change(chatId, (queue) => {
        const item = queue[from];
        return item ? queue.toSpliced(from, 1).toSpliced(to, 0, item) : queue;
      });
    },
    clearQueued(chatId) {
      const before = queueOf(chatId);
      if (before.length === 0) return;
      change(chatId, () => []);
      // What was queued since stays, behind what comes back.
      toast(t('Queue cleared.'), t('Undo'), () => bringBack(chatId, (queue) => [...before, ...queue]));
    },
    editQueued(chatId, itemId) {
      const taken = take(chatId, itemId);
      if (taken) drafts.putBack(chatId, taken.item.text, taken.item.files);
    },
    async runQueuedNow(chatId, itemId) {
      // A turn that is being taken back would take the message along.
      const taken = turns.isHeld(chatId) ? null : take(chatId, itemId);
      if (!taken) return;
      const result = await sending.deliver({ ...taken.item, chatId }, { now: true });
      if (result.sent) return;
      putFirst(chatId, taken.item);
      fail(result.error);
    },
  };

  return { ...actions, sendNextQueued, goOn, continueQueue, flushQueued };
}
