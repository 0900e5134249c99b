/** Reloads of what the main process knows: chats, folders, models, account, connectors. */
import type { AccountStatus, Session } from '@agent-vantle/contract';
import { errorCode } from '../bridge';
import { keepIdentity } from '../thread/same-content';
import type { Page } from './page';
import type { Turns } from './turns';

function without(list: Session[], others: Session[]): Session[] {
  const ids = new Set(others.map(({ id }) => id));
  return list.filter(({ id }) => !ids.has(id));
}

export const chatLists = {
  account: {
    /** How far back the lists were read. */
    chatPages: { open: 1, archived: 1 },
    allChats: { open: false, archived: false },
  },
};

export type Refreshes = ReturnType<typeof createRefreshes>;

export function createRefreshes(page: Page, turns: Turns) {
  const { ask, setState, getState, fail } = page;
  let accountReads = 0;
  let shownAccount = 0;
  let reading = false;

  /** Runs a read whose failure keeps what the window already shows. */
  const quietly = async (read: () => Promise<void>) => read().catch(() => undefined);

  const refreshModels = (force = false) => quietly(async () => setState({ models: await ask((engine) => engine.models(force)) }));

  /** The service may take its time: an answer older than what is shown, such as one from before a sign-out, is not taken. */
  function showAccount(account: AccountStatus, read = ++accountReads): void {
    if (read < shownAccount) return;
    shownAccount = read;
    const { account: known } = getState();
    // Without an answer of the service, what it said last holds.
    const isSame = account.signedIn && account.stale && known?.signedIn && known.email === account.email;
    setState({ account: isSame ? { ...known, stale: true } : account });
    // Another plan opens other models; and a list that could not be read is asked for again.
    const isOther = known?.signedIn && account.signedIn && !isSame && known.plan?.id !== account.plan?.id;
    if (isOther || (known && account.signedIn && getState().models.length === 0)) void refreshModels(true);
  }

  /** The newest chats, and as many older ones as the person has scrolled to. */
  async function readChats(archived: boolean): Promise<Session[]> {
    let list = await ask((engine) => engine.listSessions({ archived }));
    for (let page = getState().chatPages[archived ? 'archived' : 'open']; page > 1 && list.length > 0; page--)
      list = [...list, ...(await readOlder(list, archived))];
    return list;
  }

  async function readOlder(list: Session[], archived: boolean): Promise<Session[]> {
    const before = Math.min(...list.map(({ updatedAt }) => updatedAt));
    return without(await ask((engine) => engine.listSessions({ archived, before })), list);
  }

  async function refreshSessions(): Promise<void> {
    try {
      const askedAt = Date.now();
      const before = getState().sessions;
      const sessions = await readChats(false);
      // Only ever marks busy: a chat that has just been sent to may still be listed as idle.
      for (const session of sessions) if (session.busy) turns.listed(session.id, askedAt);
      // Chats that came or went during the reading are not as the answer has them.
      setState((state) => {
        const created = without(without(state.sessions, before), sessions);
        const removed = without(before, state.sessions);
        return { sessions: keepIdentity(state.sessions, [...created, ...without(sessions, removed)]) };
      });
      if (getState().showArchived) setState({ archived: await readChats(true) });
    } catch (error) {
      if (errorCode(error) !== 'not_started') fail(error);
    }
  }

  async function refreshFolders(): Promise<void> {
    const recent = ask((engine) => engine.recentFolders()).then((recentFolders) => setState({ recentFolders }));
    const connected = ask((engine) => engine.connectedFolders()).then((folders) => setState({ connectedFolders: folders.map(({ path }) => path) }));
    await Promise.allSettled([recent, connected]);
  }

  return {
    quietly,
    refreshSessions,
    /** The end of the list is in sight: what comes before it, as long as there is anything. */
    loadOlderChats: () =>
      quietly(async () => {
        const { showArchived, sessions, archived, allChats } = getState();
        const list = showArchived ? 'archived' : 'open';
        const shown = (showArchived ? archived : sessions) ?? [];
        if (reading || allChats[list] || shown.length === 0) return;
        reading = true;
        try {
          const older = await readOlder(shown, showArchived);
          if (older.length === 0) return setState({ allChats: { ...getState().allChats, [list]: true } });
          const field = showArchived ? 'archived' : 'sessions';
          setState((state) => ({
            chatPages: { ...state.chatPages, [list]: state.chatPages[list] + 1 },
            [field]: [...(state[field] ?? []), ...without(older, state[field] ?? [])],
          }));
        } finally {
          reading = false;
        }
      }),
    refreshFolders,
    refreshModels,
    showAccount,
    refreshAccount: () =>
      quietly(async () => {
        const read = ++accountReads;
        showAccount(await page.host().accountStatus(), read);
      }),
    loadConnectors: () => quietly(async () => setState({ connectors: await ask((engine) => engine.connectors()) })),
    /** Asking for a folder's servers starts them; only running ones are offered to the model. */
    warmFolder(folder: string | null | undefined): void {
      if (folder) void quietly(async () => void (await ask((engine) => engine.mcpStatus(folder))));
    },
    stopApp(): void {
      if (!getState().app) return;
      void quietly(async () => void (await ask((engine) => engine.appStop())));
      setState({ app: null });
    },
  };
}
