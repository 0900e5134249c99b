/** Small ways to say something in less room. */

/** At most `n` characters: the start and the end of a longer text, with its middle left out. */
export function shortenMiddle(text: string, n: number): string {
  if (text.length <= n) return text;
  return `${text.slice(0, Math.ceil((n - 1) / 2))}…${text.slice(text.length - Math.floor((n - 1) / 2))}`;
}

const CODE_FILES = /(?<![\w-])[\w-]+\.(?:py|js|ts|tsx|json|sh|mp4|png|jpe?g|webp|md|html?|css|txt|docx|pdf)\b/gi;
const PATHS = /(?<![\w.~-])(?:[A-Za-z]:)?[\\/]?(?:[\w.~-]+[\\/])+(?:[\w.~-]+)?/g;
const LONGEST_SENTENCE = 140;

/** The first sentence of an answer without code, paths and markup. */
export function firstSentence(text: string): string {
  const plain = text
    .replace(/```[\s\S]*?(?:```|$)|`[^`]*`/g, ' ')
    .replace(PATHS, ' ')
    .replace(CODE_FILES, ' ')
    .replace(/[*_#>|]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  const end = plain.search(/[.!?؟。](?:\s|$)/);
  if (end >= 0 && end < LONGEST_SENTENCE) return plain.slice(0, end + 1);
  if (plain.length <= LONGEST_SENTENCE) return plain;
  return `${plain.slice(0, LONGEST_SENTENCE - 1).replace(/\s+\S*$/, '')}…`;
}

const UNITS = [
  { below: 45, size: Number.POSITIVE_INFINITY, unit: 'second' },
  { below: 3600, size: 60, unit: 'minute' },
  { below: 86_400, size: 3600, unit: 'hour' },
  { below: Number.POSITIVE_INFINITY, size: 86_400, unit: 'day' },
] as const;

const formats = new Map<string, Intl.RelativeTimeFormat>();

function relativeFormat(language = ''): Intl.RelativeTimeFormat {
  const format = formats.get(language) ?? new Intl.RelativeTimeFormat(language || undefined, { numeric: 'auto' });
  formats.set(language, format);
  return format;
}

/** A time as words such as "2 minutes ago"; empty for no time. */
export function relativeTime(time: number, now: number = Date.now(), language?: string): string {
  if (!Number.isFinite(time) || time <= 0) return '';
  const seconds = Math.round((time - now) / 1000);
  const { size, unit } = UNITS.find(({ below }) => Math.abs(seconds) < below)!;
  try {
    return relativeFormat(language).format(Math.round(seconds / size) + 0, unit);
  } catch {
    return ''; // A language tag that the platform does not know
  }
}
