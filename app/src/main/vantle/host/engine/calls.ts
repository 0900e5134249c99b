/** One HTTP request to the running engine; every failure becomes a sentence for the person. */
import { HOST_ERRORS } from '@agent-vantle/contract';
import { checkOwn } from '../chats/own-chats';
import { EngineHostError } from '../errors';
import type { HostState } from '../state';

export interface CallOptions {
  body?: unknown;
  query?: Record<string, string | undefined>;
  /** Infinite for work that is done all the same, however long it takes: a failure told in between would be untrue. */
  timeoutMs?: number;
  headers?: Record<string, string>;
  /** Also for a chat that belongs to another account. */
  anyAccount?: boolean;
}

export interface Calls {
  /** The parsed answer, or null for an empty one. */
  call<T = unknown>(method: string, path: string, options?: CallOptions): Promise<T>;
  /** As `call`, but of an answer wrapped in `data` only what is inside. */
  data<T = unknown>(method: string, path: string, options?: CallOptions): Promise<T>;
}

/** The query that places a call in a folder; without one the engine uses its default location. */
export function loc(folder?: string | null): Record<string, string> {
  return folder ? { 'location[directory]': folder } : {};
}

export const sessionPath = (chat: string, rest = ''): string => `/api/session/${encodeURIComponent(chat)}${rest}`;

const NOT_A_CHAT = new Set(['active', 'status']);
const ATTACHMENT_FAULT = /attachment|Prompt\.Base64|Image\.DecodeError|Image\.SizeError/i;

function chatIn(path: string): string | null {
  const segment = /^\/api\/session\/([^/?]+)/.exec(path)?.[1];
  return segment && !NOT_A_CHAT.has(segment) ? decodeURIComponent(segment) : null;
}

function failure(path: string, status: number, body: string): EngineHostError {
  if (status === 404) return new EngineHostError('not_found', HOST_ERRORS.gone);
  if (ATTACHMENT_FAULT.test(body)) return new EngineHostError('invalid_argument', HOST_ERRORS.attachment);
  if (status === 400) return new EngineHostError('invalid_argument', HOST_ERRORS.refused);
  if (status === 426) return new EngineHostError('engine_error', HOST_ERRORS.newer);
  if (status === 507) return new EngineHostError('engine_error', path.includes('/revert/') ? HOST_ERRORS.diskFull : HOST_ERRORS.noSpace);
  return new EngineHostError('engine_error', path.endsWith('/prompt') ? HOST_ERRORS.notSent : HOST_ERRORS.failed);
}

export function createCalls(state: HostState): Calls {
  async function call<T>(method: string, path: string, { body, query = {}, timeoutMs = 30_000, headers, anyAccount }: CallOptions = {}): Promise<T> {
    const chat = chatIn(path);
    if (chat && !anyAccount) checkOwn(state, chat);
    if (!state.engine) await state.comingBack?.catch(() => {});
    const { engine } = state;
    if (!engine) throw new EngineHostError('not_started', HOST_ERRORS.starting);

    const url = new URL(engine.url + path);
    for (const [name, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(name, value);

    let status: number;
    let text: string;
    try {
      const isPatient = timeoutMs === Number.POSITIVE_INFINITY;
      const send = isPatient ? (await import('../../../patient-client')).waitLong : fetch;
      const response = await send(url.href, {
        method,
        ...(!isPatient && { signal: AbortSignal.timeout(timeoutMs) }),
        headers: { ...engine.headers, ...headers, ...(body !== undefined && { 'content-type': 'application/json' }) },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      });
      status = response.status;
      text = await response.text();
    } catch {
      throw new EngineHostError('engine_unavailable', HOST_ERRORS.restarting);
    }

    if (status < 200 || status > 299) {
      const shown = path.replace(/ses_[A-Za-z0-9]+/, 'ses_…');
      state.log(`engine ${method} ${shown} ${status}: ${text.replace(/\s+/g, ' ').slice(0, 300)}`);
      throw failure(path, status, text);
    }
    if (!text) return null as T;
    try {
      return JSON.parse(text) as T;
    } catch {
      state.log(`engine ${method} ${path}: unreadable answer`);
      throw new EngineHostError('engine_error', HOST_ERRORS.failed);
    }
  }

  return {
    call,
    async data<T>(method: string, path: string, options?: CallOptions) {
      const answer = await call<unknown>(method, path, options);
      return (answer && typeof answer === 'object' && 'data' in answer ? answer.data : answer) as T;
    },
  };
}
