/** Short texts about an agent's steps that give nothing private away. */
import { redact } from '../../../redact';

/**
 * Tested against key names, never against values. The first group must be the whole key, so "pin"
 * counts and "spin" does not, while the longer words may end a key such as "userPassword".
 */
const SECRET_FIELD =
  /^(?:key|pin|cvc|cvv)$|(?:password|passwd|passphrase|secret|token|api[_-]?key|authorization|cookie|credentials?|private[_-]?key|card[_-]?number)$/i;
const CONTENT_FIELD = /^(?:content|contents|html|css|js|code|data|base64|bytes|body|text|source|patch|newString|oldString)$/i;
const LONGEST_CONTENT = 200;

const CARD = /(?<!\d)(?:\d[ -]?){12,18}\d(?!\d)/g;
const USER_FOLDER = /(\/Users\/|\/home\/|[A-Za-z]:\\+Users\\+)[^/\\\s"]+/g;

/**
 * Luhn check: from the right, each second digit is doubled, less 9 when that gives more than 9,
 * and the sum must divide by 10. 4111 1111 1111 1111 sums to 30 and passes.
 */
function isCard(text: string): boolean {
  const sum = [...text.replace(/\D/g, '')].reverse().reduce((total, digit, index) => {
    const value = Number(digit) * (index % 2 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return sum % 10 === 0;
}

function withoutContent(key: string, value: unknown): unknown {
  if (SECRET_FIELD.test(key)) return '[redacted]';
  return typeof value === 'string' && value.length > LONGEST_CONTENT && CONTENT_FIELD.test(key) ? `[${value.length} chars]` : value;
}

function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value, withoutContent) ?? '';
  } catch {
    return '';
  }
}

export function summary(value: unknown, cap: number): string {
  // Masking comes before the cut, because a card number cut in half would no longer match its
  // pattern.
  const text = redact(asText(value ?? ''))
    // The mask of the filter, which also takes what was masked before it.
    .replaceAll('"****"', '"[redacted]"')
    .replace(CARD, (digits) => (isCard(digits) ? '[card]' : digits))
    .replace(USER_FOLDER, '$1~')
    .replace(/\s+/g, ' ')
    .trim();
  // The ellipsis counts towards `cap`: with 10, nine characters stay.
  return text.length > cap ? `${text.slice(0, cap - 1)}…` : text;
}
