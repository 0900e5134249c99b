/** What looks like a key, a password or a token leaves its place in a log line. */
export const redact = (text: string): string =>
  text
    .replace(/\bav_(?:live|test)_\w{8,}/g, 'av_[redacted]')
    .replace(/\b[0-9a-f]{64}\b/g, '[redacted]')
    .replace(/((?:authorization|password|token|apikey|api_key)["'\s:=]+)[^\s"',}]+/gi, '$1[redacted]');
