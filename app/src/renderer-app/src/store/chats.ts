/** Opening a chat and loading what it shows; the chat list's operations; the side panel. */
import type { HistoryPage, Message } from '@agent-vantle/contract';
import { readDraft } from '@agent-vantle/ui/drafts';
import { errorCode } from '../bridge';
import { t } from '../i18n';
import { keepLive } from '../thread/live';
import { lastPersonMessage } from '../thread/person-text';
import { keepIdentity } from '../thread/same-content';
import type { ChatActions } from './actions';
import { type Drafts, draftKey } from './drafts';
import type { Page } from './page';
import type { Refreshes } from './refreshes';

/** The loaded end of a history, behind what is known from before it. */
function joinPages(known: Message[], earlier: string | null, read: HistoryPage): { messages: Message[]; earlier: string | null } {
  const joint = known.findIndex(({ id }) => id === read.messages[0]?.id);
  return joint > 0 ? { messages: [...known.slice(0, joint), ...read.messages], earlier } : { messages: read.messages, earlier: read.earlier ?? null };
}

export type Chats = ReturnType<typeof createChats>;

export function createChats(page: Page, refreshes: Refreshes, drafts: Drafts, useFolder: (folder: string) => void) {
  const { getState, setState, setChat, ask, toast, fail } = page;
  const { quietly, refreshSessions, stopApp, warmFolder } = refreshes;
  /** The newest request for each chat's history: an older answer that arrives later is not taken. */
  const newestLoad = page.notes<number>();
  const earlierLoads = page.notes<string>();
  const delayedLoads = page.notes<ReturnType<typeof setTimeout>>();
  let loads = 0;

  /** A chat that is gone, or another account's: nothing of it stays, and nothing more is sent to it. */
  function forget(chatId: string, { deleted = false } = {}): void {
    if (getState().activeId === chatId) newChat();
    clearTimeout(delayedLoads.get(chatId));
    if (deleted) page.chatDeleted(chatId);
    else page.forgetChat(chatId);
  }

  /** The newest page, and those before it back to what the window has: a long turn may have filled several. */
  async function readNewest(chatId: string): Promise<HistoryPage> {
    const known = page.chat(chatId).messages;
    const newest = known.at(-1);
    let read = await ask((engine) => engine.messages(chatId));
    while (newest && read.earlier && read.messages[0]!.createdAt > newest.createdAt) {
      const before = await ask((engine) => engine.messages(chatId, read.earlier));
      read = { ...before, messages: [...before.messages, ...read.messages] };
    }
    return read;
  }

  async function loadEarlier(chatId: string): Promise<void> {
    const { earlier, messages } = page.chat(chatId);
    if (!earlier || earlierLoads.has(chatId)) return;
    earlierLoads.set(chatId, earlier);
    try {
      const before = await ask((engine) => engine.messages(chatId, earlier));
      const now = page.chat(chatId);
      // Messages may have been taken back meanwhile; then the next look reads on from where the history begins now.
      if (now.earlier === earlier && now.messages[0]?.id === messages[0]?.id) {
        setChat(chatId, { messages: [...before.messages, ...now.messages], earlier: before.earlier ?? null });
      }
    } catch (error) {
      if (errorCode(error) !== 'not_started') fail(error);
    } finally {
      earlierLoads.delete(chatId);
    }
  }

  async function loadMessages(chatId: string): Promise<void> {
    const load = ++loads;
    newestLoad.set(chatId, load);
    try {
      const read = await readNewest(chatId);
      if (newestLoad.get(chatId) !== load) return;
      setChat(chatId, ({ messages, earlier, live, busy }) => {
        const next = joinPages(messages, earlier, read);
        return {
          loaded: true,
          ...next,
          messages: keepIdentity(messages, next.messages),
          ...(busy ? { live: keepLive(live, next.messages) } : { live: [], answered: null }),
        };
      });
      // What the person asked for may lie far before the newest of many steps.
      for (let first: Message | undefined; newestLoad.get(chatId) === load && !lastPersonMessage(page.chat(chatId).messages); ) {
        if (page.chat(chatId).messages[0] === first) break;
        first = page.chat(chatId).messages[0];
        await loadEarlier(chatId);
      }
    } catch (error) {
      // What is shown stays until the engine is back.
      if (errorCode(error) === 'not_started' && page.chat(chatId).loaded) return;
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
        const before = page.chat(chatId);
        const [approvals, questions] = await Promise.all([ask((engine) => engine.approvals(chatId)), ask((engine) => engine.questions(chatId))]);
        const now = page.chat(chatId);
        // A card that came or went during the reading is not in the answer: it has to be asked for again.
        if (now.approvals !== before.approvals || now.questions !== before.questions) continue;
        setChat(chatId, { approvals, questions });
        return;
      }
    });

  const loadPlan = (chatId: string) =>
    quietly(async () => {
      setChat(chatId, { plan: await ask((engine) => engine.todos(chatId)) });
    });

  const loadChanges = (chatId: string) =>
    ask((engine) => engine.diff(chatId)).then(
      (changes) => setChat(chatId, { changes, changesUnread: false }),
      () => setChat(chatId, { changesUnread: true }),
    );

  const loadSteps = (chatId: string) =>
    quietly(async () => {
      setChat(chatId, { steps: await ask((engine) => engine.steps(chatId)) });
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
    }));
    if (!chatId) return;
    setChat(chatId, { unseen: null });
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
    loadEarlier,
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
        const named = <S extends { id: string }>(session: S) => (session.id === chatId ? { ...session, title } : session);
        setState(({ sessions, archived }) => ({ sessions: sessions.map(named), archived: archived?.map(named) ?? null }));
      }),
    archiveSession,
    deleteSession: (chatId) =>
      openly(async () => {
        const waiting = [
          ...(readDraft(draftKey(getState(), chatId))?.files.map(({ saved }) => saved) ?? []),
          ...page.chat(chatId).sendQueue.flatMap(({ files }) => files),
        ];
        const unsent = waiting.map(({ path }) => path);
        await ask((engine) => engine.removeSession(chatId, unsent));
        forget(chatId, { deleted: true });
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
      setChat(chatId, { compacting: true });
      try {
        await ask((engine) => engine.compact(chatId));
      } catch (error) {
        setChat(chatId, { compacting: false });
        fail(error);
      }
    },
    openPreview: (preview) => setState({ preview, panel: 'preview' }),
    setPanel: (panel) => setState((state) => ({ panel: state.panel === panel ? null : panel })),
  };

  return { ...actions, forget, loadChat, loadPending, loadPlan, reloadSoon };
}
