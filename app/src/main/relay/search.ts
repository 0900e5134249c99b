/** Web search with the person's account. The address holds a secret of its own that opens nothing else, since a tool server's environment can be read by every program of the person. */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { errorBody, refusal, refusalOf } from './refusals';

const PATH = '/v1/search';
const TIMEOUT_MS = 20_000;
/** The start of the engine waits for this. */
const PATIENCE_MS = 1500;

export interface RelaySearch {
  /** Takes `q` and answers { results: [{ title, url, content }] }. */
  url: string;
  /** False only where the service says that it has none. */
  available(): Promise<boolean>;
}

export function createSearch(options: {
  origin: string;
  key(): string;
  headersFor(address: string, headers: Record<string, string>): Record<string, string>;
  send: typeof fetch;
}) {
  const { origin, key, headersFor, send } = options;
  const target = `${origin}${PATH}`;
  const path = `/search/${randomBytes(24).toString('base64url')}`;

  return {
    path,
    accepts: ({ method, url }: IncomingMessage) => method === 'GET' && url?.split('?', 1)[0] === path,

    async available(): Promise<boolean> {
      // Without a key: a service that searches refuses, one that doesn't knows no such address.
      const answer = await send(target, { signal: AbortSignal.timeout(PATIENCE_MS) }).catch(() => null); // it may be there once this computer is online
      await answer?.body?.cancel();
      return answer?.status !== 404;
    },

    async answer({ url = '' }: IncomingMessage, response: ServerResponse): Promise<void> {
      const say = (status: number, body: string) => response.writeHead(status, { 'content-type': 'application/json' }).end(body);
      const account = key();
      if (!account) return void say(401, errorBody(refusal('invalid_api_key')));
      const headers = headersFor(target, { authorization: `Bearer ${account}`, accept: 'application/json' });
      const found = await send(`${target}?${url.split('?')[1] ?? ''}`, { headers, redirect: 'error', signal: AbortSignal.timeout(TIMEOUT_MS) }).catch(
        () => null,
      );
      if (!found) return void say(502, errorBody(refusal('gateway_error')));
      const text = await found.text();
      if (found.ok) return void say(200, text);
      let body: unknown = null;
      try {
        body = JSON.parse(text);
      } catch {
        // Without a readable body the status alone decides.
      }
      say(found.status, errorBody(refusalOf(found.status, body)));
    },
  };
}
