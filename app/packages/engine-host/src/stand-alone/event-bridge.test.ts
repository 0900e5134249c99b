/*
 * Feeds hand-made engine frames through the event bridge and compares the host events that come
 * out. Most cases go through run, which starts a new bridge for its frames, so a tool call can be
 * followed from announcement to result without leaking into the next case. The rest covers frames
 * with missing or unknown parts, and forms read directly by questionFrom.
 */
import { expect, it } from 'vitest';
import { createEventBridge, questionFrom } from './event-bridge';

/**
 * The created value 5 is what the expectations below see as at, and the session 's' gives the task
 * id 'task-s'.
 */
const frame = (type: string, data: object = {}) => ({ type, created: 5, data: { sessionID: 's', ...data } });

/**
 * The frames of one run share a bridge and its memory of calls; order counts, and the events come
 * back in one flat list.
 */
function run(...frames: object[]) {
  const bridge = createEventBridge();
  return frames.flatMap((each) => bridge.map(each));
}

it('names a tool by its announcement, and tells of changed files only when their paths are known', () => {
  const [done, ...more] = run(
    frame('session.tool.input.started', { id: 'c', name: 'write' }),
    frame('session.tool.success', { id: 'c', content: [{ text: 'a' }, {}, { text: 'b' }] }),
  );
  // The announcement yields no event, so the first one belongs to the result. The item without
  // text adds nothing: 'a' + '' + 'b' is 'ab'.
  expect(done).toMatchObject({ type: 'turn.part', sessionId: 's', at: 5, data: { part: { tool: 'write', status: 'completed', output: 'ab' } } });
  expect(more).toEqual([]);

  // The path is given when the tool is called, and the result must find it again through the same
  // callID.
  const changes = (tool: string, input: object) =>
    run(frame('session.tool.called', { callID: 'c', name: tool, input }), frame('session.tool.success', { callID: 'c' })).flatMap(({ type, data }) =>
      type === 'files.changed' ? data.files : [],
    );
  expect(changes('write', { filePath: 'report.md' })).toEqual([{ path: 'report.md', status: 'added', additions: 0, deletions: 0 }]);
  expect(changes('edit', { path: 'report.md' })).toMatchObject([{ status: 'modified' }]);
  // A patch tool qualifies, but its input names no path, so no file can be reported.
  expect(changes('apply_patch', { patch: '...' })).toEqual([]);
  expect(changes('read', { path: 'report.md' })).toEqual([]);
});

it('numbers the valid ones among the first hundred steps of a plan', () => {
  // Of 120 steps the first 100 are kept, then the two with an unknown status, 3 and 40, drop out,
  // which leaves 98. Numbering comes last, so 'step 99' gets id 98.
  const todos = Array.from({ length: 120 }, (_, index) => ({ content: `step ${index}`, status: [3, 40].includes(index) ? 'lost' : 'pending' }));
  // The result gives its turn.part first and the plan after it, hence the last event.
  const plan = run(frame('session.tool.called', { id: 'c', name: 'todo_update', input: { todos } }), frame('session.tool.success', { id: 'c' })).at(-1);
  const steps = plan?.data.todos as { id: string; content: string }[];
  expect([plan?.type, plan?.data.taskId, steps.length]).toEqual(['plan.updated', 'task-s', 98]);
  expect(steps.at(-1)).toMatchObject({ id: '98', content: 'step 99' });
});

// Each row holds a frame type, its data and the event data expected from it, defaults included.
it.each([
  ['session.step.failed', { error: { _tag: 'Lost' } }, { error: { code: 'Lost', message: 'The turn failed.' } }],
  ['session.usage.updated', { tokens: { input: 1, cache: { read: 7 } } }, { input: 1, output: 0, reasoning: 0, cacheRead: 7 }],
  ['permission.replied', { id: 'p', reply: 'once' }, { requestId: 'p', decision: 'once' }],
  [
    'permission.asked',
    { id: 'p', action: 'edit', resources: ['a', 'b'] },
    { requestId: 'p', sessionId: 's', action: 'edit', resources: ['a', 'b'], title: 'edit: a, b', metadata: {} },
  ],
  ['form.cancelled', { formID: 'f' }, { questionId: 'f', dismissed: true }],
])('maps %s', (type, data, expected) => {
  expect(run(frame(type, data))).toEqual([{ type: expect.any(String), sessionId: 's', at: 5, data: expected }]);
});

it('takes no offence at frames it does not know or that lack everything', () => {
  // 'constructor' is a name that plain objects inherit, so it shows that the lookup takes own keys
  // alone.
  expect(run({ type: 'session.new.thing' }, { type: 'constructor' }, {}, { type: 'mcp.tools.changed', data: {} })).toEqual([]);
  // Known types without data still give one event each, filled with defaults.
  expect(run({ type: 'session.tool.called' }, { type: 'permission.asked' }, { type: 'session.created' })).toHaveLength(3);
});

it('shows the fields of a form that a person can fill in', () => {
  const fields = [
    { key: 'a', type: 'string', hidden: true },
    { key: 'b', type: 'file' },
    { key: 'c', type: 'multiselect', options: [{ value: 1, label: 'One' }] },
  ];
  // The hidden field and the one of type 'file' are left out, and the absent texts become ''.
  expect(questionFrom({ form: { id: 'f', fields } })).toEqual({
    questionId: 'f',
    sessionId: null,
    title: '',
    fields: [{ key: 'c', type: 'multiselect', title: '', description: '', options: [{ value: 1, label: 'One', description: '' }], multiple: true }],
  });
});
