/**
 * Which account may set up tools on this computer, and how what it has set up is taken back. Nothing is removed that isn't
 * exactly as it was put there: what a person has changed stays, and holds the account until that is settled.
 */

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Application } from '@agent-vantle/contract';
import { sha256 } from '../../base/digest';
import type { McpOAuth } from '../connectors/oauth';
import type { ServerList } from '../connectors/server-list';
import type { BuiltinSkill } from '../skills/builtin';
import type { SkillsFolder } from '../skills/folder';
import { isAccount, isUuid } from './contract';
import { createLocalSkills, type LocalSkill, ownFolder } from './local-skills';
import { createOwnership, mappedName, type OwnedRecord, type Pair, rowHash } from './ownership';
import { createCatalogState } from './state-file';
import type { ApplyResult, CleanupReason, Guard, RevokeReason } from './sync';

export interface CustodyOptions {
  /** The application's own folder. */
  home: string;
  servers: Pick<ServerList, 'read' | 'change'>;
  skills: SkillsFolder;
  /** The agent and the person know the server by the app's name. */
  nameServer: (server: string, app: string) => void;
  /** Has the engine take up the connectors as they are now. */
  activateMcp: () => Promise<{ activation?: 'restart-required' | 'pending' }>;
  /** Done once the engine can't use the account's tools any more; nothing is removed before. */
  forceEngineFence: (accountId: string, reason: string) => Promise<void>;
  /** A manager of sign-ins that are kept in this folder and used by this server. */
  createOAuth?: (folder: string, server: string) => Pick<McpOAuth, 'restore' | 'start' | 'cancel' | 'status' | 'close'>;
  /** The skills that ship, as verified. */
  builtinSkills?: ReadonlyMap<string, BuiltinSkill>;
}

type SignIns = ReturnType<NonNullable<CustodyOptions['createOAuth']>>;

export type Custody = ReturnType<typeof createCustody>;

const WHOLE_ACCOUNT: readonly RevokeReason[] = ['account-replaced', 'account-changed', 'auth-required', 'stopped', 'startup'] satisfies CleanupReason[];
/** The person is still signed in: the next run goes on with the same sign-ins. */
const keepsSignIns = (reason: RevokeReason) => reason === 'startup' || reason === 'stopped';

/** The account has it no more, so nobody but the person decides about a skill that is left here. */
const isGone = (reason: RevokeReason) => reason === 'deleted' || reason === 'absent';

const DISABLED: Application = { applyStatus: 'disabled' };
export const keyOf = ({ accountId, itemId }: Pair) => JSON.stringify([accountId, itemId]);

export function createCustody(options: CustodyOptions) {
  const { home, servers, skills, activateMcp, forceEngineFence, createOAuth, builtinSkills = new Map() } = options;
  const owned = createOwnership(createCatalogState(home, 'catalog-owned.json'));
  const local = createLocalSkills({ home, skills });
  local.clearStaging();

  const held = new Set(owned.accounts());
  let active: string | null = null;
  const signIns = new Map<string, Pair & { manager: SignIns }>();
  const fences = new Map<string, Promise<unknown>>();

  function fence(accountId: string, reason: string): Promise<unknown> {
    const own = (async () => forceEngineFence(accountId, reason))();
    const chain = Promise.all([fences.get(accountId)?.catch(() => {}), own]);
    chain.catch(() => {}); // only who waits for it minds
    fences.set(accountId, chain);
    return chain;
  }

  function serverRow(name: string) {
    const { mcpServers } = servers.read();
    return Object.hasOwn(mcpServers, name) ? mcpServers[name]! : null;
  }
  const isAcceptedRow = (record: OwnedRecord | undefined, name: string, row: object) => record?.accepted.includes(rowHash(name, row)) === true;

  /** An update of the application renews the skills that ship; that is no edit of the person's. */
  function acceptedSkills({ accepted, builtin, binding }: OwnedRecord): string[] {
    const shipped = builtin && builtinSkills.get(binding.name)?.sha256;
    return shipped ? [...accepted, shipped] : accepted;
  }
  const isAcceptedSkill = ({ path }: LocalSkill, record: OwnedRecord) => local.isAmong(path, acceptedSkills(record));

  // --- sign-ins

  const folderOf = ({ accountId, itemId }: Pair) => ['account-connections', sha256(accountId), itemId] as const;

  function signInsOf(pair: Pair): SignIns | null {
    const known = signIns.get(keyOf(pair));
    if (known || !createOAuth) return known?.manager ?? null;
    const manager = createOAuth(ownFolder(home, ...folderOf(pair)), mappedName(pair));
    signIns.set(keyOf(pair), { ...pair, manager });
    return manager;
  }

  function closeSignIns(pair: Pair): void {
    try {
      signIns.get(keyOf(pair))?.manager.close();
    } catch {
      // It is of no use any more in any case.
    }
  }

  /** The folder holds nothing but the pair's sign-in. */
  function forgetSignIns(pair: Pair, reason: RevokeReason): void {
    closeSignIns(pair);
    signIns.delete(keyOf(pair));
    if (!keepsSignIns(reason)) rmSync(join(home, ...folderOf(pair)), { recursive: true, force: true });
  }

  // --- accounts

  function hold(accountId: string): void {
    held.add(accountId);
    if (active === accountId) active = null;
  }

  function invalidateAccount(accountId: string): void {
    hold(accountId);
    for (const [key, pair] of signIns) {
      if (pair.accountId !== accountId) continue;
      closeSignIns(pair);
      signIns.delete(key);
    }
    void fence(accountId, 'account-invalidated');
  }

  /** Somebody else has changed what is here, or it was never ours: nothing more is set up until that is settled. */
  function conflict(pair: Pair): ApplyResult {
    if (owned.get(pair)) owned.update(pair, { phase: 'conflict' });
    hold(pair.accountId);
    void fence(pair.accountId, 'ownership-conflict');
    return { applyStatus: 'conflict', credentialStatus: 'not-required', binding: null };
  }

  function check({ accountId, signal, assertCurrent }: { accountId: string } & Guard): void {
    if (!isAccount(accountId) || held.has(accountId) || active !== accountId) throw new Error('Catalog account is not active');
    signal?.throwIfAborted();
    assertCurrent?.();
  }

  // --- taking back

  const usedAfter = ({ builtin, priorEnabled }: OwnedRecord, reason: RevokeReason) =>
    builtin === true && priorEnabled === true && (isGone(reason) || WHOLE_ACCOUNT.includes(reason));

  function needsRevoke(pair: Pair, reason: RevokeReason): boolean {
    if (signIns.has(keyOf(pair))) return true;
    const record = owned.get(pair);
    if (!record) return serverRow(mappedName(pair)) !== null;
    const { phase, binding, credentialsRetained } = record;
    if (phase !== 'revoked') return phase !== 'released';
    if (binding.kind === 'connection' && credentialsRetained !== false && !keepsSignIns(reason)) return true;
    if (binding.kind !== 'skill') return serverRow(binding.name) !== null;
    if (isGone(reason)) return true;
    const found = local.find(binding.name);
    return found !== null && (found.enabled !== usedAfter(record, reason) || !isAcceptedSkill(found, record));
  }

  function revokeSkill(pair: Pair, record: OwnedRecord, reason: RevokeReason, checkOn: () => void): void {
    const { name } = record.binding;
    let found: LocalSkill | null;
    try {
      found = local.find(name);
      if (found && !isAcceptedSkill(found, record)) throw new Error('Changed');
    } catch (cause) {
      conflict(pair);
      throw new Error('Modified skill requires ownership resolution', { cause });
    }
    if (!found) return;
    checkOn();
    if (!skills.setEnabled(name, usedAfter(record, reason)).ok) throw new Error('Owned skill cleanup incomplete');
  }

  async function revokeRow(pair: Pair, record: OwnedRecord, checkOn: () => void): Promise<void> {
    const { name } = record.binding;
    const row = serverRow(name);
    if (row && !isAcceptedRow(record, name, row)) {
      conflict(pair);
      throw new Error('Modified MCP configuration requires ownership resolution');
    }
    checkOn();
    if (row) servers.change({ [name]: null });
    const { activation } = await activateMcp();
    checkOn();
    if (activation === 'pending') throw new Error('Owned MCP profile cleanup incomplete');
  }

  async function revoke({ accountId, itemId, reason, signal, assertCurrent }: Pair & { reason: RevokeReason } & Guard): Promise<Application> {
    const checkOn = () => {
      signal?.throwIfAborted();
      assertCurrent?.();
    };
    checkOn();
    if (!isAccount(accountId) || !isUuid(itemId)) throw new Error('Invalid owned identity');
    const pair = { accountId, itemId };
    if (!needsRevoke(pair, reason)) return DISABLED;
    const fenced = fence(accountId, 'item-revoked');
    forgetSignIns(pair, reason);
    const record = owned.get(pair);
    if (record?.binding.kind === 'connection' && !keepsSignIns(reason)) owned.update(pair, { credentialsRetained: false });
    await fenced;
    checkOn();
    if (!record) {
      // A connection that was never signed in to has left nothing.
      if (!serverRow(mappedName(pair))) return DISABLED;
      hold(accountId);
      throw new Error('Unowned MCP row requires resolution');
    }
    if (record.phase === 'released') return DISABLED;
    owned.update(pair, { phase: 'revoking' });
    if (record.binding.kind === 'skill') revokeSkill(pair, record, reason, checkOn);
    else await revokeRow(pair, record, checkOn);
    owned.update(pair, { phase: record.binding.kind === 'skill' && isGone(reason) ? 'released' : 'revoked' });
    return DISABLED;
  }

  return {
    owned,
    local,
    builtinSkills,
    conflict,
    check,
    serverRow,
    isAcceptedRow,
    isAcceptedSkill,
    signIns,
    signInsOf,
    closeSignIns,
    invalidateAccount,
    needsRevoke,
    fence,
    revoke,

    async revokeAccount(accountId: string, reason: CleanupReason): Promise<void> {
      await fence(accountId, 'account-cleanup');
      for (const pair of [...signIns.values()]) if (pair.accountId === accountId) forgetSignIns(pair, reason);
      for (const [itemId] of owned.of(accountId)) await revoke({ accountId, itemId, reason });
      fences.delete(accountId);
    },

    activateAccount(accountId: string): void {
      if (!isAccount(accountId)) throw new Error('Invalid catalog owner');
      if (active && active !== accountId) throw new Error('Previous catalog account must be fenced');
      if (owned.of(accountId).some(([, { phase }]) => phase === 'conflict' || phase === 'revoking')) {
        throw new Error('Owned catalog cleanup requires attention');
      }
      held.delete(accountId);
      active = accountId;
    },

    /** Throws while the engine would start with tools that no signed-in account has set up. */
    async beforeEngineBoot(): Promise<void> {
      await Promise.all(fences.values());
      if (active && held.has(active)) throw new Error('Catalog ownership conflict requires resolution');
      if ([...signIns.values()].some(({ accountId }) => accountId !== active)) throw new Error('Inactive catalog credentials require cleanup');
      const ready = new Set(owned.all().flatMap(({ accountId, record }) => (accountId === active && record.phase === 'ready' ? [record.binding.name] : [])));
      for (const { accountId, record } of owned.all()) {
        const { phase, binding } = record;
        const { kind, name } = binding;
        const isLive = accountId === active;
        if (phase === 'released') continue;
        if (phase !== 'ready' && phase !== 'revoked') throw new Error('Owned catalog requires recovery before engine start');
        if (!isLive && phase !== 'revoked') throw new Error('Inactive catalog account requires cleanup');
        if (kind !== 'skill') {
          const row = serverRow(name);
          if (row && !(phase === 'ready' && isAcceptedRow(record, name, row))) throw new Error('Inactive or modified MCP row requires cleanup');
          continue;
        }
        if (phase === 'revoked' && ready.has(name)) continue;
        const found = local.find(name);
        if (found && !isAcceptedSkill(found, record)) throw new Error('Owned skill changed before engine start');
        const mayBeUsed = phase === 'ready' || (record.builtin && record.priorEnabled);
        if (found?.enabled && !mayBeUsed) throw new Error('Inactive skill requires cleanup');
      }
    },
  };
}
