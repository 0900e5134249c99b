import type { WireError } from '@agent-vantle/contract/wire';

/** A model call that did not come to its end. */
export class ModelFailure extends Error {
  constructor(
    readonly error: WireError,
    /** `again`: worth another try; `compact`: the conversation is too large; `stop`: the person has to act. */
    readonly remedy: 'again' | 'compact' | 'stop',
    /** The wait that the service asks for, in ms. */
    readonly retryAfter?: number,
  ) {
    super(error.message);
    this.name = 'ModelFailure';
  }
}

const TOO_LARGE =
  /context[ _-]?(length|window|size)|maximum (context|prompt)|too many tokens|(prompt|input) is too long|exceeds? the (maximum|max) |request_size_exceeded/i;
const ACCOUNT = /quota|permitted|consent|suspended|api_key|billing|payment/i;

const kind = (...candidates: unknown[]) => candidates.find((each): each is string => typeof each === 'string' && /^[A-Za-z][\w.-]{0,63}$/.test(each));

/** Reads the service's error. Its sentence is passed on word for word: the window knows some of them. */
export function failureFrom(body: unknown, answered?: number, retryAfter?: string): ModelFailure {
  const outer = (typeof body === 'object' && body ? body : {}) as Record<string, unknown>;
  const inner = (typeof outer.error === 'object' && outer.error ? outer.error : outer) as Record<string, unknown>;
  const text = [inner.message, outer.message, outer.error, outer.detail].find((each): each is string => typeof each === 'string' && each.trim() !== '');
  // An error within an answer that began well names its status itself.
  const status = answered ?? [inner.status, inner.code].map(Number).find((each) => each >= 400 && each < 600);
  const type = kind(inner.code, inner.type) ?? 'model_error';
  const message = text ?? (status ? `The model service answered with an error (${status}).` : 'The model service reported an error.');
  const error: WireError = { type, message, ...(status ? { status } : {}) };
  // "Too many tokens" a minute is no matter of length.
  if (status !== 429 && (TOO_LARGE.test(type) || TOO_LARGE.test(message))) return new ModelFailure(error, 'compact');
  const action = inner.action ?? outer.action;
  if (ACCOUNT.test(type) || (action && action !== 'retry')) return new ModelFailure(error, 'stop');
  const passing = status === undefined || status === 408 || status === 409 || status === 429 || status >= 500;
  return new ModelFailure(error, passing ? 'again' : 'stop', waitFrom(retryAfter));
}

function waitFrom(header: string | undefined): number | undefined {
  if (!header) return undefined;
  const seconds = Number(header);
  const wait = Number.isFinite(seconds) ? seconds * 1000 : Date.parse(header) - Date.now();
  return Number.isFinite(wait) ? Math.max(0, wait) : undefined;
}

export const broken = (message: string, type = 'model_unavailable') => new ModelFailure({ type, message }, 'again');
