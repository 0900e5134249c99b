/*
 * Runs the model client against a real HTTP server on the loopback address, started anew for each
 * test. A test sets `answer`, directly or through `stream`, and the server calls it with the
 * parsed request body; `ask` then sends one request and gathers what the listener hears. `answer`
 * keeps its value between tests, so it has to be set before `ask`. Each `ask` builds its own
 * client, so nothing learned from one refusal carries over to the next.
 */
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { createModelClient, type ModelEnd } from './client';
import type { ModelMessage } from './messages';

let server: Server;
let answer: (response: ServerResponse, body: Record<string, unknown>) => unknown;
beforeEach(async () => {
  server = createServer(async (request, response) => {
    let text = '';
    for await (const piece of request) text += piece;
    await answer(response, JSON.parse(text));
  });
  // Port 0 has the system pick a free one. `ask` reads it from `server.address()`, which knows it
  // only once the server listens.
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
});
afterEach(() => {
  // `close` alone would wait for an answer that is still open.
  server.closeAllConnections();
  server.close();
});

interface Heard {
  text: string;
  reasoning: string;
  calls: { id?: string; name?: string; input: string }[];
  end?: ModelEnd;
}

async function ask(timeout = 5000, messages: ModelMessage[] = []): Promise<Heard> {
  const heard: Heard = { text: '', reasoning: '', calls: [] };
  const client = createModelClient({ baseURL: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, apiKey: 'k', timeout });
  const listener = {
    text(delta: string) {
      heard.text += delta;
    },
    reasoning(delta: string) {
      heard.reasoning += delta;
    },
    call(number: number, piece: { id?: string; name?: string; input: string }) {
      // The first piece with a number fixes the id and name; later ones only add input.
      heard.calls[number] ??= { id: piece.id, name: piece.name, input: '' };
      heard.calls[number].input += piece.input;
    },
  };
  heard.end = await client.stream({ model: 'm', messages, maxTokens: 1, sessionID: 's' }, listener, new AbortController().signal);
  return heard;
}

const chunk = (delta: object, finish?: string) => `data: ${JSON.stringify({ choices: [{ delta, finish_reason: finish ?? null }] })}\n\n`;
const stop = `${chunk({}, 'stop')}data: [DONE]\n\n`;
const stream = (text: string) => {
  answer = (response) => response.writeHead(200, { 'content-type': 'text/event-stream' }).end(text);
};

it('sends no half characters, which services refuse', async () => {
  let sent: unknown;
  answer = (response, body) => {
    sent = body.messages;
    response.writeHead(200, { 'content-type': 'text/event-stream' }).end(stop);
  };
  // Each globe is two UTF-16 units, so three units are one globe and half of the next. Only the
  // lone half becomes U+FFFD; the whole pair stays.
  await ask(5000, [{ role: 'user', content: `${'🌍🌍'.slice(0, 3)} cut` }]);
  expect(sent).toEqual([{ role: 'user', content: '🌍\ufffd cut' }]);
});

describe('an answer', () => {
  it('is read whole whatever the bytes are cut at, with other line ends and signs of life between', async () => {
    // The text has characters of two, three and four bytes, so single bytes cut through them, and
    // through the CRLF pairs as well.
    const bytes = Buffer.from(`: alive\n\n${chunk({ content: 'Grüße, 世界 🌍' })}: alive\n\n${stop}`.replaceAll('\n', '\r\n'));
    answer = async (response) => {
      response.writeHead(200, { 'content-type': 'text/event-stream' });
      for (const byte of bytes) {
        response.write(Buffer.of(byte));
        await new Promise(setImmediate);
      }
      response.end();
    };
    expect(await ask()).toMatchObject({ text: 'Grüße, 世界 🌍', end: { finish: 'stop' } });
  });

  it.each([
    ['an empty field before the full one', { reasoning_content: '', reasoning: 'Hm' }],
    ['two fields that say the same', { reasoning_content: 'Hm', reasoning: 'Hm' }],
    ['details', { reasoning_details: [{ type: 'reasoning.text', text: 'Hm' }] }],
    ['parts of the content', { content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'Hm' }] }] }],
  ])('has its reasoning in %s', async (_, delta) => {
    // The match is exact: two fields with the same words must give "Hm" once, not "HmHm".
    stream(chunk(delta) + chunk({ content: [{ type: 'text', text: 'Yes' }] }) + stop);
    expect(await ask()).toMatchObject({ reasoning: 'Hm', text: 'Yes' });
  });

  const call = (name: string, input: unknown, more = {}) => ({ type: 'function', function: { name, arguments: input }, ...more });
  // The outer list holds the chunks, the inner one the calls within a chunk. Every case must end
  // as two calls with input "{}". In the last, "{" and "}" join by index and id, and neither the
  // repeated name nor the empty piece may open a third call.
  it.each([
    ['no index and no id, all in one piece', [[call('a', '{}'), call('a', '{}')]]],
    ['no index and no id, one after the other', [[call('a', '{}')], [call('a', '{}')]]],
    ['no index, one id for all', [[call('a', '{}', { id: 'x' }), call('a', '{}', { id: 'x' })]]],
    ['the same index for all', [[call('a', '{}', { index: 0, id: 'x' })], [call('a', '{}', { index: 0, id: 'y' })]]],
    ['objects in place of text', [[call('a', {}, { index: 0 }), call('a', {}, { index: 1 })]]],
    [
      'a name in every piece',
      [
        [call('a', '{', { index: 0, id: 'x' }), call('a', '{', { index: 1, id: 'y' })],
        [call('a', '}', { index: 0, id: 'x' }), call('a', '}', { index: 1, id: 'y' })],
        [call('a', '', { index: 1, id: 'y' })],
      ],
    ],
  ])('keeps its calls apart with %s', async (_, pieces) => {
    stream(pieces.map((tool_calls) => chunk({ tool_calls })).join('') + stop);
    expect((await ask()).calls.map(({ name, input }) => [name, input])).toEqual([
      ['a', '{}'],
      ['a', '{}'],
    ]);
  });

  it('may come in one piece, or without a proper end', async () => {
    const message = { content: 'Hello', tool_calls: [call('a', '{}', { id: 'x' })] };
    answer = (response) =>
      response.end(JSON.stringify({ choices: [{ message, finish_reason: 'tool_calls' }], usage: { prompt_tokens: 5, completion_tokens: 1 } }));
    expect(await ask()).toMatchObject({ text: 'Hello', calls: [{ name: 'a' }], end: { finish: 'tool_calls', tokens: { input: 5 } } });
    // `trimEnd` takes away the blank line that would end the event, and no [DONE] follows. The
    // client feeds a blank line itself at the end, and the finish reason then counts as a full
    // end.
    stream(chunk({ content: 'Hi' }, 'stop').trimEnd());
    expect(await ask()).toMatchObject({ text: 'Hi', end: { finish: 'stop', tokens: undefined } });
  });

  it('comes without token counts where the service knows no such wish', async () => {
    // One `ask` makes two requests here: the refusal names `stream_options`, so the client leaves
    // that field out and sends again.
    answer = (response, body) =>
      body.stream_options ? response.writeHead(400).end('{"detail":"extra field stream_options"}') : response.end(chunk({ content: 'Hi' }) + stop);
    expect((await ask()).text).toBe('Hi');
  });
});

it('leaves the length of the answer to a model that knows a shorter limit', async () => {
  // A 400 that names `max_tokens` makes the client repeat the request without it, and the second
  // one gets the answer.
  answer = (response, body) =>
    'max_tokens' in body
      ? response.writeHead(400).end('{"error":{"message":"max_tokens is too large: 32768. This model supports at most 8192."}}')
      : response.writeHead(200, { 'content-type': 'text/event-stream' }).end(chunk({ content: 'Hi' }) + stop);
  expect((await ask()).text).toBe('Hi');
});

describe('what is no answer', () => {
  // All of these come with status 200, so the body alone decides. An error without a status counts
  // as passing, hence `again`, while its own code 400 gives `stop`. An empty body and half an
  // answer both lack a finish reason and [DONE].
  it.each([
    ['an error in a good answer', '{"error":{"message":"Overloaded"}}', { remedy: 'again', message: 'Overloaded' }],
    ['an error that names its status', '{"error":{"message":"Bad","code":400}}', { remedy: 'stop', message: 'Bad' }],
    ['a list of errors', '[{"error":{"message":"Overloaded"}}]', { remedy: 'again', message: 'Overloaded' }],
    ['an error event', 'event: error\ndata: {"message":"Overloaded"}\n\n', { remedy: 'again', message: 'Overloaded' }],
    ['a page', '<html>Sign in to the network</html>', { remedy: 'again', message: expect.stringMatching(/cannot be read/) }],
    ['nothing', '', { remedy: 'again' }],
    ['half an answer', chunk({ content: 'Half' }), { remedy: 'again', message: expect.stringMatching(/middle/) }],
    ['endless repetition', chunk({ content: 'and then ' }).repeat(2000), { remedy: 'again', message: expect.stringMatching(/repeated/) }],
    ['a refusal', chunk({}, 'content_filter'), { remedy: 'stop' }],
  ])('is told apart: %s', async (_, body, failure) => {
    stream(body);
    await expect(ask()).rejects.toMatchObject(failure);
  });

  it('is a service that only shows signs of life', async () => {
    // A pulse every 20 ms keeps the socket from ever being quiet for 200 ms. Comment lines are no
    // events, though, so they do not refresh the client's silence timer, and that one ends the
    // wait.
    answer = (response) => {
      const pulse = setInterval(() => response.write(': alive\n\n'), 20);
      response.on('close', () => clearInterval(pulse));
    };
    await expect(ask(200)).rejects.toMatchObject({ remedy: 'again' });
  });

  // The wording can outweigh the status: a 400 about length gives `compact`, and a quota code
  // gives `stop` even with 429. "Too many tokens" with 429 is about the rate, so it must not
  // shrink the conversation. A body that is no JSON leaves only the status to go by.
  it.each([
    [400, { error: { message: "This model's maximum context length is 8192 tokens" } }, 'compact'],
    [400, { error: { message: 'The input token count exceeds the maximum number of tokens allowed' } }, 'compact'],
    [429, { error: { message: 'Too many tokens, wait a minute' } }, 'again'],
    [429, { error: { code: 'insufficient_quota' } }, 'stop'],
    [503, 'no JSON', 'again'],
    [404, { detail: 'No such model' }, 'stop'],
  ])('with status %i and %j calls for its own remedy', async (status, body, remedy) => {
    answer = (response) => response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
    await expect(ask()).rejects.toMatchObject({ remedy });
  });
});
