/**
 * Masks secrets in anything that is logged or reported.
 * What arrives here can come from any program: each pattern looks at a bounded stretch, so that no text keeps the application busy.
 */

const MASK = '****';

const SECRET_NAME = '(?:api[_-]?key|access[_-]?key|private[_-]?key|secret|password|passwd|passphrase|token|credential)';
/** A value in quotes, in quotes of a JSON text inside another, or up to the next blank or mark. */
const VALUE = `(\\\\+")[^"\\\\]+|(")(?:[^"\\\\]|\\\\.)+|(')[^'\\r\\n]+|[^\\s"',;&}\\\\]{4,}`;

const NAMED = new RegExp(`(${SECRET_NAME}[\\w-]{0,40}["'\\\\]{0,4}[ \\t]{0,8}[:=][ \\t]{0,8})(${VALUE})`, 'gi');

/** Unquoted numbers behind "tokens" are counts, which a reader of the log wants to see. */
function maskNamed(whole: string, name: string, value: string, ...quotes: (string | undefined)[]): string {
  if (/^token/i.test(name) && /^\d+$/.test(value)) return whole;
  return `${name}${quotes.slice(0, 3).find(Boolean) ?? ''}${MASK}`;
}

const PATTERNS: [RegExp, string][] = [
  [/(authorization["'\\]{0,4}[ \t]{0,8}[:=][ \t]{0,8}\\?["']?)(?:[A-Za-z][\w-]{0,30}[ \t]+)?[^\s"',}\\]+/gi, `$1${MASK}`],
  [/(cookie["'\\]{0,4}[ \t]{0,8}:[ \t]{0,8}\\?["']?)[^"'\\\r\n]+/gi, `$1${MASK}`],
  [new RegExp(`((?:^|\\s)--?(?=[\\w-]{0,40}${SECRET_NAME})[\\w-]{1,80}[ \\t]+["']?)[^\\s"']+`, 'gi'), `$1${MASK}`],
  [/\b(bearer[ \t]{1,8})(?=[\w+/.=~-]{0,200}\d)[\w+/.=~-]{8,}/gi, `$1${MASK}`],
  [/(:\/\/[^\s/:@]{0,200}:)[^\s/@]{1,400}@/g, `$1${MASK}@`],
  // Keys that are known by their form.
  [/\bav_[A-Za-z0-9_-]{6,}/g, `av_${MASK}`],
  [/\b(sk[-_]|(?:pk|rk|gh[pousr]|github_pat|npm|hf)_|xox[abeprs]-|glpat-|AKIA|AIza)[A-Za-z0-9_-]{10,}/g, `$1${MASK}`],
  [/(?<![\w-])eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]*/g, MASK],
  [/-----BEGIN [A-Z ]{0,40}PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]{0,40}PRIVATE KEY-----|$)/g, MASK],
];

export function redact(text: string): string {
  return PATTERNS.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), text.replace(NAMED, maskNamed));
}
