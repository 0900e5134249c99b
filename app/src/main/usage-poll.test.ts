/*
 * Drives the usage poll with the real alerts and notifications over a fake account, window and
 * Notification class. A test puts an answer into account.usage, runs the poll, and compares the
 * system notifications in `shown` with what was sent to the window in `pushed`. Calling start
 * again stands for a restart of the application: levels and docked notices are gone, while `seen`
 * stays as the stored settings. The clock is the variable `now`, which a test moves by hand.
 */
import type { BrowserWindow } from 'electron';
import { beforeEach, expect, test } from 'vitest';
import { createNotifications, type NotifierOptions } from './notifications';
import { createUsageAlerts } from './usage-alerts';
import { createUsagePoll } from './usage-poll';

const DASHBOARD = 'https://site.test/dashboard';
/**
 * resetsAt serves as the period in the keys of seen notices, so another month makes an old notice
 * new.
 */
const monthly = (used: number, more = {}) => ({ id: 'monthly', label: 'Usage', used, resetsAt: 'March', ...more });
/**
 * The id follows from the threshold, so the same threshold gives the same notice again.
 */
const notice = (threshold: number) => ({ id: `n${threshold}`, level: 'warning', threshold, message: `${threshold} spent`, at: null });

let shown: string[];
let pushed: unknown[];
let opened: string[];
let clicks: (() => void)[];
let now: number;
let focused: boolean;
let seen: string[];
let account: { key: string | null; usage: object | null };

class Notification {
  static isSupported = () => true;
  constructor(private options: { title: string; body: string }) {}
  on(event: string, run: () => void) {
    // Click handlers are kept in the order of the notifications; clicks[0] belongs to the first.
    if (event === 'click') clicks.push(run);
  }
  show = () => shown.push(`${this.options.title}: ${this.options.body}`);
}

beforeEach(() => {
  [shown, pushed, opened, clicks, seen] = [[], [], [], [], []];
  now = 0;
  focused = true;
  account = { key: 'one', usage: null };
});

const window = {
  isDestroyed: () => false,
  isFocused: () => focused,
  isMinimized: () => false,
  show: () => {},
  focus: () => {},
  flashFrame: () => {},
  once: () => {},
  webContents: { send: (_channel: string, event: unknown) => pushed.push(event) },
} as unknown as BrowserWindow;

function notifier() {
  const made = createNotifications({
    Notification: Notification as unknown as NotifierOptions['Notification'],
    icon: '',
    openOutside: (url) => opened.push(url),
    now: () => now,
  });
  made.init({ getWindow: () => window, enabled: true });
  return made;
}

/** As the application starts: what was seen before is in the settings. */
function start() {
  return createUsagePoll({
    key: () => account.key,
    // Reads the account at each poll, so a test can change the answer without a new start.
    fetchUsage: async () => account.usage as never,
    alerts: createUsageAlerts({ readSeen: () => seen, writeSeen: (next) => (seen = next) }),
    notifications: notifier(),
    // push gives the new length, so the window always counts as having taken the alert.
    push: (alert) => pushed.push(alert) > 0,
    dashboard: DASHBOARD,
  });
}

test('a climbing allowance is announced at 80, 90 and 100 percent, and a click leads to the dashboard', async () => {
  const poll = start();
  // Step by step: 79 is below all levels, 80 announces 80, 85 adds nothing, 91 announces 90, 100
  // announces the limit and its repeat nothing. The fall to 20 clears the level, so 96 announces
  // 90 once more.
  for (const used of [79, 80, 85, 91, 100, 100, 20, 96]) {
    // Half a minute between polls keeps the gap between notifications from swallowing one.
    now += 30_000;
    account.usage = { windows: [monthly(used)], notices: [] };
    await poll();
  }
  expect(shown).toEqual([
    'Usage reached 80%: 80% of your allowance used.',
    'Usage reached 90%: 91% of your allowance used.',
    'Usage limit reached: Upgrade or wait for the window to reset to keep going.',
    'Usage reached 90%: 96% of your allowance used.',
  ]);
  clicks[0]();
  // The click opens the dashboard outside and sends nothing to the window.
  expect([opened, pushed]).toEqual([[DASHBOARD], []]);
});

test("the service's own notice comes once, also after a restart, and again in the next period", async () => {
  account.usage = { windows: [monthly(10)], notices: [notice(79.6)] };
  const poll = start();
  await poll();
  await poll();
  // Two polls but one push, because dockNotice remembers the id.
  expect(pushed).toEqual([{ id: 'n79.6', level: 79.6, label: '', message: '79.6 spent', severity: 'warning' }]);
  // The stored key for March is found again, so the restart shows no second notification.
  await start()();
  expect(shown).toEqual(['Monthly allowance 80% used: 79.6 spent']);
  // The id is the same, but April makes another key.
  account.usage = { windows: [monthly(10, { resetsAt: 'April' })], notices: [notice(79.6)] };
  await start()();
  expect(shown).toHaveLength(2);
});

test('a threshold that the service speaks of is announced in its words only, also after a restart', async () => {
  // At 85 the window reaches level 80, the threshold the notice speaks of, so the poll leaves out
  // its own monthly warning.
  account.usage = { windows: [monthly(85)], notices: [notice(80)] };
  await start()();
  await start()();
  expect(shown).toEqual(['Monthly allowance 80% used: 80 spent']);
  // Only the monthly window gives way to a notice; the weekly one at 82 is still announced.
  account.usage = { windows: [monthly(85), { id: 'weekly', label: 'Weekly', used: 82 }], notices: [notice(80)] };
  await start()();
  expect(shown.slice(1)).toEqual(['Weekly usage reached 80%: 82% of your weekly allowance used.']);
});

test('a failed payment is shown once for each account', async () => {
  account.usage = { windows: [], notices: [], paymentIssue: { url: 'https://site.test/pay' } };
  const poll = start();
  // The repeated poll for the first account is silent, and the change of key makes the alert due
  // again.
  for (const key of ['one', 'one', 'two']) {
    account.key = key;
    await poll();
  }
  const alert = { id: 'payment', level: 0, label: '', action: 'payment', url: 'https://site.test/pay' };
  expect(pushed).toEqual([alert, alert]);
});

test('notices keep a gap, and stay away while the person looks at the window', () => {
  const notifications = notifier();
  const finish = (at: number) => {
    now = at;
    return notifications.turnComplete(' '.repeat(3), 'ses_1');
  };
  // The window has the focus, so nothing is shown.
  expect(finish(0)).toBe(false);
  focused = false;
  // The gap runs from the last notification that was shown: 4000 is three seconds after 1000 and
  // refused, 5000 is four seconds after it and allowed.
  expect([finish(1000), finish(4000), finish(5000)]).toEqual([true, false, true]);
  // A reply of nothing but spaces gives way to a fixed sentence.
  expect(shown[0]).toBe('Agent Vantle finished: Your task is done.');
  clicks[0]();
  expect(pushed).toEqual([{ type: 'ui.open_session', sessionId: 'ses_1' }]);
  notifications.setEnabled(false);
  // Even a forced notification is held back once notifications are switched off.
  expect(notifications.notify('account', { title: 'a', body: 'b', force: true })).toBe(false);
});
