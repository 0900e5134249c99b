/*
 * Runs the call and event stream code against a real HTTP server on this computer that plays the
 * engine. A test sets `answer` to choose the reply, then looks at the result, at `requests` or at
 * the log in `parts`. The event stream test writes its frames through `streams`, which gets one
 * writer for each stream opened. This state is shared and the order of tests counts: the log test
 * reads a line that the table of failures before it left behind.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { HOST_ERRORS } from '@agent-vantle/contract';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { createChats } from '../chats';
import { fakeParts } from '../testing/fake-engine';
import { createCalls } from './calls';
import { connectEvents } from './event-stream';

let answer: { status: number; body: string } = { status: 200, body: '' };
const requests: string[] = [];
const streams: ((text: string) => void)[] = [];

const server = createServer((request, response) => {
  requests.push(`${request.method} ${request.url}`);
  if (request.url === '/api/event' && answer.status === 200) {
    // The headers go out at once, so the client has an open stream before there is a frame to
    // send.
    response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders();
    // An empty text stands for a broken connection.
    streams.push((text) => (text ? response.write(text) : response.destroy()));
  } else response.writeHead(answer.status).end(answer.body);
});
const parts = fakeParts();

// Port 0 lets the system pick a free one. `createCalls` has run by then, but a call reads the
// engine from the state when it is made, so the address set here still counts.
beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  if (parts.state.engine) parts.state.engine.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // Closing the server alone would wait for connections that are still open, such as an event
  // stream.
  server.closeAllConnections();
  server.close();
});

describe('a call to the engine', () => {
  const { call, data } = createCalls(parts.state);

  // The first row has a body that speaks of an attachment, yet 404 is decided before the body is
  // looked at. Status 500 gives `notSent` for a path ending in /prompt and `failed` for /compact.
  // The last row succeeds by status but is not JSON.
  it.each([
    [404, 'attachment', '/api/session/ses_abc/prompt', 'not_found', HOST_ERRORS.gone],
    [422, '{"error":"Image.SizeError"}', '/api/session/ses_abc/prompt', 'invalid_argument', HOST_ERRORS.attachment],
    [400, 'no', '/api/session/ses_abc/prompt', 'invalid_argument', HOST_ERRORS.refused],
    [500, 'no', '/api/session/ses_abc/prompt', 'engine_error', HOST_ERRORS.notSent],
    [507, 'no', '/api/session/ses_abc/prompt', 'engine_error', HOST_ERRORS.noSpace],
    [426, 'no', '/api/session/ses_abc/prompt', 'engine_error', HOST_ERRORS.newer],
    [500, 'no', '/api/session/ses_abc/compact', 'engine_error', HOST_ERRORS.failed],
    [200, 'ok', '/api/info', 'engine_error', HOST_ERRORS.failed],
  ])('answered %i %j on %s fails as %s', async (status, body, path, code, message) => {
    answer = { status, body };
    await expect(call('POST', path, { body: {} })).rejects.toMatchObject({ code, message });
  });

  it('names no chat in the log, and unwraps what is wrapped', async () => {
    expect(parts.log).toContain('engine POST /api/session/ses_…/compact 500: no');
    answer = { status: 200, body: '' };
    expect(await data('GET', '/api/info')).toBeNull();
    answer = { status: 200, body: '{"data":[1],"cursor":{}}' };
    expect(await data('GET', '/api/info')).toEqual([1]);
  });

  it('is given up after its time, but for one that waits until the work is done', async () => {
    // The signal is aborted from the start, so a call with a time limit fails at once. The two
    // undo calls can succeed here just because they wait without such a signal.
    const timeout = vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => AbortSignal.abort());
    answer = { status: 200, body: '{}' };
    await expect(call('POST', '/api/session/ses_a/rename')).rejects.toMatchObject({ code: 'engine_unavailable' });
    const chats = createChats(parts.state, { call, data });
    expect(await chats.undoPreview('ses_a', 'msg_1')).toEqual({ files: [] });
    expect(await chats.undo('ses_a', { messageId: 'msg_1' })).toEqual({ files: [] });
    timeout.mockRestore();
  });

  it("is not made for another account's chat", async () => {
    parts.state.options.owners.set('ses_theirs', 'acct:0');
    requests.length = 0;
    answer = { status: 200, body: '{}' };
    // `%5F` is an underscore: the id is decoded before its owner is looked up, so another spelling
    // of the path changes nothing. The refusal comes before a request is sent, and 'active' is not
    // taken for a chat, which is why one request is recorded.
    await expect(call('GET', '/api/session/ses%5Ftheirs/message')).rejects.toMatchObject({ code: 'forbidden' });
    await call('GET', '/api/session/active');
    expect(requests).toEqual(['GET /api/session/active']);
  });
});

describe('the event stream', () => {
  it('delivers frames in order, survives a bad one, and comes back after it broke', async () => {
    answer = { status: 200, body: '' };
    const engine = parts.state.engine!;
    const got: string[] = [];
    const stream = connectEvents(parts.state, engine, (frame) => {
      got.push(frame.type);
      if (frame.type === 'session.deleted') throw new Error('odd frame');
    });
    const frame = (type: string) => `data: ${JSON.stringify({ type, created: 1, data: {} })}\n\n`;
    const connected = async (count: number) => {
      while (streams.length < count) await sleep(5);
    };
    await connected(1);
    // One piece holds a whole frame and the first 20 characters of the next. The reader has to
    // keep that beginning until the rest arrives, and go on although the callback throws on the
    // first frame.
    streams[0]?.(frame('session.deleted') + frame('session.renamed').slice(0, 20));
    await sleep(20);
    streams[0]?.(frame('session.renamed').slice(20));
    await sleep(20);
    streams[0]?.('');
    await connected(2);
    streams[1]?.(frame('session.created'));
    while (got.length < 3) await sleep(5);
    expect(got).toEqual(['session.deleted', 'session.renamed', 'session.created']);
    expect(parts.log).toContain('event frame: odd frame');
    stream.close();
    // Leaves time in which a stream that was not closed would connect again; the count must stay
    // at two.
    await sleep(300);
    expect(streams).toHaveLength(2);
  });
});
