/** What the agent neither reads nor types: passwords and the numbers of payment cards. */

const SECRET_PURPOSE = /password|one-time-code|cc-(?:number|csc|exp)/;
const SECRET_NAME = /pass(?:word|wd|code|phrase)|\bpwd\b|passwort|mot.?de.?passe|card.?(?:num|no\b)|cc.?num|\bcv[cv]2?\b|\bcsc\b|security.?code/i;

export function isSecret(field: Element): boolean {
  if (field instanceof HTMLInputElement && field.type === 'password') return true;
  if (!(field instanceof HTMLInputElement) && !(field instanceof HTMLTextAreaElement)) return false;
  if (SECRET_PURPOSE.test(field.autocomplete)) return true;
  return [field.name, field.id, field.placeholder, field.getAttribute('aria-label')].some((name) => name && SECRET_NAME.test(name));
}

/** The check digit that card numbers carry. */
function isCardNumber(digits: string): boolean {
  const sum = [...digits].reverse().reduce((total, digit, place) => {
    const value = Number(digit) * (place % 2 ? 2 : 1);
    return total + (value > 9 ? value - 9 : value);
  }, 0);
  return /^[2-6]/.test(digits) && sum % 10 === 0;
}

const DIGITS = /(?<![\d.])\d(?:[ -]?\d){12,18}(?![\d.]*\d)/g;

export const withoutCards = (text: string): string =>
  text.replace(DIGITS, (number) => {
    const digits = number.replace(/\D/g, '');
    return isCardNumber(digits) ? `•••• ${digits.slice(-4)}` : number;
  });
