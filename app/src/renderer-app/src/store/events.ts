/** Applies every pushed event to the record. */
import type { EngineEvent, EngineEventType, EventOf, Message, Session } from '@agent-vantle/contract';
import { t } from '../i18n';
import { applyLive, type LiveMessage } from '../thread/live';
import type { Cards } from './cards';
import type { Chats } from './chats';
import type { Drafts } from './drafts';
import type { Page } from './page';
import type { Refreshes } from './refreshes';
import type { Theme } from './state';
import type { TurnEnd } from './turn-end';
import type { Turns } from './turns';

const MOST_STEP_LINES = 500;

export const themeOf = (appearance: unknown): Theme => (appearance === 'light' || appearance === 'dark' ? appearance : 'system');

export interface EventParts {
  cards: Cards;
  chats: Chats;
  drafts: Drafts;
  refreshes: Refreshes;
  turns: Turns;
  turnEnd: TurnEnd;
  onEngineReady: () => Promise<void>;
}

/**
 * An event type may have a handler in either table. Those in the second need a chat id and are
 * skipped for an event that has none.
 */
type WindowHandlers = { [T in EngineEventType]?: (event: EventOf<T>) => void };
type ChatHandlers = { [T in EngineEventType]?: (chatId: string, event: EventOf<T>) => void };

export function createEventHandler(page: Page, { cards, chats, drafts, refreshes, turns, turnEnd, onEngineReady }: EventParts) {
  const { getState, setState, setChat } = page;

  // Takes a session that may be partial into the list. Sessions with a parent are left out, and
  // one not yet listed is added here only when it was just created.
  function mergeSession(incoming: Partial<Session> & { id?: string }, created: boolean): void {
    const { id } = incoming;
    if (!id || incoming.parentId) return;
    if (!created && incoming.directory && !getState().sessions.some((session) => session.id === id)) {
      // The list knows whether it is an archived one.
      void refreshes.refreshSessions();
      return;
    }
    // Undefined and empty values are dropped, so a partial update can't wipe a known title or
    // folder. Null, false and 0 do pass and overwrite.
    const given = Object.fromEntries(Object.entries(incoming).filter(([, value]) => value !== undefined && value !== ''));
    setState((state) => {
      const known = state.sessions.some((session) => session.id === id);
      if (known) return { sessions: state.sessions.map((session) => (session.id === id ? { ...session, ...given } : session)) };
      if (!created) return {};
      // Whether it is busy comes from the chat's own record, not from the event. The new session
      // goes to the front of the list.
      return { sessions: [{ ...incoming, busy: page.chat(id).busy } as Session, ...state.sessions] };
    });
  }

  const setError = (chatId: string, message: string | null) => setChat(chatId, { error: message });

  const applyStream = (chatId: string, event: EngineEvent) => setChat(chatId, ({ live, messages }) => ({ live: applyLive(live, event, messages) }));

  // Shared end of completed and interrupted turns. A restart of the engine overrides success: a
  // completed turn with the reason 'engine_restart' is finished as not succeeded, with the
  // explanation set as the chat's error first.
  function endTurn(chatId: string, reason?: string, succeeded = false): void {
    const isLost = reason === 'engine_restart';
    if (isLost) setError(chatId, t('The engine stopped while working and restarted. What was done is kept: send "continue" to carry on.'));
    void turnEnd.finishTurn(chatId, { succeeded: succeeded && !isLost });
  }

  const ofWindow: WindowHandlers = {
    'engine.state': ({ data }) => {
      // Read before the new health replaces it, so onEngineReady runs on the change to 'ready' and
      // not again when 'ready' is merely repeated.
      const before = getState().health.state;
      setState({ health: data });
      if (data.state !== 'ready') {
        turns.engineLost();
        // The flag otherwise goes down with 'context.compacted'. It is cleared in each chat here
        // so that none keeps showing a compaction the engine was lost in.
        for (const chatId of Object.keys(getState().chats)) setChat(chatId, { compacting: false });
      }
      if (data.state === 'ready' && before !== 'ready') void onEngineReady();
    },
    'session.created': ({ data }) => mergeSession(data?.session ?? {}, true),
    'session.updated': ({ data }) => mergeSession(data?.session ?? {}, false),
    'account.action_required': ({ data, sessionId = getState().activeId }) => {
      // An event without a chat is put down to the open one. With no chat open either, the action
      // carries no sessionId at all.
      setState({ action: { ...data, ...(sessionId ? { sessionId } : {}) } });
      if (data.action === 'sign-in') void refreshes.refreshAccount();
    },
    'app.navigate': ({ data }) => {
      const page = String(data?.page ?? '');
      // 'settings/models' opens the page 'models', and a bare 'settings/' opens 'account'. Other
      // page names are ignored.
      if (page.startsWith('settings/')) setState({ view: { name: 'settings', page: page.slice('settings/'.length) || 'account' } });
    },
    'app.seed': ({ data }) => {
      // The new chat has to be open first, because a draft request is meant for whichever composer
      // is open when it is made.
      chats.newChat();
      drafts.request(data?.text ?? '');
    },
    'app.appearance': () =>
      void refreshes.quietly(async () => {
        setState({ theme: themeOf((await page.host().themeGet())?.appearance) });
      }),
    'connectors.state': ({ data }) => {
      const connectors = data?.connectors ?? [];
      const expired = new Set(connectors.filter(({ status }) => status === 'expired').map(({ app }) => app));
      // Only connectors still reported as expired stay on the reconnect list. An id that has
      // recovered, or is missing from the new list, drops off.
      setState(({ reconnect }) => ({ connectors, reconnect: reconnect.filter((id) => expired.has(id)) }));
    },
    'connector.auth_required': ({ data }) => {
      const id = data?.id;
      if (typeof id === 'string') setState(({ reconnect }) => ({ reconnect: [...new Set([...reconnect, id])] }));
    },
    'settings.updated': ({ data }) => setState({ settings: data }),
    'tool.needed': ({ data, sessionId }) => {
      // The first need stays until it is cleared; ones that arrive meanwhile are not queued.
      if (typeof data?.id === 'string' && !getState().toolNeed) setState({ toolNeed: { ...data, ...(sessionId ? { sessionId } : {}) } });
    },
  };

  const ofChat: ChatHandlers = {
    'session.deleted': (chatId) => chats.forget(chatId, { deleted: true }),
    'turn.started': (chatId) => {
      turns.started(chatId);
      setChat(chatId, { checking: false });
      setError(chatId, null);
      // A new turn tries the account again; only a chat that is too large stays so for all that others do.
      const { action } = getState();
      // A 'compact' notice of chat A survives a turn started in chat B, while a 'sign-in' notice
      // goes with a turn in either.
      if (action && (action.action !== 'compact' || action.sessionId === chatId)) setState({ action: null });
    },
    'turn.step': applyStream,
    'turn.delta': applyStream,
    'turn.part': applyStream,
    'turn.checking': (chatId) =>
      setChat(chatId, ({ live, messages }) => {
        // An answer is an assistant message with some text that isn't empty, so one with only tool
        // steps doesn't count. The live messages are searched from their end first, then the
        // loaded ones; with no match the id is null.
        const isAnswer = ({ role, parts }: LiveMessage | Message) => role === 'assistant' && parts.some((part) => part.kind === 'text' && part.text);
        return { checking: true, answered: (live.findLast(isAnswer) ?? messages.findLast(isAnswer))?.id ?? null };
      }),
    'turn.completed': (chatId, { data }) => {
      const { action } = getState();
      // The engine has made room by itself.
      if (action?.action === 'compact' && action.sessionId === chatId) setState({ action: null });
      endTurn(chatId, (data as { reason?: string } | undefined)?.reason, true);
    },
    'turn.interrupted': (chatId, { data }) => endTurn(chatId, data?.reason),
    'turn.failed': (chatId, { data }) => {
      if (data?.step) {
        // The turn goes on; what is written stays until the next attempt has its first words.
        const broken = (message: LiveMessage): LiveMessage => (message.id === data.messageId ? { ...message, failed: true } : message);
        setChat(chatId, ({ live }) => ({ live: live.map(broken) }));
        return;
      }
      // A missing or empty message becomes null, which also clears an error shown before.
      setError(chatId, data?.error?.message || null);
      void turnEnd.finishTurn(chatId);
    },
    'approval.requested': (chatId, { data }) => {
      // A request that is already allowed is answered at once and returns here, so it gets neither
      // a card nor a bubble.
      if (cards.isAllowedAlready(chatId, data.action)) {
        void cards.replyApproval(chatId, data.requestId, 'once');
        return;
      }
      // A request sent again replaces its earlier card and moves to the end instead of showing
      // twice.
      setChat(chatId, ({ approvals }) => ({ approvals: [...approvals.filter((card) => card.requestId !== data.requestId), data] }));
      cards.cameNow(data.requestId);
      turnEnd.pushBubble(chatId, 'action');
    },
    'approval.resolved': (chatId, { data }) =>
      setChat(chatId, ({ approvals }) => ({ approvals: approvals.filter((card) => card.requestId !== data.requestId) })),
    'question.requested': (chatId, { data }) =>
      setChat(chatId, ({ questions }) => ({ questions: [...questions.filter((card) => card.questionId !== data.questionId), data] })),
    'question.resolved': (chatId, { data }) =>
      setChat(chatId, ({ questions }) => ({ questions: questions.filter((card) => card.questionId !== data.questionId) })),
    'plan.updated': (chatId, { data }) => setChat(chatId, { plan: data?.todos ?? [] }),
    'files.changed': (chatId, { data }) => {
      // An empty or missing list isn't taken as "no changes"; the changes are loaded instead.
      if (data?.files?.length) setChat(chatId, { changes: data.files, changesUnread: false });
      else void chats.loadChanges(chatId);
    },
    'context.compacting': (chatId) => setChat(chatId, { compacting: true }),
    'context.compacted': (chatId) => {
      setChat(chatId, { compacting: false });
      chats.reloadSoon(chatId);
    },
    'step.logged': (chatId, { data }) => setChat(chatId, ({ steps }) => ({ steps: [...steps, data].slice(-MOST_STEP_LINES) })),
  };

  return function handleEvent(event: EngineEvent): void {
    const { sessionId } = event;
    // A helper agent works inside its own chat; what it needs of the person arrives as the root chat's.
    if (event.child) {
      // Returning here keeps a helper's events from both handler tables and from page.emit, so
      // they can't alter a chat's record as if they were its own.
      turnEnd.heardFromHelper();
      return;
    }
    if (sessionId) turnEnd.heardFrom(sessionId);
    if (event.type === 'ui.open_session') {
      if (sessionId) void chats.openSession(sessionId);
      return;
    }
    // Each handler takes the event of its own type; the table is typed above.
    const onWindow = ofWindow[event.type] as ((event: EngineEvent) => void) | undefined;
    const onChat = ofChat[event.type] as ((chatId: string, event: EngineEvent) => void) | undefined;
    onWindow?.(event);
    if (sessionId) onChat?.(sessionId, event);
    // Comes last, so listeners find the record as the handlers' immediate changes left it. Work
    // the handlers started without waiting may still be running.
    page.emit(event);
  };
}
