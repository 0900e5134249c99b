/**
 * The engine reaches a signed-in service through here. It knows only this computer's address and a token of this run;
 * the service's own token is added on the way.
 */

import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { requestBody } from '../../http-body';
import { isService, SERVICES } from '../services';
import { safeEqual } from './flow';
import { answerPlainly } from './pages';

export interface OAuthProxyRow {
  url: string;
  headers: { Authorization: string };
}

export interface ProxyOptions {
  /** The service's access token; renewed when `refused` is the one at hand. */
  accessToken(id: string, refused?: string): Promise<string>;
  request: typeof fetch;
  /** The service no longer accepts the sign-in, or accepts it again. */
  noteRefused(id: string): void;
  noteAccepted(id: string): void;
}

const LARGEST_BODY = 20 * 1024 * 1024;
const PATH = '/mcp/';
/**
 * Lists of what may pass, so other headers stop here: the engine's own Authorization never reaches
 * the service, and a service's cookies never reach the engine.
 */
const TO_SERVICE = ['content-type', 'accept', 'mcp-protocol-version', 'mcp-session-id', 'last-event-id'];
const TO_ENGINE = ['content-type', 'mcp-session-id', 'mcp-protocol-version', 'retry-after'];

export function createProxy({ accessToken, request: send, noteRefused, noteAccepted }: ProxyOptions) {
  const token = randomBytes(32).toString('base64url');
  // One controller per request in progress, grouped by service, so `abort` can end those of one
  // service.
  const underWay = new Map<string, Set<AbortController>>();

  // Sends the request, and after a 401 once more with another token; a second 401 is returned as
  // it is. The body is a Buffer and not a stream because it may have to be sent twice.
  async function ask(id: string, request: IncomingMessage, body: Buffer<ArrayBuffer>, signal: AbortSignal): Promise<Response> {
    const kept = Object.fromEntries(TO_SERVICE.flatMap((name) => (request.headers[name] ? [[name, String(request.headers[name])]] : [])));
    const method = request.method!;
    const once = (accepted: string) => {
      // Getting a token can take a while, and the service may have been disconnected meanwhile.
      if (signal.aborted) throw new Error('Plugin disconnected.');
      const headers = { ...kept, Authorization: `Bearer ${accepted}` };
      // A redirect fails the request, so the service's token isn't carried to another address. The
      // body goes along only with POST, since fetch refuses one on GET.
      return send(SERVICES[id]!, { method, headers, redirect: 'error', signal, ...(method === 'POST' && { body }) });
    };
    const first = await accessToken(id);
    const answer = await once(first);
    if (answer.status !== 401) return answer;
    await answer.body?.cancel();
    return once(await accessToken(id, first));
  }

  async function forward(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const id = url.pathname.slice(PATH.length);
    // The raw address is searched for `?` because a bare one at the end leaves `url.search` empty.
    if (!url.pathname.startsWith(PATH) || !isService(id) || request.url?.includes('?')) return answerPlainly(response, 404, 'Not found.');
    if (!safeEqual(request.headers.authorization ?? '', `Bearer ${token}`)) return answerPlainly(response, 401, 'Unauthorized.');
    if (!['POST', 'GET', 'DELETE'].includes(request.method!)) return answerPlainly(response, 405, 'Method not allowed.');
    const body = await requestBody(request, LARGEST_BODY);
    if (!body) return answerPlainly(response, 413, 'Request too large.');

    const ending = new AbortController();
    const group = underWay.get(id) ?? new Set();
    underWay.set(id, group.add(ending));
    // `close` comes after a finished response as well as when the engine hangs up, so the
    // controller is removed either way and a request still running is ended.
    response.once('close', () => {
      ending.abort();
      group.delete(ending);
    });
    try {
      const answer = await ask(id, request, body, ending.signal);
      // A 401 here has already survived the second attempt. Statuses such as 404 or 500 say
      // nothing about the sign-in and leave it as noted.
      if (answer.status === 401 || answer.status === 403) noteRefused(id);
      else if (answer.ok) noteAccepted(id);
      const headers = TO_ENGINE.flatMap((name) => (answer.headers.has(name) ? [[name, answer.headers.get(name)!]] : []));
      response.writeHead(answer.status, { 'Cache-Control': 'no-store', ...Object.fromEntries(headers) });
      // An event stream may be silent for long; its headers tell the engine that it stands.
      response.flushHeaders();
      if (answer.body) await pipeline(Readable.fromWeb(answer.body as import('node:stream/web').ReadableStream), response);
      else response.end();
    } catch (error) {
      // The start of the message is what marks an ended sign-in, so the errors meant to report one
      // have to keep that wording. Once headers are out the status can't change, and cutting the
      // connection is the way left to show failure.
      if ((error as Error).message.startsWith('Sign in')) noteRefused(id);
      if (response.headersSent) response.destroy();
      else answerPlainly(response, 502, 'Plugin authorization or connection failed. Reconnect from Plugins.');
    }
  }

  return {
    forward,
    row: (base: string, id: string): OAuthProxyRow => ({ url: `${base}${PATH}${id}`, headers: { Authorization: `Bearer ${token}` } }),
    /** Ends the requests of one service, or all. */
    abort(id?: string): void {
      for (const [service, group] of underWay) if (id === undefined || service === id) for (const ending of group) ending.abort();
    },
  };
}
