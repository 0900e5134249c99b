/** Puts the many forms in which endpoints report errors into one sentence for the person who connected them. */
import type { OwnModel } from './forward';

export interface OwnFailure {
  status: number;
  code: string;
  message: string;
}

export const TOO_LONG = /context.{0,20}(length|window|size)|maximum (context|prompt)|(prompt|input) is too long|too many tokens/i;
const NO_CREDIT = /insufficient_quota|insufficient (balance|credit|funds)|exceeded your current quota|billing/i;

type Report = Record<string, unknown>;
const record = (value: unknown): Report => (typeof value === 'object' && value ? (value as Report) : {});

function parsed(text: string): unknown {
  try {
    const value = JSON.parse(text);
    return Array.isArray(value) ? value[0] : value;
  } catch {
    // Plain text, or a web page.
    return null;
  }
}

function wordsOf(text: string): string {
  const outer = record(parsed(text));
  const inner = record(outer.error);
  const details = Array.isArray(outer.detail) ? outer.detail.map((each) => record(each).msg).join('; ') : outer.detail;
  const said = [record(inner.metadata).raw, inner.message, outer.error, outer.message, details].find((each) => typeof each === 'string' && each.trim());
  if (said) return String(said).trim();
  return /^\s*</.test(text) ? 'it sent a web page' : text.trim();
}

export function explain({ urls, key, model }: OwnModel, status: number, words: string, advice = ''): OwnFailure {
  // A stand-in such as "x" is no secret.
  const safe = (key.length >= 8 ? words.replaceAll(key, '****') : words)
    .replace(/\s+/g, ' ')
    .slice(0, 400)
    .replace(/[.\s]+$/, '');
  const message = `Your own model ${model} at ${new URL(urls[0]!).host} did not answer: ${safe}.${advice && ` ${advice}`}`;
  return { status, code: 'own_model', message };
}

/** The refusals are about the model's own key and limits, not about the account here. */
export function refusalFrom(own: OwnModel, status: number, text: string): OwnFailure {
  const words = wordsOf(text) || (status < 300 ? 'it sent nothing' : `error ${status}`);
  if (status === 402 || NO_CREDIT.test(text)) return explain(own, 400, words, 'Check the credit of its account.');
  if (status === 429) return { ...explain(own, 429, words), code: 'rate_limited' };
  if (TOO_LONG.test(text)) return { ...explain(own, 400, words), code: 'context_length_exceeded' };
  if (status === 401 || status === 403) return explain(own, 400, words, 'Check AV_SERVICE_MODEL_KEY.');
  if (status < 400 || status === 404 || status === 405) return explain(own, 400, words, 'Check AV_SERVICE_MODEL_URL and AV_SERVICE_MODEL.');
  return explain(own, status >= 500 || status === 408 ? 502 : 400, words);
}

/** The error that came in place of a piece of the answer. */
export function failureIn(own: OwnModel, text: string): OwnFailure | null {
  const answer = record(parsed(text));
  if (!answer.error && answer.object !== 'error') return null;
  const error = record(answer.error);
  const status = [error.status, error.code, answer.code].map(Number).find((each) => each >= 400 && each < 600);
  return refusalFrom(own, status ?? 502, text);
}

/** Whatever holds no answer, though it was sent as one. */
export const failureOfWhole = (own: OwnModel, text: string) => failureIn(own, text) ?? (record(parsed(text)).choices ? null : refusalFrom(own, 200, text));
