/** Masks secrets in anything that is logged or reported. */

const MASK = '****';

const PATTERNS: [RegExp, string][] = [
  // Values that announce themselves by their name, in headers, JSON, command lines and addresses.
  [/\b(authorization|proxy-authorization)(["']?\s*[:=]\s*["']?)(?:(bearer|basic)\s+)?[^\s"',}]+/gi, `$1$2${MASK}`],
  [/\b(bearer|basic)\s+[A-Za-z0-9+/_.=~-]{8,}/gi, `$1 ${MASK}`],
  [
    /\b([A-Za-z0-9_-]*(?:api[_-]?key|access[_-]?key|secret|password|passwd|token|credential)[A-Za-z0-9_-]*)(["']?\s*[:=]\s*["']?)(?!\*{4})[^\s"',;&}]{4,}/gi,
    `$1$2${MASK}`,
  ],
  [/(:\/\/[^\s/:@]+:)[^\s/@]+@/g, `$1${MASK}@`],
  // Keys that are known by their form.
  [/\bav_[A-Za-z0-9_-]{6,}/g, `av_${MASK}`],
  [/\b(sk|pk|rk|gh[pousr]|github_pat|xox[abprs]|glpat|npm)([-_])[A-Za-z0-9_-]{10,}/g, `$1$2${MASK}`],
  [/\beyJ[A-Za-z0-9_-]{8,}\.[A-Za-z0-9_-]{8,}\.[A-Za-z0-9_-]*/g, MASK],
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:-----END [A-Z ]*PRIVATE KEY-----|$)/g, MASK],
];

export function redact(text: string): string {
  return PATTERNS.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), text);
}
