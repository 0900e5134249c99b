/** The usage page's figures, worked out from what the service reports. */
import type { AccountImages, AccountStatus, ModelRow } from '@agent-vantle/contract';
import { clampPercent, type UsageSegment } from '@agent-vantle/ui';
import { language, t } from '../i18n';

const DAY_MS = 86_400_000;
/** A smaller share would round to nothing beside the others. */
const SEEN_PERCENT = 0.05;

/** A calendar day of the service, which counts in UTC. */
export function utcDate(day: string, options: Intl.DateTimeFormatOptions): string {
  try {
    return new Intl.DateTimeFormat(language(), { ...options, timeZone: 'UTC' }).format(new Date(`${day}T00:00:00Z`));
  } catch {
    return day;
  }
}

export function inDays(time: string | number, now = Date.now()): string {
  const days = Math.ceil((new Date(time).getTime() - now) / DAY_MS);
  if (days <= 0) return t('today');
  return days === 1 ? t('in 1 day') : t('in {n} days', { n: days });
}

const total = (groups: readonly { percent: number }[]) => groups.reduce((sum, { percent }) => sum + percent, 0);

export function usageFigures(account: AccountStatus) {
  const { windows, allowance, split, availability, plan } = account;
  const period = windows.find(({ kind, id }) => kind === 'billing' || kind === 'trial' || id === 'monthly');
  const breakdown = period?.breakdown;
  const monthly = allowance?.monthly;
  const trial = (monthly ?? period)?.kind === 'trial';
  const ofPeriod = period && (Number.isFinite(period.availablePercent) ? period.availablePercent! : 100 - period.used);
  const left = monthly?.leftPercent ?? ofPeriod ?? null;
  const settled = breakdown ? total(breakdown.groups) : Math.max(0, 100 - (left ?? 100));

  const segments: UsageSegment[] = [];
  if (split) {
    const { web, desktop, cli, other } = split.surfaces;
    segments.push({ key: 'web', label: t('Web'), percent: web, tone: 1 });
    segments.push({ key: 'desktop', label: t('Desktop'), percent: desktop, tone: 2 });
    segments.push({ key: 'cli', label: t('CLI'), percent: cli, tone: 3 });
    if (other > SEEN_PERCENT) segments.push({ key: 'other', label: t('Other'), percent: other, tone: 4 });
  } else if (settled > 0) segments.push({ key: 'used', label: t('Used'), percent: settled, tone: 1 });
  const pending = breakdown?.pending?.percent ?? 0;
  if (pending > 0) segments.push({ key: 'pending', label: t('Reserved'), percent: pending, tone: 5 });

  return {
    left,
    trial,
    settled,
    segments,
    groups: breakdown?.groups ?? null,
    awaitsPayment: monthly?.awaitingPayment === true && !trial,
    resetsAt: (monthly ?? period)?.resetsAt ?? null,
    canTopUp: account.paid && plan?.id !== 'ultra' && availability?.canTopUp === true,
  };
}

interface ShareRow {
  key: string;
  label: string;
  percent: number;
  requests: number | null;
}

/** Each group's part of what was used. A model that the plan lacks has no part in its group's name. */
export function shareRows(groups: readonly { id: string; label: string; percent: number; requests?: number }[], settled: number, ultra?: ModelRow): ShareRow[] {
  const ultraLocked = ultra?.availability.available === false;
  return groups
    .filter(({ id, percent, requests }) => id !== 'images' || percent > 0 || (requests ?? 0) > 0)
    .map(({ id, label, percent, requests }) => ({
      key: id,
      label: t(ultraLocked ? label.replace(' & Ultra', '') : label),
      percent: (percent / settled) * 100,
      requests: requests ?? null,
    }));
}

/** The service may leave the limit out, or what remains. */
export function imageFigures(images: Partial<AccountImages>) {
  const whole = (value: number | undefined) => Math.max(0, value ?? 0);
  if (images.limit === undefined) return { limit: null, used: whole(images.used), remaining: images.remaining ?? null };
  const limit = whole(images.limit);
  const used = Math.min(limit, whole(images.used));
  return { limit, used, remaining: whole(images.remaining ?? limit - used), percent: clampPercent((used / limit) * 100) };
}
