/** Reads the service's usage answer field by field: what is malformed is left out, the rest stays. */

import {
  type AccountAllowance,
  type AccountImages,
  type AccountPlan,
  type AccountSplit,
  type AccountWindow,
  SITE_PATHS,
  type UsageNotice,
} from '@agent-vantle/contract';
import { isRecord, isText } from '@agent-vantle/contract/reading';
import { SITE } from './providers';

/**
 * An object whose field values have not been checked yet.
 */
type Fields = Record<string, unknown>;

/**
 * A part that is absent or malformed becomes null or an empty list, and the version numbers fall
 * back to 1. Only availability is left out altogether, so a reader has to allow for the missing
 * field.
 */
export interface UsageRecord {
  windows: AccountWindow[];
  notices: UsageNotice[];
  images: AccountImages | null;
  allowance: AccountAllowance | null;
  split: AccountSplit | null;
  topUpDaily: { day: string; percent: number }[] | null;
  boost: { state: string; remainingPercent: number; used: number; pending: boolean; resetsAt: string | null } | null;
  paymentIssue: { url: string } | null;
  plan: (AccountPlan & { renewsAt: string | null }) | null;
  serverTime: string | null;
  entitlementVersion: 1 | 2 | 3;
  quotaVersion: 1 | 2;
  pricing: { basis: 'peak' | 'current'; offPeak: boolean; models: Fields[] } | null;
  modelUsage: Fields[];
  catalog: { revision: number; plans: CatalogPlan[] } | null;
  weeklyOnly: boolean;
  topUp: { priceCents: number; url: string } | null;
  availability?: { state: 'blocked' | 'limited' | 'unknown'; blockedWindows: string[]; message: string; canTopUp: boolean };
  features: string[];
  github: { login: string } | null;
}

/**
 * Mind the units: price is in dollars, topUpPriceCents stays in cents.
 */
export interface CatalogPlan {
  id: string;
  name: string;
  /** Dollars a month. */
  price: number;
  weeklyQuotaMultiple: number;
  topUpPriceCents: number;
}

// --- values -----------------------------------------------------------------------------------

const isNumber = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
/**
 * Finite and not below zero; a number written as text does not pass.
 */
const isAmount = (value: unknown): value is number => isNumber(value) && value >= 0;
/**
 * A percentage from 0 to 100, both ends included.
 */
const isShare = (value: unknown): value is number => isAmount(value) && value <= 100;
/**
 * A whole number from zero up that a double holds exactly.
 */
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
/**
 * Text with more than white space in it.
 */
const isFilled = (value: unknown): value is string => isText(value) && value.trim() !== '';

const clamp = (value: number) => Math.min(100, Math.max(0, value));
/**
 * Gives the text back as it came and not in a common format; it only has to be readable by
 * Date.parse.
 */
const date = (value: unknown) => (isText(value) && !Number.isNaN(Date.parse(value)) ? value : null);
/**
 * Anything but a list counts as an empty one, and entries that are not objects are dropped singly.
 */
const rows = (value: unknown) => (Array.isArray(value) ? value.filter(isRecord) : []);
/**
 * Gives the item of the known list, so the result has the narrow type; undefined for anything
 * else.
 */
const oneOf = <T extends string>(value: unknown, known: readonly T[]): T | undefined => known.find((item) => item === value);

/** Null when the value reads as no number. */
function asNumber(value: unknown): number | null {
  if (isNumber(value)) return value;
  // Null and the two booleans read as 0 and 1, as Number() has it, while undefined and objects
  // give null.
  if (value === null || value === false) return 0;
  if (value === true) return 1;
  if (!isText(value)) return null;
  // Plain decimal notation only: ' 12.5 ' and '1e3' pass, '0x10' and 'Infinity' do not. The number
  // part is optional, so blank text passes and reads as 0; a caller that minds has to test for it
  // first.
  if (!/^\s*([+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?)?\s*$/i.test(value)) return null;
  const number = Number(value);
  // '1e999' has the right form but overflows to Infinity, and so gives null.
  return Number.isFinite(number) ? number : null;
}

/** Those of the fields that pass, under their own names. */
function pick(source: Fields, passes: (value: unknown) => boolean, names: string[]): Fields {
  // A field that fails is absent from the result and not set to undefined, so spreading the result
  // adds no empty names.
  return Object.fromEntries(names.filter((name) => passes(source[name])).map((name) => [name, source[name]]));
}

// --- parts ------------------------------------------------------------------------------------

export function normaliseImages(value: unknown): (AccountImages & { profile?: string }) | null {
  if (!isRecord(value)) return null;
  const { used, limit } = value;
  // The service's own remainder comes first. Otherwise it is worked out and held at zero: limit 10
  // with 12 used gives 0, not -2.
  const remaining = isCount(value.remaining) ? value.remaining : isCount(used) && isCount(limit) ? Math.max(0, limit - used) : undefined;
  // A limit alone says nothing about use, so at least a count of used or a remainder is needed.
  // With only a remainder, used is given as 0.
  if (!isCount(used) && remaining === undefined) return null;
  return {
    used: isCount(used) ? used : 0,
    ...(isCount(limit) && { limit }),
    ...(remaining !== undefined && { remaining }),
    resetsAt: date(value.resetsAt),
    ...(isFilled(value.profile) && { profile: value.profile.trim().slice(0, 40) }),
  } as AccountImages;
}

/**
 * The parts that a window's use is made of. Without `money` the dollar amounts and the top-up are
 * left out and the percentages stay.
 */
function breakdown(value: unknown, money: boolean): Fields | null {
  if (!isRecord(value) || !Array.isArray(value.groups)) return null;
  // The filter runs before the cut, so malformed groups take up none of the twelve places. A blank
  // label gives way to the id.
  const groups = rows(value.groups)
    .filter((group) => isText(group.id) && group.id !== '' && isShare(group.percent))
    .slice(0, 12)
    .map((group) => ({
      id: (group.id as string).slice(0, 40),
      label: isFilled(group.label) ? group.label.slice(0, 80) : group.id,
      percent: group.percent,
      ...(money && pick(group, isAmount, ['usdUsed'])),
      ...pick(group, isCount, ['requests']),
    }));
  // Without one valid group the whole breakdown is dropped.
  if (groups.length === 0) return null;
  // A pending part without a valid percentage becomes null, and the groups stay.
  const pending = isRecord(value.pending) && isShare(value.pending.percent) ? value.pending : null;
  return {
    groups,
    pending: pending && { percent: pending.percent, ...(money && pick(pending, isAmount, ['usdUsed'])) },
    topUp: money ? windowTopUp(value.topUp) : null,
    ...(money && pick(value, isAmount, ['budgetUsd', 'leftUsd'])),
    ...pick(value, isShare, ['leftPercent']),
  };
}

function windowTopUp(value: unknown): Fields | null {
  if (!isRecord(value)) return null;
  const state = oneOf(value.state, ['none', 'idle', 'active', 'exhausted']);
  // One of three signs is enough to show a top-up: a balance, a purchased amount or a known state.
  // With none of them there is nothing to tell.
  if (!isAmount(value.balanceUsd) && !isAmount(value.purchasedUsd) && !state) return null;
  // The balance and the used amount fall back to 0, whereas the other fields are absent when they
  // fail.
  return {
    balanceUsd: isAmount(value.balanceUsd) ? value.balanceUsd : 0,
    usedUsd: isAmount(value.usedUsd) ? value.usedUsd : 0,
    ...pick(value, isAmount, ['purchasedUsd']),
    ...pick(value, isShare, ['remainingPercent', 'usedPercent']),
    ...pick(value, (item) => typeof item === 'boolean', ['active']),
    ...(state && { state }),
  };
}

/**
 * 'monthly' is another word for 'billing' here, and an unknown or missing kind counts as
 * 'rolling'.
 */
const windowKind = (kind: unknown) => (kind === 'monthly' ? 'billing' : (oneOf(kind, ['billing', 'weekly', 'trial']) ?? 'rolling'));

/**
 * Reads the windows in a chain of filters, so a bad row drops out alone. For a plain answer only
 * the monthly billing window remains, labelled 'Usage' and without dollar amounts.
 */
function windowsOf(answer: Fields, plain: boolean): AccountWindow[] {
  // Only answers of these versions have their resetsAt passed on; for others it is null, whatever
  // the row says.
  const resets = answer.quotaVersion === 2 || answer.recoveryVersion === 1;
  // An absent share is fine, but one that is present and out of range, such as 120 or null,
  // removes the whole row.
  const optionalShare = (value: unknown) => value === undefined || isShare(value);
  return rows(answer.windows)
    .filter((row) => isText(row.id) && (isNumber(row.used) || (isFilled(row.used) && asNumber(row.used) !== null)))
    .filter((row) => optionalShare(row.availablePercent) && optionalShare(row.pendingPercent))
    .filter((row) => !plain || (row.id === 'monthly' && windowKind(row.kind) === 'billing'))
    .map((row) => {
      // An unknown state is left out of the result, and the row stays.
      const pendingState = oneOf(row.pendingState, ['reserved', 'none']);
      const parts = breakdown(row.breakdown, !plain);
      // The filter above lets through only rows whose used reads as a number, which is what the
      // non-null mark relies on. It is then clamped, so '104' becomes 100. A missing limit counts
      // as 100.
      return {
        id: row.id as string,
        pending: row.pending === true,
        ...pick(row, isShare, ['pendingPercent', 'availablePercent']),
        ...(pendingState && { pendingState }),
        extraActive: row.extraActive === true,
        kind: windowKind(row.kind),
        ...(!plain && { pendingUsd: isAmount(row.pendingUsd) ? row.pendingUsd : 0, ...pick(row, isAmount, ['usdUsed', 'usdAllowance']) }),
        label: plain ? 'Usage' : isText(row.label) ? row.label : (row.id as string),
        used: clamp(asNumber(row.used)!),
        limit: asNumber(row.limit) ?? 100,
        resetsAt: resets ? date(row.resetsAt) : null,
        nextRecoveryAt: date(row.nextRecoveryAt),
        availableAt: isText(row.availableAt) ? row.availableAt : null,
        ...(parts && { breakdown: parts as AccountWindow['breakdown'] }),
      };
    });
}

/**
 * A notice needs an id, a message and a threshold from 0 to 100; the first eight that have them
 * are kept. An unknown level becomes 'warning', and a bad percentUsed or date becomes null without
 * costing the notice.
 */
function noticesOf(value: unknown): UsageNotice[] {
  return rows(value)
    .filter((row) => isFilled(row.id) && isFilled(row.message) && isShare(row.threshold))
    .slice(0, 8)
    .map((row) => ({
      id: (row.id as string).trim().slice(0, 120),
      level: oneOf(row.level, ['info', 'warning', 'critical']) ?? 'warning',
      threshold: row.threshold as number,
      percentUsed: isShare(row.percentUsed) ? row.percentUsed : null,
      message: (row.message as string).trim().slice(0, 400),
      at: date(row.at),
    }));
}

function allowanceOf(value: unknown): AccountAllowance | null {
  // The monthly part is required; without it the whole allowance is null, even if a top-up is
  // there.
  if (!isRecord(value) || !isRecord(value.monthly)) return null;
  const { monthly, topUp } = value;
  // Does two jobs: it reads the state and decides whether there is a top-up at all. A missing
  // remainder or an unknown state leaves it undefined, and topUp becomes null below.
  const state = isRecord(topUp) && isShare(topUp.remainingPercent) ? oneOf(topUp.state, ['idle', 'active', 'exhausted']) : undefined;
  // Within the monthly part a bad percentage reads as 0, and any kind but 'trial' counts as
  // 'monthly'.
  return {
    monthly: {
      kind: monthly.kind === 'trial' ? 'trial' : 'monthly',
      leftPercent: isShare(monthly.leftPercent) ? monthly.leftPercent : 0,
      usedPercent: isShare(monthly.usedPercent) ? monthly.usedPercent : 0,
      resetsAt: date(monthly.resetsAt),
      awaitingPayment: monthly.awaitingPayment === true,
    },
    topUp:
      isRecord(topUp) && state
        ? {
            remainingPercent: topUp.remainingPercent as number,
            state,
            active: topUp.active === true,
            purchases: isCount(topUp.purchases) ? topUp.purchases : 0,
            lastPurchasedAt: date(topUp.lastPurchasedAt),
          }
        : null,
  };
}

/**
 * Shares of use by surface and by day. The surfaces object is required, while a missing daily list
 * is simply empty.
 */
function splitOf(value: unknown): AccountSplit | null {
  if (!isRecord(value) || !isRecord(value.surfaces)) return null;
  const { surfaces } = value;
  // A surface that is missing or out of range counts as 0, so all four are there for the reader.
  const share = (name: string) => (isShare(surfaces[name]) ? (surfaces[name] as number) : 0);
  return {
    surfaces: { web: share('web'), desktop: share('desktop'), cli: share('cli'), other: share('other') },
    daily: rows(value.daily)
      .filter((row) => isText(row.day) && /^\d{4}-\d{2}-\d{2}$/.test(row.day) && isShare(row.percent))
      .slice(0, 62)
      .map((row) => ({ day: row.day as string, percent: row.percent as number })),
  };
}

function boostOf(value: unknown): UsageRecord['boost'] {
  // Both numbers must be there, but they may lie out of range: they are clamped below, so 130
  // becomes 100 and -5 becomes 0.
  if (!isRecord(value) || !isNumber(value.remainingPercent) || !isNumber(value.used)) return null;
  const state = oneOf(value.state, ['available', 'exhausted', 'locked', 'awaiting_payment', 'unavailable']);
  // A boost whose state is unknown is dropped as a whole and not shown under a substitute.
  if (!state) return null;
  return { state, remainingPercent: clamp(value.remainingPercent), used: clamp(value.used), pending: value.pending === true, resetsAt: date(value.resetsAt) };
}

/**
 * The id stands in only for an undefined or null label; an empty text is kept. Other values are
 * turned into text.
 */
const label = (row: Fields) => (row.label === undefined || row.label === null ? String(row.id) : String(row.label));

function pricingOf(value: unknown): UsageRecord['pricing'] {
  if (!isRecord(value) || !Array.isArray(value.models)) return null;
  // A model needs all three amounts, or it is left out of the price list. The same names then say
  // what is copied.
  const amounts = ['inputCached', 'inputUncached', 'output'];
  // Any basis but 'peak' reads as 'current', and an empty list of models still gives a result.
  return {
    basis: value.basis === 'peak' ? 'peak' : 'current',
    offPeak: value.offPeak === true,
    models: rows(value.models)
      .filter((row) => isText(row.id) && amounts.every((name) => isAmount(row[name])))
      .map((row) => ({ id: row.id, label: label(row), ...pick(row, isAmount, amounts) })),
  };
}

/**
 * Serves twice: a window of a model must have every one of these as an amount, and exactly these
 * are copied. A name added here therefore becomes required and drops windows that lack it.
 */
const MODEL_AMOUNTS = ['usdUsed', 'pendingUsd', 'usdAllowance', 'remainingSharedCredits', 'inputCachedTokens', 'inputUncachedTokens', 'outputTokens'];

/**
 * The two levels are filtered separately: a model whose windows all fail stays, with an empty
 * list. remainingCredits is not among the required amounts, so it is copied when valid and
 * otherwise absent.
 */
function modelUsageOf(value: unknown): Fields[] {
  return rows(value)
    .filter((row) => isText(row.id) && Array.isArray(row.windows))
    .map((row) => ({
      id: row.id,
      label: label(row),
      windows: rows(row.windows)
        .filter((item) => isText(item.id) && MODEL_AMOUNTS.every((name) => isAmount(item[name])))
        .map((item) => ({
          id: item.id,
          label: label(item),
          ...pick(item, isAmount, MODEL_AMOUNTS),
          independent: item.independent === true,
          ...pick(item, isAmount, ['remainingCredits']),
          kind: windowKind(item.kind),
          nextRecoveryAt: date(item.nextRecoveryAt),
          resetsAt: date(item.resetsAt),
        })),
    }));
}

function catalogOf(value: unknown): UsageRecord['catalog'] {
  if (!isRecord(value) || !Array.isArray(value.plans)) return null;
  // The price turns from cents to dollars, so 1999 becomes 19.99. An unreadable revision or top-up
  // price becomes 0.
  return {
    revision: asNumber(value.revision) ?? 0,
    plans: rows(value.plans)
      .filter((row) => isText(row.id) && isText(row.name) && isCount(row.priceCents) && isAmount(row.weeklyQuotaMultiple))
      .map((row) => ({
        id: row.id as string,
        name: row.name as string,
        price: (row.priceCents as number) / 100,
        weeklyQuotaMultiple: row.weeklyQuotaMultiple as number,
        topUpPriceCents: asNumber(row.topUpPriceCents) ?? 0,
      })),
  };
}

function availabilityOf(value: unknown): UsageRecord['availability'] {
  // Gives undefined and not null, because the caller spreads the field in only when there is
  // something to show.
  if (!isRecord(value) || !Array.isArray(value.blockedWindows) || !isText(value.message)) return undefined;
  const state = oneOf(value.state, ['blocked', 'limited', 'unknown']);
  if (!state) return undefined;
  // Names of unknown windows are dropped one by one, so the list may end up empty while the state
  // still says 'blocked'.
  const blockedWindows = value.blockedWindows.filter((item) => oneOf(item, ['weekly', 'session', 'monthly']));
  return { state, blockedWindows, message: value.message.slice(0, 600), canTopUp: value.canTopUp === true };
}

function planOf(value: unknown): UsageRecord['plan'] {
  if (!isRecord(value)) return null;
  // Missing names become empty text. renewsAt is passed on as any text, without the test that date
  // makes.
  return { id: String(value.id ?? ''), name: String(value.name ?? ''), renewsAt: isText(value.renewsAt) ? value.renewsAt : null };
}

/** Null when the answer is not an object. */
export function normalise(answer: unknown): UsageRecord | null {
  if (!isRecord(answer)) return null;
  // A plain answer has to say null for boost and topUp outright; when either field is absent the
  // comparison with undefined fails and the answer is read in full. Plain leaves out dollar
  // amounts, boost, prices, use by model and the catalogue.
  const plain = answer.quotaVersion === 2 && answer.weeklyOnly === false && answer.boost === null && answer.topUp === null;
  const availability = availabilityOf(answer.availability);
  // Passed on below only when it begins with SITE and a slash. The slash matters: without it a
  // longer host name that starts with the same letters would match as well.
  const payment = isRecord(answer.paymentIssue) ? answer.paymentIssue.url : null;
  // Each part is read by itself, so a malformed one does not cost the others. A top-up needs a
  // price above zero, and its address is built from SITE and not taken from the answer. Features
  // are limited to 64 names of lower-case letters, digits and underscores.
  return {
    windows: windowsOf(answer, plain),
    notices: noticesOf(answer.notices),
    images: normaliseImages(answer.images),
    allowance: allowanceOf(answer.allowance),
    split: splitOf(answer.split),
    topUpDaily: Array.isArray(answer.topUpDaily)
      ? rows(answer.topUpDaily)
          .filter((row) => isText(row.day) && isNumber(row.percent))
          .slice(0, 62)
          .map((row) => ({ day: row.day as string, percent: Math.max(0, row.percent as number) }))
      : null,
    boost: plain ? null : boostOf(answer.boost),
    paymentIssue: isText(payment) && payment.startsWith(`${SITE}/`) ? { url: payment } : null,
    plan: planOf(answer.plan),
    serverTime: date(answer.serverTime),
    entitlementVersion: answer.entitlementVersion === 2 || answer.entitlementVersion === 3 ? answer.entitlementVersion : 1,
    quotaVersion: answer.quotaVersion === 2 ? 2 : 1,
    pricing: plain ? null : pricingOf(answer.pricing),
    modelUsage: plain ? [] : modelUsageOf(answer.modelUsage),
    catalog: plain ? null : catalogOf(answer.catalog),
    weeklyOnly: answer.weeklyOnly === true,
    topUp:
      isRecord(answer.topUp) && isCount(answer.topUp.priceCents) && answer.topUp.priceCents > 0
        ? { priceCents: answer.topUp.priceCents, url: `${SITE}${SITE_PATHS.billing}` }
        : null,
    ...(availability && { availability }),
    features: (Array.isArray(answer.features) ? answer.features : []).filter((item) => isText(item) && /^[a-z0-9_]{1,64}$/.test(item)).slice(0, 64),
    github: isRecord(answer.github) && isText(answer.github.login) ? { login: answer.github.login } : null,
  };
}
