/** Sets the account's tools up on this computer. What is about to be done is written down first, so that it has an owner whenever the run ends. */

import type { ConnectionDescriptor, McpServerConfig } from '@agent-vantle/contract';
import { isRecord, messageOf } from '@agent-vantle/contract/reading';
import { sha256 } from '../../base/digest';
import { isService } from '../connectors/services';
import { createSkillSetup } from './apply-skill';
import { readItem } from './contract';
import type { Custody } from './custody';
import { mappedName, type OwnedBinding, type OwnedRecord, type Pair, readRow, rowHash } from './ownership';
import { type ApplyOptions, nothing, type Step, type VerifiedRow } from './step';
import type { ApplyResult } from './sync';

/**
 * Stands in as the fingerprint of a connection that has been asked to sign in but has no server
 * row yet.
 */
const CREDENTIAL_ONLY = sha256('credential-only');
const MAX_ROW = 16_384;

/** Only a plain address of this computer, with its port. */
function loopbackRow({ verified, row }: VerifiedRow): Pick<McpServerConfig, 'url' | 'headers'> | null {
  // One key beyond these three refuses the row, so that no other setting gets into the server list
  // through it.
  if (verified !== true || !isRecord(row) || !Object.keys(row).every((key) => ['transport', 'url', 'headers'].includes(key))) return null;
  const { transport = 'streamable-http', url } = row;
  if (transport !== 'streamable-http' || typeof url !== 'string' || !URL.canParse(url) || Buffer.byteLength(JSON.stringify(row)) > MAX_ROW) return null;
  const { protocol, hostname, port, username, password, search, hash } = new URL(url);
  return protocol === 'http:' && hostname === '127.0.0.1' && port && !username && !password && !search && !hash ? row : null;
}

export function createApply(options: ApplyOptions, custody: Custody) {
  const { servers, nameServer, activateMcp, authorizeRemoteMcp, log } = options;
  const { owned, conflict, serverRow, isAcceptedRow, signInsOf, revoke } = custody;

  /** Both the state before and the one to come are ours from here on. */
  function plan(pair: Pair, binding: OwnedBinding, previous: OwnedRecord | undefined, more: Partial<OwnedRecord> = {}): void {
    // The extra fields are spread last. Nothing else is carried over from the previous record
    // except its accepted fingerprints, so callers pass on what must survive.
    const record: OwnedRecord = { phase: 'planned', binding, accepted: [], ...more };
    if (binding.kind === 'skill') {
      for (const other of owned.all()) {
        if (other.accountId === pair.accountId && other.itemId === pair.itemId) continue;
        const { phase, binding: theirs, builtin, priorEnabled } = other.record;
        if (phase !== 'revoked' || theirs.kind !== 'skill' || theirs.name !== binding.name) continue;
        // The new owner inherits the state from before the earlier owner. What it finds on disk
        // now may only be what that owner's removal left behind.
        if (record.builtin && builtin) record.priorEnabled = priorEnabled;
        // A released record no longer holds the name, so two records don't both claim the same
        // skill.
        owned.update(other, { phase: 'released' });
      }
    }
    if (binding.kind === 'connection') record.credentialsRetained = true;
    // The newest two are kept: with [A, B] accepted and C to come the result is [B, C]; with [A]
    // and A again it stays [A]. Two are enough to cover the state before and the one after an
    // interrupted run.
    record.accepted = [...new Set([...(previous?.accepted ?? []), binding.fingerprint])].slice(-2);
    owned.set(pair, record);
  }
  // Narrows the accepted fingerprints to the one now in place. Called too early, it would disown
  // the old state while that could still be on disk.
  const settled = (pair: Pair, binding: OwnedBinding) => owned.update(pair, { phase: 'ready', accepted: [binding.fingerprint] });

  async function inactive({ pair, signal, check }: Step, result: ApplyResult): Promise<ApplyResult> {
    const record = owned.get(pair);
    // Puts away what an earlier round set up before the result is given. A record that is already
    // revoked is left alone, so repeated rounds don't revoke it again.
    if (record && record.phase !== 'revoked') await revoke({ ...pair, reason: 'disabled', signal, assertCurrent: check });
    check();
    return result;
  }

  // Puts a server row in place for a connection or a remote server; a provider makes it a
  // connection. The order matters: judge the row that is there, plan, change, settle, and then
  // activate.
  async function publish({ pair, check }: Step, server: object, provider?: string): Promise<ApplyResult> {
    check();
    const name = mappedName(pair);
    // The last two fields override whatever the given server says about them. The hash is taken of
    // this finished row, so it describes exactly what is written.
    const row = readRow(name, { ...server, transport: 'streamable-http', disabled: false });
    const former = serverRow(name);
    const previous = owned.get(pair);
    // A row under this name that the record doesn't accept, for instance one edited by hand, is
    // not overwritten.
    if (former && !isAcceptedRow(previous, name, former)) return conflict(pair);
    const binding: OwnedBinding = { kind: provider ? 'connection' : 'mcp', name, fingerprint: rowHash(name, row), ...(provider && { provider }) };
    plan(pair, binding, previous);
    if (provider) nameServer(name, provider);
    servers.change({ [name]: row });
    // Settled before activation, because the row is already written. If activation throws, the
    // next round finds a row that its record accepts and can publish again.
    settled(pair, binding);
    const { activation = 'requested' } = await activateMcp();
    check();
    return { applyStatus: activation, credentialStatus: provider ? 'authorized' : 'not-required', binding };
  }

  // A connection that asks for any scope is reported as unsupported; just an empty list goes on to
  // sign-in.
  const canSignIn = ({ provider, scopes }: ConnectionDescriptor) => isService(provider) && scopes.length === 0;

  async function leaveOtherProvider({ pair, signal, check }: Step, provider: string): Promise<boolean> {
    const known = owned.get(pair)?.binding.provider;
    // Without a record, or with the same provider, there is nothing to leave. True tells authorize
    // that the old record was revoked and that a fresh one is due.
    if (known === undefined || known === provider) return false;
    await revoke({ ...pair, reason: 'provider-changed', signal, assertCurrent: check });
    return true;
  }

  async function connection(step: Step, descriptor: ConnectionDescriptor): Promise<ApplyResult> {
    const { provider } = descriptor;
    if (!canSignIn(descriptor)) return inactive(step, nothing('unsupported', 'disconnected'));
    await leaveOtherProvider(step, provider);
    const signedOut = nothing('credential-required', 'disconnected');
    let row: object | undefined;
    try {
      // The sign-ins come back keyed by provider, and the row of this one is what publish will
      // use. No sign-ins at all gives undefined, the same as a provider that isn't signed in.
      row = (await signInsOf(step.pair)?.restore())?.[provider];
    } catch {
      // Without the system's secret storage nobody is signed in, and the other tools go on.
      return signedOut;
    }
    step.check();
    // No row means signed out, so an earlier set-up is put away. That differs from the failed read
    // above, which leaves the earlier set-up as it is.
    return row ? publish(step, row, provider) : inactive(step, signedOut);
  }

  async function remoteServer(step: Step): Promise<ApplyResult> {
    const { pair, item, signal, check } = step;
    const unreachable = nothing('authorization-required');
    if (!authorizeRemoteMcp) return inactive(step, unreachable);
    // The item is cloned so that the callee can't change the step's own. What comes back is
    // unknown data until loopbackRow has accepted it.
    const row = loopbackRow(await authorizeRemoteMcp({ accountId: pair.accountId, item: structuredClone(item), signal, assertCurrent: check }));
    check();
    return row ? publish(step, row) : inactive(step, unreachable);
  }

  const applySkill = createSkillSetup({ ...options, custody, plan, settled, inactive });

  /** What can't be set up is tried again with the next round, and keeps nothing else waiting. */
  async function apply(step: Step): Promise<ApplyResult> {
    try {
      // The await is needed: without it a rejection would go past this catch to the caller, and
      // one broken item would end the round.
      return await setUp(step);
    } catch (error) {
      // Of work that no longer counts nothing is told.
      step.check();
      log?.(`Account tools: ${step.item.id} could not be set up: ${messageOf(error)}`);
      return nothing('failed');
    }
  }

  async function setUp(step: Step): Promise<ApplyResult> {
    step.check();
    const { descriptor, enabled } = readItem(step.item);
    if (!enabled || !descriptor) throw new Error('Disabled item cannot activate');
    const record = owned.get(step.pair);
    // An item that changed its kind, say from skill to connection, is a conflict. Going on would
    // replace the record and lose track of what the old kind set up.
    if (record && record.binding.kind !== descriptor.kind) return conflict(step.pair);
    switch (descriptor.kind) {
      case 'plugin':
        return inactive(step, nothing('unsupported'));
      case 'skill':
        return applySkill(step, descriptor);
      case 'connection':
        return connection(step, descriptor);
      default:
        // What remains here are mcp descriptors. Local ones and those that need a credential are
        // not set up; remote ones without a credential go to remoteServer.
        if (descriptor.transport === 'local') return inactive(step, nothing('binding-required'));
        return descriptor.credentialRequired ? inactive(step, nothing('credential-required', 'disconnected')) : remoteServer(step);
    }
  }

  /** Has the person sign the connection in, in their browser. */
  async function authorize(step: Step): Promise<ApplyResult> {
    const { pair, check } = step;
    check();
    const { descriptor, enabled } = readItem(step.item);
    if (!enabled || descriptor?.kind !== 'connection' || !canSignIn(descriptor)) return nothing('unsupported', 'disconnected');
    const { provider } = descriptor;
    const record = owned.get(pair);
    if (record && record.binding.kind !== 'connection') return conflict(pair);
    // The provider is left first, even if a record exists. A new connection is then planned
    // without a previous record, so fingerprints of the old provider are no longer accepted.
    const isNew = (await leaveOtherProvider(step, provider)) || !record;
    const signIns = signInsOf(pair);
    if (!signIns) return nothing('credential-required', 'disconnected');
    // Written before the sign-in starts, so credentials that it stores have an owner even if the
    // run ends in the browser. plan marks them as retained, as the other branch does.
    if (isNew) plan(pair, { kind: 'connection', name: mappedName(pair), fingerprint: CREDENTIAL_ONLY, provider }, undefined);
    else owned.update(pair, { credentialsRetained: true });
    const { ok } = await signIns.start(provider);
    check();
    // A completed sign-in goes through apply, which reads the item again and publishes the row
    // that the sign-in made available.
    return ok ? apply(step) : nothing('credential-required', 'disconnected');
  }

  return { apply, authorize };
}
