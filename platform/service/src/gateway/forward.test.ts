/*
 * Runs `createForward` over real HTTP on this machine, from the settings to the answer that a
 * client gets. `ask` posts to a small service, which hands the body to the forwarder; that sends
 * it on to a fake model, which notes the call in `asked` and lets the test's `answer` reply.
 * `answer` has to be set before a request reaches the model. What the forwarder learns lasts as
 * long as one `connect`, so repeated requests in a test build on each other, and a second
 * `connect` starts afresh.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createForward, ownModel } from './forward';

type Asked = { url: string; headers: IncomingMessage['headers']; body: Record<string, unknown> };

let servers: Server[];
let model: string;
let service: string;
let answer: (asked: Asked, response: ServerResponse) => void;
let asked: Asked[];

/**
 * Port 0 lets the system pick a free port, read back once the server listens. The body is
 * collected before `handle` runs, so handlers can decide by the whole request. The server joins
 * `servers`, which is closed after the test.
 */
async function listen(handle: (request: IncomingMessage, response: ServerResponse, body: string) => void): Promise<string> {
  const server = createServer(async (request, response) => {
    let body = '';
    for await (const part of request) body += part;
    handle(request, response, body);
  });
  servers.push(server);
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/**
 * Puts a new forwarder behind a new service, while the fake model stays the same. As its caller,
 * the service has two duties: to abort when the client goes away, and to destroy the response when
 * `forward` throws, so that a broken answer doesn't look complete.
 */
async function connect(path = '/v1') {
  const own = ownModel({ AV_SERVICE_MODEL_URL: model + path, AV_SERVICE_MODEL_KEY: 'own-secret', AV_SERVICE_MODEL: 'my-model' })!;
  const forward = createForward(own);
  service = await listen((_request, response, body) => {
    const gone = new AbortController();
    response.on('close', () => gone.abort());
    forward(JSON.parse(body), response, gone.signal).catch(() => response.destroy());
  });
}

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  servers = [];
  asked = [];
  model = await listen((request, response, body) => {
    const call = { url: request.url!, headers: request.headers, body: JSON.parse(body) };
    asked.push(call);
    answer(call, response);
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  // `close` stops new connections but leaves busy ones open; `closeAllConnections` ends those too,
  // so that no server outlives its test.
  for (const server of servers) server.close().closeAllConnections();
});

const REQUEST = {
  model: 'vantle-flash',
  stream: true,
  max_tokens: 32_000,
  stream_options: { include_usage: true },
  messages: [{ role: 'user', content: 'hi' }],
};
const ask = (body: object = REQUEST) => fetch(service, { method: 'POST', body: JSON.stringify(body) });
const errorOf = async (response: Response) => ((await response.json()) as { error: { code: string; message: string } }).error;
/**
 * The word "error" stands here with escaped quotes, as part of the model's text, so it must pass
 * through unchanged and not be taken for a failure. The accented letters show that longer
 * characters survive as well.
 */
const GOOD = 'data: {"choices":[{"delta":{"content":"één \\"error\\""}}]}\n\ndata: [DONE]\n\n';
const good = (response: ServerResponse) => response.writeHead(200, { 'content-type': 'text/event-stream' }).end(GOOD);
const refuse = (response: ServerResponse, status: number, body: unknown) =>
  response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));

describe('the address', () => {
  it.each([
    ['', '/v1/chat/completions'],
    ['/', '/v1/chat/completions'],
    ['', '/chat/completions'],
    ['/v1/', '/v1/chat/completions'],
    ['/api', '/api/v1/chat/completions'],
    ['/openai', '/openai/chat/completions'],
    ['/v1/chat/completions/', '/v1/chat/completions'],
    ['/deployments/x?api-version=2', '/deployments/x/chat/completions?api-version=2'],
  ])('%s leads to %s', async (given, place) => {
    // Any other place answers 200 with a web page, so the forwarder has to see that a good status
    // alone doesn't mean that the address is right.
    answer = ({ url }, response) => (url === place ? good(response) : response.writeHead(200, { 'content-type': 'text/html' }).end('<html>'));
    await connect(given);
    expect(await (await ask()).text()).toBe(GOOD);
    const before = asked.length;
    expect(await (await ask()).text()).toBe(GOOD);
    // The array must match in length too: the second request goes straight to the address that
    // worked, with one call and no new search.
    expect(asked.slice(before)).toMatchObject([{ url: place, headers: { authorization: 'Bearer own-secret' }, body: { model: 'my-model' } }]);
  });

  it.each(['localhost:1234/v1', '127.0.0.1:1234', 'http://'])('is refused at the start when it is none: %s', (url) => {
    expect(() => ownModel({ AV_SERVICE_MODEL_URL: url, AV_SERVICE_MODEL: 'm' })).toThrow('begins with http');
  });
});

it('leaves out what the model does not take, and asks the simpler way from then on', async () => {
  answer = ({ body }, response) => {
    if ('max_tokens' in body) refuse(response, 400, { error: { message: "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens' instead." } });
    else if ('stream_options' in body) refuse(response, 422, { detail: [{ loc: ['body', 'stream_options'], msg: 'Extra inputs are not permitted' }] });
    else good(response);
  };
  await connect();
  expect((await ask()).status).toBe(200);
  expect((await ask()).status).toBe(200);
  // Three calls for the first request: `max_tokens` is refused, then `stream_options`, then the
  // rest is taken. The second request needs one, since both changes are made before it is sent.
  expect(asked).toHaveLength(4);
  expect(asked[3]!.body).toEqual({ model: 'my-model', stream: true, max_completion_tokens: 32_000, messages: REQUEST.messages });
});

it.each([
  [404, 'No endpoints found that support image input'],
  [400, 'messages[0]: unknown variant `image_url`, expected `text`'],
  [500, 'image input is not supported'],
])('puts a word in place of an image for a model that sees none: %s %s', async (status, message) => {
  answer = ({ body }, response) => (JSON.stringify(body).includes('data:image') ? refuse(response, status, { error: { message } }) : good(response));
  await connect();
  const content = [
    { type: 'text', text: 'Look' },
    { type: 'image_url', image_url: { url: 'data:image/png;base64,AA==' } },
  ];
  expect((await ask({ ...REQUEST, messages: [{ role: 'user', content }] })).status).toBe(200);
  expect(asked.at(-1)!.body.messages).toEqual([{ role: 'user', content: [content[0], { type: 'text', text: expect.stringContaining('cannot see') }] }]);
});

it('leaves out the one picture that is refused, and shows the others and later ones', async () => {
  const sent = (body: object) => ['bad', 'one', 'two', 'new'].filter((name) => JSON.stringify(body).includes(`base64,${name}`));
  // The model refuses the whole request while "bad" is in it and doesn't say which picture it
  // means, so the forwarder has to find out by trying.
  answer = ({ body }, response) => (sent(body).includes('bad') ? refuse(response, 400, { error: { message: 'Could not process image' } }) : good(response));
  await connect();
  const look = async (...names: string[]) => {
    const content = names.map((name) => ({ type: 'image_url', image_url: { url: `data:image/png;base64,${name}` } }));
    expect((await ask({ ...REQUEST, messages: [{ role: 'user', content }] })).status).toBe(200);
    return sent(asked.at(-1)!.body);
  };
  expect(await look('one')).toEqual(['one']);
  expect(await look('one', 'bad')).toEqual(['one']);
  expect(await look('one', 'bad', 'new')).toEqual(['one', 'new']);
  expect(asked).toHaveLength(4); // the known one isn't sent again
  expect(await look('two')).toEqual(['two']);
  await connect();
  // The new forwarder knows no picture. It sends all four, then "bad" and "one", then "bad" alone,
  // which settles it; the fourth call shows the other three.
  expect(await look('bad', 'one', 'two', 'new')).toEqual(['one', 'two', 'new']);
});

it('tells a wish for a long answer from a conversation that is too long', async () => {
  const error = { message: "This model's maximum context length is 8192 tokens. However, you requested 33000 tokens." };
  // The same complaint has two causes here. Without `max_tokens` the single message fits, but two
  // messages are refused even then, and with nothing left to take out the error reaches the
  // client.
  answer = ({ body }, response) => ('max_tokens' in body || (body.messages as object[]).length > 1 ? refuse(response, 400, { error }) : good(response));
  await connect();
  expect((await ask()).status).toBe(200);
  const long = await ask({ ...REQUEST, messages: [...REQUEST.messages, ...REQUEST.messages] });
  expect([long.status, (await errorOf(long)).code]).toEqual([400, 'context_length_exceeded']);
});

describe('says what is wrong', () => {
  it.each([
    [401, { error: { message: 'Bad key own-secret', code: 'invalid_api_key' } }, 400, 'own_model', 'Bad key ****. Check AV_SERVICE_MODEL_KEY.'],
    [404, { error: 'model "my-model" not found' }, 400, 'own_model', 'model "my-model" not found. Check AV_SERVICE_MODEL_URL'],
    [400, [{ error: { message: 'No tools here' } }], 400, 'own_model', 'No tools here.'],
    [422, { detail: [{ msg: 'Field required' }] }, 400, 'own_model', 'Field required.'],
    [429, { error: { message: 'Quota', code: 'insufficient_quota' } }, 400, 'own_model', 'Check the credit'],
    [429, { message: 'Slow down' }, 429, 'rate_limited', 'Slow down'],
    [503, '<html>Down</html>', 502, 'own_model', 'it sent a web page'],
    [500, '', 502, 'own_model', 'error 500'],
    [200, '', 400, 'own_model', 'it sent nothing'],
  ])('%s %j', async (status, body, passed, code, words) => {
    // `setHeader` returns the response, so `&&` goes on to `refuse`. The JSON type matters for the
    // empty 200: without it, a streaming request would pass it on as a stream and no error would
    // be told.
    answer = (_asked, response) => response.setHeader('content-type', 'application/json') && refuse(response, status, body);
    await connect();
    const response = await ask();
    const error = await errorOf(response);
    expect([response.status, error.code]).toEqual([passed, code]);
    expect(error.message).toContain(words);
  });

  it('when nothing listens there', async () => {
    await connect();
    // The fake model is the first server in the list, as `beforeEach` starts it before `connect`
    // adds the service.
    await new Promise((resolve) => servers[0]!.close(resolve));
    expect((await errorOf(await ask())).message).toContain("can't be reached (ECONNREFUSED)");
  });

  it('in the middle of an answer, and never ends a broken one well', async () => {
    answer = (_asked, response) => {
      const event = 'data: {"error":{"message":"Bad key","code":"invalid_api_key"}}\n\n';
      response.writeHead(200, { 'content-type': 'text/event-stream' }).end(`data: {"choices":[]}\n\n${event}`);
    };
    await connect();
    const text = await (await ask()).text();
    expect(text).toContain('data: {"choices":[]}');
    expect(text).toContain('"code":"own_model","status":502');

    answer = (_asked, response) => {
      // The first 60 characters hold the first event but not `[DONE]`. By the time the connection
      // breaks, a streaming client already has its status 200, so its read must fail; without
      // streaming there is still room for a proper error.
      response.writeHead(200, { 'content-type': 'text/event-stream' }).write(GOOD.slice(0, 60));
      setTimeout(() => response.destroy(), 20);
    };
    await expect((await ask()).text()).rejects.toThrow();
    expect((await errorOf(await ask({ ...REQUEST, stream: false }))).message).toContain('the connection broke off');
  });
});

it('passes on an answer that comes whole', async () => {
  const whole = { choices: [{ message: { content: 'A title' }, finish_reason: 'stop' }] };
  answer = (_asked, response) => response.setHeader('content-type', 'application/json').end(JSON.stringify(whole));
  await connect();
  expect(await (await ask({ ...REQUEST, stream: false })).json()).toEqual(whole);
  expect(await (await ask()).json()).toEqual(whole);
});
