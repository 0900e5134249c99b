/** When an allowance runs low: the next plan, or a top-up for those who have the largest. */
import type { AccountStatus } from '@agent-vantle/contract';
import { PLANS } from '../providers';
import { pressureWindow, type UsageRecord } from '../usage';

const THRESHOLD = 75;

export interface PlanNotice {
  /** The window that runs low. */
  reason: string;
  title: string;
  body: string;
  cta: { label: string; url: string };
}

interface OfferedPlan {
  id: string;
  name: string;
  price: number;
  weeklyQuotaMultiple?: number;
}

/**
 * Without a stated multiple the price serves as the measure of size.
 */
const sizeOf = ({ weeklyQuotaMultiple, price }: OfferedPlan) => weeklyQuotaMultiple ?? price;

export function planNotice(status: AccountStatus | null, site: string): PlanNotice | null {
  // A stale or unknown status gives no notice, since its percentages may no longer hold.
  if (!status?.signedIn || status.stale || status.availability?.state === 'unknown') return null;
  const { quotaVersion, weeklyOnly, boost, topUp, catalog } = status as AccountStatus & Partial<UsageRecord>;
  // A plain monthly allowance is explained on the usage page.
  if (quotaVersion === 2 && weeklyOnly === false && !boost && !topUp) return null;
  const window = pressureWindow(status, THRESHOLD);
  if (!window) return null;

  const used = Math.round(window.used);
  const name = window.label || window.id;
  // An empty catalog falls back to the built-in plans, so plans[0] exists for somebody without a
  // plan as long as that list isn't empty.
  const plans: OfferedPlan[] = catalog?.plans.length ? catalog.plans : PLANS;
  const current = plans.find(({ id }) => id === status.plan?.id);
  // Takes the first dearer plan in list order, not the cheapest dearer one, so the list has to run
  // from cheap to expensive.
  const next = current ? plans.find(({ price }) => price > current.price) : plans[0];
  if (!next) {
    return {
      reason: window.id,
      title: `${name} allowance is running low`,
      body: `${used}% used. Top up to keep going without waiting for the reset.`,
      cta: { label: 'Top up', url: `${site}/dashboard/billing?topup=1` },
    };
  }
  // Without a known current plan the base is half of the offered one, which makes the ratio 2.
  const base = current ? sizeOf(current) : sizeOf(next) / 2;
  // Rounds to one decimal: sizes 29 and 12 give 2.416…, shown as 2.4. The lower limit of 0.01
  // prevents a division by zero.
  const ratio = Math.round((sizeOf(next) / Math.max(base, 0.01)) * 10) / 10;
  return {
    reason: window.id,
    title: `Running low on your ${name.toLowerCase()} allowance`,
    body: `${used}% used. ${next.name} is $${next.price}/month and roughly ${ratio}× the usage.`,
    cta: { label: 'Upgrade', url: `${site}/pricing` },
  };
}
