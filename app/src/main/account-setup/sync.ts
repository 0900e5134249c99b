/**
 * Keeps the signed-in account's tools in step, both ways: one change at a time goes to the service, and what the service has is
 * set up on this computer. Everything learned is saved before the next step, so that a run may end anywhere.
 */

import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { Application, CatalogEdit, CatalogItem, CatalogPhase, ChangeAnswer } from '@agent-vantle/contract';
import { sha256 } from '../digest';
import { editOf, isUuid, readEdit, readItem, readSnapshot } from './contract';
import { type OwnedBinding, parseBinding } from './ownership';
import type { CatalogState } from './state-file';
import {
  type AccountSync,
  acceptSnapshot,
  itemIn,
  newAccount,
  queueChange,
  readAccounts,
  settleConflict,
  settleOvertaken,
  settleSaved,
  takeChange,
} from './sync-state';
import type { BundleOutcome, BundleReference, CatalogTransport, Refusal } from './transport';

export type CleanupReason = 'account-replaced' | 'account-changed' | 'auth-required' | 'stopped' | 'startup';
export type RevokeReason = CleanupReason | 'absent' | 'deleted' | 'disabled' | 'provider-changed';

/** Whoever does the work may have been overtaken while it waited: it asks before each step. */
export interface Guard {
  signal?: AbortSignal;
  /** Throws when the work no longer counts. */
  assertCurrent?: () => void;
}

export interface ApplyResult extends Application {
  binding: OwnedBinding | null;
}

/** What touches this computer. */
export interface SyncHost {
  apply(context: { accountId: string; item: CatalogItem } & Guard): Promise<ApplyResult>;
  revoke(request: { accountId: string; itemId: string; reason: RevokeReason } & Guard): Promise<Application>;
  revokeAccount(accountId: string, reason: CleanupReason): Promise<void>;
  /** From now on nothing of the account is set up, until it is activated. */
  invalidateAccount(accountId: string): void;
  activateAccount(accountId: string): void;
  inspectOwned(accountId: string): Record<string, OwnedBinding>;
}

export interface SyncStatus {
  phase: CatalogPhase;
  accountId: string | null;
  revision: number | null;
  pending: boolean;
  conflicts: string[];
  applications: Record<string, Application>;
}

export interface CatalogSyncOptions extends CatalogState {
  getKey: () => string | null | undefined;
  transport: CatalogTransport;
  host: SyncHost;
  log?: (line: string) => void;
  makeId?: () => string;
  now?: () => number;
  pollMs?: number;
}

export type CatalogSync = ReturnType<typeof createCatalogSync>;

const POLL_MS = 45_000;
/** After these the same change would be refused for ever. */
const FINAL = ['catalog_item_revoked', 'catalog_kind_changed', 'mutation_id_reused'];

const undoing = ({ deleted }: CatalogEdit) => (deleted ? 'deleted' : 'disabled');

export function createCatalogSync(options: CatalogSyncOptions) {
  const { getKey, readState, writeState, transport, host, log = () => {}, makeId = randomUUID, now = Date.now, pollMs = POLL_MS } = options;
  const accounts = readAccounts(readState());
  const save = () => writeState({ version: 1, accounts: Object.fromEntries(accounts) });

  let key: string | null = null;
  let keyDigest: string | null = null;
  /** Raised whenever an identity ends: whatever is under way then no longer counts. */
  let epoch = 0;
  let ending = new AbortController();
  let accountId: string | null = null;
  /** The host has activated the account in this epoch. */
  let verified = false;
  let stopped = false;
  let phase: CatalogPhase = 'signed-out';
  let retryAt = 0;
  /** Something is left to send that need not wait for the next round. */
  let again = false;
  let lastFailure = '';
  let running: { epoch: number; done: Promise<SyncStatus> } | null = null;
  let timer: NodeJS.Timeout | undefined;

  const waiting: { accountId: string; reason: CleanupReason; held: boolean }[] = [];
  let cleanup: Promise<void> = Promise.resolve();
  let isClean = true;
  let localRevokes: Promise<void> = Promise.resolve();
  const localChanges = new Map<string, number>();

  // --- identities and what they leave behind

  function hold(entry: (typeof waiting)[number]): void {
    host.invalidateAccount(entry.accountId);
    entry.held = true;
  }

  function addCleanup(id: string, reason: CleanupReason): void {
    const entry = { accountId: id, reason, held: false };
    waiting.push(entry);
    try {
      hold(entry);
    } catch {
      isClean = false; // the clean-up holds it again
    }
  }

  async function cleanUp(): Promise<void> {
    try {
      for (let entry = waiting[0]; entry; entry = waiting[0]) {
        if (!entry.held) hold(entry);
        await host.revokeAccount(entry.accountId, entry.reason);
        const account = accounts.get(entry.accountId);
        if (account) account.bindings = {};
        save();
        waiting.shift();
      }
      isClean = true;
    } catch (error) {
      isClean = false;
      throw new Error('Owned catalog cleanup incomplete', { cause: error });
    }
  }

  function joinCleanup(): Promise<void> {
    cleanup = cleanup.then(cleanUp, cleanUp);
    cleanup.catch(() => {}); // each round looks at it again
    return cleanup;
  }

  function endIdentity(reason: CleanupReason): void {
    const former = accountId;
    epoch += 1;
    ending.abort(new Error('Catalog account changed'));
    ending = new AbortController();
    accountId = null;
    verified = false;
    retryAt = 0;
    if (!former) return;
    addCleanup(former, reason);
    void joinCleanup();
  }

  /** Notices that another account, or none, is signed in now. */
  function identify(): void {
    const found = getKey() || null;
    const mark = found && sha256(found);
    if (mark === keyDigest) return;
    endIdentity('account-replaced');
    key = found;
    keyDigest = mark;
    phase = found ? 'connecting' : 'signed-out';
  }

  function isCurrent(mine: number): boolean {
    if (stopped || mine !== epoch || !key) return false;
    const found = getKey();
    return Boolean(found) && sha256(found!) === keyDigest;
  }

  function guard(): Required<Guard> {
    const mine = epoch;
    return {
      signal: ending.signal,
      assertCurrent() {
        if (!isCurrent(mine)) throw new Error('Catalog account changed');
      },
    };
  }

  // --- one round

  const current = (): AccountSync => accounts.get(accountId!)!;

  async function revoke(itemId: string, reason: RevokeReason, guarded: Required<Guard>): Promise<Application> {
    const account = current();
    const answer = await host.revoke({ accountId: accountId!, itemId, reason, ...guarded });
    guarded.assertCurrent();
    if (account.bindings[itemId]) {
      delete account.bindings[itemId];
      save();
    }
    return answer;
  }

  function reject(refusal: Refusal): void {
    if (refusal.kind === 'auth-required') {
      endIdentity('auth-required');
      phase = 'auth-required';
    } else if (refusal.kind === 'rate-limited') {
      retryAt = refusal.retryAt;
      phase = 'rate-limited';
    } else phase = refusal.kind === 'rejected' ? 'rejected' : 'offline';
  }

  function isForeign(named: string): boolean {
    if (!accountId || named === accountId) return false;
    endIdentity('account-changed');
    phase = 'auth-required';
    return true;
  }

  /** What the host has of the account counts, also where the last run couldn't write it down. */
  function adopt(id: string): void {
    accountId = id;
    if (!accounts.has(id)) accounts.set(id, newAccount(id));
    const { bindings } = current();
    for (const [itemId, found] of Object.entries(host.inspectOwned(id))) {
      if (!isUuid(itemId)) throw new Error('Invalid owned identity');
      const binding = parseBinding(found);
      const stored = bindings[itemId];
      if (stored && stored.fingerprint !== binding.fingerprint) throw new Error('Owned catalog binding conflict');
      bindings[itemId] = { ...binding, ...(stored?.revision !== undefined && { revision: stored.revision }) };
    }
    save();
  }

  /** False when the round ends here. */
  async function sendPending(guarded: Required<Guard>): Promise<boolean> {
    const account = current();
    const { mutation } = account.pending!;
    const outcome = await transport.mutate({ key: key!, accountId: accountId!, mutation: structuredClone(mutation), signal: guarded.signal });
    guarded.assertCurrent();
    if (outcome.kind === 'saved') {
      const item = readItem(outcome.item);
      const isOurs = outcome.accountId === accountId && outcome.revision === mutation.expectedRevision + 1 && item.revision === outcome.revision;
      if (!isOurs || !isDeepStrictEqual(editOf(item), mutation.item)) throw new Error('Unbound catalog receipt');
      settleSaved(account, item);
      again ||= Object.keys(account.queued).some((id) => !account.conflicts[id]);
    } else if (outcome.kind === 'conflict') {
      const snapshot = readSnapshot(outcome.snapshot);
      if (isForeign(snapshot.accountId)) return false;
      acceptSnapshot(account, snapshot);
      settleOvertaken(account, makeId());
    } else {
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
    const changes = localChanges.get(id);
    const assertItem = () => {
      assertCurrent();
      if (localChanges.get(id) !== changes) throw new Error('Catalog item changed');
    };
    account.applications[id] = { applyStatus: 'pending' };
    const {
      binding,
      applyStatus,
      credentialStatus = 'not-required',
    } = await host.apply({
      accountId: accountId!,
      item: structuredClone(item),
      signal,
      assertCurrent: assertItem,
    });
    assertItem();
    if (typeof applyStatus !== 'string') throw new Error('Invalid catalog host result');
    if (binding) account.bindings[id] = { ...parseBinding(binding), revision };
    else delete account.bindings[id];
    account.applications[id] = { applyStatus, credentialStatus };
    save();
  }

  async function apply(guarded: Required<Guard>): Promise<void> {
    const account = current();
    const { items } = account.snapshot;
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
      const isOpen = account.conflicts[id] || account.queued[id] || account.pending?.mutation.item.id === id;
      if (!isOpen && account.bindings[id]?.revision !== revision) await applyItem(item, guarded);
    }
    save();
  }

  async function pass(): Promise<void> {
    if (now() < retryAt) {
      phase = 'rate-limited';
      return;
    }
    const guarded = guard();
    const { signal, assertCurrent } = guarded;
    if (!isClean) void joinCleanup();
    await cleanup;
    await localRevokes;
    assertCurrent();
    if (!isClean) throw new Error('Owned cleanup incomplete');
    if (accountId) for (const { item } of Object.values(current().queued)) if (!item.enabled) await revoke(item.id, undoing(item), guarded);

    const outcome = await transport.snapshot({ key: key!, signal });
    assertCurrent();
    if (outcome.kind !== 'snapshot') return reject(outcome);
    const snapshot = readSnapshot(outcome.snapshot);
    if (isForeign(snapshot.accountId)) return;
    if (!accountId || !verified) adopt(snapshot.accountId);
    const account = current();
    acceptSnapshot(account, snapshot);
    save();
    if (!verified) {
      host.activateAccount(accountId!);
      verified = true;
    }
    for (const item of snapshot.items) if (!item.enabled && account.bindings[item.id]) await revoke(item.id, undoing(item), guarded);

    if (!account.pending) takeChange(account, makeId());
    save();
    if (account.pending && !(await sendPending(guarded))) return;
    await apply(guarded);
    assertCurrent();
    const waits = account.pending || Object.keys(account.queued).length > 0;
    phase = Object.keys(account.conflicts).length > 0 ? 'conflict' : waits ? 'pending' : 'synced';
  }

  function statusNow(): SyncStatus {
    const account = accountId ? current() : null;
    return {
      phase,
      accountId,
      revision: account?.snapshot.revision ?? null,
      pending: Boolean(account?.pending),
      conflicts: Object.keys(account?.conflicts ?? {}),
      applications: structuredClone(account?.applications ?? {}),
    };
  }

  function noteFailure(error: unknown): void {
    phase = isClean ? 'offline' : 'cleanup-required';
    const { message, cause } = error as Error;
    const line = cause instanceof Error ? `${message}: ${cause.message}` : message;
    if (line !== lastFailure) log(`Account tools: ${line}`);
    lastFailure = line;
  }

  async function run(mine: number): Promise<SyncStatus> {
    do {
      again = false;
      try {
        if (isCurrent(mine)) await pass();
      } catch (error) {
        if (isCurrent(mine)) noteFailure(error);
      }
    } while (again && isCurrent(mine));
    return statusNow();
  }

  /** At most one round runs. One of an identity that has ended is waited for, as its result says nothing about the next. */
  function refresh(): Promise<SyncStatus> {
    identify();
    if (stopped || !key) return Promise.resolve(statusNow());
    if (running?.epoch === epoch) {
      again = true; // what the round has already asked may be old by now
      return running.done;
    }
    const mine = epoch;
    const done = (running?.done ?? Promise.resolve()).then(() => run(mine));
    const own = { epoch: mine, done };
    running = own;
    void done.then(() => {
      if (running === own) running = null;
    });
    return done;
  }

  // Whatever the previous run has left is taken back before anything is set up.
  for (const id of accounts.keys()) addCleanup(id, 'startup');
  void joinCleanup();

  return {
    refresh,
    status(): SyncStatus {
      identify();
      return statusNow();
    },

    start(): Promise<SyncStatus> {
      stopped = false;
      timer ??= setInterval(() => void refresh(), pollMs).unref();
      return refresh();
    },

    /** Done when the account's tools are cleaned up. */
    stop(): Promise<void> {
      stopped = true;
      endIdentity('stopped');
      clearInterval(timer);
      timer = undefined;
      return cleanup;
    },

    accountChanged: refresh,

    localChanged(desired: CatalogEdit): ChangeAnswer {
      identify();
      if (!accountId || !key || stopped || phase === 'auth-required') return { ok: false };
      const account = current();
      const item = readEdit(desired);
      if (account.tombstones.includes(item.id) && !item.deleted) return { ok: false, reason: 'revoked' };
      localChanges.set(item.id, (localChanges.get(item.id) ?? 0) + 1);
      queueChange(account, item);
      save();
      phase = 'pending';
      again = true;
      if (!item.enabled) {
        const guarded = guard();
        // Asked for at once: a sign-in that still waits for the person ends with it.
        const revoked = revoke(item.id, undoing(item), guarded);
        localRevokes = Promise.allSettled([localRevokes, revoked]).then(() => {}); // the next round tries again
      }
      return { ok: true };
    },

    resolve(itemId: string, choice: unknown, expected: { accountId: unknown; revision: unknown }): ChangeAnswer {
      identify();
      if (!accountId || (choice !== 'local' && choice !== 'remote') || expected.accountId !== accountId) return { ok: false };
      const account = current();
      if (!Object.hasOwn(account.conflicts, itemId) || expected.revision !== account.snapshot.revision) return { ok: false };
      if (choice === 'local' && account.tombstones.includes(itemId)) return { ok: false, reason: 'revoked' };
      settleConflict(account, itemId, choice);
      again = true;
      save();
      return { ok: true };
    },

    async downloadBundle({ fileId, sha256, signal }: BundleReference): Promise<BundleOutcome> {
      identify();
      if (!accountId || !verified || !key || stopped || phase === 'auth-required') throw new Error('Verified catalog account required');
      const guarded = guard();
      const either = signal ? AbortSignal.any([signal, guarded.signal]) : guarded.signal;
      const outcome = await transport.downloadBundle({ fileId, sha256, key, signal: either });
      guarded.assertCurrent();
      if (outcome.kind === 'auth-required') reject(outcome);
      return outcome;
    },
  };
}
