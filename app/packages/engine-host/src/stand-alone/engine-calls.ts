/** Requests to the running engine. */

import { EngineHostError } from '../errors';
import type { EngineProcess } from '../launch';
import type { HostState } from './options';

/**
 * An entry that is null or undefined is left out of the address, so callers can pass optional
 * values straight through.
 */
export type Query = Record<string, string | null | undefined>;
/**
 * T is the caller's claim about the answer; nothing checks it at run time.
 */
export type Call = <T = unknown>(method: string, path: string, body?: unknown, query?: Query) => Promise<T>;

/** Places a call in a folder. */
export const inFolder = (folder?: string | null): Query => ({ 'location[directory]': folder });

export const sessionPath = (chat: string, rest = ''): string => `/api/session/${encodeURIComponent(chat)}${rest}`;

/**
 * Needs both the ready state and an engine. A stopped host gives 'not_started'; any other state,
 * or ready without an engine, gives 'engine_unavailable'.
 */
export function runningEngine({ health, engine }: HostState): EngineProcess {
  if (health.state === 'ready' && engine) return engine;
  throw new EngineHostError(health.state === 'stopped' ? 'not_started' : 'engine_unavailable', 'The Agent Vantle engine is not running.');
}

/**
 * An empty string is kept, null and undefined are not: { directory: undefined, limit: '200' }
 * gives ?limit=200.
 */
export function addressOf(base: string, path: string, query: Query = {}): URL {
  const url = new URL(base + path);
  for (const [name, value] of Object.entries(query)) if (value !== null && value !== undefined) url.searchParams.set(name, value);
  return url;
}

/**
 * Statuses outside this table become 'engine_error'.
 */
const CODES: Record<number, 'not_found' | 'invalid_argument'> = { 404: 'not_found', 400: 'invalid_argument' };

export function createCall(state: HostState): Call {
  return async <T>(method: string, path: string, body?: unknown, query?: Query) => {
    // Looked up at each call, so a later engine's port and password are picked up without making a
    // new Call.
    const { url, headers } = runningEngine(state);
    const content = body === undefined ? {} : { body: JSON.stringify(body) };
    const response = await fetch(addressOf(url, path, query), {
      method,
      headers: { ...headers, ...(body !== undefined && { 'content-type': 'application/json' }) },
      ...content,
    }).catch(() => {
      throw new EngineHostError('engine_unavailable', 'The Agent Vantle engine did not answer.');
    });
    // Read as text first because an empty body is not valid JSON; it becomes null below.
    const text = await response.text();
    if (!response.ok) throw new EngineHostError(CODES[response.status] ?? 'engine_error', `Engine request failed (${response.status}).`);
    const answer = text ? JSON.parse(text) : null;
    // Unwraps an envelope: { data: [1] } gives [1], while an answer without a data key is returned
    // whole.
    return (answer !== null && typeof answer === 'object' && 'data' in answer ? answer.data : answer) as T;
  };
}
