/** The service's endpoints through which the account's computers find each other. */
import type { RemoteDevice, SignalMessage } from '@agent-vantle/contract';
import { record } from '@agent-vantle/contract/reading';
import type { ClientIdentity } from '../client-identity';

/** How long the service may keep a request for messages open while there are none. */
const POLL_WAIT_S = 25;
/** While somebody watches, a key that counts no more is noticed within this time. */
const WATCHED_WAIT_S = 3;
const SLOW_MS = 15_000;

export interface Answer {
  /** 0 when nothing was asked, or nobody answered. */
  status: number;
  data: Record<string, unknown>;
}

interface Ask {
  query?: Record<string, string>;
  body?: object;
  signal?: AbortSignal;
}

const queryOf = (values: Record<string, string> = {}): string =>
  Object.entries(values)
    .map(([name, value], index) => `${index ? '&' : '?'}${name}=${encodeURIComponent(value)}`)
    .join('');

function parse(text: string): Record<string, unknown> {
  try {
    return record(JSON.parse(text));
  } catch {
    // Whatever it is, it holds nothing of what was asked for.
    return {};
  }
}

export interface ServiceOptions {
  site: string;
  identity: Pick<ClientIdentity, 'wrapFetch'>;
  getKey: () => string | null;
  agentId: string;
  fetch?: typeof fetch;
}

export type RemoteService = ReturnType<typeof createRemoteService>;

export function createRemoteService({ site, identity, getKey, agentId, fetch: plain = fetch }: ServiceOptions) {
  const request = identity.wrapFetch(plain);

  async function ask(method: string, path: string, { query, body, signal = AbortSignal.timeout(SLOW_MS) }: Ask = {}): Promise<Answer> {
    const key = getKey();
    if (!key) return { status: 0, data: {} };
    const headers = { authorization: `Bearer ${key}`, accept: 'application/json', ...(body && { 'content-type': 'application/json' }) };
    try {
      const response = await request(`${site}/api/remote${path}${queryOf(query)}`, { method, headers, signal, body: body && JSON.stringify(body) });
      const text = await response.text();
      return { status: response.status, data: response.ok ? parse(text) : {} };
    } catch {
      return { status: 0, data: {} };
    }
  }

  return {
    /** What others have sent to this computer; `hosting` tells them that it can be viewed. */
    async poll(hosting: Record<string, string>, cancelled: AbortSignal, watched = false): Promise<Answer> {
      const signal = AbortSignal.any([cancelled, AbortSignal.timeout(POLL_WAIT_S * 1000 + SLOW_MS)]);
      return ask('GET', '/signal', { query: { agentId, wait: String(watched ? WATCHED_WAIT_S : POLL_WAIT_S), ...hosting }, signal });
    },
    /** Whether the service has taken it. */
    async send(to: string, data: SignalMessage): Promise<boolean> {
      return (await ask('POST', '/signal', { body: { from: agentId, to, data } })).status === 200;
    },
    /** This computer can no longer be viewed. */
    leave: () => ask('DELETE', '/signal', { query: { agentId } }),
    async iceServers(): Promise<object[]> {
      const { iceServers } = (await ask('GET', '/turn')).data;
      return Array.isArray(iceServers) ? iceServers : [];
    },
    wake: (other: string) => ask('POST', '/wake', { body: { agentId: other } }),
    async devices(): Promise<RemoteDevice[]> {
      const { devices } = (await ask('GET', '/devices', { query: { agentId } })).data;
      return Array.isArray(devices) ? devices : [];
    },
  };
}
