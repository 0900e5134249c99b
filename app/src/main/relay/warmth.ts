/**
 * Keeps the connection to the service open between the answers of a job: to make it anew costs several round trips, and
 * the person waits for the first word that long.
 */

/** The service may close an idle connection this long before the time it names. */
export const MARGIN_MS = 1000;
const JOB_MS = 60_000;
const USUAL_MS = 30_000;

export interface Warmth {
  /** A request is on its way, or will be in a moment. */
  wake(): void;
  /** An answer has ended; its headers say how long the connection may rest. */
  rest(keepAlive: string | null): void;
  stop(): void;
}

/** `knock` sends the smallest request there is and gives its answer's `keep-alive` header. */
export function createWarmth(knock: () => Promise<string | null>): Warmth {
  let timer: NodeJS.Timeout | undefined;
  let until = 0;

  function schedule(keepAlive: string | null): void {
    clearTimeout(timer);
    const named = Number(/timeout=(\d+)/.exec(keepAlive ?? '')?.[1]) * 1000;
    const pause = Math.max(0, (named || USUAL_MS) - MARGIN_MS) * 0.75;
    timer = setTimeout(() => void again(), pause).unref();
  }

  async function again(): Promise<void> {
    timer = undefined;
    if (Date.now() > until) return;
    // Out of reach: the next request will say so.
    const keepAlive = await knock().catch(() => undefined);
    if (keepAlive !== undefined && !timer) schedule(keepAlive);
  }

  return {
    wake() {
      const cold = Date.now() > until;
      until = Date.now() + JOB_MS;
      if (cold) void again();
    },
    rest(keepAlive) {
      until = Date.now() + JOB_MS;
      schedule(keepAlive);
    },
    stop() {
      until = 0;
      clearTimeout(timer);
    },
  };
}
