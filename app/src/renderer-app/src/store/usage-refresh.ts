/** Keeps the allowance fresh: often while the agent works, now and then while the window is in front. */

export const USAGE_LIVE_MS = 20_000;
const FOCUS_GAP_MS = 10_000;

export const usageRefreshDue = (tick: number, working: boolean, focused: boolean): boolean => working || (focused && tick % 3 === 0);

export function startUsageRefresh(refresh: () => void, isWorking: () => boolean): () => void {
  let tick = 0;
  let lastFocus = Number.NEGATIVE_INFINITY;
  const timer = setInterval(() => {
    if (usageRefreshDue(++tick, isWorking(), document.hasFocus())) refresh();
  }, USAGE_LIVE_MS);
  window.addEventListener('focus', () => {
    if (Date.now() - lastFocus <= FOCUS_GAP_MS) return;
    lastFocus = Date.now();
    refresh();
  });
  return () => clearInterval(timer);
}
