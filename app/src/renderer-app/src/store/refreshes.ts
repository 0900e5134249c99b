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

export type Refreshes = ReturnType<typeof createRefreshes>;

export function createRefreshes(page: Page, turns: Turns) {
  const { ask, setState, getState, fail } = page;
  let accountReads = 0;
  let shownAccount = 0;

  /** The service may take its time: an answer older than what is shown, such as one from before a sign-out, is not taken. */
  function showAccount(account: AccountStatus, read = ++accountReads): void {
    if (read < shownAccount) return;
    shownAccount = read;
    setState({ account });
  }

  async function refreshSessions(): Promise<void> {
    try {
      const askedAt = Date.now();
      const before = getState().sessions;
      const sessions = await ask((engine) => engine.listSessions());
      // Only ever marks busy: a chat that has just been sent to may still be listed as idle.
      for (const session of sessions) if (session.busy) turns.listed(session.id, askedAt);
      // Chats that came or went during the reading are not as the answer has them.
      setState((state) => {
        const created = without(without(state.sessions, before), sessions);
        const removed = without(before, state.sessions);
        return { sessions: keepIdentity(state.sessions, [...created, ...without(sessions, removed)]) };
      });
      if (getState().showArchived) setState({ archived: await ask((engine) => engine.listSessions({ archived: true })) });
    } catch (error) {
      if (errorCode(error) !== 'not_started') fail(error);
    }
  }

  async function refreshFolders(): Promise<void> {
    const recent = ask((engine) => engine.recentFolders()).then((recentFolders) => setState({ recentFolders }));
    const connected = ask((engine) => engine.connectedFolders()).then((folders) => setState({ connectedFolders: folders.map(({ path }) => path) }));
    await Promise.allSettled([recent, connected]);
  }

  /** Runs a read whose failure keeps what the window already shows. */
  const quietly = async (read: () => Promise<void>) => read().catch(() => undefined);

  return {
    quietly,
    refreshSessions,
    refreshFolders,
    refreshModels: (force = false) => quietly(async () => setState({ models: await ask((engine) => engine.models(force)) })),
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
