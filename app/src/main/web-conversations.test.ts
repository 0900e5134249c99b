import { expect, test } from 'vitest';
import { createWebConversations, preambleFrom } from './web-conversations';

const ID = '0a1b2c3d-0a1b-2c3d-4e5f-0a1b2c3d4e5f';
const says = (kind: string, text: string) => ({ kind, content: [{ type: 'text', text }] });
const transcript = (events: unknown[], title = '') => preambleFrom(events, { title, site: 'site.test' });
const between = (text: string) => text.split('--- transcript start ---\n\n')[1]?.split('\n\n--- transcript end ---')[0];

test('the last twelve messages are taken over, with what the tools did', () => {
  const messages = Array.from({ length: 14 }, (_, index) => says(index % 2 ? 'assistant' : 'user', `m${index}`));
  const tools = [
    { kind: 'tool_call', content: { callId: 'a', name: 'search' } },
    { kind: 'tool_result', content: { callId: 'a', status: 'error', result: 'x' } },
    { kind: 'tool_call', content: { callId: 'b' } },
    { kind: 'other' },
    null,
  ];
  const text = transcript([...messages.slice(0, 2), ...tools, ...messages.slice(2)], ' Tides ');
  expect(between(text)!.split('\n\n').slice(0, 3)).toEqual(['[used search — failed]', '[used a tool]', 'You: m2']);
  expect(text).toContain('Title on the web: Tides');
  expect(transcript([says('user', ' ')])).toBe('');
});

test('a long transcript loses its beginning, and never half a letter', () => {
  const long = [says('user', 'first'), says('assistant', 'é'.repeat(16_370)), says('user', 'last')];
  expect(between(transcript(long))).toMatch(/^Agent Vantle: é+\n\nYou: last$/);
  const huge = between(transcript([says('user', 'first'), says('assistant', 'é'.repeat(20_000))]))!;
  expect(huge).toMatch(/^Agent Vantle: é+…$/);
  expect(Buffer.byteLength(huge)).toBeLessThanOrEqual(32 * 1024);
});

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
  expect(await conversations.fetchExport(ID)).toEqual({ ok: false, reason });
  expect(await conversations.fetchExport('../x')).toMatchObject({ ok: false });
});
