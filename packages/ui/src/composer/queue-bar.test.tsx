/*
 * Checks the queue bar through its accessible roles and names, as a person or a screen reader
 * would find them. Each test draws it with open(), which numbers the messages q0, q1 and so on,
 * and looks at the calls that reach the host. As onMove is a mock, the drawn order stays the same
 * after a move.
 */
import { cleanup, createEvent, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { keepClicks } from '../double-click';
import { QueueBar } from './queue-bar';

const words = {
  next: (n: number) => (n === 1 ? 'Next' : `Next ${n}`),
  edit: 'Edit',
  remove: 'Remove',
  runNow: 'Run now',
  clear: 'Clear queue',
  reorder: 'Reorder',
  attachment: 'Attachment',
  list: 'Queued messages',
};

function open(texts: string[], onRemove: (id: string) => void = () => undefined) {
  const onMove = vi.fn();
  const nothing = () => undefined;
  const items = texts.map((text, n) => ({ id: `q${n}`, text }));
  render(<QueueBar items={items} words={words} onMove={onMove} onEdit={nothing} onRemove={onRemove} onClear={nothing} />);
  return onMove;
}

const handles = () => screen.queryAllByRole('button', { name: 'Reorder' });
afterEach(cleanup);

it('offers an order only where there is one', () => {
  // One message with an empty text covers two cases: the fallback label, and no handle or clear
  // button for a single row.
  open(['']);
  expect(screen.getByRole('button', { name: 'Attachment' })).toBeTruthy();
  expect([handles().length, screen.queryByText('Clear queue')]).toEqual([0, null]);
});

it('moves a message with Alt and the arrows, inside the queue', () => {
  const onMove = open(['One', 'Two', 'Three']);
  // Returns whether the bar took the key, which shows in the prevented default.
  const press = (at: number, key: string, altKey = true) => {
    const event = createEvent.keyDown(handles()[at]!, { key, altKey });
    fireEvent(handles()[at]!, event);
    return event.defaultPrevented;
  };
  // In turn: up from the first row, down from the last, an arrow without Alt, then the two valid
  // moves from the middle.
  expect([press(0, 'ArrowUp'), press(2, 'ArrowDown'), press(1, 'ArrowUp', false), press(1, 'ArrowUp'), press(1, 'ArrowDown')]).toEqual([
    false,
    false,
    false,
    true,
    true,
  ]);
  expect(onMove.mock.calls).toEqual([
    [1, 0],
    [1, 2],
  ]);
});

it('moves a message by its handle, but not onto itself', () => {
  const onMove = open(['One', 'Two', 'Three']);
  const dataTransfer = { setData: vi.fn(), setDragImage: vi.fn() };
  const rows = screen.getAllByRole('listitem');
  // Row 0 is dragged onto itself and then onto row 2; just the second drop may call onMove.
  for (const to of [0, 2]) {
    fireEvent.dragStart(handles()[0]!, { dataTransfer });
    fireEvent.dragOver(rows[to]!, { dataTransfer });
    fireEvent.drop(rows[to]!, { dataTransfer });
  }
  expect(onMove.mock.calls).toEqual([[0, 2]]);
});

it('takes a double click, or a held key, for one: another message has come to its place by then', () => {
  // keepClicks returns its own undoing, which runs when this test ends, so that the others are not
  // affected.
  onTestFinished(keepClicks());
  const onRemove = vi.fn();
  open(['One', 'Two'], onRemove);
  const [first, second] = screen.getAllByRole('button', { name: 'Remove' });
  fireEvent.click(first!, { detail: 1 });
  fireEvent.click(second!, { detail: 2 });
  expect(onRemove).toHaveBeenCalledExactlyOnceWith('q0');
  // fireEvent returns false once the default is prevented: the first press passes, the repeated
  // one does not.
  expect([false, true].map((repeat) => fireEvent.keyDown(second!, { key: 'Enter', repeat }))).toEqual([true, false]);
});
