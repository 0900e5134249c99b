/**
 * Keeps the signed-in account's tools in step, both ways: one change at a time goes to the service, and what the service has is
 * set up on this computer. Everything learned is saved before the next step, so that a run may end anywhere.
 */

import { randomUUID } from 'node:crypto';
import type { Application, CatalogEdit, CatalogItem, CatalogPhase, ChangeAnswer } from '@agent-vantle/contract';
import { createCleanup } from './cleanup';
import { readEdit } from './contract';
import { createIdentity } from './identity';
import type { OwnedBinding } from './ownership';
import { createRound, type Progress, undoing } from './round';
import type { CatalogState } from './state-file';
import { queueChange, readAccounts, settleConflict } from './sync-state';
import type { BundleOutcome, BundleReference, CatalogTransport } from './transport';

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
export function createCatalogSync(options: CatalogSyncOptions) {
  const { getKey, readState, writeState, transport, host, log = () => {}, makeId = randomUUID, now = Date.now, pollMs = POLL_MS } = options;
  const accounts = readAccounts(readState());
  const save = () => writeState({ version: 1, accounts: Object.fromEntries(accounts) });

  const progress: Progress = { phase: 'signed-out', retryAt: 0, again: false, localRevokes: Promise.resolve(), localChanges: new Map() };
  const cleanup = createCleanup(host, accounts, save);
  const identity = createIdentity(getKey, (former, reason) => {
    progress.retryAt = 0;
    if (!former) return;
    cleanup.add(former, reason);
    void cleanup.join();
  });
  const { pass, current, revoke, reject } = createRound({ identity, cleanup, progress, accounts, save, transport, host, makeId, now });

  let lastFailure = '';
  let running: { epoch: number; done: Promise<SyncStatus> } | null = null;
  let timer: NodeJS.Timeout | undefined;

  function identify(): void {
    if (identity.hasChanged()) progress.phase = identity.key ? 'connecting' : 'signed-out';
  }

  function statusNow(): SyncStatus {
    const account = identity.accountId ? current() : null;
    return {
      phase: progress.phase,
      accountId: identity.accountId,
      revision: account?.snapshot.revision ?? null,
      pending: Boolean(account?.pending),
      conflicts: Object.keys(account?.conflicts ?? {}),
      applications: structuredClone(account?.applications ?? {}),
    };
  }

  function noteFailure(error: unknown): void {
    progress.phase = cleanup.isClean() ? 'offline' : 'cleanup-required';
    const { message, cause } = error as Error;
    const line = cause instanceof Error ? `${message}: ${cause.message}` : message;
    if (line !== lastFailure) log(`Account tools: ${line}`);
    lastFailure = line;
  }

  async function run(mine: number): Promise<SyncStatus> {
    do {
      progress.again = false;
      try {
        if (identity.isCurrent(mine)) await pass();
      } catch (error) {
        if (identity.isCurrent(mine)) noteFailure(error);
      }
    } while (progress.again && identity.isCurrent(mine));
    return statusNow();
  }

  /** At most one round runs. One of an identity that has ended is waited for, as its result says nothing about the next. */
  function refresh(): Promise<SyncStatus> {
    identify();
    if (identity.stopped || !identity.key) return Promise.resolve(statusNow());
    if (running?.epoch === identity.epoch) {
      progress.again = true; // what the round has already asked may be old by now
      return running.done;
    }
    const mine = identity.epoch;
    const done = (running?.done ?? Promise.resolve()).then(() => run(mine));
    const own = { epoch: mine, done };
    running = own;
    void done.then(() => {
      if (running === own) running = null;
    });
    return done;
  }

  // Whatever the previous run has left is taken back before anything is set up.
  for (const id of accounts.keys()) cleanup.add(id, 'startup');
  void cleanup.join();

  return {
    refresh,
    status(): SyncStatus {
      identify();
      return statusNow();
    },

    start(): Promise<SyncStatus> {
      identity.stopped = false;
      timer ??= setInterval(() => void refresh(), pollMs).unref();
      return refresh();
    },

    /** Done when the account's tools are cleaned up. */
    stop(): Promise<void> {
      identity.stopped = true;
      identity.end('stopped');
      clearInterval(timer);
      timer = undefined;
      return cleanup.done();
    },

    accountChanged: refresh,

    localChanged(desired: CatalogEdit): ChangeAnswer {
      identify();
      if (!identity.accountId || !identity.key || identity.stopped || progress.phase === 'auth-required') return { ok: false };
      const account = current();
      const item = readEdit(desired);
      if (account.tombstones.includes(item.id) && !item.deleted) return { ok: false, reason: 'revoked' };
      progress.localChanges.set(item.id, (progress.localChanges.get(item.id) ?? 0) + 1);
      queueChange(account, item);
      save();
      progress.phase = 'pending';
      progress.again = true;
      if (!item.enabled) {
        const guarded = identity.guard();
        // Asked for at once: a sign-in that still waits for the person ends with it.
        const revoked = revoke(item.id, undoing(item), guarded);
        progress.localRevokes = Promise.allSettled([progress.localRevokes, revoked]).then(() => {}); // the next round tries again
      }
      return { ok: true };
    },

    resolve(itemId: string, choice: unknown, expected: { accountId: unknown; revision: unknown }): ChangeAnswer {
      identify();
      if (!identity.accountId || (choice !== 'local' && choice !== 'remote') || expected.accountId !== identity.accountId) return { ok: false };
      const account = current();
      if (!Object.hasOwn(account.conflicts, itemId) || expected.revision !== account.snapshot.revision) return { ok: false };
      if (choice === 'local' && account.tombstones.includes(itemId)) return { ok: false, reason: 'revoked' };
      settleConflict(account, itemId, choice);
      progress.again = true;
      save();
      return { ok: true };
    },

    async downloadBundle({ fileId, sha256, signal }: BundleReference): Promise<BundleOutcome> {
      identify();
      if (!identity.accountId || !identity.verified || !identity.key || identity.stopped || progress.phase === 'auth-required')
        throw new Error('Verified catalog account required');
      const guarded = identity.guard();
      const either = signal ? AbortSignal.any([signal, guarded.signal]) : guarded.signal;
      const outcome = await transport.downloadBundle({ fileId, sha256, key: identity.key, signal: either });
      guarded.assertCurrent();
      if (outcome.kind === 'auth-required') reject(outcome);
      return outcome;
    },
  };
}
