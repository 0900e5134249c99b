/** What the sync remembers of each account, and the rules by which it changes. Nothing here waits or asks anybody. */

import { isDeepStrictEqual } from 'node:util';
import type { Application, CatalogEdit, CatalogItem } from '@agent-vantle/contract';
import { isRecord, record } from '@agent-vantle/contract/reading';
import { type CatalogMutation, type CatalogSnapshot, editOf, isAccount, isUuid, readEdit, readItem, readMutation, readSnapshot } from './contract';
import { type OwnedBinding, parseBinding } from './ownership';

/** A change made on this computer, and the service's item that it was made against; null for a new one. */
interface LocalChange {
  item: CatalogEdit;
  base: CatalogItem | null;
}

export interface AccountSync {
  snapshot: CatalogSnapshot;
  /** The one change that was sent or is about to be. */
  pending: { mutation: CatalogMutation; base: CatalogItem | null } | null;
  /** Not sent yet, oldest first. */
  queued: Record<string, LocalChange>;
  /** Overtaken by the service's state; the person chooses. */
  conflicts: Record<string, LocalChange>;
  bindings: Record<string, OwnedBinding>;
  /** Ids that the service has deleted, for good. */
  tombstones: string[];
  /** What became of each item here, for display. */
  applications: Record<string, Application>;
}

const MOST = 500;
const MAX_BINDINGS_BYTES = 524_288;

export const newAccount = (accountId: string): AccountSync => ({
  snapshot: { schemaVersion: 1, accountId, revision: 0, items: [] },
  pending: null,
  queued: {},
  conflicts: {},
  bindings: {},
  tombstones: [],
  applications: {},
});

const readBase = (value: unknown) => (value === null ? null : readItem(value));
const entriesOf = (value: unknown): [string, unknown][] => (isRecord(value) ? Object.entries(value) : []);

function readChanges(value: unknown): Record<string, LocalChange> {
  const read = entriesOf(value)
    .slice(0, MOST)
    .flatMap(([id, entry]): [string, LocalChange][] => {
      const { item, base } = record(entry);
      if (!isUuid(id) || record(item).id !== id) return [];
      return [[id, { item: readEdit(item), base: readBase(base) }]];
    });
  return Object.fromEntries(read);
}

function readBindings(value: unknown): Record<string, OwnedBinding> {
  if (!isRecord(value) || Buffer.byteLength(JSON.stringify(value)) > MAX_BINDINGS_BYTES) return {};
  return Object.fromEntries(
    Object.entries(value).map(([id, binding]) => {
      if (!isUuid(id)) throw new Error('Invalid binding identity');
      return [id, parseBinding(binding)];
    }),
  );
}

const deletedIn = ({ items }: CatalogSnapshot) => items.filter(({ deleted }) => deleted).map(({ id }) => id);

function readAccount(accountId: string, value: unknown): AccountSync {
  const { snapshot, pending, queued, conflicts, bindings, tombstones } = record(value);
  const read = readSnapshot(snapshot);
  if (read.accountId !== accountId) throw new Error('Invalid account');
  const known = Array.isArray(tombstones) ? tombstones.filter(isUuid) : [];
  return {
    snapshot: read,
    pending: pending ? { mutation: readMutation(record(pending).mutation), base: readBase(record(pending).base) } : null,
    queued: readChanges(queued),
    conflicts: readChanges(conflicts),
    bindings: readBindings(bindings),
    tombstones: [...new Set([...known, ...deletedIn(read)])].slice(0, MOST),
    applications: {},
  };
}

/** An account that can't be read is as one that was never here: the service tells everything anew. */
export function readAccounts(document: unknown): Map<string, AccountSync> {
  const accounts = new Map<string, AccountSync>();
  const { version, accounts: stored } = record(document);
  if (version !== 1) return accounts;
  for (const [accountId, value] of entriesOf(stored)) {
    try {
      if (isAccount(accountId)) accounts.set(accountId, readAccount(accountId, value));
    } catch {
      // Dropped.
    }
  }
  return accounts;
}

export const itemIn = ({ snapshot }: AccountSync, id: string): CatalogItem | null => snapshot.items.find((item) => item.id === id) ?? null;

const isBasedOn = (base: CatalogItem | null, current: CatalogItem | null): boolean => isDeepStrictEqual(base, current);

/** Another computer has done the same: nothing is left to save, or to choose between. */
function isDone(item: CatalogEdit, current: CatalogItem | null): boolean {
  if (!current) return item.deleted;
  return isDeepStrictEqual(editOf(current), item);
}

export function acceptSnapshot(account: AccountSync, snapshot: CatalogSnapshot): void {
  if (snapshot.revision < account.snapshot.revision) throw new Error('Catalog revision moved backwards');
  const dead = new Set(account.tombstones);
  if (snapshot.items.some(({ id, deleted }) => !deleted && dead.has(id))) throw new Error('Catalog tombstone resurrected');
  const tombstones = [...new Set([...account.tombstones, ...deletedIn(snapshot)])];
  if (tombstones.length > MOST) throw new Error('Catalog tombstone limit');
  Object.assign(account, { snapshot, tombstones });
  for (const id of tombstones) {
    delete account.queued[id];
    delete account.conflicts[id];
  }
  for (const [id, { item }] of Object.entries(account.conflicts)) if (isDone(item, itemIn(account, id))) delete account.conflicts[id];
}

/** The newest wish for an item replaces the one that waits, in its place and against the same base. */
export function queueChange(account: AccountSync, item: CatalogEdit): void {
  const waiting = account.queued[item.id];
  if (!waiting && Object.keys(account.queued).length >= MOST) throw new Error('Catalog queue full');
  account.queued[item.id] = { item, base: waiting ? waiting.base : itemIn(account, item.id) };
}

/** Makes the oldest change that waits the one to send, or a conflict when the service has moved on. */
export function takeChange(account: AccountSync, mutationId: string): void {
  const next = Object.values(account.queued).find(({ item }) => !Object.hasOwn(account.conflicts, item.id));
  if (!next) return;
  const { item, base } = next;
  delete account.queued[item.id];
  const current = itemIn(account, item.id);
  if (isBasedOn(base, current)) {
    account.pending = { mutation: { mutationId, expectedRevision: account.snapshot.revision, item }, base };
  } else if (!isDone(item, current)) account.conflicts[item.id] = next;
}

/** The service has saved the pending change as this item. */
export function settleSaved(account: AccountSync, saved: CatalogItem): void {
  const { base } = account.pending!;
  const { snapshot, queued } = account;
  if (saved.revision > snapshot.revision) {
    account.snapshot = { ...snapshot, revision: saved.revision, items: [...snapshot.items.filter(({ id }) => id !== saved.id), saved] };
    if (saved.deleted) account.tombstones = [...new Set([...account.tombstones, saved.id])];
  }
  const later = queued[saved.id];
  if (later && isBasedOn(later.base, base)) later.base = saved;
  account.pending = null;
}

/** Another computer was first; `account` already holds the service's newest state. */
export function settleOvertaken(account: AccountSync, mutationId: string): void {
  const { mutation, base } = account.pending!;
  const { item } = mutation;
  const current = itemIn(account, item.id);
  account.pending = null;
  if (current?.deleted && !item.deleted) delete account.queued[item.id];
  else if (isBasedOn(base, current)) account.pending = { mutation: { mutationId, expectedRevision: account.snapshot.revision, item }, base };
  else if (!isDone(item, current)) account.conflicts[item.id] = { item, base };
}

/** The person's choice. False when there is nothing to choose. */
export function settleConflict(account: AccountSync, itemId: string, choice: 'local' | 'remote'): boolean {
  const conflict = Object.hasOwn(account.conflicts, itemId) && account.conflicts[itemId];
  if (!conflict) return false;
  if (choice === 'local') {
    const item = account.queued[itemId]?.item ?? conflict.item;
    account.queued[itemId] = { item, base: itemIn(account, itemId) };
  } else delete account.queued[itemId];
  delete account.conflicts[itemId];
  return true;
}
