import { expect, test } from 'vitest';
import { eventsFrom, preambleFrom, scrubPaths } from './conversation-events';
import { createWebConversations } from './web-conversations';

const ID = '0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f';
const says = (kind: string, text: string) => ({ kind, content: [{ type: 'text', text }] });
const transcript = (events: unknown[], title = '') => preambleFrom(events, { title, site: 'site.test' }).text;
/**
 * Cuts out what stands between the two markers. A preamble without the start marker gives
 * undefined.
 */
const between = (text: string) => text.split('--- transcript start ---\n\n')[1]?.split('\n\n--- transcript end ---')[0];

test('the last twelve messages are taken over, with what the tools did', () => {
  // m0 to m13, even numbers from the user and odd ones from the assistant, so the last twelve
  // begin at m2.
  const messages = Array.from({ length: 14 }, (_, index) => says(index % 2 ? 'assistant' : 'user', `m${index}`));
  const tools = [
    { kind: 'tool_call', content: { callId: 'a', name: 'search' } },
    { kind: 'tool_result', content: { callId: 'a', status: 'error', result: 'x' } },
    { kind: 'tool_call', content: { callId: 'b' } },
    { kind: 'other' },
    null,
  ];
  // The tool events sit between m1 and m2. Their lines survive although m0 and m1 go, so they
  // don't count towards the twelve. The call and its failed result are joined by callId 'a'; the
  // unknown kind and null leave no line.
  const text = transcript([...messages.slice(0, 2), ...tools, ...messages.slice(2)], ' Tides ');
  expect(between(text)!.split('\n\n').slice(0, 3)).toEqual(['[used search — failed]', '[used a tool]', 'You: m2']);
  expect(text).toContain('Title on the web: Tides');
  expect(transcript([says('user', ' ')])).toBe('');
});

test('a long transcript loses its beginning, and never half a letter', () => {
  // An é takes two bytes, so the limit of 32,768 is nearly filled: 14 + 32,740 for the assistant's
  // entry and 11 for the last one make 32,765. The first entry would need 12 more, so it goes
  // whole.
  const long = [says('user', 'first'), says('assistant', 'é'.repeat(16_370)), says('user', 'last')];
  expect(between(transcript(long))).toMatch(/^Agent Vantle: é+\n\nYou: last$/);
  // At 40,000 bytes this message alone is over the limit, so it is cut inside its text and ends in
  // "…". The pattern allows nothing but é before that mark, which a split letter would break.
  const huge = between(transcript([says('user', 'first'), says('assistant', 'é'.repeat(20_000))]))!;
  expect(huge).toMatch(/^Agent Vantle: é+…$/);
  expect(Buffer.byteLength(huge)).toBeLessThanOrEqual(32 * 1024);
});

// The reasons in order: the platform's own message, trimmed; the sentence for the status when the
// body is no JSON; an empty export; one byte over the size limit; a request that fails outright.
test.each([
  [new Response('{"message":" Closed. "}', { status: 403 }), 'Closed.'],
  [new Response('<html>', { status: 404 }), 'That conversation is not available on this account.'],
  [new Response('{"events":[]}'), 'That conversation has nothing in it yet.'],
  [new Response('x'.repeat(8 * 1024 * 1024 + 1)), 'That conversation is too large to open here.'],
  [new Error('offline'), 'The platform could not be reached.'],
])('an export that fails says why', async (answer, reason) => {
  const conversations = createWebConversations({
    site: 'https://site.test',
    identity: { headersFor: (_url, headers = {}) => headers, noteResponseHeaders: () => {} },
    key: () => 'av_key',
    fetch: async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    },
  });
  expect(await conversations.fetchExport(ID)).toMatchObject({ ok: false, reason });
  // This id is refused by its form before any request, so the answer already read above is not
  // read a second time.
  expect(await conversations.fetchExport('../x')).toMatchObject({ ok: false });
});

test('what leaves this computer says nothing of its folders', () => {
  // A drive path, a network share and a quoted home path each shrink to their last name, while the
  // web address keeps its /home/ part.
  expect(scrubPaths('C:\\Users\\sam\\a.txt \\\\server\\share\\b.txt "/home/sam/c.txt" https://x.test/home/y')).toBe(
    'a.txt b.txt "c.txt" https://x.test/home/y',
  );
  const chat = [
    { type: 'user/message', time: 0, data: { content: 'Sum up /home/sam/plan.md' } },
    { type: 'tool/call', data: { name: 'read', callId: 'a', arguments: { path: '/tmp/x/plan.md' } } },
    {
      type: 'tool/result',
      data: {
        message: {
          source: { callId: 'a' },
          content: [
            { type: 'text', text: 'no' },
            { isError: true, content: 'gone' },
          ],
        },
      },
    },
    {
      type: 'assistant/message',
      data: {
        message: {
          content: [
            { type: 'reasoning', text: 'hm' },
            { type: 'text', text: 'Done.' },
          ],
        },
      },
    },
    { type: 'turn/ended' },
  ];
  const { events, dropped, bytes } = eventsFrom(chat);
  // Numbering runs over the kept events only: the reasoning part and the end of the turn leave
  // nothing behind. Time 0 is a real time and becomes 1970, whereas a missing time becomes null.
  expect(events).toEqual([
    { seq: 1, kind: 'user', role: 'user', content: [{ type: 'text', text: 'Sum up plan.md' }], at: '1970-01-01T00:00:00.000Z' },
    { seq: 2, kind: 'tool_call', role: 'assistant', content: { callId: 'a', name: 'read', arguments: '{"path":"plan.md"}' }, at: null },
    { seq: 3, kind: 'tool_result', role: 'tool', content: { callId: 'a', status: 'error', result: 'no\ngone' }, at: null },
    { seq: 4, kind: 'assistant', role: 'assistant', content: [{ type: 'text', text: 'Done.' }], at: null },
  ]);
  // The size is that of the JSON list without seq. Events that have no counterpart on the web are
  // not counted as dropped.
  expect([dropped, bytes]).toEqual([0, Buffer.byteLength(JSON.stringify(events.map(({ seq: _seq, ...event }) => event)))]);
  // With room for 300 bytes the two oldest events go, and the tool result, formerly 3, is numbered
  // 1.
  expect(eventsFrom(chat, { maxBody: 300 })).toMatchObject({ dropped: 2, events: [{ seq: 1, kind: 'tool_result' }, { seq: 2 }] });
});

test('a published chat is found again, at an address of the web site only', async () => {
  // One answer for each publish below, taken in this order. The first url begins with the site's
  // text but belongs to another origin, so the address is built from the id instead. A 409 counts
  // as success only when it names the conversation.
  const answers: [number, object][] = [
    [201, { conversation: { id: 'c1' }, url: 'https://site.test.evil.example/app' }],
    [409, { conversation: { id: 'c0' } }],
    [409, {}],
  ];
  const conversations = createWebConversations({
    site: 'https://site.test',
    identity: { headersFor: (_url, headers = {}) => headers, noteResponseHeaders: () => {} },
    key: () => 'av_key',
    fetch: async () => {
      const [status, body] = answers.shift()!;
      return Response.json(body, { status });
    },
  });
  const chat = { desktopSessionId: 'chat-1', title: 'Tides', events: eventsFrom([{ type: 'user/message', data: { content: 'Hi' } }]).events };
  expect(await conversations.publish(chat)).toMatchObject({ ok: true, url: 'https://site.test/app?conversation=c1' });
  expect(await conversations.publish(chat)).toMatchObject({ ok: true, id: 'c0', existing: true });
  expect(await conversations.publish(chat)).toMatchObject({ ok: false, reason: 'This conversation is already open somewhere else.' });
});
