/** Watches the account's allowance and says when it runs low. */
import type { AccountWindow, UsageAlert, UsageNotice } from '@agent-vantle/contract';
import type { Notifications } from './notifications';
import type { UsageAlerts } from './usage-alerts';

interface Usage {
  windows: AccountWindow[];
  notices: UsageNotice[];
  paymentIssue?: { url: string } | null;
  plan?: { renewsAt: string | null } | null;
}

export interface UsagePollOptions {
  key: () => string | null;
  fetchUsage: () => Promise<Usage | null>;
  alerts: UsageAlerts;
  notifications: Notifications;
  /** Says whether the window took the alert. */
  push: (alert: UsageAlert) => boolean;
  dashboard: string;
}

export function createUsagePoll({ key, fetchUsage, alerts, notifications, push, dashboard }: UsagePollOptions): () => Promise<void> {
  // Set while a poll runs; a call that arrives meanwhile returns at once and is not queued.
  let active = false;
  // Undefined at first, so that the first poll resets the alerts even when the key is null.
  let account: string | null | undefined;
  let paymentShownFor: string | null = null;

  async function poll(): Promise<void> {
    const secret = key();
    // Another account starts with clean levels; otherwise the old account's 90 would hide the new
    // one's 80.
    if (secret !== account) {
      alerts.reset();
      account = secret;
      paymentShownFor = null;
    }
    const usage = await fetchUsage();
    // No answer changes nothing: the levels stay, and the next answer is compared with the last
    // good one.
    if (!usage) return;
    // Where the service has words of its own for the month's threshold, those are the warning: one is enough.
    const told = new Set(usage.notices.map(({ threshold }) => threshold));
    for (const window of alerts.collect(usage.windows)) {
      // With the month at 85 and a notice for 80, only the notice is shown. Other windows are
      // announced regardless.
      if (window.id !== 'monthly' || !told.has(window.threshold)) notifications.usageWarning(window, dashboard);
    }
    const dock = alerts.dockNotice(usage.notices);
    if (dock) push({ id: dock.id, level: Number(dock.threshold) || 0, label: '', message: dock.message, severity: dock.level });
    if (usage.paymentIssue && paymentShownFor !== secret) {
      // Remembered only when the window took it, so a refused alert is tried again at the next
      // poll.
      if (push({ id: 'payment', level: 0, label: '', action: 'payment', url: usage.paymentIssue.url })) paymentShownFor = secret;
    }
    // Part of the key of a seen notice, so that the same id is told again in the next period. The
    // plan's renewal date stands in when the monthly window has no reset date.
    const period = usage.windows.find(({ id }) => id === 'monthly')?.resetsAt ?? usage.plan?.renewsAt ?? '';
    for (const notice of alerts.collectNotices(usage.notices, period)) notifications.usageNotice(notice, dashboard);
  }

  return async () => {
    if (active) return;
    active = true;
    try {
      await poll();
    } finally {
      // Also runs when the fetch fails; otherwise no later poll would start.
      active = false;
    }
  };
}
