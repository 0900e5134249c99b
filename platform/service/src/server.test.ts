/*
 * Runs the whole service inside the test process and speaks to it over HTTPS. Each test gets a
 * service on a new temporary folder, which is closed and removed afterwards. `ask` calls the
 * public routes, while `controls` arranges accounts, scripts and faults behind them. Both work on
 * the service held in the variables below, so a test that needs other options, or a restart,
 * closes the service and calls `start` again on the same folder. A person's own model and search
 * engine are played by small local HTTP servers.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import { request } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createControls, type ServiceControls } from './client';
import { type RunningService, startService } from './server';

let data: string;
let service: RunningService;
let controls: ServiceControls;

/**
 * Doesn't close the service that runs, so a caller has to do that first. `data` stays the same,
 * and what was saved there is found again.
 */
async function start(options: Partial<Parameters<typeof startService>[0]> = {}) {
  service = await startService({ data, ...options });
  controls = createControls(service.controls, service.ca);
}

beforeEach(async () => {
  data = mkdtempSync(join(tmpdir(), 'service-'));
  await start();
});
// The service is closed first, so that it no longer uses the folder when that is removed.
afterEach(async () => {
  await service.close();
  rmSync(data, { recursive: true, force: true });
});

/** Trusts the service only through its own authority, as the application does. */
function ask(path: string, { key, body, headers }: { key?: string; body?: object | string; headers?: Record<string, string> } = {}) {
  // biome-ignore lint/suspicious/noExplicitAny: the tests say what they expect of it.
  return new Promise<{ status: number; text: string; json: any }>((resolve, reject) => {
    // `agent: false` gives every request a connection of its own, so none is reused from a service
    // that a test has since closed. The certificate is read each time because `service` may have
    // been replaced. A body makes it a POST.
    const call = request(
      `${service.origin}${path}`,
      { ca: readFileSync(service.ca), agent: false, method: body ? 'POST' : 'GET', headers: { ...headers, ...(key && { authorization: `Bearer ${key}` }) } },
      (response) => {
        let text = '';
        response.setEncoding('utf8').on('data', (part) => {
          text += part;
        });
        response.on('error', reject).on('end', () =>
          resolve({
            status: response.statusCode!,
            text,
            // Parsed only when somebody reads it, since pages, event streams and pictures come
            // through here too and aren't JSON.
            get json() {
              return JSON.parse(text);
            },
          }),
        );
      },
    );
    // Text goes out as it is, which lets a test send form fields or broken JSON; an object is
    // turned into JSON.
    call.on('error', reject).end(typeof body === 'string' ? body : body && JSON.stringify(body));
  });
}

const chat = (text: string, stream = false) => ({ model: 'vantle-flash', stream, messages: [{ role: 'user', content: text }] });

describe('signing in', () => {
  it('hands out a key once the person has approved the code on the page', async () => {
    const { json: flow } = await ask('/api/device/start', { body: { app: 'agent-vantle', version: '1.0.0' } });
    const poll = () => ask('/api/device/poll', { body: { deviceCode: flow.deviceCode } }).then((answer) => answer.json);
    expect(await poll()).toEqual({ status: 'pending' });
    // `verifyUrl` is a full address and `ask` puts the origin in front itself, so the origin is
    // cut off here.
    const page = await ask(flow.verifyUrl.slice(service.origin.length));
    expect(page.text).toContain(flow.userCode);

    const done = await ask('/device', { body: `code=${flow.userCode}&account=paid&decision=approve` });
    expect(done.text).toContain('You are signed in');
    const approved = await poll();
    expect(approved).toMatchObject({ status: 'approved', email: 'sam@vantle.test', plan: { id: 'plus' } });
    expect((await ask('/v1/models', { key: approved.apiKey })).json.data.find((row: { id: string }) => row.id === 'vantle-ultra').availability).toMatchObject({
      available: false,
    });
    // The key is handed out once: the same device code counts as expired after the poll that
    // brought it.
    expect(await poll()).toEqual({ status: 'expired' });
  });

  it('tells of a refusal, and of a code that nobody waits for', async () => {
    const { json: flow } = await ask('/api/device/start', { body: {} });
    await ask('/device', { body: `code=${flow.userCode}&decision=deny` });
    expect((await ask('/api/device/poll', { body: { deviceCode: flow.deviceCode } })).json).toEqual({ status: 'denied' });
    // The refusal has used up the code, so a later approval finds nobody waiting.
    expect((await ask('/device', { body: `code=${flow.userCode}&account=paid` })).status).toBe(410);
    // The code in the address decodes to `<script>`, and the page must not repeat it as markup.
    expect((await ask('/device?code=%3Cscript%3E')).text).not.toContain('<script>');
  });
});

describe('accounts', () => {
  // Each row holds the account, the status of a usage request, the status of a chat request, and
  // the error code expected of the chat. An empty code means that there is no error to look at. An
  // account without allowance can still read its usage: only `revoked` fails there.
  it.each([
    ['paid', 200, 200, ''],
    ['trial', 200, 200, ''],
    ['free', 200, 402, 'trial_quota_exceeded'],
    ['blocked', 200, 402, 'weekly_quota_exceeded'],
    ['topped-up', 200, 200, ''],
    ['unpaid', 200, 200, ''],
    ['revoked', 401, 401, 'invalid_api_key'],
  ])('%s', async (account, usageStatus, chatStatus, code) => {
    const key = await controls.key(account);
    expect((await ask('/v1/usage', { key })).status).toBe(usageStatus);
    const answer = await ask('/v1/chat/completions', { key, body: chat('hello') });
    expect(answer.status).toBe(chatStatus);
    if (code) expect(answer.json.error.code).toBe(code);
  });

  it('keep their keys and usage over a restart, and no key in the clear', async () => {
    const key = await controls.key('paid');
    await controls.usage('paid', { used: 91 });
    const authority = readFileSync(service.ca, 'utf8');
    await service.close();
    await start();
    // The authority must survive a restart, or applications that trust the earlier certificate
    // file could no longer connect.
    expect(readFileSync(service.ca, 'utf8')).toBe(authority);
    const usage = (await ask('/v1/usage', { key })).json;
    expect(usage.windows[0].used).toBe(91);
    // 91 has passed the threshold of 90, and that is the only notice expected.
    expect(usage.notices.map((notice: { threshold: number }) => notice.threshold)).toEqual([90]);
    // Reads every entry of the data folder as a file, so a subfolder there would make this test
    // fail.
    for (const file of readdirSync(data)) expect(readFileSync(join(data, file), 'utf8')).not.toContain(key);
    await controls.revoke('paid');
    expect((await ask('/v1/usage', { key })).status).toBe(401);
  });
});

it('exports a web conversation to a signed-in account only', async () => {
  // The lookbehind leaves `conversation=` out of the match, so only the id from the first such
  // link on the page is taken.
  const [id] = /(?<=conversation=)[-\w]+/.exec((await ask('/app')).text)!;
  const address = `/api/chat/conversations/${id}/export`;
  expect((await ask(address)).status).toBe(401);
  const { json } = await ask(address, { key: await controls.key('paid') });
  expect(json.conversation.title).toBeTruthy();
  expect(json.events[0]).toMatchObject({ seq: 1, kind: 'user', role: 'user', content: [{ type: 'text' }] });
});

describe('the model gateway', () => {
  it('streams a scripted turn with its tool call and usage, and counts it', async () => {
    const key = await controls.key('paid');
    // The script applies to chats that match `scripted`. Its input and cached tokens are counted
    // apart, but the answer reports them together: 50000 + 10 = 50010 prompt tokens.
    await controls.script('say Hi\ncall write {"path":"a"}\ntokens {"input":50000,"cached":10,"output":0}', { match: 'scripted' });
    const { text } = await ask('/v1/chat/completions', { key, body: chat('scripted', true) });
    // Events are parted by an empty line. The filter keeps those with a JSON object, which drops
    // the closing `[DONE]`, and `slice(6)` removes `data: `.
    const events = text
      .split('\n\n')
      .filter((line) => line.startsWith('data: {'))
      .map((line) => JSON.parse(line.slice(6)));
    // An event may have no choice or no tool call, hence the fallback to an empty list. The
    // arguments may come in pieces and are JSON only once joined.
    const calls = events.flatMap((event) => event.choices[0]?.delta.tool_calls ?? []);
    expect(calls.map((call) => call.function.arguments).join('')).toBe('{"path":"a"}');
    // The order at the end matters: the finish reason comes next to last, the usage last, and then
    // `[DONE]`.
    expect(events.at(-2).choices[0].finish_reason).toBe('tool_calls');
    expect(events.at(-1).usage).toMatchObject({ prompt_tokens: 50010, prompt_tokens_details: { cached_tokens: 10 } });
    expect(text.endsWith('data: [DONE]\n\n')).toBe(true);
    // With two digits, the value may differ from 13 by less than 0.005.
    expect((await ask('/v1/usage', { key })).json.windows[0].used).toBeCloseTo(13, 2);
  });

  it('fails on request, as often as asked', async () => {
    const key = await controls.key('paid');
    // `times: 1` uses the fault up with the first chat, so the same request succeeds right after
    // it.
    await controls.fault({ path: '/v1/chat', status: 429, retryAfter: 2, times: 1 });
    expect((await ask('/v1/chat/completions', { key, body: chat('hello') })).status).toBe(429);
    expect((await ask('/v1/chat/completions', { key, body: chat('hello') })).status).toBe(200);
    expect((await ask('/v1/chat/completions', { key, body: '{"model":' })).json.error.code).toBe('request_incomplete');
  });

  it("lets the person's own model answer, which costs the account nothing", async () => {
    // Reports 900000 prompt tokens, so that any charge to the account would show in its usage.
    const model = createServer((_incoming, response) => response.end('{"choices":[],"usage":{"prompt_tokens":900000,"completion_tokens":1}}'));
    await new Promise<void>((resolve) => model.listen(0, '127.0.0.1', resolve));
    await service.close();
    await start({ own: { urls: [`http://127.0.0.1:${(model.address() as AddressInfo).port}/v1/chat/completions`], key: '', model: 'my-model' } });
    const key = await controls.key('paid');
    const before = (await ask('/v1/usage', { key })).json.windows[0].used;
    expect((await ask('/v1/chat/completions', { key, body: chat('hello') })).json.usage.prompt_tokens).toBe(900_000);
    expect((await ask('/v1/usage', { key })).json.windows[0].used).toBe(before);
    // `close` only stops new connections; those kept open by the service's requests have to be
    // ended as well.
    model.close().closeAllConnections();
  });
});

it('searches the web only where an address for that is set, and only for accounts', async () => {
  // The service from `beforeEach` has no search address, and says so before it asks for a key.
  expect((await ask('/v1/search?q=x')).status).toBe(404);
  const engine = createServer((incoming, response) => {
    const { searchParams } = new URL(incoming.url!, 'http://x');
    // Sends back the words and the authorization header it received, so one answer shows that both
    // arrived: `two+words` as `two words`, and the configured key as a bearer token.
    response.end(JSON.stringify({ results: [{ title: searchParams.get('q'), url: incoming.headers.authorization }] }));
  });
  await new Promise<void>((resolve) => engine.listen(0, '127.0.0.1', resolve));
  await service.close();
  await start({ search: { url: `http://127.0.0.1:${(engine.address() as AddressInfo).port}/search`, key: 'secret' } });
  expect((await ask('/v1/search?q=x')).status).toBe(401);
  const key = await controls.key('paid');
  expect((await ask('/v1/search?q=two+words', { key })).json).toEqual({ results: [{ title: 'two words', url: 'Bearer secret' }] });
  engine.close().closeAllConnections();
  // The engine is gone by now, so the connection fails and the message has to name the setting to
  // look at.
  expect((await ask('/v1/search?q=x', { key })).json.error.message).toContain("AV_SERVICE_SEARCH_URL can't be reached");
});

describe('pictures', () => {
  it('are found by words and drawn the same each time; making them counts against the allowance', async () => {
    const key = await controls.key('free');
    expect((await ask('/v1/media/search?q=sea')).status).toBe(401);
    const { items } = (await ask('/v1/media/search?q=lighthouse+by+the+sea&size=2&min_width=1200', { key })).json;
    expect(items[0]).toMatchObject({ title: 'The sea at the horizon', width: 1800, height: 1200 });
    const { pathname } = new URL(items[0].imageUrl);
    const [first, again] = [await ask(pathname), await ask(pathname)];
    // The picture is read as UTF-8 text, in which the first byte of a PNG, 0x89, becomes one
    // replacement character. The letters `PNG` are therefore at positions 1 to 3.
    expect([first.status, first.text.slice(1, 4), first.text === again.text]).toEqual([200, 'PNG', true]);
    expect((await ask('/media/pictures/sea-landscape-x.png')).status).toBe(404);
    // `toString` is a name that every plain object inherits, so a lookup that doesn't check for
    // own names would find something here.
    expect((await ask('/v1/media/select', { key, body: { id: 'toString-wide-00000000' } })).status).toBe(404);

    const { used, limit } = (await ask('/v1/media/quota', { key })).json;
    const make = (count: number) => ask('/v1/media/generate', { key, body: { prompt: 'a forest', count } });
    // Uses up exactly what is left of the allowance, so that one more picture must be refused. If
    // nothing is left from the start, this step is skipped.
    if (limit > used) expect((await make(limit - used)).json.items).toHaveLength(limit - used);
    const over = await make(1);
    expect([over.status, over.json.error.code]).toEqual([402, 'media_quota']);
  });
});
