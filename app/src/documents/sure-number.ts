/** Numbers that were written as texts. */

/** Digits in groups of three, with the sign that stands before the decimals. */
const ENGLISH = /^(?:\d+|[1-9]\d{0,2}(?:([,\s'’])\d{3})(?:\1\d{3})*)(?:\.(\d+))?$/;
const CONTINENTAL = /^(?:\d+|[1-9]\d{0,2}(?:([.\s'’])\d{3})(?:\1\d{3})*)(?:,(\d+))?$/;

/** The number when it can be only one: "12,5" is, but "1,250" is another one in each half of Europe. */
export function sureNumber(text: string): number | undefined {
  const [, sign = '', digits = ''] = /^([-+−]?)\s*\p{Sc}?\s*(\d[\d.,\s'’]*?)\s*[%\p{Sc}]?$/u.exec(text.trim()) ?? [];
  const read = [ENGLISH, CONTINENTAL].flatMap((form) => {
    const found = form.exec(digits);
    if (!found) return [];
    const decimals = found[2] ?? '';
    const whole = digits.slice(0, digits.length - (decimals ? decimals.length + 1 : 0)).replace(/\D/g, '');
    return [Number(`${/[-−]/.test(sign) ? '-' : ''}${whole}.${decimals || 0}`)];
  });
  return new Set(read).size === 1 ? read[0] : undefined;
}
