/** Opening a chat and loading what it shows; the chat list's operations; the side panel. */
import type { Message } from '@agent-vantle/contract';
import { errorCode } from '../bridge';
import { t } from '../i18n';
import { keepLive } from '../thread/live';
import { keepIdentity } from '../thread/same-content';
import type { ChatActions } from './actions';
import type { Drafts } from './drafts';
import { type Page, withChat, withoutChat } from './page';
import type { Refreshes } from './refreshes';

export type Chats = ReturnType<typeof createChats>;

export function createChats(page: Page, refreshes: Refreshes, drafts: Drafts, useFolder: (folder: string) => void) {
  const { getState, setState, ask, toast, fail } = page;
  const { quietly, refreshSessions, stopApp, warmFolder } = refreshes;
  /** The newest request for each chat's history: an older answer that arrives later is not taken. */
  const newestLoad = new Map<string, number>();
  const delayedLoads = new Map<string, ReturnType<typeof setTimeout>>();
  let loads = 0;

  /** A chat that is gone, or another account's: nothing of it stays, and nothing more is sent to it. */
  function forget(chatId: string): void {
    if (getState().activeId === chatId) newChat();
    setState((state) => ({
      sessions: state.sessions.filter((session) => session.id !== chatId),
      messages: withoutChat(state.messages, chatId),
      live: withoutChat(state.live, chatId),
      sendQueue: withoutChat(state.sendQueue, chatId),
      queued: state.queued.filter(({ sessionId }) => sessionId !== chatId),
      bubbles: state.bubbles.filter((bubble) => bubble.chatId !== chatId),
      ...(state.topicHold?.sessionId === chatId ? { topicHold: null } : {}),
    }));
  }

  async function loadMessages(chatId: string): Promise<void> {
    const load = ++loads;
    newestLoad.set(chatId, load);
    try {
      const loaded: Message[] = await ask((engine) => engine.messages(chatId));
      if (newestLoad.get(chatId) !== load) return;
      setState((state) => ({
        messages: withChat(state.messages, chatId, keepIdentity(state.messages[chatId], loaded)),
        live: withChat(state.live, chatId, state.busy[chatId] ? keepLive(state.live[chatId] ?? [], loaded) : []),
      }));
    } catch (error) {
      // What is shown stays until the engine is back.
      if (errorCode(error) === 'not_started' && getState().messages[chatId]) return;
      if (errorCode(error) !== 'forbidden') return fail(error);
      forget(chatId);
      toast(t('That conversation is not available in this account.'));
    }
  }

  /** Reloads once after a burst of reasons to. */
  function reloadSoon(chatId: string, delayMs = 120): void {
    clearTimeout(delayedLoads.get(chatId));
    delayedLoads.set(
      chatId,
      setTimeout(() => {
        delayedLoads.delete(chatId);
        void loadMessages(chatId);
      }, delayMs),
    );
  }

  const loadPending = (chatId: string) =>
    quietly(async () => {
      for (;;) {
        const before = getState();
        const [approvals, questions] = await Promise.all([ask((engine) => engine.approvals(chatId)), ask((engine) => engine.questions(chatId))]);
        const now = getState();
        // A card that came or went during the reading is not in the answer: it has to be asked for again.
        if (now.approvals[chatId] !== before.approvals[chatId] || now.questions[chatId] !== before.questions[chatId]) continue;
        setState({ approvals: withChat(now.approvals, chatId, approvals), questions: withChat(now.questions, chatId, questions) });
        return;
      }
    });

  const loadPlan = (chatId: string) =>
    quietly(async () => {
      const plan = await ask((engine) => engine.todos(chatId));
      setState((state) => ({ plans: withChat(state.plans, chatId, plan) }));
    });

  const loadChanges = (chatId: string) =>
    quietly(async () => {
      const changes = await ask((engine) => engine.diff(chatId));
      setState((state) => ({ changes: withChat(state.changes, chatId, changes) }));
    });

  const loadSteps = (chatId: string) =>
    quietly(async () => {
      const steps = await ask((engine) => engine.steps(chatId));
      setState((state) => ({ steps: withChat(state.steps, chatId, steps) }));
    });

  /** A notification may name a chat that is archived or gone. The screen shows what is listed, so nothing may be open beside it. */
  const findChat = (chatId: string) =>
    quietly(async () => {
      const isListed = () => [...getState().sessions, ...(getState().archived ?? [])].some(({ id }) => id === chatId);
      if (isListed()) return;
      await refreshSessions();
      setState({ archived: await ask((engine) => engine.listSessions({ archived: true })) });
      if (getState().activeId === chatId && !isListed()) newChat();
    });

  async function loadChat(chatId: string): Promise<void> {
    // The history brings the plan along, and the changes are read from the folder: the conversation does not wait behind them.
    const shown = loadMessages(chatId).then(() => Promise.all([loadPlan(chatId), loadChanges(chatId)]));
    await Promise.all([findChat(chatId), loadPending(chatId), loadSteps(chatId), shown]);
  }

  async function openSession(chatId: string | null): Promise<void> {
    if (chatId !== getState().activeId) {
      stopApp();
      drafts.park();
    }
    setState((state) => ({
      activeId: chatId,
      view: { name: 'chat' },
      preview: null,
      bubbles: state.bubbles.filter((bubble) => bubble.chatId !== chatId),
      ...(chatId && state.unseen?.[chatId] ? { unseen: withoutChat(state.unseen, chatId) } : {}),
    }));
    if (!chatId) return;
    const session = getState().sessions.find((entry) => entry.id === chatId);
    if (session) {
      setState({ folder: session.project ?? session.directory });
      warmFolder(session.directory);
    }
    await loadChat(chatId);
  }

  function newChat(): void {
    stopApp();
    if (getState().activeId !== null) drafts.park();
    setState((state) => ({ activeId: null, view: { name: 'chat' }, preview: null, panel: state.panel === 'preview' ? null : state.panel }));
  }

  /** Runs an operation that the person asked for; its failure is shown. */
  const openly = async (operation: () => Promise<void>) => operation().catch(fail);

  const archiveSession = (chatId: string, archived: boolean): Promise<void> =>
    openly(async () => {
      await ask((engine) => engine.flagSession(chatId, { archived }));
      await refreshSessions();
      if (archived && getState().activeId === chatId) newChat();
      if (archived) toast(t('Chat archived.'), t('Undo'), () => void archiveSession(chatId, false));
      else toast(t('Chat restored.'));
    });

  const actions: ChatActions = {
    openSession,
    loadMessages,
    loadChanges,
    newChat,
    newChatIn(folder) {
      useFolder(folder);
      newChat();
    },
    stop: () =>
      openly(async () => {
        const { activeId } = getState();
        if (activeId) await ask((engine) => engine.abort(activeId));
      }),
    renameSession: (chatId, title) =>
      openly(async () => {
        await ask((engine) => engine.renameSession(chatId, title));
        setState((state) => ({ sessions: state.sessions.map((session) => (session.id === chatId ? { ...session, title } : session)) }));
      }),
    archiveSession,
    deleteSession: (chatId) =>
      openly(async () => {
        await ask((engine) => engine.removeSession(chatId));
        if (getState().activeId === chatId) newChat();
        await refreshSessions();
        toast(t('Chat deleted.'));
      }),
    pinSession: (chatId, pinned) =>
      openly(async () => {
        await ask((engine) => engine.flagSession(chatId, { pinned }));
        await refreshSessions();
        toast(pinned ? t('Chat pinned.') : t('Chat unpinned.'));
      }),
    toggleArchived: () =>
      openly(async () => {
        const showArchived = !getState().showArchived;
        setState({ showArchived });
        if (showArchived) setState({ archived: await ask((engine) => engine.listSessions({ archived: true })) });
      }),
    async compact(chatId) {
      setState((state) => ({ compacting: withChat(state.compacting, chatId, true) }));
      try {
        await ask((engine) => engine.compact(chatId));
      } catch (error) {
        setState((state) => ({ compacting: withChat(state.compacting, chatId, false) }));
        fail(error);
      }
    },
    openPreview: (preview) => setState({ preview, panel: 'preview' }),
    setPanel: (panel) => setState((state) => ({ panel: state.panel === panel ? null : panel })),
  };

  return { ...actions, forget, loadChat, loadPending, loadPlan, reloadSoon };
}
