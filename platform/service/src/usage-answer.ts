/** What `/v1/usage`, `/v1/models` and `/v1/plans` say about an account. */
import type { Account } from './accounts';
import type { AccountState } from './state';

const HOUR = 60 * 60 * 1000;
/**
 * Two to the power of 20, used when the caller of `modelRows` names no other size.
 */
const CONTEXT = 1_048_576;

/**
 * Prices are in cents. The free plan is not listed, so a lookup by id has to allow for it or be
 * kept from accounts that have it.
 */
export const PLANS = [
  { id: 'flash', name: 'Flash', priceCents: 1200, weeklyQuotaMultiple: 1, topUpPriceCents: 500 },
  { id: 'plus', name: 'Plus', priceCents: 2900, weeklyQuotaMultiple: 3, topUpPriceCents: 1500 },
  { id: 'pro', name: 'Pro', priceCents: 7900, weeklyQuotaMultiple: 9, topUpPriceCents: 3500 },
];

/**
 * The order matters: `modelRows` numbers the tiers by position, so a model put in the middle moves
 * up the tiers of those after it. `plan` names the one plan that includes a model; without it
 * every plan does.
 */
const MODELS = [
  { id: 'vantle-flash', name: 'Vantle Flash', description: 'Everyday work, fastest answers · images', images: true },
  { id: 'vantle-pro', name: 'Vantle Pro', description: 'Stronger reasoning for harder work', images: true },
  { id: 'vantle-boost', name: 'Vantle Boost', description: 'The smartest model, for complex work', images: false },
  { id: 'vantle-ultra', name: 'Vantle Ultra', description: 'Our most capable model, for the hardest work', images: false, plan: 'pro' },
];

/**
 * The plan is compared for equality, not by rank. 'plus' gets the first three models, 'pro' all
 * four.
 */
export const planModels = (plan: string) => MODELS.filter((model) => !model.plan || model.plan === plan).map((model) => model.id);

/**
 * Unlike `planModels`, this keeps the models an account cannot use and marks them unavailable.
 * Both apply the same test and have to change together. The reason names the Pro plan in fixed
 * words, which holds while `plan` is only ever 'pro'.
 */
export function modelRows(account: Account, context = CONTEXT) {
  return MODELS.map((model, index) => ({
    id: model.id,
    object: 'model',
    name: model.name,
    description: model.description,
    tier: index + 1,
    context_length: context,
    max_output_tokens: 32_768,
    supported_parameters: ['tools'],
    supportsImages: model.images,
    availability:
      !model.plan || model.plan === account.plan.id ? { available: true } : { available: false, requiresPlan: model.plan, reason: 'Available on the Pro plan' },
  }));
}

/**
 * Estimates pictures from the share of the allowance used and adds those counted in `images`. On
 * the free plan, 50 percent gives 1.5, rounded to 2, and one counted picture makes 3. The cap
 * keeps the figure from passing the limit.
 */
export function imageQuota(account: Account, state: AccountState, resetsAt: string) {
  const limit = account.plan.id === 'free' ? 3 : 50;
  return { used: Math.min(limit, Math.round((state.used / 100) * limit) + (state.images ?? 0)), limit, resetsAt };
}

/**
 * Works in UTC throughout, so the server's time zone has no effect. For kinds other than weekly it
 * is the first of the next month; in December the month index 12 rolls over into January.
 */
export function periodEnd(account: Account, now: number): string {
  const date = new Date(now);
  if (account.kind !== 'weekly') return new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 1)).toISOString();
  // Days until next Monday, with Monday counted as 0. A Wednesday gives 7 - 2 = 5, a Sunday 1, and
  // a Monday the full 7, so the end lies in the future.
  const days = 7 - ((date.getUTCDay() + 6) % 7);
  return new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate() + days)).toISOString();
}

const label = (id: string) => MODELS.find((model) => model.id === id)?.name ?? id;

/** The latest threshold alone: whoever signs in with a used-up allowance needs no word of the earlier ones. */
function notices({ reached, used }: AccountState) {
  // The keys are strings and must become numbers, since '80' sorts after '100' as text. The 0
  // covers an account that has passed no threshold.
  const threshold = Math.max(0, ...Object.keys(reached).map(Number));
  if (!threshold) return [];
  const spent = threshold === 100;
  const message = spent ? 'Your allowance for this period is used up.' : `You have used ${threshold}% of your allowance for this period.`;
  // The id depends on the threshold alone and stays the same between calls, while `percentUsed`
  // follows the real figure: 80 may have been passed with 87 used.
  return [{ id: `allowance-${threshold}`, level: spent ? 'critical' : 'warning', threshold, percentUsed: used, message, at: reached[threshold] }];
}

/**
 * Builds the answer in layers: the common fields, then those for accounts that are not monthly,
 * then the account's own replacements.
 */
export function usageAnswer(account: Account, state: AccountState, now: number, site: string) {
  const resetsAt = periodEnd(account, now);
  const used = state.used;
  const topUpDay = new Date(now - 48 * HOUR).toISOString();
  const daily = Object.entries(state.daily).map(([day, percent]) => ({ day, percent }));
  const spent = used >= 100;
  // A top-up keeps an account going after its allowance is spent, so only one without it gets the
  // `availability` field.
  const blocked = spent && !account.toppedUp;
  const answer = {
    quotaVersion: 2,
    weeklyOnly: false,
    boost: null as unknown,
    topUp: null as unknown,
    entitlementVersion: 3,
    serverTime: new Date(now).toISOString(),
    plan: { ...account.plan, renewsAt: account.plan.id === 'free' ? null : resetsAt },
    github: null,
    features: ['remote_desktop'],
    windows: [
      {
        id: account.kind === 'trial' ? 'trial' : account.kind,
        kind: account.kind,
        label: { monthly: 'Monthly', weekly: 'Weekly', trial: 'Free trial' }[account.kind],
        used,
        limit: 100,
        availablePercent: 100 - used,
        resetsAt: account.kind === 'trial' ? null : resetsAt,
        breakdown: { groups: Object.entries(state.models).map(([id, use]) => ({ id, label: label(id), ...use })), pending: null },
      },
    ],
    allowance: {
      monthly: {
        kind: account.kind === 'trial' ? 'trial' : 'monthly',
        leftPercent: 100 - used,
        usedPercent: used,
        resetsAt: account.kind === 'trial' ? null : resetsAt,
        awaitingPayment: account.unpaid === true,
      },
      topUp: account.toppedUp ? { remainingPercent: 72, state: spent ? 'active' : 'idle', active: spent, purchases: 2, lastPurchasedAt: topUpDay } : null,
    },
    split: { surfaces: { web: 0, desktop: used, cli: 0, other: 0 }, daily },
    topUpDaily: account.toppedUp ? [{ day: topUpDay.slice(0, 10), percent: 28 }] : null,
    ...(account.unpaid && { paymentIssue: { url: `${site}/dashboard/billing` } }),
    notices: notices(state),
    images: imageQuota(account, state, resetsAt),
    ...(blocked && {
      availability: {
        state: 'blocked',
        blockedWindows: [account.kind === 'weekly' ? 'weekly' : 'monthly'],
        message: account.kind === 'trial' ? 'Your free trial is used up. Choose a plan to continue.' : 'Your allowance is used up until it renews.',
        canTopUp: account.kind !== 'trial',
      },
    }),
  };
  // A monthly account keeps the null `boost` and `weeklyOnly: false` from above.
  const money = account.kind === 'monthly' ? {} : moneyFields(account, used, now);
  // Later spreads win, so `state.usage` has the last word. It replaces whole top-level fields: a
  // `plan` given there drops the one built above instead of merging with it.
  return { ...answer, ...money, ...state.usage };
}

/** Accounts on the older terms see prices and a separate boost. */
function moneyFields(account: Account, used: number, now: number) {
  // Has to come before the lookup, because a trial need not have a plan that `PLANS` lists.
  if (account.kind === 'trial') return { weeklyOnly: true };
  // Any other account that gets here must have a listed plan; with an unknown id, reading its
  // top-up price would throw.
  const plan = PLANS.find((row) => row.id === account.plan.id)!;
  // The boost is reckoned at half the rate of the allowance: with 60 percent used, the boost shows
  // 30 used and 70 remaining.
  return {
    weeklyOnly: true,
    boost: { state: 'available', remainingPercent: 100 - used / 2, used: used / 2, pending: false, resetsAt: new Date(now + 24 * HOUR).toISOString() },
    topUp: { priceCents: plan.topUpPriceCents },
    catalog: { revision: 1, plans: PLANS },
  };
}
