/** What a panel shows as an error is also told to the main process, except that a file is gone, which is no fault. */
import { reportError } from '../error-reports';

const LONGEST_MESSAGE = 300;

export function reportPanelError(code: 'file_preview_failed' | 'app_preview_failed' | 'terminal_failed', message: string, detail: string): void {
  if (!/no longer exists/i.test(message)) reportError(message.slice(0, LONGEST_MESSAGE), detail, code);
}
