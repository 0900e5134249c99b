/*
 * Checks popovers in two ways. A small menu built on usePopover is driven by real clicks and keys,
 * to follow the focus and the closing. placePopover is called directly with made-up rectangles, so
 * that its arithmetic can be compared with exact numbers.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { type PopoverSide, placePopover, usePopover } from './popover';

// Takes the rendered menu away, or the next test would find two buttons named Open.
afterEach(cleanup);

/**
 * The panel is rendered only while open, as usePopover requires. The button after it gives the
 * tests a place outside both trigger and panel.
 */
function Menu({ chosen }: { chosen?: string }) {
  const menu = usePopover();
  return (
    <>
      <button ref={menu.trigger} type="button" onClick={menu.toggle}>
        Open
      </button>
      {menu.open && (
        <div ref={menu.panel} role="menu">
          {['a', 'b', 'c'].map((item) => (
            <button key={item} type="button" role="menuitemradio" aria-checked={item === chosen}>
              {item}
            </button>
          ))}
        </div>
      )}
      <button type="button">After</button>
    </>
  );
}

test('a menu starts on its choice, goes round by arrows and keeps Escape to itself', async () => {
  const outer = vi.fn();
  // Added before the menu opens and in the bubble phase. The popover listens in the capture phase,
  // so it can stop Escape before this listener hears it.
  document.addEventListener('keydown', outer);
  render(<Menu chosen="b" />);
  await userEvent.click(screen.getByText('Open'));
  const focused = () => document.activeElement?.textContent;
  expect(focused()).toBe('b');
  // From b the first arrow goes to c and the second wraps round to a; ArrowUp then wraps back to
  // c.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}');
  expect(focused()).toBe('a');
  await userEvent.keyboard('{ArrowUp}');
  expect(focused()).toBe('c');
  // The arrow keys did reach the outer listener; clearing leaves Escape alone to be counted.
  outer.mockClear();
  await userEvent.keyboard('{Escape}');
  document.removeEventListener('keydown', outer);
  expect(outer).not.toHaveBeenCalled();
  expect(screen.queryByRole('menu')).toBeNull();
  expect(focused()).toBe('Open');
});

test('a press on the trigger closes it once; a press outside leaves the focus there', async () => {
  render(<Menu />);
  await userEvent.click(screen.getByText('Open'));
  // The popover ignores a mouse press on its trigger. If it closed there, the click that follows
  // would toggle the menu open again.
  await userEvent.click(screen.getByText('Open'));
  expect(screen.queryByRole('menu')).toBeNull();
  await userEvent.click(screen.getByText('Open'));
  // An outside press only sets the state, without the focus return of close(), so the pressed
  // button keeps the focus.
  await userEvent.click(screen.getByText('After'));
  expect(screen.queryByRole('menu')).toBeNull();
  expect(document.activeElement?.textContent).toBe('After');
});

// Every trigger is 80 by 30 in a window of 1024 by 768, with a gap of 6 and a margin of 8. In the
// third row the trigger ends at 330, which leaves 768 - 330 - 14 = 424 below and 300 - 14 = 286
// above. A height of 900 fits neither, so the larger side wins over the wish for up and the limit
// is 424px.
test.each<[string, PopoverSide, { top: number; left: number; height: number; dir?: string }, object]>([
  ['opens down where there is room', 'down', { top: 100, left: 20, height: 300 }, { side: 'down', top: 136, left: 20, limit: '' }],
  ['turns up near the bottom', 'down', { top: 700, left: 20, height: 300 }, { side: 'up', top: 394, left: 20, limit: '' }],
  ['scrolls on the larger side', 'up', { top: 300, left: 20, height: 900 }, { side: 'down', top: 336, left: 20, limit: '424px' }],
  ['auto takes the larger side', 'auto', { top: 500, left: 20, height: 100 }, { side: 'up', top: 394, left: 20, limit: '' }],
  ['stays inside the window', 'down', { top: 100, left: 990, height: 100 }, { side: 'down', top: 136, left: 816, limit: '' }],
  [
    'lines up with the right edge in a mirrored page',
    'down',
    { top: 100, left: 500, height: 100, dir: 'rtl' },
    { side: 'down', top: 136, left: 380, limit: '' },
  ],
])('%s', (_, side, { top, left, height, dir = 'ltr' }, expected) => {
  Object.assign(window, { innerWidth: 1024, innerHeight: 768 });
  const trigger = document.createElement('button');
  const panel = document.createElement('div');
  trigger.style.direction = dir;
  document.body.append(trigger, panel);
  // Fixed rectangles make the result independent of any layout by the test environment.
  trigger.getBoundingClientRect = () => new DOMRect(left, top, 80, 30);
  panel.getBoundingClientRect = () => new DOMRect(0, 0, 200, height);
  placePopover(trigger, panel, side);
  expect({
    side: panel.dataset.side,
    top: Number.parseFloat(panel.style.top),
    left: Number.parseFloat(panel.style.left),
    limit: panel.style.maxHeight,
  }).toEqual(expected);
  // The class and the height limit must come and go together.
  expect(panel.classList.contains('is-scrollable')).toBe(panel.style.maxHeight !== '');
  trigger.remove();
  panel.remove();
});

test('the panel follows its trigger while the page scrolls, and scrolls by itself', async () => {
  render(<Menu />);
  await userEvent.click(screen.getByText('Open'));
  screen.getByText('Open').getBoundingClientRect = () => new DOMRect(50, 40, 80, 30);
  act(() => void fireEvent.scroll(document.body));
  // The trigger now ends at 70, and the gap of 6 gives 76.
  expect(screen.getByRole('menu').style.top).toBe('76px');
  screen.getByText('Open').getBoundingClientRect = () => new DOMRect(50, 90, 80, 30);
  act(() => void fireEvent.scroll(screen.getByRole('menu')));
  // Following the trigger would have given 90 + 30 + 6 = 126. The old value shows that scrolling
  // inside the menu does not place it again.
  expect(screen.getByRole('menu').style.top).toBe('76px');
});
