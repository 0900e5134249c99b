/**
 * Light or dark belongs to the account: this computer's choice and the account's are kept in step. Each change names the
 * revision that it was based on; when both sides have changed, the person chooses.
 */

import { randomUUID } from 'node:crypto';
import type { AppConfig, Appearance } from '@agent-vantle/contract';
import { sha256 } from '../base/digest';
import { responseBody } from './http-body';
import type { Parts, Subsystem } from './subsystem';

const PATH = '/api/desktop/account-sync/preferences';
const POLL_MS = 45_000;
const DEADLINE_MS = 10_000;
const MAX_BYTES = 16_384;
const LONGEST_WAIT_S = 86_400;
const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/**
 * 'local-only' means that the account has no preference and this computer may not supply its own
 * unasked. 'pending' means that a change is waiting or on its way.
 */
export type SyncPhase = 'signed-out' | 'connecting' | 'pending' | 'synced' | 'local-only' | 'conflict' | 'rate-limited' | 'offline' | 'auth-required';

/**
 * The id is made once and saved with the change, so sending it again after a lost answer or a
 * restart repeats the same change on the same expected revision.
 */
interface Change {
  appearance: Appearance;
  expectedRevision: number;
  mutationId: string;
}

interface Side {
  revision: number;
  appearance: Appearance;
}

/** What outlives the run. */
interface SyncRecord {
  version: 1;
  /** An account without a preference does not get this computer's. */
  suppressSeed: boolean;
  /** Digest of the account key that all this belongs to. */
  credentialId?: string;
  accountId?: string;
  revision?: number;
  remoteAppearance?: Appearance;
  pending?: Change;
  conflict?: Side;
  /** Chosen while another change was on its way. */
  queued?: Appearance;
}

interface Snapshot extends Side {
  accountId: string;
}

export interface SyncStatus {
  phase: SyncPhase;
  accountId: string | null;
  revision: number | null;
  localAppearance: Appearance;
  remoteAppearance: Appearance | null;
}

const isAppearance = (value: unknown): value is Appearance => value === 'system' || value === 'light' || value === 'dark';
const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const isAccount = (value: unknown): value is string => typeof value === 'string' && value.length >= 1 && value.length <= 256;

// biome-ignore lint/suspicious/noExplicitAny: from a file and from the network; what is not valid is left out.
type Loose = any;

/**
 * Keeps as much as can be trusted to belong together. Without a valid digest only the seed mark
 * remains; without account and revision, only the digest and a queued choice are added to it.
 */
function storedRecord(stored: Loose): SyncRecord {
  const record: SyncRecord = { version: 1, suppressSeed: stored?.suppressSeed === true };
  if (!/^[0-9a-f]{64}$/.test(stored?.credentialId)) return record;
  record.credentialId = stored.credentialId;
  const { accountId, revision, remoteAppearance, pending, conflict, queued } = stored;
  // Read before the revision check because a choice may be queued before the service has ever
  // answered.
  if (isAppearance(queued)) record.queued = queued;
  if (!isAccount(accountId) || !isRevision(revision)) return record;
  const validPending = isAppearance(pending?.appearance) && isRevision(pending.expectedRevision) && UUID.test(pending.mutationId);
  return {
    ...record,
    accountId,
    revision,
    ...(isAppearance(remoteAppearance) && { remoteAppearance }),
    ...(validPending && { pending }),
    ...(isRevision(conflict?.revision) && isAppearance(conflict.appearance) && { conflict }),
  };
}

/**
 * Throws on anything incomplete. The error ends the round, and run turns it into 'offline' without
 * touching the setting.
 */
function readSnapshot(body: Loose): Snapshot {
  const { schemaVersion, accountId, revision, preferences } = body ?? {};
  if (schemaVersion !== 1 || !isAccount(accountId) || !isRevision(revision) || !isAppearance(preferences?.appearance)) throw new Error('Invalid sync response');
  return { accountId, revision, appearance: preferences.appearance };
}

async function readBody(response: Response): Promise<unknown> {
  const body = await responseBody(response, MAX_BYTES);
  if (!body) throw new Error('Missing or oversize response');
  return JSON.parse(body.toString('utf8'));
}

export interface AppearanceSyncOptions {
  /** The service's web site. */
  site: string;
  readConfig: () => Pick<AppConfig, 'appearance' | 'appearanceSync'>;
  writeConfig: (patch: Partial<AppConfig>) => unknown;
  getKey: () => string | null | undefined;
  /** The setting has changed because the account's has. */
  applyAppearance: () => void;
  onConflict?: (status: SyncStatus) => void;
  fetchImpl: typeof fetch;
  now?: () => number;
}

/**
 * Each refresh runs one round: GET the account's state, then either send this computer's change,
 * take over the account's appearance, or report a conflict. The record is saved along the way so
 * that a restart goes on from there. identify comes first in the public calls, and its generation
 * number cuts off work begun for an earlier account.
 */
export function createAppearanceSync(options: AppearanceSyncOptions) {
  const { site, readConfig, writeConfig, getKey, applyAppearance, onConflict = () => {}, fetchImpl, now = Date.now } = options;
  let record = storedRecord(readConfig().appearanceSync);
  let phase: SyncPhase = 'signed-out';
  let key: string | null | undefined;
  /** Raised when the account changes: whatever is under way then no longer counts. */
  let generation = 0;
  let request: AbortController | null = null;
  let running: Promise<SyncStatus> | null = null;
  // Asks the running round to go once more, so a change made meanwhile isn't left until the next
  // poll.
  let again = false;
  let limitedUntil = 0;
  let stopped = false;
  let timer: NodeJS.Timeout | undefined;

  // Stores a copy, because the record goes on being changed in place.
  const save = () => void writeConfig({ appearanceSync: structuredClone(record) });
  // Has to be asked again after each wait: the key may have changed, or sync may have been
  // stopped, while an answer was on its way.
  const isCurrent = (mine: number) => !stopped && mine === generation && Boolean(key) && sha256(key!) === record.credentialId;
  const ownAppearance = (): Appearance => {
    const { appearance } = readConfig();
    return isAppearance(appearance) ? appearance : 'system';
  };
  const changeTo = (appearance: Appearance, expectedRevision: number): Change => ({ appearance, expectedRevision, mutationId: randomUUID() });

  /** Notices that another account, or none, is signed in now. */
  function identify(): void {
    const found = getKey() || null;
    // key starts as undefined and found is null at the least, so the first call gets past this
    // even when nobody is signed in.
    if (found === key) return;
    key = found;
    generation += 1;
    request?.abort();
    // Lets the new account start its own round at once instead of joining the aborted one. The
    // pause after a 429 is lifted as well, since it was the old account's.
    running = null;
    limitedUntil = 0;
    const credentialId = found ? sha256(found) : undefined;
    // After a restart with the same key the digests match, and pending changes and conflicts are
    // kept.
    if (credentialId !== record.credentialId) {
      // Once any account has been known here, the local appearance may be that account's choice,
      // so the next account must not be seeded with it. Example: after ada signs out, bob's empty
      // account stays empty.
      const known = record.suppressSeed || record.credentialId !== undefined || record.accountId !== undefined;
      record = { version: 1, suppressSeed: known, ...(credentialId && { credentialId }) };
      save();
    }
    phase = !found ? 'signed-out' : record.conflict ? 'conflict' : 'connecting';
  }

  function statusNow(): SyncStatus {
    const { accountId, revision, remoteAppearance, conflict, queued, pending } = record;
    // While signed out or refused, the account's details are withheld, but the local appearance is
    // still reported. The newest choice wins there: queued, then pending, then the setting.
    const away = phase === 'signed-out' || phase === 'auth-required';
    return {
      phase,
      accountId: (!away && accountId) || null,
      revision: away ? null : (conflict?.revision ?? revision ?? null),
      localAppearance: queued ?? pending?.appearance ?? ownAppearance(),
      remoteAppearance: (!away && (conflict?.appearance ?? remoteAppearance)) || null,
    };
  }

  /** Null when the answer no longer matters. */
  async function ask(mine: number, change?: Change): Promise<{ status: number; body: Loose } | null> {
    // Sends a PUT when there is a change, otherwise a GET. Null tells the caller to stop without
    // setting a phase, because the phase by then describes another account.
    if (!isCurrent(mine)) return null;
    const own = new AbortController();
    request = own;
    // Cleared only at the end, so the deadline covers reading the body too.
    const deadline = setTimeout(() => own.abort(), DEADLINE_MS);
    try {
      const response = await fetchImpl(site + PATH, {
        method: change ? 'PUT' : 'GET',
        headers: {
          authorization: `Bearer ${key}`,
          ...(change && { 'content-type': 'application/json', 'x-account-sync-owner': record.accountId! }),
        },
        ...(change && { body: JSON.stringify(change) }),
        redirect: 'error',
        signal: own.signal,
      });
      if (!isCurrent(mine)) return null;
      const { status } = response;
      // Set before the body is read, so the pause holds even if the body can't be parsed. A
      // missing header counts as 0 and gives 45 seconds.
      if (status === 429) {
        const wait = Number(response.headers.get('retry-after') ?? 0);
        limitedUntil = now() + Math.min(LONGEST_WAIT_S, Math.max(45, Number.isFinite(wait) ? wait : 60)) * 1000;
      }
      // The status alone decides here, so an empty or unreadable body doesn't turn a refused key
      // into 'offline'.
      if (status === 401 || status === 403) return { status, body: null };
      const body = await readBody(response);
      return isCurrent(mine) ? { status, body } : null;
    } finally {
      clearTimeout(deadline);
    }
  }

  const phaseOf = (status: number): SyncPhase => (status === 429 ? 'rate-limited' : status === 401 || status === 403 ? 'auth-required' : 'offline');

  // Changes the record in memory only; the callers save once their other changes are in.
  function remember({ accountId, revision, appearance }: Snapshot): void {
    Object.assign(record, { accountId, revision, remoteAppearance: appearance });
  }

  function apply(mine: number): void {
    const { remoteAppearance } = record;
    if (!isCurrent(mine) || !remoteAppearance) return;
    // Without this comparison each poll would write the config and announce a change that didn't
    // happen.
    if (readConfig().appearance !== remoteAppearance) {
      writeConfig({ appearance: remoteAppearance });
      applyAppearance();
    }
    phase = 'synced';
  }

  // Leaves pending and queued in place, because statusNow takes this computer's side of the
  // question from them.
  function enterConflict({ revision, appearance }: Side): void {
    record.conflict = { revision, appearance };
    save();
    phase = 'conflict';
  }

  /** What this computer has to tell, if anything. */
  function takeChange(revision: number): Change | undefined {
    // A change already made goes first, with its old revision and id. Giving it the fresh revision
    // would overwrite what another computer chose in between.
    if (record.pending) return record.pending;
    if (record.queued) record.pending = changeTo(record.queued, revision);
    else if (revision === 0 && !record.suppressSeed) record.pending = changeTo(ownAppearance(), 0);
    delete record.queued;
    return record.pending;
  }

  async function pass(mine: number): Promise<void> {
    if (now() < limitedUntil) {
      phase = 'rate-limited';
      return;
    }
    // The GET comes before any PUT, so the owner is known and a change of account is noticed
    // before something is sent.
    const got = await ask(mine);
    if (!got) return;
    if (got.status !== 200) {
      phase = phaseOf(got.status);
      return;
    }
    const snapshot = readSnapshot(got.body);
    // The same key now answers for another account. Its pending change and conflict are dropped,
    // and the new account isn't seeded.
    if (record.accountId && record.accountId !== snapshot.accountId) record = { version: 1, suppressSeed: true, credentialId: record.credentialId };
    remember(snapshot);
    // An open conflict takes on the account's latest state but sends nothing until the person has
    // chosen.
    if (record.conflict) {
      enterConflict(snapshot);
      return;
    }
    const change = takeChange(snapshot.revision);
    // Saved before sending, so a crash or a lost answer leaves the change on disk to be sent
    // again.
    save();
    if (change) return send(mine, change, snapshot);
    // At revision 0 the appearance in the snapshot is nobody's choice, so it isn't applied.
    if (snapshot.revision === 0) phase = 'local-only';
    else apply(mine);
  }

  async function send(mine: number, change: Change, seen: Snapshot): Promise<void> {
    phase = 'pending';
    const answer = await ask(mine, change);
    if (!answer) return;
    const { status, body } = answer;
    if (status === 409 && body?.error === 'sync_conflict') {
      const theirs = readSnapshot(body.snapshot);
      // The conflict describes another account than the one the change was meant for, so it must
      // not be offered as a choice.
      if (theirs.accountId !== record.accountId) {
        phase = 'auth-required';
        return;
      }
      remember(theirs);
      enterConflict(theirs);
      return;
    }
    if (status !== 200) {
      // This error brings no snapshot that is used here, so the state from the GET just before
      // stands in as the other side.
      if (body?.error === 'mutation_id_reused') enterConflict(seen);
      else phase = body?.error === 'account_changed' ? 'auth-required' : phaseOf(status);
      return;
    }
    const taken = readSnapshot(body);
    // Accepts the answer only if it confirms this very change: same account, same appearance, and
    // a revision above the expected one. Otherwise the error leaves the change pending for another
    // try.
    if (taken.accountId !== record.accountId || taken.appearance !== change.appearance || taken.revision <= change.expectedRevision)
      throw new Error('Unbound sync response');
    // The answer to a repeated change may be older than the GET before it. With 7 seen and 5
    // confirmed, 7 is kept and applied.
    remember(seen.revision > taken.revision ? seen : taken);
    delete record.pending;
    if (record.queued) {
      // The queued choice builds on the revision just confirmed. If another computer has moved on
      // since, the service can refuse it as a conflict.
      record.pending = changeTo(record.queued, taken.revision);
      delete record.queued;
      save();
      again = true;
      return;
    }
    save();
    apply(mine);
  }

  async function run(mine: number): Promise<SyncStatus> {
    // Goes round again only if asked to meanwhile, and not from a phase that needs the person, a
    // new key or time; otherwise a failing service would be asked without pause.
    do {
      again = false;
      try {
        await pass(mine);
      } catch {
        // An answer that can't be read counts as none; the next round asks again.
        if (isCurrent(mine)) phase = 'offline';
      }
    } while (again && mine === generation && !['conflict', 'offline', 'rate-limited', 'auth-required'].includes(phase));
    const status = statusNow();
    // Called after each run that ends in conflict, so also on later polls; the receiver has to
    // avoid asking twice.
    if (mine === generation && !stopped && phase === 'conflict') onConflict(status);
    return status;
  }

  function refresh(): Promise<SyncStatus> {
    identify();
    if (stopped || !key) return Promise.resolve(statusNow());
    // One round at a time: callers share its promise, and the extra round picks up what they
    // changed.
    if (running) {
      again = true;
      return running;
    }
    const own = run(generation).finally(() => {
      // identify or stop may have cleared this already and a newer round may be in its place,
      // which must not be forgotten.
      if (running === own) running = null;
    });
    running = own;
    return own;
  }

  // Expects the caller to have written the setting itself; here only the sync record changes.
  function localChanged(appearance: Appearance): void {
    if (!isAppearance(appearance)) return;
    identify();
    if (!key) {
      // A choice made while signed out stays on this computer and isn't handed to an account that
      // signs in later.
      record.suppressSeed = true;
      save();
      phase = 'signed-out';
      return;
    }
    // A deliberate choice with an account signed in lifts the ban on sending.
    record.suppressSeed = false;
    // A pending change may already be on its way and must keep its id and contents, and without a
    // known revision there is nothing to build on. A later choice replaces the queued one, so only
    // the last is sent.
    if (record.pending || record.revision === undefined) record.queued = appearance;
    else record.pending = changeTo(appearance, record.revision);
    save();
    phase = record.conflict ? 'conflict' : 'pending';
    if (!record.conflict) void refresh();
  }

  // Takes the answer only if account and revision are still those the person was shown. It also
  // works in 'local-only', where choosing 'local' gives the account its first preference.
  async function resolve(choice: unknown, expected: { accountId?: unknown; revision?: unknown }): Promise<{ ok: false } | { ok: true; sync: SyncStatus }> {
    identify();
    const { accountId, conflict } = record;
    const theirs: Side | null =
      conflict ?? (record.revision === undefined ? null : { revision: record.revision, appearance: record.remoteAppearance ?? 'system' });
    const asked = key && theirs && (conflict || phase === 'local-only') && accountId === expected.accountId && theirs.revision === expected.revision;
    if (!asked || (choice !== 'local' && choice !== 'remote')) return { ok: false };
    // Read before the record is replaced, since the new record drops the queued and pending
    // choices it comes from.
    const { localAppearance } = statusNow();
    const { credentialId } = record;
    record = { version: 1, suppressSeed: false, credentialId, accountId, revision: theirs.revision, remoteAppearance: theirs.appearance };
    // Now based on the account's revision, so the person's choice may replace the other side.
    if (choice === 'local') record.pending = changeTo(localAppearance, theirs.revision);
    phase = choice === 'local' ? 'pending' : 'connecting';
    save();
    // Takes effect at once, even if the refresh after it can't reach the service.
    if (choice === 'remote') apply(generation);
    return { ok: true, sync: await refresh() };
  }

  return {
    refresh,
    localChanged,
    resolve,
    status(): SyncStatus {
      identify();
      return statusNow();
    },
    accountChanged: () => void refresh(),
    start(): Promise<SyncStatus> {
      stopped = false;
      clearInterval(timer);
      // A second start replaces the timer instead of adding one, and unref keeps polling from
      // holding the process open.
      timer = setInterval(() => void refresh(), POLL_MS).unref();
      return refresh();
    },
    stop(): void {
      stopped = true;
      clearInterval(timer);
      // Makes answers still on their way count for nothing, even if start is called again before
      // they arrive.
      generation += 1;
      request?.abort();
      running = null;
    },
  };
}

const NAMES: Record<Appearance, string> = { system: 'the same as the system', light: 'light', dark: 'dark' };

export interface SyncedAppearance extends Subsystem {
  accountChanged: () => void;
}

export function installAppearance(parts: Parts): SyncedAppearance {
  const { app, config, dialog, getWindow, identity, requests, site } = parts;
  // In a smoke run there is no key and no start, so the phase stays 'signed-out' and no request is
  // made.
  const smoke = process.env.AV_SMOKE === '1';
  /** A question that was put off comes back when the other side has changed once more, or with the next start. */
  let asked = '';

  const sync = createAppearanceSync({
    site,
    readConfig: config.read,
    writeConfig: config.write,
    getKey: () => (smoke ? null : config.readKey('agentvantle')),
    applyAppearance: () => requests.push('vantle:event', { type: 'app.appearance', at: Date.now(), data: {} }),
    onConflict: (status) => void settle(status),
    fetchImpl: identity.wrapFetch(fetch),
  });

  async function settle({ accountId, revision, localAppearance, remoteAppearance }: SyncStatus): Promise<void> {
    const expected = { accountId, revision };
    // Both sides ended up the same, so there is nothing to ask. Choosing 'remote' clears the
    // conflict without a PUT.
    if (localAppearance === remoteAppearance) return void (await sync.resolve('remote', expected));
    const window = getWindow();
    // A hidden window returns before the question is marked as asked, so a later poll can still
    // raise it. Once marked, the same revision doesn't open a second dialog.
    if (!window?.isVisible() || !remoteAppearance || asked === JSON.stringify(expected)) return;
    asked = JSON.stringify(expected);
    const { response } = await dialog.showMessageBox(window, {
      type: 'question',
      title: 'Which appearance do you want?',
      message: 'Which appearance do you want?',
      detail: `This computer is set to ${NAMES[localAppearance]}. Meanwhile your account was set to ${NAMES[remoteAppearance]} on another computer.`,
      buttons: [`Keep ${NAMES[localAppearance]}`, `Use ${NAMES[remoteAppearance]}`, 'Decide later'],
      defaultId: 0,
      cancelId: 2,
      noLink: true,
    });
    // The third button and closing the dialog both give 2, which has no entry here, so the
    // conflict stays open.
    const choice = (['local', 'remote'] as const)[response];
    if (choice) await sync.resolve(choice, expected);
  }

  requests.handle('shell:themeGet', () => {
    const { appearance } = config.read();
    const status = sync.status();
    return { appearance: isAppearance(appearance) ? appearance : 'system', sync: { state: status.phase, ...status } };
  });
  requests.handle('shell:themeSet', ({ appearance }) => {
    if (!appearance) return { ok: false, error: 'Unknown appearance.' };
    config.write({ appearance });
    sync.localChanged(appearance);
    return { ok: true };
  });
  requests.handle('shell:appearanceSyncResolve', (choice, expected) => sync.resolve(choice, expected ?? {}));

  // Waits until the app is ready because a first round may already end in a dialog.
  if (!smoke) void app.whenReady().then(sync.start);
  return { accountChanged: sync.accountChanged, stop: sync.stop };
}
