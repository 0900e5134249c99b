/** The signed-in account: who it is, what the service says about it now, and signing out. */
import { type AccountPlan, type AccountRecord, type AccountStatus, type AppConfig, SIGNED_OUT, type SignOutResult } from '@agent-vantle/contract';
import type { Config } from './config';
import { firstParty, getProvider, PROVIDER_ID } from './providers';
import { isRefusedKey, normalise, type Usage, type UsageRecord } from './usage';

export { PROVIDER_ID };

/**
 * A missing, empty or "free" id means unpaid, whatever its case or outer spaces; every other id
 * counts as paid, including one this program does not know.
 */
export function isPaid(plan: unknown): boolean {
  const id = plan && typeof plan === 'object' ? String((plan as AccountPlan).id ?? '') : '';
  return !['', 'free'].includes(id.trim().toLowerCase());
}

/**
 * Keeps the login alone and drops other fields. A blank login gives null, but one with outer
 * spaces is returned unchanged.
 */
export function githubOf(value: unknown): { login: string } | null {
  const login = (value as { login?: unknown } | null | undefined)?.login;
  return typeof login === 'string' && login.trim() ? { login } : null;
}

/**
 * Reduces a plan to id and name as strings, so `{ id: 7 }` becomes `{ id: '7', name: '' }`.
 */
export function planOf(value: unknown): AccountPlan | null {
  if (!value || typeof value !== 'object') return null;
  const { id, name } = value as { id?: unknown; name?: unknown };
  return { id: String(id ?? ''), name: String(name ?? '') };
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);

/** The stored record with every field in its proper form; null when none is stored. */
export function accountRecord(settings: Pick<AppConfig, 'account'>): AccountRecord | null {
  // The declared type is loosened to unknown fields because what was stored may not match it; each
  // field is then checked on its own.
  const stored = settings.account as Partial<Record<keyof AccountRecord, unknown>> | null;
  if (!stored || typeof stored !== 'object' || Array.isArray(stored)) return null;
  return {
    email: textOrNull(stored.email) ?? '',
    plan: planOf(stored.plan),
    signedInAt: textOrNull(stored.signedInAt),
    managedAccess: stored.managedAccess === true,
    previousProvider: textOrNull(stored.previousProvider),
    previousModel: textOrNull(stored.previousModel),
    github: githubOf(stored.github),
  };
}

export interface AccountSnapshot {
  signedIn: boolean;
  email: string;
  plan: AccountPlan | null;
  github: { login: string } | null;
  paid: boolean;
  managedAccess: boolean;
}

export interface Account {
  /** As the service said last. */
  known(): AccountStatus;
  status(): Promise<AccountStatus>;
  /** The status without an account. */
  signedOut(): AccountStatus;
  /** What is known without asking the service. */
  snapshot(): AccountSnapshot;
  signOut(): SignOutResult;
}

interface AccountParts {
  config: Pick<Config, 'read' | 'write' | 'readKey' | 'hasKey' | 'deleteKey'>;
  usage: Pick<Usage, 'requestJson' | 'fetchImageQuota'>;
  now?: () => number;
}

export function createAccount({ config, usage, now = Date.now }: AccountParts): Account {
  // `SIGNED_OUT` is shared, so it is cloned to give every caller its own nested values. The
  // provider is filled in even here, since another one may be in use without an account.
  function signedOut(): AccountStatus {
    const { provider } = config.read();
    return { ...structuredClone(SIGNED_OUT), providerId: provider ?? null, provider: getProvider(provider)?.label ?? '' };
  }

  /** Keeps what the service now says, unless the person has signed out or changed accounts meanwhile. */
  function remember(key: string, plan: AccountPlan | null, github: { login: string } | null): void {
    // Read afresh, because the settings may have changed while the service was answering.
    const stored = accountRecord(config.read());
    const changedPlan = plan && (plan.id !== stored?.plan?.id || plan.name !== stored.plan.name);
    const changedGithub = github && github.login !== stored?.github?.login;
    // The key must still be the one the question was asked with. After a sign-out it is null and
    // after a change of account it differs; writing then would bring the old account back.
    if (!(changedPlan || changedGithub) || config.readKey(PROVIDER_ID) !== key) return;
    const empty = { email: '', signedInAt: null, managedAccess: false, previousProvider: null, previousModel: null };
    // Later entries win: the defaults serve when nothing is stored, the stored record overrides
    // them, and the new plan and login come last.
    config.write({ account: { ...empty, ...stored, plan, github } });
  }

  async function ask(key: string): Promise<UsageRecord> {
    const { upstream, usagePath } = firstParty();
    const record = normalise(await usage.requestJson(`${upstream}${usagePath}`, key));
    // `status` catches this, so a malformed answer leads to a stale status and not to a failure
    // for the caller.
    if (!record) throw new Error('The usage response did not match the contract.');
    return record;
  }

  function known(): AccountStatus {
    const status = signedOut();
    // The key alone decides whether someone is signed in; a missing record only leaves the details
    // empty.
    if (!config.hasKey(PROVIDER_ID)) return status;
    const settings = config.read();
    const stored = accountRecord(settings);
    const plan = stored?.plan ?? null;
    const features = [...(settings.vantleWorkRouting ? ['work_type_routing'] : []), ...(settings.vantleVideoInput ? ['video_input'] : [])];
    return { ...status, signedIn: true, email: stored?.email ?? '', plan, github: stored?.github ?? null, paid: isPaid(plan), features };
  }

  return {
    signedOut,
    known,

    async status() {
      const key = config.readKey(PROVIDER_ID);
      // Starts from what is known, so a failed request still leaves something to show. The
      // features are emptied because the saved switches do not stand for a fresh answer.
      const status: AccountStatus = { ...known(), features: [] };
      if (!key) return status;
      try {
        // Plan and login are taken out of `rest` so that an empty one does not overwrite the known
        // value; `paymentIssue` is taken out to keep it off the status.
        const { plan, github, paymentIssue: _shownElsewhere, images, ...rest } = await ask(key);
        if (plan) {
          status.plan = { id: plan.id, name: plan.name };
          status.renewsAt = plan.renewsAt;
        }
        if (github) status.github = github;
        // Receives the merged values, so a plan or login missing from the answer is not erased
        // from the record.
        remember(key, status.plan, status.github);
        // The image quota is fetched only when the answer lacks it. The await finishes before
        // anything is assigned, so if it throws, none of `rest` reaches the status.
        Object.assign(status, rest, { images: images ?? (await usage.fetchImageQuota(new URL(firstParty().upstream).origin, key)) });
        status.fetchedAt = new Date(now()).toISOString();
      } catch (error) {
        status.stale = true;
        // A refused key marks the status as signed out but is not deleted, and the last known plan
        // stays in place.
        if (isRefusedKey(error)) {
          status.signedIn = false;
          status.signedOut = 'revoked';
        }
      }
      status.paid = isPaid(status.plan);
      // Runs after success and failure alike. A trial window at 99 still gives access, one at 100
      // does not.
      status.managedAccess = status.paid || status.windows.some((window) => window.kind === 'trial' && window.used < 100);
      return status;
    },

    snapshot() {
      const record = accountRecord(config.read());
      return {
        signedIn: config.hasKey(PROVIDER_ID),
        email: record?.email ?? '',
        plan: record?.plan ?? null,
        github: record?.github ?? null,
        paid: isPaid(record?.plan),
        managedAccess: record?.managedAccess === true,
      };
    },

    signOut() {
      const settings = config.read();
      const record = accountRecord(settings);
      config.deleteKey(PROVIDER_ID);
      // The account was not the provider in use, so provider and model stay as they are and only
      // the record goes.
      if (settings.provider !== PROVIDER_ID) {
        config.write({ account: null });
        return { ok: true, provider: settings.provider ?? null, reverted: false, needsProvider: !settings.provider };
      }
      // The account cannot be its own predecessor, so such a record counts as having none.
      const previous = record?.previousProvider === PROVIDER_ID ? undefined : getProvider(record?.previousProvider);
      const back = previous && config.hasKey(previous.id) ? previous : null;
      // The earlier model returns only if its provider still lists it, otherwise that provider's
      // default is used. With no provider to go back to, the model is null.
      const model = back?.models.some((entry) => entry.id === record?.previousModel) ? record!.previousModel : (back?.defaultModel ?? null);
      config.write({ account: null, provider: back?.id ?? null, model });
      return { ok: true, provider: back?.id ?? null, reverted: back !== null, needsProvider: back === null };
    },
  };
}
