/** The test accounts, one for each situation an account can be in, and their keys. */
import { createHash, randomBytes } from 'node:crypto';
import type { AccountState, Store } from './state';

export interface Account {
  id: string;
  name: string;
  email: string;
  plan: { id: string; name: string };
  /** Lets the account work without a paid plan. */
  managedAccess: boolean;
  /** One line for whoever chooses it on the sign-in page. */
  about: string;
  kind: 'monthly' | 'weekly' | 'trial';
  /**
   * Percent of the allowance that is used when a month's record begins; `fresh` turns it into
   * figures.
   */
  startsAt: number;
  /** Signing in works, then every call is refused. */
  revoked?: boolean;
  /** Has bought more, which is used once the allowance is gone. */
  toppedUp?: true;
  /** The last payment failed. */
  unpaid?: true;
}

/**
 * The order counts: the sign-in page selects the first entry beforehand and folds the others away.
 */
export const ACCOUNTS: Account[] = [
  {
    id: 'paid',
    name: 'Sam Rivera',
    email: 'sam@vantle.test',
    plan: { id: 'plus', name: 'Plus' },
    managedAccess: false,
    about: 'Plus plan with room to work.',
    kind: 'monthly',
    startsAt: 12,
  },
  {
    id: 'pro',
    name: 'Noor Haddad',
    email: 'noor@vantle.test',
    plan: { id: 'pro', name: 'Pro' },
    managedAccess: false,
    about: 'Pro plan on the weekly allowance; every model is open.',
    kind: 'weekly',
    startsAt: 78,
  },
  {
    id: 'trial',
    name: 'Tess Okafor',
    email: 'tess@vantle.test',
    plan: { id: 'free', name: 'Free' },
    managedAccess: true,
    about: 'Free trial, about a third used.',
    kind: 'trial',
    startsAt: 35,
  },
  {
    id: 'free',
    name: 'Finn Larsen',
    email: 'finn@vantle.test',
    plan: { id: 'free', name: 'Free' },
    managedAccess: false,
    about: 'No plan, and the trial is over.',
    kind: 'trial',
    startsAt: 100,
  },
  {
    id: 'blocked',
    name: 'Bea Novak',
    email: 'bea@vantle.test',
    plan: { id: 'flash', name: 'Flash' },
    managedAccess: false,
    about: 'Flash plan whose allowance is used up.',
    kind: 'monthly',
    startsAt: 100,
  },
  {
    id: 'topped-up',
    name: 'Ida Moreau',
    email: 'ida@vantle.test',
    plan: { id: 'plus', name: 'Plus' },
    managedAccess: false,
    about: 'Plus plan that is used up; a top-up pays now.',
    kind: 'monthly',
    startsAt: 100,
    toppedUp: true,
  },
  {
    id: 'unpaid',
    name: 'Ugo Conti',
    email: 'ugo@vantle.test',
    plan: { id: 'flash', name: 'Flash' },
    managedAccess: false,
    about: 'Flash plan whose last payment failed.',
    kind: 'monthly',
    startsAt: 20,
    unpaid: true,
  },
  {
    id: 'revoked',
    name: 'Rui Tanaka',
    email: 'rui@vantle.test',
    plan: { id: 'plus', name: 'Plus' },
    managedAccess: false,
    about: 'Signs in, but the key is revoked right away.',
    kind: 'monthly',
    startsAt: 0,
    revoked: true,
  },
];

/**
 * Takes an id or an email, in exactly that spelling. The parameter is unknown so that values from
 * a body or a form can be passed unchecked; whatever matches nothing gives undefined.
 */
export const findAccount = (id: unknown) => ACCOUNTS.find((account) => account.id === id || account.email === id);

/**
 * The store holds keys by this digest, so the key itself can be read just once, from the answer of
 * `issueKey`.
 */
const digest = (key: string) => createHash('sha256').update(key).digest('hex');
const THRESHOLDS = [80, 90, 100];
/** One percent of an allowance; a cached token costs a tenth, an answer's token four times as much. */
const TOKENS_PER_PERCENT = 50_000;
/**
 * Keeps three decimals, so that adding many small charges does not pile up floating-point
 * remainders: 0.1 + 0.2 stays 0.3.
 */
const round = (value: number) => Math.round(value * 1000) / 1000;

/**
 * `cached` is not a part of `input`: `spend` adds the two, so a token counted in both would be
 * charged twice.
 */
export interface TokenCount {
  input: number;
  cached: number;
  output: number;
}

export type Accounts = ReturnType<typeof createAccounts>;

/**
 * All state lives in `store`, and time comes from `now`, so a caller can move the clock to reach
 * another day or month.
 */
export function createAccounts(store: Store, now: () => number = Date.now) {
  // The day in UTC, as in 2026-03-06; its first seven characters are the month, which therefore
  // changes at midnight UTC.
  const day = () => new Date(now()).toISOString().slice(0, 10);

  // Spreads the starting use over the figures so that they agree: 12 percent gives one model with
  // 12 percent and 36 requests, and 12 for today. Starting at 0 leaves both records empty.
  function fresh(account: Account): AccountState {
    const today = day();
    return {
      month: today.slice(0, 7),
      used: account.startsAt,
      models: account.startsAt ? { 'vantle-flash': { percent: account.startsAt, requests: account.startsAt * 3 } } : {},
      daily: account.startsAt ? { [today]: account.startsAt } : {},
      reached: {},
      memory: '',
      bannerDismissed: false,
      usage: {},
    };
  }

  // Gives the live record, not a copy, so callers change it in place and then save. When the month
  // has changed, use goes back to `startsAt`, while memory, banner and usage carry over. A new
  // record is put in the store here but is not saved until a caller does so.
  function stateOf(account: Account): AccountState {
    const kept = store.state.accounts[account.id];
    if (kept?.month === day().slice(0, 7)) return kept;
    const next = kept ? { ...fresh(account), memory: kept.memory, bannerDismissed: kept.bannerDismissed, usage: kept.usage } : fresh(account);
    store.state.accounts[account.id] = next;
    markThresholds(next);
    return next;
  }

  // Keeps the time at which a threshold was first reached, and forgets it when use falls below, so
  // that reaching it again gets a new time. At 92 percent, 80 and 90 are marked and 100 is not.
  function markThresholds(state: AccountState): void {
    for (const threshold of THRESHOLDS) {
      if (state.used >= threshold) state.reached[threshold] ??= new Date(now()).toISOString();
      else delete state.reached[threshold];
    }
  }

  return {
    stateOf,

    // For an account marked as revoked the key is recorded as revoked from the start: sign-in
    // hands it out, but `ofKey` gives null for it.
    issueKey(account: Account): string {
      const key = `av_${randomBytes(30).toString('base64url')}`;
      store.state.keys[digest(key)] = { account: account.id, revoked: account.revoked === true, issuedAt: new Date(now()).toISOString() };
      store.save();
      return key;
    },

    /** The account of a key that is still good. */
    ofKey(key: string): Account | null {
      const record = Object.hasOwn(store.state.keys, digest(key)) ? store.state.keys[digest(key)]! : null;
      return record && !record.revoked ? (findAccount(record.account) ?? null) : null;
    },

    // Counts the keys that were still good, so a second call in a row gives 0. Keys issued later
    // are not affected.
    revoke(account: Account): number {
      const keys = Object.values(store.state.keys).filter((record) => record.account === account.id && !record.revoked);
      for (const record of keys) record.revoked = true;
      store.save();
      return keys.length;
    },

    // Changes the total and its thresholds; the figures by model and by day stay as they were.
    setUsed(account: Account, used: number): void {
      const state = stateOf(account);
      state.used = Math.min(100, Math.max(0, used));
      markThresholds(state);
      store.save();
    },

    spend(account: Account, model: string, tokens: TokenCount): void {
      const state = stateOf(account);
      // For example, 10,000 input, 50,000 cached and 2,500 output tokens weigh 10,000 + 5,000 +
      // 10,000 = 25,000, which is 0.5 percent.
      const percent = (tokens.input + tokens.cached / 10 + tokens.output * 4) / TOKENS_PER_PERCENT;
      const use = state.models[model] ?? { percent: 0, requests: 0 };
      state.models[model] = { percent: round(use.percent + percent), requests: use.requests + 1 };
      state.daily[day()] = round((state.daily[day()] ?? 0) + percent);
      // The total stops at 100, while the figures by model and by day take the whole charge.
      state.used = round(Math.min(100, state.used + percent));
      markThresholds(state);
      store.save();
    },

    // Replaces whole fields and does not merge inside them. Thresholds are not marked here, which
    // is why `used` is set through `setUsed`.
    update(account: Account, patch: Partial<AccountState>): void {
      Object.assign(stateOf(account), patch);
      store.save();
    },
  };
}
