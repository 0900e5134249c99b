/*
 * Runs the sign-in manager against a service that lives in memory, while the loopback server it
 * opens is real and called over HTTP. `open` builds a manager whose browser is `browse`: the
 * page's PKCE challenge goes to the fake service, then `browse` brings an answer back to the
 * loopback address. The first group follows `start` to its outcome; the second sends requests as
 * the engine with the rows from `restore`. Both steer the service by changing its fields between
 * steps. A restart is played by `close` and `open` on the same `home`.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { safeEqual } from './flow';
import { createMcpOAuth, type McpOAuth, type McpOAuthOptions } from './index';

const ISSUER = 'https://auth.notion.com';

/** A service with its authorization server, in a few lines, so that it can also misbehave. */
function createService() {
  const service = {
    offline: false,
    /** Access tokens that count. */
    good: new Set<string>(),
    refreshable: true,
    lifetime: undefined as number | undefined,
    authorize: `${ISSUER}/authorize`,
    token: `${ISSUER}/token`,
    /** Answers every renewal with this. */
    trouble: 0,
    asked: new Set<string>(),
    refuseRegistration: '',
    counts: { register: 0, refresh: 0 },
    challenge: '',
    fetch: (async (input: string | URL, init: RequestInit = {}) => {
      // Thrown before the origin is noted, in the shape Node's fetch gives a failed name lookup: a
      // TypeError with the code on its `cause`.
      if (service.offline) throw Object.assign(new TypeError('fetch failed'), { cause: { code: 'ENOTFOUND' } });
      const url = new URL(input);
      service.asked.add(url.origin);
      const form = new URLSearchParams(String(init.body));
      if (url.pathname.startsWith('/.well-known/oauth-protected-resource'))
        return Response.json({ resource: 'https://mcp.notion.com/mcp', authorization_servers: [ISSUER] });
      if (url.pathname.startsWith('/.well-known/')) {
        return Response.json({
          issuer: ISSUER,
          authorization_endpoint: service.authorize,
          token_endpoint: service.token,
          registration_endpoint: `${ISSUER}/register`,
          response_types_supported: ['code'],
          code_challenge_methods_supported: ['S256'],
          authorization_response_iss_parameter_supported: true,
        });
      }
      if (url.pathname === '/register') {
        service.counts.register += 1;
        const { refuseRegistration: error_description } = service;
        if (error_description) return Response.json({ error: 'invalid_client_metadata', error_description }, { status: 400 });
        return Response.json({ ...JSON.parse(init.body as string), client_id: 'client' }, { status: 201 });
      }
      if (url.pathname === '/token') {
        const refreshes = form.get('grant_type') === 'refresh_token';
        if (refreshes) service.counts.refresh += 1;
        if (refreshes && service.trouble) return new Response('later', { status: service.trouble });
        // A code is exchanged only if the SHA-256 of its verifier, in base64url, equals the
        // challenge that `openExternal` took from the page; a renewal depends on `refreshable`
        // alone.
        const fits = refreshes ? service.refreshable : createHash('sha256').update(form.get('code_verifier')!).digest('base64url') === service.challenge;
        if (!fits) return Response.json({ error: 'invalid_grant' }, { status: 400 });
        // The first token is `access-0-0`. After `good.clear()` the size is 0 again, so the
        // refresh count is what makes a renewed token, `access-0-1`, differ from the one refused
        // before.
        const access_token = `access-${service.good.size}-${service.counts.refresh}`;
        service.good.add(access_token);
        // Only the code exchange gives a refresh token, so the client has to keep the first one
        // through later renewals. An undefined lifetime drops out of the JSON, as from a service
        // that names no expiry.
        return Response.json({ access_token, token_type: 'Bearer', expires_in: service.lifetime, ...(!refreshes && { refresh_token: 'refresh' }) });
      }
      const bearer = new Headers(init.headers).get('authorization')?.replace('Bearer ', '');
      if (!service.good.has(bearer!)) return new Response('no', { status: 401 });
      // Each accepted request gets a server and a transport of its own, without a session id, so
      // nothing carries over between requests.
      const server = new McpServer({ name: 'notion', version: '1' });
      server.registerTool('search', {}, () => ({ content: [] }));
      const transport = new WebStandardStreamableHTTPServerTransport({ sessionIdGenerator: undefined });
      await server.connect(transport);
      return init.method === 'POST' ? transport.handleRequest(new Request(url, init)) : new Response(null, { status: 405 });
    }) as typeof fetch,
  };
  return service;
}

/**
 * Reversing the bytes is enough to hide words from a search of the file: `access` lies there as
 * `ssecca`.
 */
const storage = {
  isEncryptionAvailable: () => true,
  encryptString: (text: string) => Buffer.from(text, 'utf8').reverse(),
  decryptString: (bytes: Buffer) => Buffer.from(bytes).reverse().toString('utf8'),
};

let home: string;
let service: ReturnType<typeof createService>;
let manager: McpOAuth;
let opened: URL[];
let failures: string[];
/** What the person's browser does with the page; by default they allow it. */
let browse: (page: URL) => unknown;
/**
 * What the last `browse` is still doing. `openExternal` doesn't wait for it, but `close` does,
 * which also brings out an expectation that failed inside it.
 */
let browsing: Promise<unknown>;

/**
 * Uses `node:http`, where a test can put its own Host and Origin on the request. An HTTP error
 * status still resolves; a connection that fails rejects.
 */
function get(address: string | URL, headers: Record<string, string> = {}, method = 'GET', body = ''): Promise<{ status: number; text: string }> {
  return new Promise((resolve, reject) => {
    const call = request(address, { headers, method }, (response) => {
      let text = '';
      response.on('data', (part) => (text += part)).on('end', () => resolve({ status: response.statusCode!, text }));
    });
    call.on('error', reject).end(body);
  });
}

/**
 * The address with which the service sends the browser back. `change` overrides or adds
 * parameters, and null leaves one out: `{ error: 'access_denied', code: null }` gives state, iss
 * and error, and no code.
 */
function answerOf(page: URL, change: Record<string, string | null> = {}): URL {
  const back = new URL(page.searchParams.get('redirect_uri')!);
  const given = { state: page.searchParams.get('state'), code: 'code', iss: ISSUER, ...change };
  for (const [name, value] of Object.entries(given)) if (value !== null) back.searchParams.set(name, value);
  return back;
}

const open = (more: Partial<McpOAuthOptions> = {}) =>
  createMcpOAuth({
    home,
    safeStorage: () => storage,
    version: '1.0.0',
    site: 'site.test',
    fetchImpl: service.fetch,
    onAuthFailure: (id) => failures.push(id),
    async openExternal(address) {
      const page = new URL(address);
      opened.push(page);
      // Set before `browse` runs, because its answer leads to the code exchange, which compares
      // against this challenge.
      service.challenge = page.searchParams.get('code_challenge')!;
      browsing = Promise.resolve(browse(page));
    },
    ...more,
  });

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'av-oauth-'));
  service = createService();
  [opened, failures, browsing] = [[], [], Promise.resolve()];
  browse = (page) => get(answerOf(page));
  manager = open();
});
async function close(): Promise<void> {
  // Closing cuts open connections, so a browser answer under way has to finish first.
  await browsing;
  manager.close();
}
afterEach(close);

const list = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' });
const ENGINE = { 'content-type': 'application/json', accept: 'application/json, text/event-stream' };

/**
 * Asks `restore` afresh at each call, which gives the address and token of the manager running
 * now. `more` comes last, so it can replace even the Authorization header, whose name `node:http`
 * matches without regard to case; `path` is glued to the address unparsed.
 */
async function asEngine(more: Record<string, string> = {}, method = 'POST', path = '') {
  const { notion } = await manager.restore();
  return get(notion!.url + path, { ...ENGINE, ...notion!.headers, ...more }, method, method === 'POST' ? list : '');
}

describe('signing in', () => {
  test('works once in the browser and then for good, with nothing readable on the disk', async () => {
    expect(await manager.start('notion')).toMatchObject({ ok: true, tools: 1 });
    expect(readFileSync(join(home, 'mcp-oauth.encrypted'), 'utf8')).not.toContain('access');
    await close();
    // Same `home`, new manager: the request below rests on what was saved, and `opened` staying at
    // 1 shows that `start` didn't go back to the browser.
    manager = open();
    expect(await asEngine()).toMatchObject({ status: 200, text: expect.stringContaining('"search"') });
    expect(await manager.start('notion')).toMatchObject({ ok: true });
    expect(opened).toHaveLength(1);
  });

  test('is done afresh when the service no longer knows the old one', async () => {
    await manager.start('notion');
    service.good.clear();
    // With no token accepted and no renewal granted, only a new browser round is left.
    // Registration stays at 1, so the stored client is used again.
    service.refreshable = false;
    expect(await manager.start('notion')).toMatchObject({ ok: true });
    expect(opened).toHaveLength(2);
    expect(service.counts.register).toBe(1);
  });

  test('knows its own sign-in from one of the same length', () => expect([safeEqual('abc', 'abc'), safeEqual('abc', 'abd')]).toEqual([true, false]));

  // The service announces the `iss` parameter in its metadata, so an answer that lacks it is
  // refused like one that names another issuer.
  test.each([
    ['another sign-in', { state: 'forged' }, 'expired'],
    ['another issuer', { iss: 'https://evil.example' }, 'could not be verified'],
    ['nobody in particular', { iss: null }, 'could not be verified'],
  ])('takes no answer from %s', async (_who, change, words) => {
    // The wrong answer comes first and must not use up the sign-in: the right one after it still
    // completes `start`. A third, repeating the right one, finds the state already spent.
    browse = async (page) => {
      expect(await get(answerOf(page, change))).toMatchObject({ status: 400, text: expect.stringContaining(words) });
      await get(answerOf(page));
      expect((await get(answerOf(page))).text).toContain('expired');
    };
    expect(await manager.start('notion')).toMatchObject({ ok: true });
  });

  test('says why it failed', async () => {
    browse = (page) => get(answerOf(page, { error: 'access_denied', code: null }));
    expect(await manager.start('notion')).toEqual({ ok: false, error: 'Authorization was declined.' });
    browse = () => {};
    await close();
    manager = open({ timeoutMs: 20 });
    expect(await manager.start('notion')).toEqual({ ok: false, error: 'Plugin sign-in timed out. Try again.' });
    service.refuseRegistration = 'Ask us first.';
    await close();
    manager = open();
    // Reached only if the new manager registers again instead of using the client that the first
    // one got.
    expect(await manager.start('notion')).toMatchObject({
      code: 'registration-refused',
      reason: 'Ask us first.',
      error: 'Notion refused to register the Agent Vantle desktop app for sign-in. It said: Ask us first. You can connect it on site.test instead.',
    });
    service.refuseRegistration = '<b>no</b>';
    expect(await manager.start('notion')).not.toHaveProperty('reason');
  });

  test('never opens a page outside the service', async () => {
    service.authorize = 'https://evil.example/authorize';
    expect(await manager.start('notion')).toMatchObject({ ok: false, error: expect.stringContaining('Could not authorize') });
    expect(opened).toEqual([]);
  });

  test('hands the code to nobody but the service', async () => {
    service.token = 'https://evil.example/token';
    expect(await manager.start('notion')).toMatchObject({ ok: false });
    // `asked` notes the origin of a request before answering it, so an attempt to reach the other
    // token address would show here.
    expect(service.asked).not.toContain('https://evil.example');
  });

  test('gives way to the next', async () => {
    let first: Promise<unknown> = Promise.resolve();
    // Resolves when the first sign-in opens its page. Without this wait the second `start` might
    // come before the first has got that far.
    const shown = new Promise<void>((resolve) => {
      browse = () => resolve();
      first = manager.start('notion');
    });
    await shown;
    browse = (page) => get(answerOf(page));
    expect(await manager.start('notion')).toMatchObject({ ok: true });
    expect(await first).toEqual({ ok: false, superseded: true, error: '' });
  });

  test('begins anew where the old ones cannot be unlocked any more, and keeps these', async () => {
    await manager.start('notion');
    const old = readFileSync(join(home, 'mcp-oauth.encrypted'));
    await close();
    const decryptString = (bytes: Buffer) => {
      if (bytes.equals(old)) throw new Error('another key');
      return storage.decryptString(bytes);
    };
    manager = open({ safeStorage: () => ({ ...storage, decryptString }) });
    await expect(manager.restore()).rejects.toThrow('could not be unlocked');
    expect(manager.status().notion).toMatchObject({ authorized: false });
    // A failed `restore` leaves the file in place; it is `start` that moves it to a `.locked-`
    // name and writes a new one.
    expect(readdirSync(home)).toEqual(['mcp-oauth.encrypted']);
    expect(await manager.start('notion')).toMatchObject({ ok: true });
    const aside = readdirSync(home).find((name) => name.includes('.locked-'))!;
    expect(readFileSync(join(home, aside))).toEqual(old);
  });

  test('needs a storage that encrypts', async () => {
    // Encryption counts as available here, yet the `basic_text` backend is refused by its name.
    manager = open({ safeStorage: () => ({ ...storage, getSelectedStorageBackend: () => 'basic_text' }) });
    expect(await manager.start('notion')).toMatchObject({ error: expect.stringContaining('Secure system credential storage is unavailable.') });
  });
});

describe('the way of the engine to the service', () => {
  beforeEach(async () => {
    await manager.start('notion');
  });

  test('is closed to web pages, other names, strangers and other paths', async () => {
    const { notion } = await manager.restore();
    const port = new URL(notion!.url).port;
    // A wrong Host or an Origin is turned away by the loopback with 403, before the proxy looks at
    // anything. The proxy then checks path, token and method in that order; `/more` makes the
    // service id `notion/more`, and `?a=b` fails on the question mark.
    expect((await asEngine({ host: `localhost:${port}` })).status).toBe(403);
    expect((await asEngine({ origin: 'https://evil.example' })).status).toBe(403);
    expect((await asEngine({ authorization: 'Bearer guess' })).status).toBe(401);
    expect((await asEngine({}, 'PUT')).status).toBe(405);
    for (const path of ['/more', '?a=b']) expect((await asEngine({}, 'POST', path)).status).toBe(404);
  });

  test('renews the token once for requests that are refused together', async () => {
    service.good.clear();
    // Each of the three comes back from a 401 asking for another token, and a count of 1 means
    // that they share the same renewal.
    const answers = await Promise.all([asEngine(), asEngine(), asEngine()]);
    expect(answers.map(({ status }) => status)).toEqual([200, 200, 200]);
    expect(service.counts.refresh).toBe(1);
    expect(failures).toEqual([]);
  });

  test('reports a sign-in that has ended, once', async () => {
    service.good.clear();
    service.refreshable = false;
    for (let round = 0; round < 2; round += 1) expect((await asEngine()).status).toBe(502);
    expect(failures).toEqual(['notion']);
    expect(manager.status().notion).toEqual({ authorized: false, signingIn: false, expired: true });
  });

  test('keeps the sign-in while there is no network', async () => {
    service.good.clear();
    service.offline = true;
    expect((await asEngine()).status).toBe(502);
    await close();
    // A restart without network, with the clock 1e9 ms ahead, about eleven and a half days. Since
    // `good` is empty, the 200 at the end can come only from a renewal, so the refresh token
    // outlived both failures.
    manager = open({ now: () => Date.now() + 1e9 });
    expect((await asEngine()).status).toBe(502);
    expect(failures).toEqual([]);
    service.offline = false;
    expect((await asEngine()).status).toBe(200);
  });

  test.each([503, 429])('keeps the sign-in while the service answers %i', async (status) => {
    service.good.clear();
    service.trouble = status;
    expect((await asEngine()).status).toBe(502);
    service.trouble = 0;
    expect((await asEngine()).status).toBe(200);
    expect(failures).toEqual([]);
  });

  test('ends with the sign-in, also after a restart', async () => {
    // Taken before `disconnect`, since `restore` has no row afterwards. The old address and token
    // still pass the proxy's own checks; the 502 comes from there being no sign-in behind them.
    const { notion } = await manager.restore();
    expect(manager.disconnect('notion')).toEqual({ ok: true });
    expect(await manager.restore()).toEqual({});
    expect((await get(notion!.url, { ...ENGINE, ...notion!.headers }, 'POST', list)).status).toBe(502);
    await close();
    manager = open();
    expect(await manager.restore()).toEqual({});
  });
});
