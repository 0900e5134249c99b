/** Turns what the gateway refuses into the sentences, codes and actions that the engine and the window know. */
import { RELAY_SENTENCES } from '@agent-vantle/contract';

export type RelayAction = 'billing' | 'upgrade' | 'consent' | 'support' | 'sign-in' | 'compact';

export interface Refusal {
  status: number;
  code: string;
  message: string;
  /** Set when only the person can change the outcome; such a refusal is not worth a retry. */
  action?: RelayAction;
}

/** The status says whether a retry can help: 429 and 5xx can, all others can't. */
const REFUSALS = new Map<string, Omit<Refusal, 'code'>>([
  ['weekly_quota_exceeded', { status: 402, message: RELAY_SENTENCES.allowance, action: 'billing' }],
  ['trial_quota_exceeded', { status: 402, message: RELAY_SENTENCES.trial, action: 'billing' }],
  ['boost_monthly_quota_exceeded', { status: 402, message: RELAY_SENTENCES.boost, action: 'billing' }],
  ['model_not_permitted', { status: 403, message: RELAY_SENTENCES.model, action: 'upgrade' }],
  ['premium_consent_required', { status: 403, message: RELAY_SENTENCES.premium, action: 'consent' }],
  ['account_suspended', { status: 403, message: RELAY_SENTENCES.suspended, action: 'support' }],
  ['invalid_api_key', { status: 401, message: RELAY_SENTENCES.signIn, action: 'sign-in' }],
  ['request_size_exceeded', { status: 413, message: RELAY_SENTENCES.tooLarge, action: 'compact' }],
  ['context_length_exceeded', { status: 400, message: RELAY_SENTENCES.contextLength }],
  ['request_incomplete', { status: 400, message: RELAY_SENTENCES.incomplete }],
  ['rate_limited', { status: 429, message: RELAY_SENTENCES.busy }],
  ['gateway_error', { status: 502, message: RELAY_SENTENCES.temporary }],
  ['gateway_unreachable', { status: 503, message: RELAY_SENTENCES.temporary }],
  ['request_refused', { status: 400, message: RELAY_SENTENCES.refused }],
]);

const BY_STATUS: Record<number, string> = {
  401: 'invalid_api_key',
  402: 'weekly_quota_exceeded',
  408: 'gateway_error',
  413: 'request_size_exceeded',
  429: 'rate_limited',
};

export function refusal(code: string): Refusal {
  const known = REFUSALS.get(code) ? code : 'request_refused';
  return { code: known, ...REFUSALS.get(known)! };
}

/** A gateway's refusal by its code, else by its status. */
export function refusalOf(status: number, body: unknown): Refusal {
  const { code, message } = (body as { error?: { code?: unknown; message?: unknown } } | null)?.error ?? {};
  // A model that the person has connected to the gateway: only its own words say what to mend.
  if (code === 'own_model' && typeof message === 'string') return { status, code, message };
  if (typeof code === 'string' && REFUSALS.has(code)) return refusal(code);
  return refusal(BY_STATUS[status] ?? (status >= 500 ? 'gateway_error' : 'request_refused'));
}

export function errorBody({ status, code, message, action }: Refusal): string {
  return JSON.stringify({ error: { message, type: code, code, status, ...(action && { action }) } });
}
