/*
 * Runs the relay against a local HTTP server in the role of the model gateway, so the tests can
 * check both what the engine gets back and what the service receives. That server is new for each
 * test; a test starts the relay itself with startRelay() and decides through `answer` how the
 * server responds. The variables below are shared and changed in place, so the tests must run one
 * after another. Afterwards the relay closes before the server it is connected to.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { RELAY_SENTENCES } from '@agent-vantle/contract';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createClientIdentity } from '../client-identity';
import { createGateway, type GatewayOptions, type RelayHandle, usageLog } from './index';

/**
 * Recognisable on purpose: the tests look for it in the headers sent to the service and make sure
 * that the usage log lacks it.
 */
const KEY = 'av_secretsecretsecret';

let upstream: Server;
/**
 * Looked up for each request, so a test can set it before or after startRelay() and swap it
 * halfway.
 */
let answer: (request: IncomingMessage, response: ServerResponse, body: string) => void;
/**
 * Holds just the latest request that reached the server; each new one replaces it.
 */
let seen: { headers: IncomingMessage['headers']; body: string };
let relay: RelayHandle;
/**
 * Filled through onTerminal and emptied in place before each test.
 */
const terminal: { code: string; action: string; chat: string | null }[] = [];
/**
 * The relay reads this through functions, so a change made after startRelay() counts from the next
 * request on.
 */
const account = { key: KEY, expires: Number.POSITIVE_INFINITY };

/**
 * Needs the upstream server to be listening, as its port becomes the relay's origin. The options
 * replace whole entries: a contract passed here would not be merged with the default one.
 */
async function startRelay(options: Partial<GatewayOptions> = {}) {
  const origin = `http://127.0.0.1:${(upstream.address() as AddressInfo).port}`;
  relay = await createGateway(
    { apiKey: () => account.key, expiresAt: () => account.expires },
    {
      origin,
      clientIdentity: createClientIdentity({ version: '1.0.0', origins: [origin] }),
      contract: {
        client: 'desktop/1.0.0 (linux; x64)',
        taskState: { get: (chat, purpose) => ({ chat, purpose }) },
        onTerminal: (report) => terminal.push(report),
      },
      ...options,
    },
  );
}

beforeEach(async () => {
  // Undoes what the sign-in and search tests change, so that each test begins with a valid key
  // that doesn't expire.
  Object.assign(account, { key: KEY, expires: Number.POSITIVE_INFINITY });
  terminal.length = 0;
  upstream = createServer(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    seen = { headers: request.headers, body };
    answer(request, response, body);
  });
  await new Promise<void>((resolve) => upstream.listen(0, '127.0.0.1', resolve));
});
afterEach(async () => {
  // Expects a running relay, so a test that skipped startRelay() would close the one from the test
  // before.
  await relay.close();
  upstream.closeAllConnections();
  upstream.close();
});

/**
 * Calls the relay as the engine does, with its token and a chat. The given headers come last, so a
 * test can replace the token. The promise resolves once the headers are in, while a stream may
 * still be running.
 */
const ask = (body: object = { model: 'vantle-flash' }, headers: Record<string, string> = {}, signal?: AbortSignal) =>
  fetch(`${relay.origin}/v1/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${relay.token}`, 'x-agent-vantle-session-id': 'ses_12345678', ...headers },
    body: JSON.stringify(body),
    signal,
  });

const errorOf = async (response: Response) => ((await response.json()) as { error: { code: string; message: string } }).error;
/**
 * One server-sent event: a data line, closed by a blank line.
 */
const event = (value: object) => `data: ${JSON.stringify(value)}\n\n`;

describe('passing on', () => {
  it('sends the account key in place of its token and says which chat asks', async () => {
    answer = (_request, response) => response.end('{"choices":[]}');
    await startRelay();
    expect(await (await ask({ model: 'm' }, { 'x-agent-vantle-purpose': 'session-title' })).json()).toEqual({ choices: [] });
    expect(seen.headers).toMatchObject({
      authorization: `Bearer ${KEY}`,
      'x-agent-vantle-client': 'desktop/1.0.0 (linux; x64)',
      'x-agent-vantle-task': '{"chat":"ses_12345678","purpose":"session-title"}',
    });
    expect(seen.body).toBe('{"model":"m"}');
  });

  it('turns away whoever lacks the token', async () => {
    // Throws if a request gets through to the service.
    answer = () => expect.unreachable();
    await startRelay();
    // Three wrong values: the account key, a token of the right length, which gets as far as the
    // byte comparison, and an empty one.
    for (const token of [KEY, relay.token.replace(/./g, 'x'), '']) expect((await ask({}, { authorization: `Bearer ${token}` })).status).toBe(401);
  });

  it('hands over each event while the answer still runs, and logs its usage without the key', async () => {
    const folder = mkdtempSync(join(tmpdir(), 'relay-'));
    const file = join(folder, 'engine', 'usage.jsonl');
    // Replaced once the service has been asked. Since the test calls it after reading the first
    // event, that event must have come through while the answer was still open.
    let finish = () => {};
    answer = (_request, response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(event({ text: 'één' }));
      finish = () => {
        const last = Buffer.from(
          event({ model: 'vantle-flash', usage: { prompt_tokens: 100, completion_tokens: 7, prompt_tokens_details: { cached_tokens: 60 } } }),
        );
        // Cuts the event inside its JSON, after 'data: {"model":"vant', and sends the rest 10 ms
        // later. The usage can be read only if the relay puts both pieces together.
        response.write(last.subarray(0, 20));
        setTimeout(() => response.end(last.subarray(20)), 10);
      };
    };
    await startRelay({ onUsage: usageLog(file) });
    const reader = (await ask()).body!.getReader();
    expect(Buffer.from((await reader.read()).value!).toString()).toBe(event({ text: 'één' }));
    finish();
    let rest = '';
    for (let part = await reader.read(); !part.done; part = await reader.read()) rest += Buffer.from(part.value).toString();
    expect(rest).toContain('"cached_tokens":60');
    // The log may be written after the answer has ended. A missing file or an unfinished line
    // throws here, and waitFor() tries again.
    const line = await vi.waitFor(() => {
      const written = readFileSync(file, 'utf8');
      JSON.parse(written);
      return written;
    }, 20_000);
    // Input counts just the tokens that were not cached: 100 prompt tokens less 60 cached ones
    // leave 40.
    expect(JSON.parse(line)).toMatchObject({ chat: 'ses_12345678', model: 'vantle-flash', input: 40, cached: 60, output: 7 });
    expect(line).not.toContain(KEY);
    rmSync(folder, { recursive: true });
  });

  it('keeps its connection between two answers that lie further apart than the service waits', async () => {
    // The server drops a connection that is idle for two seconds, so only requests in between can
    // keep it open.
    upstream.keepAliveTimeout = 2000;
    let connections = 0;
    let knocks = 0;
    upstream.on('connection', () => connections++);
    answer = (request, response) => {
      if (request.method === 'OPTIONS') knocks++;
      response.end('{"choices":[]}');
    };
    await startRelay();
    await (await ask()).text();
    // Waits for at least three OPTIONS requests from the relay before the second question is
    // asked.
    await vi.waitFor(() => expect(knocks).toBeGreaterThan(2), 10_000);
    await (await ask()).text();
    // One connection in total means that both answers and the requests between them shared it.
    expect(connections).toBe(1);
  });

  it('stops the gateway when the engine hangs up', async () => {
    // The executor runs at once, so `answer` is set before the relay starts. The promise resolves
    // when the service's side of the stream closes; if the hang-up were not passed on, the test
    // would wait until it times out.
    const closed = new Promise<void>((resolve) => {
      answer = (_request, response) => {
        response.on('close', resolve);
        response.writeHead(200, { 'content-type': 'text/event-stream' }).write(event({ a: 1 }));
      };
    });
    await startRelay();
    const stop = new AbortController();
    await ask({}, {}, stop.signal);
    stop.abort();
    await closed;
  });
});

describe('refusals', () => {
  // Each row gives the service's status and code, then the status, sentence and action that the
  // engine should see. A known code outranks the status, so 429 with 'trial_quota_exceeded'
  // becomes 402. Without a code the status decides, so 503 becomes 502. The last row uses a name
  // that plain objects inherit, which must count as unknown.
  it.each([
    [402, 'weekly_quota_exceeded', 402, RELAY_SENTENCES.allowance, 'billing'],
    // A used-up allowance must not look like a busy gateway, which is worth a retry.
    [429, 'trial_quota_exceeded', 402, RELAY_SENTENCES.trial, 'billing'],
    [403, 'model_not_permitted', 403, RELAY_SENTENCES.model, 'upgrade'],
    [403, 'premium_consent_required', 403, RELAY_SENTENCES.premium, 'consent'],
    [403, 'account_suspended', 403, RELAY_SENTENCES.suspended, 'support'],
    [401, '', 401, RELAY_SENTENCES.signIn, 'sign-in'],
    [413, '', 413, RELAY_SENTENCES.tooLarge, 'compact'],
    [400, 'context_length_exceeded', 400, RELAY_SENTENCES.contextLength, undefined],
    [400, 'request_incomplete', 400, RELAY_SENTENCES.incomplete, undefined],
    [429, '', 429, RELAY_SENTENCES.busy, undefined],
    [503, '', 502, RELAY_SENTENCES.temporary, undefined],
    [418, 'constructor', 400, RELAY_SENTENCES.refused, undefined],
  ])('%s %s', async (status, code, relayed, message, action) => {
    // The service's own wording must not reach the engine; the comparison with the relay's
    // sentence below would fail on it.
    answer = (_request, response) => response.writeHead(status, { 'retry-after': '3' }).end(JSON.stringify({ error: { code, message: 'internal words' } }));
    await startRelay();
    const response = await ask();
    expect(response.status).toBe(relayed);
    expect(response.headers.get('retry-after')).toBe('3');
    const error = await errorOf(response);
    expect(error).toMatchObject({ message, ...(action && { action }) });
    // Compares the whole list, so a refusal with an action must be reported exactly once and one
    // without an action not at all.
    expect(terminal).toEqual(action ? [{ code: error.code, action, chat: 'ses_12345678' }] : []);
  });

  it("leaves the words about a person's own model as they are", async () => {
    const error = { code: 'own_model', message: 'Your own model did not answer: no such model.' };
    answer = (_request, response) => response.writeHead(400).end(JSON.stringify({ error }));
    await startRelay();
    expect(await errorOf(await ask())).toMatchObject(error);
    // The same error again, this time as an event inside an answer that began with status 200.
    answer = (_request, response) => response.writeHead(200, { 'content-type': 'text/event-stream' }).end(event({ error: { ...error, status: 400 } }));
    expect(await (await ask()).text()).toContain(error.message);
    expect(terminal).toEqual([]);
  });

  it('asks to sign in without a key, or with one that has expired', async () => {
    answer = () => expect.unreachable();
    await startRelay();
    account.key = '';
    expect((await errorOf(await ask())).message).toBe(RELAY_SENTENCES.signIn);
    // The key is back, so the expiry one millisecond ago is the sole reason for the 401.
    Object.assign(account, { key: KEY, expires: Date.now() - 1 });
    expect((await ask()).status).toBe(401);
  });

  it('says so when the gateway can not be reached', async () => {
    await startRelay();
    upstream.closeAllConnections();
    // Once the server is closed nothing listens on its port, so the relay's request fails to
    // connect.
    await new Promise((resolve) => upstream.close(resolve));
    expect(await errorOf(await ask())).toMatchObject({ code: 'gateway_unreachable', message: RELAY_SENTENCES.temporary });
  });

  it('words an error inside a stream like one before it, and never lets a broken stream look finished', async () => {
    await startRelay();
    answer = (_request, response) =>
      response
        .writeHead(200, { 'content-type': 'text/event-stream' })
        .end(event({ text: 'the "error" word' }) + event({ error: { code: 'weekly_quota_exceeded', message: 'x' } }));
    // The first event merely contains the word "error" in its text and has to come through
    // unchanged. The second is a real error, reworded and reported although the status was already
    // 200.
    const refused = await (await ask()).text();
    expect(refused).toContain(event({ text: 'the "error" word' }));
    expect(refused).toContain(RELAY_SENTENCES.allowance);
    expect(terminal).toEqual([{ code: 'weekly_quota_exceeded', action: 'billing', chat: 'ses_12345678' }]);

    answer = (_request, response) => {
      // Breaks the connection in the middle of an event. The 20 ms give the complete first event
      // time to get through.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(`${event({ text: 'a' })}data: {"half`);
      setTimeout(() => response.destroy(), 20);
    };
    // Reading succeeds because the relay ends its own answer properly, with an error event in
    // place of the half one.
    const broken = await (await ask()).text();
    expect(broken).toContain(event({ text: 'a' }));
    expect(broken).not.toContain('half');
    expect(broken).toContain(RELAY_SENTENCES.temporary);
  });
});

it('searches the web with the account, at an address that opens nothing else', async () => {
  await startRelay();
  answer = (request, response) => {
    if (!request.headers.authorization) response.writeHead(401).end();
    else response.end(JSON.stringify({ results: [{ url: request.url }] }));
  };
  const { url, available } = relay.search;
  expect(await available()).toBe(true);
  // Needs no relay token. The echoed URL shows which path the service was asked for and that the
  // query kept its spelling.
  expect(await (await fetch(`${url}?q=two+words`)).json()).toEqual({ results: [{ url: '/v1/search?q=two+words' }] });
  expect(seen.headers.authorization).toBe(`Bearer ${KEY}`);
  // One more letter in the path and the search no longer claims the request, so it falls to the
  // token check and gets 401.
  expect((await fetch(`${url}x?q=a`)).status).toBe(401);
  account.key = '';
  expect(await (await fetch(`${url}?q=a`)).json()).toMatchObject({ error: { code: 'invalid_api_key', message: RELAY_SENTENCES.signIn } });
  // Availability follows the service: when it answers 404, the search counts as missing.
  answer = (_request, response) => response.writeHead(404).end();
  expect(await available()).toBe(false);
});

it('passes picture calls on: searches for whoever knows the address, paid ones only with their key, and none for web pages', async () => {
  await startRelay();
  answer = (request, response, body) => response.end(JSON.stringify({ url: request.url, body }));
  // Hides the outer ask() for this test, as picture calls carry neither the relay token nor a
  // chat.
  const ask = (path: string, init: RequestInit = {}) => fetch(`${relay.origin}/av/media/${path}`, init);
  const keyed = { 'x-av-media-key': relay.mediaKey };
  expect(await (await ask('search?q=a+b')).json()).toEqual({ url: '/v1/media/search?q=a+b', body: '' });
  expect(seen.headers.authorization).toBe(`Bearer ${KEY}`);
  expect(await (await ask('generate', { method: 'POST', body: '{"prompt":"x"}', headers: keyed })).json()).toEqual({
    url: '/v1/media/generate',
    body: '{"prompt":"x"}',
  });
  // The first three lack the right key: none, one of another length and one of the same length.
  // The last two ask for the free search but carry headers that mark a web page.
  const refused = [
    ask('generate', { method: 'POST', body: '{}' }),
    ask('quota', { headers: { 'x-av-media-key': 'guess' } }),
    ask('quota', { headers: { 'x-av-media-key': relay.mediaKey.replace(/./g, 'x') } }),
    ask('search?q=a', { headers: { origin: 'https://a.example' } }),
    ask('search?q=a', { headers: { 'sec-fetch-site': 'cross-site' } }),
  ];
  expect((await Promise.all(refused)).map(({ status }) => status)).toEqual([403, 403, 403, 403, 403]);
  // The caller is admitted, but the name is not among the known calls.
  expect((await ask('secret')).status).toBe(404);
  // The code begins with 'media_', so the service's sentence replaces the relay's own for status
  // 402.
  answer = (_request, response) => response.writeHead(402).end('{"error":{"code":"media_quota","message":"None are left."}}');
  expect(await (await ask('quota', { headers: keyed })).json()).toMatchObject({ error: { message: 'None are left.' } });
});
