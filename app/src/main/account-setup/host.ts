/** The part of the account's tools that touches this computer: one piece of work at a time, and nothing that was overtaken while it waited. */
import type { Application, ChangedTool } from '@agent-vantle/contract';
import { createApply } from './apply';
import { createCustody, keyOf } from './custody';
import type { OwnedBinding, Pair, Phase } from './ownership';
import type { ApplyOptions, ItemContext, Step } from './step';
import type { ApplyResult, CleanupReason, Guard, RevokeReason, SyncHost } from './sync';

export function createCatalogHost(options: ApplyOptions) {
  const custody = createCustody(options);
  const { owned, fence, needsRevoke } = custody;
  const setup = createApply(options, custody);
  const revokes = new Map<string, number>();
  const revokesOf = ({ accountId, itemId }: Pair) => revokes.get(`${accountId} ${itemId}`) ?? 0;

  let last: Promise<unknown> = Promise.resolve();
  function enqueue<T>(task: () => T | Promise<T>): Promise<T> {
    const done = last.then(task);
    last = done.catch(() => {}); // told to whoever asked
    return done;
  }

  function onItem(work: (step: Step) => Promise<ApplyResult>) {
    return ({ accountId, item, signal, assertCurrent }: ItemContext): Promise<ApplyResult> => {
      const pair = { accountId, itemId: item.id };
      const before = revokesOf(pair);
      const assertItem = () => {
        assertCurrent?.();
        if (revokesOf(pair) !== before) throw new Error('Catalog item was revoked');
      };
      return enqueue(() => work({ pair, item, signal, check: () => custody.check({ accountId, signal, assertCurrent: assertItem }) }));
    };
  }

  function mayNeedRevoke(pair: Pair, reason: RevokeReason): boolean {
    try {
      return needsRevoke(pair, reason);
    } catch {
      return true;
    }
  }

  const host = {
    apply: onItem(setup.apply),
    authorizeItem: onItem(setup.authorize),

    /** Takes effect before its turn comes: work that waits for the item ends, and so does its traffic. */
    revoke({ accountId, itemId, ...request }: Pair & { reason: RevokeReason } & Guard): Promise<Application> {
      const pair = { accountId, itemId };
      revokes.set(`${accountId} ${itemId}`, revokesOf(pair) + 1);
      custody.closeSignIns(pair);
      if (mayNeedRevoke(pair, request.reason)) void fence(accountId, 'item-revoke-requested');
      return enqueue(() => custody.revoke({ ...pair, ...request }));
    },
    revokeAccount: (accountId: string, reason: CleanupReason) => enqueue(() => custody.revokeAccount(accountId, reason)),

    /** Takes back everything that the previous run had set up. */
    startupFence: () =>
      enqueue(async () => {
        for (const accountId of owned.accounts()) custody.invalidateAccount(accountId);
        for (const accountId of owned.accounts()) await custody.revokeAccount(accountId, 'startup');
      }),

    async beforeEngineBoot(): Promise<void> {
      for (let seen: unknown; seen !== last; ) {
        seen = last;
        await last;
      }
      await custody.beforeEngineBoot();
    },

    /** The sign-in behind a connection, as far as this run has come across it. */
    signIns: (pair: Pair) => custody.signIns.get(keyOf(pair))?.manager,

    invalidateAccount: custody.invalidateAccount,
    activateAccount: custody.activateAccount,

    inspectOwned: (accountId: string): Record<string, OwnedBinding> =>
      Object.fromEntries(
        owned
          .of(accountId)
          .filter(([, { phase }]) => phase !== 'revoked' && phase !== 'released')
          .map(([itemId, { binding }]) => [itemId, { ...binding }]),
      ),

    lookupLocal: (kind: 'skill' | 'mcp', name: string): (Pair & { phase: Phase })[] =>
      owned
        .all()
        .filter(({ record: { binding } }) => binding.name === name && (binding.kind === 'skill') === (kind === 'skill'))
        .map(({ accountId, itemId, record: { phase } }) => ({ accountId, itemId, phase })),

    changed: (): ChangedTool[] =>
      owned.all().flatMap(({ accountId, itemId, record: { phase, binding } }) => {
        const { kind, name, provider } = binding;
        return phase === 'conflict' ? [{ accountId, itemId, kind, name: provider ?? name }] : [];
      }),

    /** The person's word on something that was changed here: their skill is their own from now on, a server's row goes. */
    giveUp: (pair: Pair): Promise<void> =>
      enqueue(() => {
        const record = owned.get(pair);
        if (record?.phase !== 'conflict') return;
        if (record.binding.kind !== 'skill') options.servers.change({ [record.binding.name]: null });
        owned.forget(pair);
      }),
  };
  return host satisfies SyncHost;
}
