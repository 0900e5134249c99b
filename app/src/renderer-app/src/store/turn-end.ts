/** What follows when a turn ends, and the watch over turns that fall silent. */
import { t } from '../i18n';
import { lastTurnWebFile } from '../thread/files';
import type { Chats } from './chats';
import type { HealthReports } from './health-reports';
import type { Page } from './page';
import { notesKey } from './page-notes';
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
  const { getState, setState, setChat, ask } = page;
  const lastEvent = page.notes<number>();
  /** A helper's events don't say whose helper it is. */
  let lastHelperEvent = 0;
  let lastWatch = Date.now();

  function pushBubble(chatId: string, kind: BubbleKind): void {
    const { activeId, sessions } = getState();
    const session = sessions.find(({ id }) => id === chatId);
    if (chatId === activeId || !session) return;
    const bubble = { key: `${chatId}:${Date.now()}`, chatId, title: session.title || 'Agent Vantle', kind };
    setState(({ bubbles }) => ({ bubbles: [...bubbles.filter((other) => other.chatId !== chatId), bubble].slice(-MOST_BUBBLES) }));
  }

  function openWhatWasBuilt(chatId: string): void {
    const { activeId, sessions, panel, preview, pageNotes } = getState();
    // The person may be reading the plan or the changes, or noting what they see on a page.
    if (panel !== null && panel !== 'preview') return;
    if (preview && pageNotes[notesKey(activeId, preview.directory, preview.path)]) return;
    const session = sessions.find(({ id }) => id === chatId);
    const path = chatId === activeId && session ? lastTurnWebFile(page.chat(chatId).messages) : undefined;
    if (session && path) chats.openPreview({ directory: session.directory, path, name: path.split(/[\\/]/).at(-1)!, app: true });
  }

  /** The waiting messages go on only after a turn that ended well. */
  async function finishTurn(chatId: string, { succeeded = false } = {}): Promise<void> {
    const { error, approvals, questions } = page.chat(chatId);
    const outcome = error ? 'error' : 'done';
    pushBubble(chatId, outcome);
    turns.ended(chatId);
    const isKnown = getState().sessions.some(({ id }) => id === chatId);
    // The late end of a chat that the window let go of, such as one of the account before.
    if (!isKnown && !page.chat(chatId).loaded) return page.forgetChat(chatId);
    setChat(chatId, ({ live }) => ({
      // What has streamed is complete: from here on the stored messages take its place, also while the next turn runs.
      live: live.map((message) => (message.streaming ? { ...message, streaming: false } : message)),
      // What the turn asked of the person has gone with it. A helper that still works asks again below.
      approvals: [],
      questions: [],
      checking: false,
      ...(getState().activeId === chatId ? {} : { unseen: outcome }),
    }));
    if (approvals.length + questions.length > 0) void chats.loadPending(chatId);
    if (succeeded) setTimeout(() => void queue.sendNextQueued(chatId));
    void chats.loadChanges(chatId);
    void refreshes.refreshAccount();
    await chats.loadMessages(chatId);
    health.reportTurn(chatId);
    openWhatWasBuilt(chatId);
  }

  /** A long command is no silence, and neither is a card that waits for the person. */
  function hasReasonToWait(chatId: string): boolean {
    const { live, messages, approvals, questions } = page.chat(chatId);
    if (approvals.length + questions.length > 0) return true;
    const answer = messages.findLast(({ role }) => role === 'assistant');
    return [...live, ...(answer ? [answer] : [])].some(({ parts }) => parts.some((part) => part.kind === 'tool' && part.status === 'running'));
  }

  async function stopSilentTurn(chatId: string): Promise<void> {
    // A page that was loaded during the turn has not seen how it began.
    await Promise.all([chats.loadMessages(chatId), chats.loadPending(chatId)]);
    if (!page.chat(chatId).busy || hasReasonToWait(chatId)) return;
    setChat(chatId, { error: t('The agent has not answered for 10 minutes and was stopped. What was done is kept: send "continue" to carry on.') });
    // The turn has to be over before the next queued message goes out. Its own end event usually comes first.
    const stopped = ask((engine) => engine.abort(chatId)).catch(() => undefined);
    await Promise.race([stopped, new Promise((resolve) => setTimeout(resolve, STOP_WAIT_MS))]);
    if (page.chat(chatId).busy) await finishTurn(chatId);
  }

  function watch(): void {
    const now = Date.now();
    // After a sleep of the computer the agent gets its time anew.
    const slept = now - lastWatch > 2 * WATCH_MS;
    lastWatch = now;
    for (const [chatId, { busy }] of Object.entries(getState().chats)) {
      if (!busy) continue;
      if (slept || !lastEvent.has(chatId)) lastEvent.set(chatId, now);
      if (now - Math.max(lastEvent.get(chatId)!, lastHelperEvent) < SILENT_MS || hasReasonToWait(chatId)) continue;
      lastEvent.set(chatId, now);
      void stopSilentTurn(chatId);
    }
  }

  return {
    finishTurn,
    pushBubble,
    heardFrom: (chatId: string) => void lastEvent.set(chatId, Date.now()),
    heardFromHelper() {
      lastHelperEvent = Date.now();
    },
    startWatching: () => void setInterval(watch, WATCH_MS),
  };
}
