/** The account's tools as the rest of the application knows them. The sync starts at its first use, and only on a clean floor. */

import type { Application, CatalogBasis, CatalogEdit, CatalogItem, CatalogView, ChangeAnswer } from '@agent-vantle/contract';
import { isRecord } from '@agent-vantle/contract/reading';
import { SERVICES } from '../connectors/services';
import { readEdit, readSnapshot } from './contract';
import { createCatalogHost } from './host';
import { type CatalogState, createCatalogState } from './state-file';
import type { ApplyOptions } from './step';
import { type CatalogSync, type CatalogSyncOptions, createCatalogSync } from './sync';

export interface CatalogAppOptions extends Pick<CatalogSyncOptions, 'getKey' | 'transport' | 'log' | 'pollMs'> {
  /**
   * `downloadBundle` is left out because createCatalogApp supplies it from its own sync.
   */
  hostOptions: Omit<ApplyOptions, 'downloadBundle'>;
  /** Whether the person has signed in to the app on this computer by themselves. */
  isSignedIn?: (app: string) => boolean;
}

export type ItemRequest = CatalogBasis & { itemId: string };
export type CatalogApp = ReturnType<typeof createCatalogApp>;

/**
 * Anything that isn't a record reads as empty, so a lookup through several levels of saved state
 * needs no check at each one.
 */
const asRecord = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

/** As the sync has saved it; the pages and the sync never share an object. */
function storedAccount({ readState }: CatalogState, accountId: string): Record<string, unknown> {
  const accounts = asRecord(asRecord(readState()).accounts);
  // Only an own key counts, so an id that equals an inherited property name finds nothing. An
  // account without saved state gives an empty record.
  return Object.hasOwn(accounts, accountId) ? asRecord(accounts[accountId]) : {};
}

function readTools({ snapshot, pending, queued, conflicts }: Record<string, unknown>): Pick<CatalogView, 'items' | 'wishes'> {
  // The newest wish for an item counts.
  const changes = [...Object.values(asRecord(conflicts)), asRecord(pending).mutation, ...Object.values(asRecord(queued))];
  // A change without an item record drops out here, as does the empty record that stands in when
  // nothing is pending.
  const edits = changes.map((change) => asRecord(change).item).filter(isRecord) as unknown as CatalogEdit[];
  // When an id occurs twice, `Object.fromEntries` keeps the later entry, so the order of `changes`
  // decides: queued beats pending, and pending beats a conflict. With a pending edit that turns an
  // item on and a queued one that turns it off, the wish is off.
  return { items: readSnapshot(snapshot).items, wishes: Object.fromEntries(edits.map((item) => [item.id, item])) };
}

export function createCatalogApp({ getKey, transport, log, pollMs, hostOptions, isSignedIn = () => false }: CatalogAppOptions) {
  // The same store is handed to the sync in `begin`, which is how `storedAccount` sees what the
  // sync has saved.
  const store = createCatalogState(hostOptions.home);
  const host = createCatalogHost({
    log,
    ...hostOptions,
    async downloadBundle(reference) {
      // The host is built before the sync, so the sync is looked up at the time of the call. Until
      // `begin` has created it, a download fails.
      if (!sync) throw new Error('Verified catalog account required');
      return sync.downloadBundle(reference);
    },
  });
  // Stays null until the startup fence is through; `view` reports 'starting' meanwhile.
  let sync: CatalogSync | null = null;
  // Shared by all callers of `initialize`, so that calls at the same time wait for one start
  // instead of creating two syncs.
  let starting: Promise<void> | null = null;
  let closed = false;
  /** By item: raised by each of the person's actions, so that a slow one notices the next. */
  const actions = new Map<string, number>();
  const noteAction = (itemId: string) => void actions.set(itemId, (actions.get(itemId) ?? 0) + 1);

  async function begin(): Promise<void> {
    // What the previous run set up is taken back before a sync exists that could set up anything
    // new. If this fails, no sync is created.
    await host.startupFence();
    // `stop` may have been called during the wait above; a sync created now would outlive it.
    if (closed) return;
    sync = createCatalogSync({ getKey, transport, host, log, pollMs, ...store });
    await sync.start();
  }

  async function initialize(): Promise<void> {
    if (closed) throw new Error('Catalog is closed');
    starting ??= begin();
    try {
      await starting;
    } catch (error) {
      starting = null; // the next call starts over
      throw error;
    }
  }

  /** The account's apps that are on, with their sign-ins here. */
  function connectionsOf(accountId: string, { items, wishes }: Pick<CatalogView, 'items' | 'wishes'>) {
    // Wishes come after the items, so a wish replaces the saved item with the same id. An item
    // that is on in the snapshot but has a wish with `enabled: false` therefore gives no
    // connection, even before the service has confirmed the edit.
    const current = new Map<string, CatalogEdit>([...items.map((item) => [item.id, item] as const), ...Object.entries(wishes)]);
    return [...current.values()].flatMap(({ id: itemId, enabled, descriptor }) => {
      if (!enabled || descriptor?.kind !== 'connection') return [];
      const { provider: app } = descriptor;
      // The host only looks up a sign-in manager and creates none. No manager, or none that knows
      // the app, reads as not signed in.
      const { authorized, signingIn, expired } = host.signIns({ accountId, itemId })?.status()[app] ?? { authorized: false, signingIn: false, expired: false };
      return [{ app, itemId, authorized, signingIn, expired }];
    });
  }

  /** An app is connected or not, whichever way: a sign-in that the app has ended counts no more, and one of this computer's does. */
  function applicationsOf(connections: ReturnType<typeof connectionsOf>, applications: CatalogView['applications']): CatalogView['applications'] {
    const states = connections.flatMap(({ app, itemId, expired }): [string, Application][] => {
      // Asked first, so a sign-in made on this computer outweighs an expired one of the account.
      // If neither applies, the item gets no entry and keeps the state that the sync reported.
      if (isSignedIn(app)) return [[itemId, { applyStatus: 'requested', credentialStatus: 'authorized' }]];
      return expired ? [[itemId, { applyStatus: 'credential-required', credentialStatus: 'disconnected' }]] : [];
    });
    return { ...applications, ...Object.fromEntries(states) };
  }

  // Starts nothing and waits for nothing. The saved state is read anew on each call, so two calls
  // in a row may differ.
  function view(): CatalogView {
    const changed = host.changed();
    if (!sync)
      return { phase: closed ? 'stopped' : 'starting', accountId: null, revision: null, items: [], wishes: {}, conflicts: [], applications: {}, changed };
    const status = sync.status();
    const { accountId } = status;
    if (!accountId) return { ...status, items: [], wishes: {}, providers: Object.keys(SERVICES), changed };
    const tools = readTools(storedAccount(store, accountId));
    const applications = applicationsOf(connectionsOf(accountId, tools), status.applications);
    return { ...status, ...tools, applications, providers: Object.keys(SERVICES), changed };
  }

  async function refresh(): Promise<CatalogView> {
    await initialize();
    await sync?.refresh();
    return view();
  }

  function expect({ accountId, revision }: CatalogBasis): CatalogView {
    const now = view();
    // The caller must have acted on what is current: a page that shows revision 4 is refused once
    // the view is at 5. The test for an empty account keeps a basis of null from matching a
    // signed-out view. Once this passes there is a sync, which is why the callers may write
    // `sync!`.
    if (closed || !now.accountId || now.accountId !== accountId || now.revision !== revision) throw new Error('Catalog account or revision changed');
    return now;
  }

  async function answer(result: ChangeAnswer): Promise<CatalogView & { result: ChangeAnswer }> {
    // A refused change has nothing to fetch; its answer goes back with the view as it stands.
    if (result.ok) await sync!.refresh();
    return { ...view(), result };
  }

  return {
    initialize,
    view,
    refresh,

    async change({ item, ...basis }: CatalogBasis & { item: CatalogEdit }) {
      expect(basis);
      const edit = readEdit(item);
      // Noted only after the edit has been read, so an invalid one doesn't end a sign-in that is
      // waiting for the same item.
      noteAction(edit.id);
      return answer(sync!.localChanged(edit));
    },

    async resolve({ itemId, choice, ...basis }: ItemRequest & { choice: unknown }) {
      // A tool that was changed on this computer is settled here, without `expect`; anything else
      // is a conflict between edits and goes to the sync. The account must still match the
      // request.
      const changed = host.changed().find((tool) => tool.itemId === itemId && tool.accountId === basis.accountId);
      if (changed) {
        // Has to come before the restart: `activateAccount` in custody refuses an account while
        // one of its records is in conflict.
        await host.giveUp(changed);
        // The account was held since: it begins anew.
        await sync?.stop().catch(() => {}); // told by the next round
        await sync?.start();
        return { ...(await refresh()), result: { ok: true } as ChangeAnswer };
      }
      expect(basis);
      noteAction(itemId);
      return answer(sync!.resolve(itemId, choice, basis));
    },

    /** Waits for the person in their browser, and counts only if nothing of it has changed meanwhile. */
    async authorize({ itemId, ...basis }: ItemRequest): Promise<CatalogView & { result: Application }> {
      const itemNow = (): CatalogItem | undefined => expect(basis).items.find(({ id }) => id === itemId);
      const item = itemNow();
      if (!item?.enabled || item.descriptor?.kind !== 'connection') throw new Error('Enabled connection required');
      // Taken before the browser opens, as the state to compare with afterwards. The item is kept
      // as text, so a difference in any of its fields counts, not only in `enabled`.
      const [key, action, text] = [getKey(), actions.get(itemId), JSON.stringify(item)];
      // Also handed to the host, which calls it through custody's `check` while the work runs. It
      // throws as well when `itemNow` finds another account or revision.
      const assertCurrent = () => {
        const same = JSON.stringify(itemNow()) === text;
        const { queued, conflicts, pending } = storedAccount(store, basis.accountId);
        // An edit that is queued, in conflict or on its way would alter the item although the
        // snapshot still shows the old one.
        const isOpen = Object.hasOwn(asRecord(queued), itemId) || Object.hasOwn(asRecord(conflicts), itemId);
        const isSent = asRecord(asRecord(asRecord(pending).mutation).item).id === itemId;
        if (!same || isOpen || isSent || getKey() !== key || actions.get(itemId) !== action) throw new Error('Catalog authorization changed');
      };
      assertCurrent();
      const { applyStatus, credentialStatus } = await host.authorizeItem({ accountId: basis.accountId, item, assertCurrent });
      // Checked once more, since the person may have taken minutes: an overtaken sign-in ends in
      // an error and is not reported as a success.
      assertCurrent();
      return { ...(await refresh()), result: { applyStatus, credentialStatus } };
    },

    connections() {
      const now = view();
      return now.accountId ? connectionsOf(now.accountId, now) : [];
    },

    cancelSignIn(itemId: string, app: string): void {
      const { accountId } = view();
      if (accountId) host.signIns({ accountId, itemId })?.cancel(app);
    },

    async beforeEngineBoot(): Promise<CatalogView> {
      await initialize();
      await sync?.accountChanged();
      // Last, because it throws on anything the start and the account check have left unsettled.
      // The host first lets its queued work run out.
      await host.beforeEngineBoot();
      return view();
    },

    async accountChanged(): Promise<void> {
      await sync?.accountChanged();
    },

    async stop(): Promise<void> {
      // Set first: `initialize` then refuses new starts, and a `begin` still waiting at the fence
      // ends without a sync.
      closed = true;
      const stopped = sync?.stop();
      // Without a handler, a failure during the wait for `starting` would be reported as an
      // unhandled rejection.
      stopped?.catch(() => {}); // awaited below
      await starting;
      await stopped;
      // It may have been created only meanwhile.
      await sync?.stop();
    },

    // A released record no longer counts, so that skill is the person's own. Every other phase
    // does, 'revoked' and 'conflict' included.
    localOwned: (kind: 'skill' | 'mcp', name: string): boolean => host.lookupLocal(kind, name).some(({ phase }) => phase !== 'released'),
  };
}
