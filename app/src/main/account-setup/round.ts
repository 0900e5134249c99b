/** One round of keeping the account's tools in step: what waits goes to the service, and what the service has is set up here. */
import { isDeepStrictEqual } from 'node:util';
import type { Application, CatalogItem, CatalogPhase } from '@agent-vantle/contract';
import type { Cleanup } from './cleanup';
import { editOf, isUuid, readItem, readSnapshot } from './contract';
import type { Identity } from './identity';
import { parseBinding } from './ownership';
import type { CatalogSyncOptions, Guard, RevokeReason } from './sync';
import { type AccountSync, acceptSnapshot, itemIn, newAccount, settleOvertaken, settleSaved, takeChange } from './sync-state';
import type { Refusal } from './transport';

/** After these the same change would be refused for ever. */
const FINAL = ['catalog_item_revoked', 'catalog_kind_changed', 'mutation_id_reused'];

/**
 * Gives the reason that goes to the host. Callers pass only items that aren't enabled, so whatever
 * isn't deleted counts as disabled.
 */
export const undoing = ({ deleted }: { deleted: boolean }) => (deleted ? 'deleted' : 'disabled');

/** What the rounds and the person's own actions tell each other. */
export interface Progress {
  phase: CatalogPhase;
  /**
   * Compared with `now()`: a pass that starts earlier ends without asking the service. Zero means
   * there is nothing to wait for.
   */
  retryAt: number;
  /** Something is left to send that need not wait for the next round. */
  again: boolean;
  /**
   * Never rejects, as it is built with `allSettled`. A failed revoke therefore doesn't show here;
   * `finishEndings` asks again for the items still queued.
   */
  localRevokes: Promise<void>;
  /** By item: raised by each change that the person makes here. */
  localChanges: Map<string, number>;
}

interface RoundParts extends Required<Pick<CatalogSyncOptions, 'transport' | 'host' | 'makeId' | 'now'>> {
  identity: Identity;
  cleanup: Cleanup;
  progress: Progress;
  accounts: Map<string, AccountSync>;
  save: () => void;
}

export function createRound({ identity, cleanup, progress, accounts, save, transport, host, makeId, now }: RoundParts) {
  // Has a result only once `identity.accountId` is set and the map holds that account, which
  // `adopt` sees to.
  const current = (): AccountSync => accounts.get(identity.accountId!)!;

  // The account is taken before the wait, so the binding is dropped from the one that was asked
  // about. If the host fails or the identity ends meanwhile, the binding stays and a later round
  // can try again.
  async function revoke(itemId: string, reason: RevokeReason, guarded: Required<Guard>): Promise<Application> {
    const account = current();
    const answer = await host.revoke({ accountId: identity.accountId!, itemId, reason, ...guarded });
    guarded.assertCurrent();
    if (account.bindings[itemId]) {
      delete account.bindings[itemId];
      save();
    }
    return answer;
  }

  function reject(refusal: Refusal): void {
    if (refusal.kind === 'auth-required') {
      identity.end('auth-required');
      progress.phase = 'auth-required';
    } else if (refusal.kind === 'rate-limited') {
      progress.retryAt = refusal.retryAt;
      progress.phase = 'rate-limited';
    } else progress.phase = refusal.kind === 'rejected' ? 'rejected' : 'offline';
  }

  // Before the first snapshot no account is known, so any name is accepted. Afterwards another
  // name ends the identity, and the callers stop before they store anything from that answer.
  function isForeign(named: string): boolean {
    if (!identity.accountId || named === identity.accountId) return false;
    identity.end('account-changed');
    progress.phase = 'auth-required';
    return true;
  }

  /** What the host has of the account counts, also where the last run couldn't write it down. */
  function adopt(id: string): void {
    identity.accountId = id;
    if (!accounts.has(id)) accounts.set(id, newAccount(id));
    const { bindings } = current();
    for (const [itemId, found] of Object.entries(host.inspectOwned(id))) {
      if (!isUuid(itemId)) throw new Error('Invalid owned identity');
      const binding = parseBinding(found);
      const stored = bindings[itemId];
      // Two fingerprints for one item mean that the host and the saved state disagree about what
      // was put here; neither is picked, and the round fails.
      if (stored && stored.fingerprint !== binding.fingerprint) throw new Error('Owned catalog binding conflict');
      // The stored revision is carried over because `apply` compares it. With 7 stored and the
      // item at 7 nothing happens; without it the same item would be set up again.
      bindings[itemId] = { ...binding, ...(stored?.revision !== undefined && { revision: stored.revision }) };
    }
    save();
  }

  /** False when the round ends here. */
  async function sendPending(guarded: Required<Guard>): Promise<boolean> {
    const account = current();
    const { mutation } = account.pending!;
    // Sends a copy, so that the transport can't alter the mutation that the receipt is compared
    // with below.
    const outcome = await transport.mutate({ key: identity.key!, accountId: identity.accountId!, mutation: structuredClone(mutation), signal: guarded.signal });
    guarded.assertCurrent();
    if (outcome.kind === 'saved') {
      const item = readItem(outcome.item);
      // One saved change raises the revision by exactly one: sent with `expectedRevision` 7, both
      // the receipt and its item must say 8. Otherwise the throw leaves the change pending, to be
      // sent again under the same id.
      const isOurs = outcome.accountId === identity.accountId && outcome.revision === mutation.expectedRevision + 1 && item.revision === outcome.revision;
      if (!isOurs || !isDeepStrictEqual(editOf(item), mutation.item)) throw new Error('Unbound catalog receipt');
      settleSaved(account, item);
      // Changes in conflict don't count, since `takeChange` passes over them and another pass
      // would have nothing to send.
      progress.again ||= Object.keys(account.queued).some((id) => !account.conflicts[id]);
    } else if (outcome.kind === 'conflict') {
      const snapshot = readSnapshot(outcome.snapshot);
      if (isForeign(snapshot.accountId)) return false;
      // The snapshot must be in place first: `settleOvertaken` compares the change's base with it.
      // If only other items moved on, the change stays pending with a new id and the new revision.
      acceptSnapshot(account, snapshot);
      settleOvertaken(account, makeId());
    } else {
      // A final refusal frees the one pending slot, or this change would hold up all that are
      // queued. After other refusals it stays pending for a later round.
      if (outcome.kind === 'rejected' && FINAL.includes(outcome.code)) {
        account.conflicts[mutation.item.id] = { item: mutation.item, base: account.pending!.base };
        account.pending = null;
        save();
      }
      reject(outcome);
      return false;
    }
    save();
    return true;
  }

  async function applyItem(item: CatalogItem, { signal, assertCurrent }: Required<Guard>): Promise<void> {
    const account = current();
    const { id, revision } = item;
    // Remembers the count before the wait. If it goes from 2 to 3 while the host works,
    // `assertItem` throws and the outdated result isn't recorded.
    const changes = progress.localChanges.get(id);
    const assertItem = () => {
      assertCurrent();
      if (progress.localChanges.get(id) !== changes) throw new Error('Catalog item changed');
    };
    account.applications[id] = { applyStatus: 'pending' };
    const {
      binding,
      applyStatus,
      credentialStatus = 'not-required',
    } = await host.apply({
      accountId: identity.accountId!,
      item: structuredClone(item),
      signal,
      assertCurrent: assertItem,
    });
    assertItem();
    if (typeof applyStatus !== 'string') throw new Error('Invalid catalog host result');
    // The revision marks what has been set up, so `apply` skips the item until it changes. A
    // result without a binding leaves no mark, and the item is tried again in the next round.
    if (binding) account.bindings[id] = { ...parseBinding(binding), revision };
    else delete account.bindings[id];
    account.applications[id] = { applyStatus, credentialStatus };
    save();
  }

  async function apply(guarded: Required<Guard>): Promise<void> {
    const account = current();
    const { items } = account.snapshot;
    // `Object.keys` makes its list beforehand, so `revoke` may delete bindings during the loop.
    for (const id of Object.keys(account.bindings)) if (!itemIn(account, id)) await revoke(id, 'absent', guarded);
    // What frees a name comes before what may want it.
    for (const item of items.filter(({ enabled }) => !enabled)) {
      guarded.assertCurrent();
      if (account.bindings[item.id]) account.applications[item.id] = { applyStatus: 'revoking' };
      account.applications[item.id] = await revoke(item.id, undoing(item), guarded);
    }
    for (const item of items.filter(({ enabled }) => enabled)) {
      guarded.assertCurrent();
      const { id, revision } = item;
      // While a change made here is undecided, the service's version isn't set up over it.
      const isOpen = account.conflicts[id] || account.queued[id] || account.pending?.mutation.item.id === id;
      if (!isOpen && account.bindings[id]?.revision !== revision) await applyItem(item, guarded);
    }
    save();
  }

  /** Nothing new is set up before what has ended is taken back. */
  async function finishEndings(guarded: Required<Guard>): Promise<void> {
    if (!cleanup.isClean()) void cleanup.join();
    await cleanup.done();
    await progress.localRevokes;
    guarded.assertCurrent();
    if (!cleanup.isClean()) throw new Error('Owned cleanup incomplete');
    // Takes back what the person has switched off or deleted but which hasn't been sent yet. The
    // snapshot may still list it as enabled, so `apply` wouldn't do it.
    if (identity.accountId) for (const { item } of Object.values(current().queued)) if (!item.enabled) await revoke(item.id, undoing(item), guarded);
  }

  /** False when the round ends here. */
  async function takeSnapshot(guarded: Required<Guard>): Promise<boolean> {
    const outcome = await transport.snapshot({ key: identity.key!, signal: guarded.signal });
    guarded.assertCurrent();
    if (outcome.kind !== 'snapshot') {
      reject(outcome);
      return false;
    }
    const snapshot = readSnapshot(outcome.snapshot);
    if (isForeign(snapshot.accountId)) return false;
    // Runs before the snapshot is accepted, because `current` needs the account's entry and the
    // revokes below need the host's bindings.
    if (!identity.accountId || !identity.verified) adopt(snapshot.accountId);
    const account = current();
    acceptSnapshot(account, snapshot);
    save();
    if (!identity.verified) {
      host.activateAccount(identity.accountId!);
      identity.verified = true;
    }
    // `apply` would do this too, but it isn't reached when sending the pending change ends the
    // round.
    for (const item of snapshot.items) if (!item.enabled && account.bindings[item.id]) await revoke(item.id, undoing(item), guarded);
    return true;
  }

  async function pass(): Promise<void> {
    if (now() < progress.retryAt) {
      progress.phase = 'rate-limited';
      return;
    }
    const guarded = identity.guard();
    await finishEndings(guarded);
    if (!(await takeSnapshot(guarded))) return;
    const account = current();
    // A change left pending by an earlier pass goes first and keeps its id; only one is on its way
    // at a time.
    if (!account.pending) takeChange(account, makeId());
    // Saved before sending: if the run ends before the answer arrives, the next one repeats the
    // same mutation id instead of making a second change.
    save();
    if (account.pending && !(await sendPending(guarded))) return;
    await apply(guarded);
    guarded.assertCurrent();
    const waits = account.pending || Object.keys(account.queued).length > 0;
    // A conflict outranks waiting changes, as it needs the person. `pending` can still be set
    // here, after `settleOvertaken` has renewed it.
    progress.phase = Object.keys(account.conflicts).length > 0 ? 'conflict' : waits ? 'pending' : 'synced';
  }

  return { pass, current, revoke, reject };
}
