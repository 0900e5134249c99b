import type { EventOf, Todo } from '@agent-vantle/contract';
import { expect, test } from 'vitest';
import {
  createMapperState,
  createSseParser,
  formAnswer,
  keepSteps,
  mapFrame,
  normaliseMessages,
  normaliseSession,
  questionFrom,
  todosFromMessages,
} from './index';

const mapper =
  (state = createMapperState()) =>
  (type: string, data: object = {}, created = 1000) =>
    mapFrame({ type, created, data: { sessionID: 'ses_1', ...data } }, state);

test('the stream parser cuts frames wherever the chunks fall', () => {
  const parser = createSseParser();
  expect(parser.push('data: {"a":1}\n\n: comment\n\ndata: {"b":\ndata: 2}\n\ndata: broken\n\nda')).toEqual([{ a: 1 }, { b: 2 }]);
  expect(parser.push('ta: {"c"')).toEqual([]);
  expect(parser.push(':3}\n\n')).toEqual([{ c: 3 }]);
  parser.push(`data: "${'x'.repeat(5 * 1024 * 1024)}`);
  expect(parser.push('"\n\ndata: 4\n\n')).toEqual([4]);
});

test('a file tool is followed from its first frame to the file it made', () => {
  const map = mapper();
  map('session.tool.input.started', { id: 'c1', name: 'write', assistantMessageID: 'm1' }, 1000);
  map('session.tool.called', { id: 'c1', input: { filePath: 'a.md', content: 'hi' }, assistantMessageID: 'm1' }, 2000);
  const events = map('session.tool.success', { id: 'c1', content: [{ type: 'text', text: 'ok' }], metadata: { exit: 0 }, assistantMessageID: 'm1' }, 3000);
  expect(events.map(({ type }) => type)).toEqual(['turn.part', 'files.changed', 'file.produced']);
  expect(events[0]).toMatchObject({
    sessionId: 'ses_1',
    at: 3000,
    data: { messageId: 'm1', part: { tool: 'write', status: 'completed', input: { filePath: 'a.md' }, output: 'ok', startedAt: 2000, endedAt: 3000, exit: 0 } },
  });
  expect(events[2]?.data).toEqual({ path: 'a.md' });

  const unseen = map('session.tool.success', { id: 'c1', content: [] });
  expect(unseen).toHaveLength(1);
  expect(unseen[0]).toMatchObject({ data: { part: { tool: '', input: {}, status: 'completed' } } });
});

test('the plan tool also updates the plan, with or without its server', () => {
  const map = mapper();
  map('session.tool.input.started', { id: 'c', name: 'agent-vantle-tasks_todo_update' });
  const todos = [{ content: ' ' }, { content: ' Build ', status: 'odd' }, ...Array.from({ length: 60 }, (_, index) => ({ content: `${index}` }))];
  const [, plan] = map('session.tool.called', { id: 'c', input: { todos } });
  expect(plan).toMatchObject({ type: 'plan.updated', data: { taskId: 'ses_1' } });
  const items = (plan as EventOf<'plan.updated'>).data.todos;
  expect(items).toHaveLength(49);
  expect(items[0]).toEqual({ id: '2', content: 'Build', status: 'pending' });
});

test('oversized tool input keeps only its flat values, cut', () => {
  const map = mapper();
  const [event] = map('session.tool.called', { id: 'c', input: { command: 'x'.repeat(25_000), timeout: 5, nested: { a: 1 } } });
  expect(event?.data).toHaveProperty('part.input', { command: 'x'.repeat(2000), timeout: 5 });
});

test('frames that say nothing give nothing, and broken ones get defaults', () => {
  const map = mapper();
  for (const frame of [null, 3, {}, { type: 4 }]) expect(mapFrame(frame, createMapperState())).toEqual([]);
  expect(map('session.unknown')).toEqual([]);
  expect(map('session.step.ended', { files: [] })).toEqual([]);
  expect(map('form.created', { form: { fields: [{ key: 'a', type: 'string' }], metadata: { kind: 'login' } } })).toEqual([]);
  expect(map('session.execution.failed', { error: { type: '9 lives', message: '', status: 0 } })[0]?.data).toEqual({
    error: { code: 'engine_error', message: 'The step could not finish.' },
  });
  expect(map('session.retry.scheduled', { at: 4000, error: { type: 'busy', message: 'm', status: 429 } })[0]?.data).toEqual({
    attempt: 1,
    delayMs: 3000,
    error: { code: 'busy', message: 'm', status: 429 },
  });
  expect(normaliseSession(null)).toMatchObject({ id: '', agent: 'build', model: null, createdAt: 0 });
});

test('a question belongs to the chat of its form, with the recommended option first', () => {
  const options = [{ label: 'Red', recommended: false }, { label: 'Blue (Recommended)' }, { label: 'Green', value: 'g', recommended: true }];
  const form = {
    id: 'f1',
    sessionID: 'ses_2',
    metadata: { kind: 'question' },
    toolCallID: 'c1',
    fields: [
      { key: 'colour', type: 'string', title: 'Colour', description: 'Which?', options },
      { key: 'x', type: 'number' },
      { key: 'more', type: 'multiselect', title: 'More?', custom: false, options },
    ],
  };
  const [event] = mapper()('form.created', { form });
  expect(event).toMatchObject({ sessionId: 'ses_2', data: { toolCallId: 'c1', keys: ['colour', 'more'] } });
  const question = questionFrom(form)!;
  expect(question.questions[0]).toEqual({
    question: 'Which?',
    header: 'Colour',
    multiple: false,
    custom: true,
    options: [
      { label: 'Blue', value: 'Blue (Recommended)', recommended: true },
      { label: 'Red', value: 'Red' },
      { label: 'Green', value: 'g' },
    ],
  });
  expect(formAnswer(question, [['Blue'], ['Green', '', 'mine']])).toEqual({ colour: 'Blue (Recommended)', more: ['g', 'mine'] });
  expect(formAnswer(question, [['Green', 'but darker'], []])).toEqual({ colour: 'g, but darker', more: [] });
  expect(formAnswer(question, [[]])).toEqual({ colour: '', more: [] });
});

test('steps that the agent drops stay in their place', () => {
  const plan = (text: string) =>
    text.split(' ').map((item): Todo => {
      const [content = '', id = content, status = 'pending'] = item.split(':');
      return { id, content, status: status as Todo['status'] };
    });
  const show = (todos: Todo[]) => todos.map(({ id, content, status }) => `${content}:${id}:${status}`).join(' ');
  expect(show(keepSteps(plan('A:1:completed B:2'), plan('a:1:completed C:2')))).toBe('a:1:completed B:k2:cancelled C:2:pending');
  expect(show(keepSteps(plan('A:1 B:2'), plan('C:2 B:3 D:k1')))).toBe('A:1:cancelled C:2:pending B:3:pending D:k1:pending');
  expect(show(keepSteps(plan('A:1 B:2'), plan('C:1')))).toBe('C:1:pending');
  expect(keepSteps([], [])).toEqual([]);
});

test('stored messages read back like the live ones', () => {
  const tool = (status: string, todos: object[]) => ({
    type: 'tool',
    id: 'c',
    name: 'todo_update',
    state: {
      status,
      input: { todos },
      content: [{ type: 'file', uri: 'file:///a b', mime: 'image/png' }],
      metadata: { truncated: true },
      error: { type: 'x' },
    },
    time: { created: 5, ran: 6, completed: 9 },
  });
  const messages = normaliseMessages([
    null,
    { type: 'user' },
    { id: 'u', type: 'user', text: 'hi', files: [{ mime: 'text/plain' }], time: { created: 1 } },
    {
      id: 'a',
      type: 'assistant',
      model: { id: 'vantle-flash' },
      time: { created: 2 },
      tokens: { input: 3, cache: { read: 4 } },
      snapshot: { files: ['x', 1] },
      content: [
        { type: 'reasoning', text: 'r', time: { created: 10, completed: 30 } },
        tool('completed', [{ content: 'A' }]),
        tool('error', [{ content: 'B' }]),
        { type: 'odd' },
      ],
    },
    { id: 'i', type: 'idle', outcome: 'failed', error: { type: 'x', message: 'The key is wrong.' } },
    { id: 'j', type: 'idle', outcome: 'done' },
    { id: 'k', type: 'idle', outcome: 'interrupted' },
    { id: 'l', type: 'idle', outcome: 'interrupted', error: { type: 'interrupted' } },
  ]);
  expect(messages.map(({ id, role }) => [id, role])).toEqual([
    ['u', 'user'],
    ['a', 'assistant'],
    ['i', 'system'],
    ['k', 'system'],
    ['l', 'system'],
  ]);
  expect(messages.map((message) => 'cutOff' in message)).toEqual([false, false, false, false, true]);
  expect(messages[2]).toMatchObject({ text: 'The key is wrong.' });
  expect(messages[0]).toMatchObject({ files: [{ name: 'attachment', mime: 'text/plain' }] });
  expect(messages[1]).toMatchObject({ completedAt: null, tokens: { input: 3, output: 0, reasoning: 0, cacheRead: 4 }, changed: ['x'] });
  expect(messages[1]?.parts).toMatchObject([
    { kind: 'reasoning', durationMs: 20, done: true },
    { status: 'completed', startedAt: 6, endedAt: 9, truncated: true, files: [{ uri: 'file:///a b', mime: 'image/png', name: null }] },
    { status: 'error', error: { code: 'x' } },
  ]);
  expect(todosFromMessages(messages).map(({ content }) => content)).toEqual(['A']);
});

test('a plan outlasts an update that is being written, and one that is long', () => {
  const call = (status: string, input: object) => ({ type: 'tool', id: 'c', name: 'todo_update', state: { status, input } });
  const todos = Array.from({ length: 45 }, (_, index) => ({ content: `${index} ${'x'.repeat(490)}`, status: 'pending' }));
  const content = [call('completed', { todos }), call('streaming', {})];
  expect(todosFromMessages(normaliseMessages([{ id: 'a', type: 'assistant', content }]))).toHaveLength(45);
});

test('a long message never shows the notes behind it', () => {
  const notes = `\n\n<work_mode>${'n'.repeat(150_000)}</work_mode>`;
  const shown = (text: string) => normaliseMessages([{ id: 'u', type: 'user', text }])[0];
  expect(shown(`${'x'.repeat(60_000)}${notes}`)).toMatchObject({ text: 'x'.repeat(60_000) });
  expect(shown(`${'x'.repeat(210_000)}${notes}`)).toMatchObject({ text: 'x'.repeat(200_000) });
  expect(shown(`Hi${notes}`)).toMatchObject({ text: `Hi${notes}` });
});
