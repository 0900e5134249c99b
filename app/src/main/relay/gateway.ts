/**
 * The model relay: the engine talks to this loopback address with a token of its own, so the account key stays in
 * this process. Answers pass through as they arrive.
 */

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { ClientIdentity } from '../client-identity';
import { requestBody } from '../http-body';
import { createAnswerStream } from './answer-stream';
import { createMediaCalls } from './media';
import { errorBody, type Refusal, refusal, refusalOf } from './refusals';
import { createSearch, type RelaySearch } from './search';
import { tokensOf, type UsageEntry } from './usage-log';
import { createWarmth, MARGIN_MS } from './warmth';

/**
 * Serves twice: as the one path the relay accepts for chats and as the path added to the service's
 * origin. The match is exact, so the same path with a query string gets a 404.
 */
const CHAT_PATH = '/v1/chat/completions';
const BODY_LIMIT = 64 * 1024 * 1024;
/**
 * Counted in decoded characters and checked after each chunk, so the text may pass the limit by up
 * to one chunk before reading stops.
 */
const REFUSAL_LIMIT = 64 * 1024;
/** As long as the engine waits; a model may think for minutes before its first word. */
const SILENCE_MS = 600_000;
/** Where nobody answers a call, the person shall hear it within seconds. */
const CONNECT_MS = 5000;

/**
 * Both methods are asked anew for each request, so signing in or out takes effect without
 * restarting the relay. An empty key counts as signed out.
 */
export interface RelayAccount {
  apiKey(): string;
  /** Epoch milliseconds. */
  expiresAt(): number;
}

export interface RelayContract {
  /** This client as the gateway knows it: surface/version (platform; architecture). */
  client: string;
  /**
   * With null the request goes out without the task header.
   */
  taskState: { get(chat: string, purpose?: string): object | null };
  onTerminal(report: { code: string; action: string; chat: string | null }): void;
}

/**
 * A given fetchImpl replaces the relay's own HTTP client altogether, and with it the timeouts set
 * on that client's agent.
 */
export interface GatewayOptions {
  /** Origin of the service's model gateway. */
  origin: string;
  contract: RelayContract;
  clientIdentity?: Pick<ClientIdentity, 'headersFor' | 'noteResponseHeaders'>;
  fetchImpl?: typeof fetch;
  onUsage?(entry: UsageEntry): void;
}

export interface RelayHandle {
  origin: string;
  token: string;
  search: RelaySearch;
  /** Opens the picture calls that cost something, below `/av/media/`. */
  mediaKey: string;
  /** An answer will be asked for in a moment. */
  warm(): void;
  close(): Promise<void>;
}

/** What a request says about itself. */
interface Asked {
  accept: string | null;
  /** Absent for requests that belong to no chat. */
  chat: string | null;
  purpose: string | null;
}

/**
 * A repeated header that arrives as an array, and an empty one, both count as absent.
 */
function text(value: string | string[] | undefined): string | null {
  return typeof value === 'string' && value ? value : null;
}

function parse(body: string): unknown {
  try {
    return JSON.parse(body);
  } catch {
    // Whoever asked sees the same text and judges it.
    return null;
  }
}

/**
 * Leaving the loop early also cancels the rest of the body. JSON that was cut off by this fails to
 * parse and ends as null, so refusalOf() goes by the status.
 */
async function readRefusal(response: Response): Promise<unknown> {
  let body = '';
  const decoder = new TextDecoder();
  try {
    for await (const chunk of response.body ?? []) {
      body += decoder.decode(chunk, { stream: true });
      if (body.length > REFUSAL_LIMIT) break;
    }
    return JSON.parse(body);
  } catch {
    // Without a readable body the status alone decides.
    return null;
  }
}

/**
 * Starts listening before it returns, so the origin in the handle already holds the real port.
 * Token and media key are made anew on each call, and an earlier handle's values don't open a
 * later relay.
 */
export async function createGateway(account: RelayAccount, options: GatewayOptions): Promise<RelayHandle> {
  const { contract, clientIdentity } = options;
  const target = `${options.origin.replace(/\/$/, '')}${CHAT_PATH}`;
  const token = randomBytes(32).toString('base64url');
  // The whole header value is prepared once, so a request is compared with it byte by byte without
  // any parsing.
  const expected = Buffer.from(`Bearer ${token}`);
  const client = options.fetchImpl ? null : await import('../patient-client');
  const agent =
    client &&
    new client.Agent({
      headersTimeout: SILENCE_MS,
      bodyTimeout: SILENCE_MS,
      keepAliveTimeout: 60_000,
      keepAliveTimeoutThreshold: MARGIN_MS,
      connect: { timeout: CONNECT_MS },
    });
  // The dispatcher comes after the caller's init, so each request runs on the one agent and can
  // reuse its open connections.
  const send = options.fetchImpl ?? (((url: string, init: object) => client!.fetch(url, { ...init, dispatcher: agent! })) as unknown as typeof fetch);

  // Keeps a connection to the service open with a small request that carries no account key from
  // here. Its body has to be read to the end before the connection can be used again; the
  // keep-alive header goes back to the warmth logic.
  const warmth = createWarmth(async () => {
    // After HEAD this client closes the connection.
    const answer = await send(target, { method: 'OPTIONS', headers: clientIdentity?.headersFor(target) ?? {}, signal: AbortSignal.timeout(CONNECT_MS) });
    await answer.text();
    return answer.headers.get('keep-alive');
  });

  // Only refusals with an action reach the contract, because those need the person. A busy
  // gateway, for example, has none and goes to the engine alone.
  const report = ({ code, action }: Refusal, chat: string | null) => {
    if (action) contract.onTerminal({ code, action, chat });
  };

  // Works only while no headers have been sent, since it writes the status line. Once they are
  // out, breakOff() has to end the answer in another way.
  function refuse(response: ServerResponse, refused: Refusal, chat: string | null = null, headers: Record<string, string> = {}): void {
    report(refused, chat);
    response.writeHead(refused.status, { 'content-type': 'application/json', ...headers }).end(errorBody(refused));
  }

  // Builds the headers from scratch rather than copying the engine's, so the relay token does not
  // travel on. Chat, purpose and task are left out when absent, and the task is looked up only for
  // a request that names a chat.
  function headersOf({ accept, chat, purpose }: Asked, key: string): Record<string, string> {
    const task = chat && contract.taskState.get(chat, purpose ?? undefined);
    const headers = {
      authorization: `Bearer ${key}`,
      accept: accept ?? 'application/json',
      // A compressed stream would arrive in clumps.
      'accept-encoding': 'identity',
      'content-type': 'application/json',
      'x-agent-vantle-client': contract.client,
      ...(chat && { 'x-agent-vantle-session-id': chat }),
      ...(purpose && { 'x-agent-vantle-purpose': purpose }),
      ...(task && { 'x-agent-vantle-task': JSON.stringify(task) }),
    };
    return clientIdentity?.headersFor(target, headers) ?? headers;
  }

  // Has two ways: an answer that is not an event stream is read whole, sent and then parsed for
  // its usage; an event stream goes through createAnswerStream() chunk by chunk. An error while
  // reading rejects, and the server's handler then calls breakOff().
  async function passOn(
    answer: Response,
    response: ServerResponse,
    chat: string | null,
    gone: AbortSignal,
    onAnswer: (answer: unknown) => void,
  ): Promise<void> {
    const type = answer.headers.get('content-type') ?? 'application/json';
    if (!type.includes('text/event-stream')) {
      const body = await answer.text();
      response.setHeader('content-type', type).end(body);
      onAnswer(parse(body));
      return;
    }
    // Sends the headers at once, so the engine sees the answer begin before the first event is
    // there.
    response.setHeader('content-type', type).flushHeaders();
    const stream = createAnswerStream({ onAnswer, onRefusal: (refused) => report(refused, chat) });
    for await (const chunk of answer.body!) {
      const ready = stream.push(chunk);
      // A full socket buffer pauses reading from the service until the engine catches up. The
      // signal ends that pause when the engine hangs up, as 'drain' would then not come.
      if (ready.length && !response.write(ready)) await once(response, 'drain', { signal: gone });
    }
    response.end(stream.rest());
  }

  // Takes a chat request through its stages in a fixed order: read the body, check the account,
  // send, then refuse or pass on. The failures it knows are answered here; whatever else it throws
  // goes to breakOff().
  async function complete(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const started = performance.now();
    const gone = new AbortController();
    // An engine that hangs up thereby stops the request to the service too. 'close' also follows a
    // normal end, when the service's answer has already been read and aborting changes nothing.
    response.on('close', () => gone.abort());
    const { headers } = request;
    const asked = { accept: text(headers.accept), chat: text(headers['x-agent-vantle-session-id']), purpose: text(headers['x-agent-vantle-purpose']) };
    const { chat, purpose } = asked;
    const body = await requestBody(request, BODY_LIMIT);
    if (!body) return refuse(response, refusal('request_size_exceeded'), chat);
    // Read after the body has arrived, so a slow upload is judged by the account as it is when the
    // request goes out. An expiry equal to the current time already counts as expired.
    const key = account.apiKey();
    if (!key || account.expiresAt() <= Date.now()) return refuse(response, refusal('invalid_api_key'));

    let answer: Response;
    try {
      // With redirect set to 'error' the key does not follow a redirect to another address; the
      // fetch fails instead and ends in the catch below.
      answer = await send(target, { method: 'POST', headers: headersOf(asked, key), body: body, redirect: 'error', signal: gone.signal });
    } catch {
      // Or the engine has hung up; then nobody reads this.
      return refuse(response, refusal('gateway_unreachable'));
    }
    clientIdentity?.noteResponseHeaders(answer.headers);
    if (!answer.ok) {
      // The service's waiting time is handed on unchanged, so that the engine can time its retry
      // by it.
      const wait = answer.headers.get('retry-after');
      return refuse(response, refusalOf(answer.status, await readRefusal(answer)), chat, wait ? { 'retry-after': wait } : {});
    }

    // Taken when the service's headers are in, before any of the body is read. It includes the
    // time spent receiving the engine's request.
    const firstByteMs = Math.round(performance.now() - started);
    let tokens: ReturnType<typeof tokensOf> = null;
    // The callback may run for many events. One without usage leaves the earlier tokens in place,
    // so the last usage seen is what gets logged.
    await passOn(answer, response, chat, gone.signal, (event) => {
      tokens = tokensOf(event) ?? tokens;
    }).finally(() => {
      // Runs after a broken answer as well, so tokens reported before the break still reach the
      // usage log.
      warmth.rest(answer.headers.get('keep-alive'));
      if (tokens) options.onUsage?.({ at: new Date().toISOString(), chat, purpose, ...tokens, firstByteMs, ms: Math.round(performance.now() - started) });
    });
  }

  // Ends an answer after an unexpected error, depending on how far it got. Before the headers it
  // is a normal refusal. In an event stream the blank line closes a half-sent event, so the error
  // becomes an event of its own. Any other answer has its connection cut, so a partial body can't
  // pass for a whole one.
  function breakOff(response: ServerResponse): void {
    const broken = refusal('gateway_error');
    if (!response.headersSent) refuse(response, broken);
    else if (String(response.getHeader('content-type')).includes('text/event-stream')) response.end(`\n\ndata: ${errorBody(broken)}\n\n`);
    else response.destroy();
  }

  const onAccount = {
    origin: options.origin.replace(/\/$/, ''),
    // Gives an empty string for an expired account, so search and pictures need to check just one
    // value.
    key: () => (account.expiresAt() > Date.now() ? account.apiKey() : ''),
    headersFor: (address: string, headers: Record<string, string>) => clientIdentity?.headersFor(address, headers) ?? headers,
    send,
  };
  const search = createSearch(onAccount);
  const media = createMediaCalls(onAccount);

  const server = createServer((request, response) => {
    // Comes before the token check, because search and picture calls are admitted by rules of
    // their own and their callers don't hold the token.
    const own = [search, media].find((calls) => calls.accepts(request));
    if (own) {
      own.answer(request, response).catch(() => breakOff(response));
      return;
    }
    const given = Buffer.from(request.headers.authorization ?? '');
    // timingSafeEqual() throws on buffers of different length, so the lengths have to be compared
    // first.
    if (given.length !== expected.length || !timingSafeEqual(given, expected)) {
      response.writeHead(401, { 'content-type': 'application/json' }).end('{"error":{"message":"The relay token is missing or wrong.","code":"relay_token"}}');
      return;
    }
    // Checked after the token, so a caller without it gets 401 for any path that search and media
    // don't claim.
    if (request.method !== 'POST' || request.url !== CHAT_PATH) {
      response.writeHead(404, { 'content-type': 'application/json' }).end('{"error":{"message":"Not found.","code":"not_found"}}');
      return;
    }
    complete(request, response).catch(() => breakOff(response));
  });
  // Zero turns off Node's limit on how long a request may take to arrive.
  server.requestTimeout = 0;
  // Port 0 lets the system choose a free port, and the address keeps the server off the network.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');

  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    origin,
    token,
    search: { url: `${origin}${search.path}`, available: search.available },
    mediaKey: media.mediaKey,
    warm: warmth.wake,
    // The order matters. Warmth stops first, so it starts no new request; close() then refuses new
    // connections but waits for open ones, which closeAllConnections() cuts, running answers
    // included. The agent goes last, once nothing is being served.
    async close() {
      warmth.stop();
      const closed = new Promise<void>((resolve) => server.close(() => resolve()));
      server.closeAllConnections();
      await closed;
      await agent?.destroy();
    },
  };
}
