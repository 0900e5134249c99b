/** What follows when a turn ends, and the watch over turns that fall silent. */
import { t } from '../i18n';
import { lastTurnWebFile } from '../thread/files';
import type { Chats } from './chats';
import type { HealthReports } from './health-reports';
import { type Page, withChat } from './page';
import type { Queue } from './queue';
import type { Refreshes } from './refreshes';
import type { BubbleKind } from './state';
import type { Turns } from './turns';

const WATCH_MS = 60_000;
const SILENT_MS = 600_000;
const STOP_WAIT_MS = 8_000;
const MOST_BUBBLES = 3;

export interface TurnEndParts {
  chats: Chats;
  queue: Queue;
  turns: Turns;
  refreshes: Refreshes;
  health: HealthReports;
}

export type TurnEnd = ReturnType<typeof createTurnEnd>;

export function createTurnEnd(page: Page, { chats, queue, turns, refreshes, health }: TurnEndParts) {
  const { getState, setState, ask } = page;
  const lastEvent = new Map<string, number>();

  function pushBubble(chatId: string, kind: BubbleKind): void {
    const { activeId, sessions } = getState();
    const session = sessions.find(({ id }) => id === chatId);
    if (chatId === activeId || !session) return;
    const bubble = { key: `${chatId}:${Date.now()}`, chatId, title: session.title || 'Agent Vantle', kind };
    setState(({ bubbles }) => ({ bubbles: [...bubbles.filter((other) => other.chatId !== chatId), bubble].slice(-MOST_BUBBLES) }));
  }

  function openWhatWasBuilt(chatId: string): void {
    const { activeId, sessions, messages } = getState();
    const session = sessions.find(({ id }) => id === chatId);
    const path = chatId === activeId && session ? lastTurnWebFile(messages[chatId] ?? []) : undefined;
    if (session && path) chats.openPreview({ directory: session.directory, path, name: path.split(/[\\/]/).at(-1)!, app: true });
  }

  async function finishTurn(chatId: string): Promise<void> {
    const outcome = getState().errors[chatId] ? 'error' : 'done';
    pushBubble(chatId, outcome);
    turns.ended(chatId);
    setState((state) => ({
      // What has streamed is complete: from here on the stored messages take its place, also while the next turn runs.
      live: withChat(
        state.live,
        chatId,
        (state.live[chatId] ?? []).map((message) => (message.streaming ? { ...message, streaming: false } : message)),
      ),
      ...(state.activeId === chatId ? {} : { unseen: withChat(state.unseen, chatId, outcome) }),
    }));
    const { sessions, messages } = getState();
    // The late end of a chat that the window let go of, such as one of the account before.
    if (!messages[chatId] && !sessions.some(({ id }) => id === chatId)) return;
    setTimeout(() => void queue.sendNextQueued(chatId));
    void chats.loadChanges(chatId);
    void refreshes.refreshAccount();
    await chats.loadMessages(chatId);
    health.reportTurn(chatId);
    openWhatWasBuilt(chatId);
  }

  const runsStep = (chatId: string) =>
    (getState().live[chatId] ?? []).some(({ parts }) => parts.some((part) => part.kind === 'tool' && part.status === 'running'));

  async function stopSilentTurn(chatId: string): Promise<void> {
    setState((state) => ({
      errors: withChat(
        state.errors,
        chatId,
        t('The agent has not answered for 10 minutes and was stopped. What was done is kept: send "continue" to carry on.'),
      ),
    }));
    // The turn has to be over before the next queued message goes out. Its own end event usually comes first.
    const stopped = ask((engine) => engine.abort(chatId)).catch(() => undefined);
    await Promise.race([stopped, new Promise((resolve) => setTimeout(resolve, STOP_WAIT_MS))]);
    if (getState().busy[chatId]) await finishTurn(chatId);
  }

  function watch(): void {
    const now = Date.now();
    for (const [chatId, busy] of Object.entries(getState().busy)) {
      if (!busy) continue;
      if (!lastEvent.has(chatId)) lastEvent.set(chatId, now);
      if (now - lastEvent.get(chatId)! < SILENT_MS || runsStep(chatId)) continue;
      lastEvent.set(chatId, now);
      void stopSilentTurn(chatId);
    }
  }

  return {
    finishTurn,
    pushBubble,
    heardFrom: (chatId: string) => void lastEvent.set(chatId, Date.now()),
    startWatching: () => void setInterval(watch, WATCH_MS),
  };
}
