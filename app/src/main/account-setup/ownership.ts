/** What the accounts have put on this computer, written down before it is done: only what stands here is ever changed or removed. */

import type { McpServerConfig, ToolDescriptor } from '@agent-vantle/contract';
import { isRecord } from '@agent-vantle/contract/reading';
import { sha256 } from '../../base/digest';
import { normalize } from '../connectors/server-list';
import { isService } from '../connectors/services';
import { isAccount, isHash, isName, isRevision, isUuid } from './contract';
import type { CatalogState } from './state-file';

export interface OwnedBinding {
  kind: ToolDescriptor['kind'];
  /** The skill's folder, or the server's name in the list of connectors. */
  name: string;
  /** Of the skill or of the server's row as it was put there. */
  fingerprint: string;
  /** Digest of the private bundle or of the shipped skill. */
  sourceSha?: string;
  /** The service that a connection signs in to. */
  provider?: string;
  /** Of the item when it was applied. */
  revision?: number;
}

export type Phase = 'planned' | 'ready' | 'revoking' | 'revoked' | 'released' | 'conflict';

export interface OwnedRecord {
  phase: Phase;
  binding: OwnedBinding;
  /** States of the skill or row that are ours to overwrite. */
  accepted: string[];
  /** The skill ships with the application. */
  builtin?: boolean;
  /** Whether it was in use before an account took it over. */
  priorEnabled?: boolean;
  credentialsRetained?: boolean;
}

export interface Pair {
  accountId: string;
  itemId: string;
}

const KINDS: unknown[] = ['skill', 'mcp', 'connection', 'plugin'];
const PHASES: unknown[] = ['planned', 'ready', 'revoking', 'revoked', 'released', 'conflict'];

const onlyHas = (value: object, keys: string[]) => Object.keys(value).every((key) => keys.includes(key));
const isFlag = (value: unknown) => value === undefined || typeof value === 'boolean';

/** The longest name that the list of connectors takes. */
export const mappedName = ({ accountId, itemId }: Pair): string => `av_${sha256(JSON.stringify([accountId, itemId])).slice(0, 29)}`;

/** As the list of connectors would write it. */
export function readRow(name: string, server: object): McpServerConfig {
  return normalize({ mcpServers: { [name]: server } }).mcpServers[name]!;
}
export const rowHash = (name: string, server: object): string => sha256(JSON.stringify(readRow(name, server)));

export function parseBinding(value: unknown): OwnedBinding {
  const { kind, name, fingerprint, sourceSha, provider, revision } = isRecord(value) ? value : {};
  const isValid =
    isRecord(value) &&
    onlyHas(value, ['kind', 'name', 'fingerprint', 'sourceSha', 'provider', 'revision']) &&
    KINDS.includes(kind) &&
    typeof name === 'string' &&
    /^[\w.-]{1,64}$/.test(name) &&
    isHash(fingerprint) &&
    (sourceSha === undefined || (kind === 'skill' && isHash(sourceSha))) &&
    (provider === undefined || (kind === 'connection' && typeof provider === 'string' && /^[\w.-]{1,64}$/.test(provider))) &&
    (revision === undefined || isRevision(revision));
  if (!isValid) throw new Error('Invalid owned catalog binding');
  return structuredClone(value) as unknown as OwnedBinding;
}

function isOwned(value: unknown, pair: Pair): value is OwnedRecord {
  if (!isRecord(value) || !isRecord(value.binding)) return false;
  const { phase, binding, accepted, builtin, priorEnabled, credentialsRetained } = value;
  const { kind, name, fingerprint, sourceSha, provider } = binding;
  return (
    onlyHas(value, ['phase', 'binding', 'accepted', 'builtin', 'priorEnabled', 'credentialsRetained']) &&
    onlyHas(binding, ['kind', 'name', 'fingerprint', 'sourceSha', 'provider']) &&
    PHASES.includes(phase) &&
    (phase !== 'released' || kind === 'skill') &&
    KINDS.includes(kind) &&
    isName(name) &&
    (kind === 'skill' || name === mappedName(pair)) &&
    isHash(fingerprint) &&
    (sourceSha === undefined || isHash(sourceSha)) &&
    (kind === 'connection' ? typeof provider === 'string' && isService(provider) : provider === undefined) &&
    Array.isArray(accepted) &&
    accepted.length >= 1 &&
    accepted.length <= 2 &&
    accepted.every(isHash) &&
    accepted.includes(fingerprint) &&
    [builtin, priorEnabled, credentialsRetained].every(isFlag)
  );
}

/** Throws when the file holds anything that isn't exactly right: what was ours could not be told from what is the person's. */
export function createOwnership({ readState, writeState }: CatalogState) {
  const accounts = new Map<string, Map<string, OwnedRecord>>();

  function load(): void {
    const document = readState();
    if (document === undefined) return;
    const fail = () => new Error('Owned catalog requires recovery');
    if (!isRecord(document) || document.version !== 1 || !isRecord(document.accounts)) throw fail();
    for (const [accountId, items] of Object.entries(document.accounts)) {
      if (!isAccount(accountId) || !isRecord(items)) throw fail();
      const records = new Map<string, OwnedRecord>();
      for (const [itemId, value] of Object.entries(items)) {
        if (!isUuid(itemId) || !isOwned(value, { accountId, itemId })) throw fail();
        records.set(itemId, value);
      }
      accounts.set(accountId, records);
    }
  }
  load();

  const save = () => {
    const entries = [...accounts].map(([accountId, records]) => [accountId, Object.fromEntries(records)]);
    writeState({ version: 1, accounts: Object.fromEntries(entries) });
  };

  return {
    accounts: () => [...accounts.keys()],
    get: ({ accountId, itemId }: Pair): OwnedRecord | undefined => accounts.get(accountId)?.get(itemId),
    of: (accountId: string): [itemId: string, record: OwnedRecord][] => [...(accounts.get(accountId) ?? [])],
    all: (): (Pair & { record: OwnedRecord })[] =>
      [...accounts].flatMap(([accountId, records]) => [...records].map(([itemId, record]) => ({ accountId, itemId, record }))),

    set({ accountId, itemId }: Pair, record: OwnedRecord): void {
      const records = accounts.get(accountId) ?? new Map<string, OwnedRecord>();
      accounts.set(accountId, records.set(itemId, record));
      save();
    },
    /** Changes fields of a record that is there. */
    update({ accountId, itemId }: Pair, patch: Partial<OwnedRecord>): void {
      Object.assign(accounts.get(accountId)!.get(itemId)!, patch);
      save();
    },
    forget({ accountId, itemId }: Pair): void {
      accounts.get(accountId)?.delete(itemId);
      save();
    },
  };
}
