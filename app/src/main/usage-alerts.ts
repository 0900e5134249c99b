/** Decides which usage warnings are new, so that each is given once. */
import type { AccountWindow, UsageNotice } from '@agent-vantle/contract';

/**
 * Highest first, because find takes the first level reached: 91 gives 90 and not 80.
 */
const THRESHOLDS = [100, 90, 80];
/**
 * Only the newest 40 keys are kept; the oldest fall out first.
 */
const SEEN_LIMIT = 40;

export interface UsageAlertsOptions {
  readSeen: () => unknown;
  writeSeen: (seen: string[]) => void;
}

export type UsageAlerts = ReturnType<typeof createUsageAlerts>;

export function createUsageAlerts({ readSeen, writeSeen }: UsageAlertsOptions) {
  let levels = new Map<string, number>();
  let docked = new Set<string>();
  // Null until the first collectNotices reads the stored list.
  let seen: string[] | null = null;

  /** The windows that reached a higher threshold since the last call. */
  function collect(windows: AccountWindow[]): (AccountWindow & { threshold: number })[] {
    const before = levels;
    // Built anew at each call, so a window that is missing or skipped this time counts from zero
    // the next time.
    levels = new Map();
    return windows.flatMap((window) => {
      const used = Number(window.used);
      if (!Number.isFinite(used) || window.extraActive === true) return [];
      const threshold = THRESHOLDS.find((level) => used >= level) ?? 0;
      levels.set(window.id, threshold);
      // Only a rise counts: 80 is new, 85 is not, 91 is new. After a fall to 20 the level is 0, so
      // 96 is announced as 90 again.
      return threshold > (before.get(window.id) ?? 0) ? [{ ...window, threshold }] : [];
    });
  }

  function collectNotices(notices: UsageNotice[], period = ''): UsageNotice[] {
    // The stored value may be of any shape: a single value becomes a list, and whatever is not
    // text is dropped.
    const stored = seen ?? [readSeen()].flat().filter((key): key is string => typeof key === 'string');
    const fresh = notices.filter(({ id, at }) => {
      const key = `${period}|${id}|${at ?? ''}`;
      // push gives the new length, which is above zero, so the key is noted and the notice passes
      // in one step. A duplicate within the same call is caught too.
      return id && !stored.includes(key) && stored.push(key) > 0;
    });
    seen = stored.slice(-SEEN_LIMIT);
    if (fresh.length > 0) writeSeen(seen);
    return fresh;
  }

  /** The notice that the window shows above the composer: the last one, once. */
  function dockNotice(notices: UsageNotice[]): UsageNotice | null {
    const last = notices.filter(({ id, message }) => id && typeof message === 'string').at(-1);
    if (!last || docked.has(last.id)) return null;
    docked.add(last.id);
    return last;
  }

  function reset(): void {
    levels = new Map();
    docked = new Set();
    // The next call reads the store again, so notices told before the reset stay told.
    seen = null;
  }

  return { collect, collectNotices, dockNotice, reset };
}
