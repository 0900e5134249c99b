// What a page's failures are called outside of Chromium.

const ERROR_NUMBERS: Record<string, number> = {
  ERR_FAILED: -2,
  ERR_ABORTED: -3,
  ERR_FILE_NOT_FOUND: -6,
  ERR_BLOCKED_BY_CLIENT: -20,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
};

const CRASH_REASONS: Record<string, string> = { normal: 'clean-exit', abnormal: 'abnormal-exit', killed: 'killed', oom: 'oom' };

export const PAGE_GONE = "The page's process has ended.";

/**
 * Only four statuses have a name of their own; any other, such as 'crashed', reads 'crashed'.
 */
export const crashReason = (status: string) => CRASH_REASONS[status] ?? 'crashed';

/**
 * 'net::ERR_ABORTED' becomes code 'ERR_ABORTED' with errno -3. A code missing from the table keeps
 * its name but gets -2, the number of ERR_FAILED.
 */
export function loadError(text: string, url: string): Error & { code: string; errno: number } {
  const code = text.replace(/^net::/, '');
  const errno = ERROR_NUMBERS[code] ?? -2;
  return Object.assign(new Error(`${code} (${errno}) loading '${url}'`), { code, errno });
}
