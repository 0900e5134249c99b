/*
 * Checks how `modelMessages` turns a stored history into messages for the service: which pictures
 * stay, what stands in for a missing result, and what becomes of blank text. The histories are
 * built by hand, and `view` allows images, without which no picture would be sent.
 */
import { expect, it } from 'vitest';
import type { StoredMessage } from '../store/records';
import { modelMessages } from './messages';

const view = { model: { id: 'm', context: 1, output: 1, images: true, video: false }, read: () => Buffer.alloc(0) };
const time = { created: 1 };
/**
 * The index doubles as the picture's data, so `shown` can read from the finished messages which
 * ones were kept.
 */
const shot = (index: number): StoredMessage => ({
  id: `msg_${index}`,
  type: 'assistant',
  agent: 'build',
  model: { id: 'm' },
  time,
  content: [
    {
      type: 'tool',
      id: `call_${index}`,
      name: 'look',
      time,
      state: { status: 'completed', input: {}, content: [{ type: 'file', uri: `data:image/png;base64,${index}`, mime: 'image/png' }] },
    },
  ],
});
const shown = (count: number) => {
  const messages = modelMessages(
    '',
    Array.from({ length: count }, (_, index) => shot(index)),
    view,
  );
  return [...JSON.stringify(messages).matchAll(/base64,(\d+)/g)].map((match) => Number(match[1]));
};

// From 20 pictures on, ten go at a time until fewer than 20 are left: 20 leaves 10, 29 leaves 19
// with the same start, and 30 skips 20.
it('shows the newest screenshots and drops old ones in groups, so that the beginning seldom changes', () => {
  expect(shown(19)).toHaveLength(19);
  expect(shown(20)[0]).toBe(10);
  expect(shown(29)[0]).toBe(10);
  expect(shown(30)[0]).toBe(20);
});

it('answers every call that the model made, also those that never ended', () => {
  const open: StoredMessage = {
    id: 'msg_1',
    type: 'assistant',
    agent: 'build',
    model: { id: 'm' },
    time,
    content: [{ type: 'tool', id: 'c', name: 'shell', time, state: { status: 'running', input: {} } }],
  };
  expect(modelMessages('', [open], view).at(-1)).toEqual({
    role: 'tool',
    tool_call_id: 'c',
    content: 'Error: The step did not finish.',
  });
});

it('sends no answer of mere white space, which services refuse', () => {
  const blank: StoredMessage = { id: 'msg_1', type: 'assistant', agent: 'build', model: { id: 'm' }, time, content: [{ type: 'text', text: '\n\n' }] };
  const call = shot(2) as Extract<StoredMessage, { type: 'assistant' }>;
  const withCall = { ...call, content: [...blank.content, ...call.content] };
  // The blank answer yields no assistant message, only a user note that the filter drops; the one
  // with a call stays, with null content.
  const answers = modelMessages('', [blank, withCall], view).filter(({ role }) => role === 'assistant');
  expect(answers.map(({ content }) => content)).toEqual([null]);
});
