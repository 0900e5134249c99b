import type { WireError } from '@agent-vantle/contract/wire';
import { ToolError } from '../tool';

export const INTERRUPTED: WireError = { type: 'interrupted', message: 'The turn was interrupted before this step finished.' };

/** Waits for work that may not heed the interruption itself; `grace` is the time it then has left to end well, in ms. */
export function orInterrupted<T>(work: Promise<T>, signal: AbortSignal, grace = 0): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => setTimeout(() => reject(new ToolError(INTERRUPTED.message, INTERRUPTED.type)), grace);
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop));
  });
}
