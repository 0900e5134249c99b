/**
 * Pictures with the person's account: searching them is free and open to the tool servers, which know only this address.
 * Making them costs something, so it also takes a key of its own, which opens nothing else. Web pages are let in nowhere.
 */

import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { requestBody } from '../http-body';
import { errorBody, refusal, refusalOf } from './refusals';

const PREFIX = '/av/media/';
const KEY_HEADER = 'x-av-media-key';
const BODY_LIMIT = 64 * 1024;

/**
 * The list of what can be called: a name missing here gets a 404 and does not reach the service.
 * Each name is also the last part of the service's path, and ms limits the whole call, reading the
 * answer included.
 */
const CALLS: Record<string, { method: 'GET' | 'POST'; keyed?: true; ms: number }> = {
  search: { method: 'GET', ms: 25_000 },
  select: { method: 'POST', ms: 10_000 },
  quota: { method: 'GET', keyed: true, ms: 10_000 },
  generate: { method: 'POST', keyed: true, ms: 180_000 },
};

export function createMediaCalls(options: {
  /** Of the service's gateway. */
  origin: string;
  /**
   * An empty string means that no usable account is there.
   */
  key(): string;
  headersFor(address: string, headers: Record<string, string>): Record<string, string>;
  send: typeof fetch;
}) {
  const { origin, key, headersFor, send } = options;
  const mediaKey = randomBytes(24).toString('base64url');

  // The host must be the literal address and port, so a host name that merely resolves to this
  // machine is turned away. Browsers add Origin or Sec-Fetch-Site to requests from pages, and the
  // presence of either is enough to refuse.
  const mayAsk = ({ headers, socket }: IncomingMessage) =>
    headers.host === `127.0.0.1:${socket.localPort}` && headers.origin === undefined && headers['sec-fetch-site'] === undefined;

  // The key is plain ASCII, so its length in characters equals its length in bytes, and
  // timingSafeEqual() gets buffers of equal size.
  const hasKey = ({ headers }: IncomingMessage) => {
    const given = Buffer.from(String(headers[KEY_HEADER] ?? ''));
    return given.length === mediaKey.length && timingSafeEqual(given, Buffer.from(mediaKey));
  };

  return {
    mediaKey,
    // Claims everything below the prefix, so unknown names there are answered here and not by the
    // relay's token check.
    accepts: ({ url = '' }: IncomingMessage) => url.startsWith(PREFIX),

    // Checks run from caller to call to account to body, and the first that fails answers. A web
    // page therefore gets 403 even for a name that doesn't exist.
    async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
      const say = (status: number, body: string) => void response.writeHead(status, { 'content-type': 'application/json' }).end(body);
      // '/av/media/search?q=a+b' gives the path 'search' and the query 'q=a+b', which is passed on
      // as it was written.
      const [path = '', query] = (request.url ?? '').slice(PREFIX.length).split('?', 2);
      // Object.hasOwn() keeps names such as 'constructor', which every object inherits, from being
      // taken for a call.
      const call = Object.hasOwn(CALLS, path) ? CALLS[path]! : null;
      if (!mayAsk(request) || (call?.keyed && !hasKey(request))) return say(403, errorBody({ ...refusal('request_refused'), status: 403 }));
      if (!call || request.method !== call.method) return say(404, errorBody({ ...refusal('request_refused'), status: 404 }));
      const account = key();
      if (!account) return say(401, errorBody(refusal('invalid_api_key')));
      // Undefined stands for a call without a body, null for a body over the limit, so the next
      // line must compare with null exactly.
      const body = call.method === 'POST' ? await requestBody(request, BODY_LIMIT) : undefined;
      if (body === null) return say(413, errorBody(refusal('request_size_exceeded')));

      const target = `${origin}/v1/media/${path}${query ? `?${query}` : ''}`;
      const headers = { authorization: `Bearer ${account}`, accept: 'application/json', ...(body !== undefined && { 'content-type': 'application/json' }) };
      const answer = await send(target, {
        method: call.method,
        headers: headersFor(target, headers),
        body,
        redirect: 'error',
        signal: AbortSignal.timeout(call.ms),
      }).catch(() => null);
      if (!answer) return say(502, errorBody(refusal('gateway_unreachable')));
      const text = await answer.text();
      if (answer.ok) return say(200, text);
      let refused: unknown = null;
      try {
        refused = JSON.parse(text);
      } catch {
        // Without a readable body the status alone decides.
      }
      // The service's own sentence about pictures says more than any of the relay's about models.
      const { code, message } = (refused as { error?: { code?: unknown; message?: unknown } } | null)?.error ?? {};
      // Only a code that starts with 'media_' lets the service's own message through, cut to 500
      // characters. Other refusals get the relay's sentences.
      const own = typeof code === 'string' && code.startsWith('media_') && typeof message === 'string';
      say(answer.status, errorBody(own ? { status: answer.status, code, message: message.slice(0, 500) } : refusalOf(answer.status, refused)));
    },
  };
}
