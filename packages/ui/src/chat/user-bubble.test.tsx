/*
 * Checks the person's own message as they meet it: editing it, leaving an edit unfinished, and the
 * buttons it offers. The helpers for length, links and time are called directly, and the reasoning
 * toggle is rendered on its own. The edit tests depend on the order of their steps, because keys
 * go to whatever holds the focus.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { EN_STRINGS } from '../strings';
import { formatMessageTime, isLongMessage, linkify } from './message-text';
import { ReasoningToggle } from './reasoning-toggle';
import { UserBubble, userBubbleCopy } from './user-bubble';

afterEach(cleanup);
const copy = userBubbleCopy(EN_STRINGS);

test('an edit stays open until it was sent', async () => {
  const outer = vi.fn();
  // One outcome for each of the three sends: a failure, a refusal in words that are shown as they
  // are, and null, which closes the edit.
  const onEdit = vi.fn().mockRejectedValueOnce(new Error('offline')).mockResolvedValueOnce('Not now.').mockResolvedValue(null);
  render(
    <div onKeyDown={(event) => event.key === 'Escape' && outer()}>
      <UserBubble text="Hello" images={[]} copy={copy} onEdit={onEdit} />
    </div>,
  );
  await userEvent.click(screen.getByRole('button', { name: 'Edit message' }));
  await userEvent.keyboard(' there{Escape}');
  expect(outer).not.toHaveBeenCalled();
  // The focus must be back on this button first, because the next Enter is meant to press it.
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Edit message' })));

  await userEvent.keyboard('{Enter}');
  // Starts from "Hello" again, as the Escape dropped the first draft, and the spaces at the end
  // are not sent.
  await userEvent.keyboard(' there  {Enter}');
  expect((await screen.findByRole('alert')).textContent).toBe('Your edit was not sent. Try again.');
  await userEvent.click(screen.getByRole('button', { name: 'Send' }));
  await waitFor(() => expect(screen.getByRole('alert').textContent).toBe('Not now.'));
  await userEvent.click(screen.getByRole('button', { name: 'Send' }));
  await waitFor(() => expect(screen.queryByRole('textbox')).toBeNull());
  expect(onEdit.mock.calls).toEqual([['Hello there'], ['Hello there'], ['Hello there']]);
});

test('an edit that leaves the page unfinished is handed over', async () => {
  const onEditing = vi.fn();
  const bubble = <UserBubble text="Hi" images={[]} copy={copy} onEdit={async () => ''} onEditing={onEditing} />;
  // The first round closes the edit by Escape, so null is reported and unmounting adds nothing.
  // The second unmounts with the edit open, which hands the words over once more with true.
  for (const end of ['{Escape}', '']) {
    const { unmount } = render(bubble);
    await userEvent.click(screen.getByRole('button', { name: 'Edit message' }));
    await userEvent.keyboard(`!${end}`);
    unmount();
  }
  expect(onEditing.mock.calls).toEqual([['Hi!'], [null], ['Hi!'], ['Hi!', true]]);
});

test('a message of pictures only offers nothing to copy', () => {
  render(<UserBubble text="" images={['data:,']} copy={copy} meta="10:42" onEdit={vi.fn()} />);
  expect(screen.getByAltText('Attached image 1')).toBeTruthy();
  expect(screen.getByText('10:42')).toBeTruthy();
  expect(screen.queryByRole('button')).toBeNull();
});

test('long messages, links and times', () => {
  // Both limits are inclusive: 600 characters are still short, and 7 line breaks make 8 lines,
  // while 8 make 9.
  expect(['a'.repeat(600), 'a'.repeat(601), '\n'.repeat(7), '\n'.repeat(8)].map(isLongMessage)).toEqual([false, true, false, true]);
  expect(linkify('(see https://a.b/c). Javascript://x')).toEqual([
    { text: '(see ', link: false },
    { text: 'https://a.b/c', link: true },
    { text: '). Javascript://x', link: false },
  ]);
  expect([undefined, '', 'never'].map((at) => formatMessageTime(at, 'en'))).toEqual(['', '', '']);
  // Time zero falls on Dec 31 in time zones west of UTC, so both dates pass.
  expect(formatMessageTime(0, 'en')).toMatch(/^(?:Jan 1|Dec 31), /);
  // A malformed tag makes Intl throw, and the platform's own format is used instead.
  expect(formatMessageTime(0, 'no such tag')).not.toBe('');
});

// 400 ms rounds to 0 seconds and reads as a moment; 1500 ms rounds up to 2. Null means that no
// button was drawn.
test.each([
  [{ text: '', streaming: false }, null],
  [{ text: '', streaming: true }, 'Thinking'],
  [{ text: 'x', streaming: false, durationMs: 400 }, 'Thought for a moment'],
  [{ text: 'x', streaming: false, durationMs: 1500 }, 'Thought for 2s'],
])('reasoning %j reads %j', (props, expected) => {
  render(<ReasoningToggle {...props} />);
  expect(screen.queryByRole('button')?.textContent ?? null).toBe(expected);
});
