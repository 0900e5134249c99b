/** Tells the main process of what went wrong in the page: sent and forgotten. */
import { host } from './bridge';
import { getState } from './store';

const MAX_DETAIL = 1500;

export function reportError(message: string, detail = '', code?: string): void {
  try {
    host()
      .engine.reportError({
        message: message || 'Renderer error',
        detail: detail.slice(0, MAX_DETAIL),
        sessionId: getState().activeId ?? '',
        ...(code && { code }),
      })
      .catch(() => {});
  } catch {
    // Without a bridge there is nobody to tell.
  }
}

export function installErrorReports(target: Pick<Window, 'addEventListener'> = window): void {
  target.addEventListener('error', ({ message, error }) => reportError(message, (error as Error | undefined)?.stack));
  target.addEventListener('unhandledrejection', ({ reason }) => {
    const { message, stack } = (reason ?? {}) as Partial<Error>;
    reportError(message ?? String(reason), stack);
  });
}
