/*
 * Renders the sidebar's components and checks them by what a user meets: roles, accessible names,
 * focus and the callbacks that are called. The tests of chats go through draw, which renders a
 * whole Sidebar with mock callbacks; the folder chip, the account menu and the plan are rendered
 * alone, and initials and support codes are checked as plain functions. All tests share one
 * document, so each must leave it empty for the next. Those of the long list also replace
 * getBoundingClientRect, because RowList chooses its rows by measured sizes.
 */
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { userEvent } from '@testing-library/user-event';
import type { ComponentProps } from 'react';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { AccountMenu, initialsOf } from './account-menu';
import { FolderChip } from './folder-chip';
import { sessionCode } from './session-code';
import { Sidebar } from './sidebar';
import { TodoList } from './todo-list';
import type { FolderLabels, SidebarFolder } from './types';

// Unmounts what a test has rendered; otherwise the queries of the next one could find two
// sidebars.
afterEach(cleanup);

const labels: FolderLabels = {
  open: 'Open folder',
  copy: 'Copy path',
  terminal: 'Open in terminal',
  change: 'Change folder',
  disconnect: 'Disconnect folder',
  locate: 'Locate folder…',
  newChat: 'New chat in this folder',
  options: 'Folder options',
  missing: 'This folder is not there any more.',
};

/**
 * Renders one chat, with the id a, and returns the mocks. The props come last and win over every
 * default, so a callback passed in replaces the mock, and the returned one is then never called.
 */
function draw(props: Partial<ComponentProps<typeof Sidebar>> = {}) {
  const calls = {
    onOpen: vi.fn(),
    onRename: vi.fn(),
    onArchive: vi.fn(),
    onPin: vi.fn(),
    onDelete: vi.fn(),
    onQuery: vi.fn(),
    onCollapse: vi.fn(),
    onToggleArchived: vi.fn(),
    onNew: vi.fn(),
    onClose: vi.fn(),
  };
  const groups = [{ name: 'Today', items: [{ id: 'a', title: 'Tide table' }] }];
  render(
    <Sidebar groups={groups} activeId={null} query="" emptyText="Nothing" collapsed={false} archived={false} newChatShortcut="Ctrl+N" {...calls} {...props} />,
  );
  return calls;
}

/**
 * Keeps the order of the document. The colour swatches have the role menuitemradio and are not
 * among these.
 */
const menuItems = () => screen.getAllByRole('menuitem').map((item) => item.textContent);

/**
 * Takes the way through the row's menu, so the title must be that of a drawn chat whose menu is
 * closed.
 */
async function startRename(title = 'Tide table') {
  await userEvent.click(screen.getByRole('button', { name: `Actions for ${title}` }));
  await userEvent.click(screen.getByRole('menuitem', { name: 'Rename' }));
  return screen.getByRole('textbox', { name: 'Chat name' }) as HTMLInputElement;
}

describe('renaming a chat', () => {
  it('starts with the whole name selected, ready to be typed over', async () => {
    draw();
    const box = await startRename();
    expect(document.activeElement).toBe(box);
    expect([box.selectionStart, box.selectionEnd]).toEqual([0, 'Tide table'.length]);
  });

  // A browser tells a focused box that it was left while it is being removed.
  it.each([
    ['Enter', 'Moon table ', ['a', 'Moon table']],
    ['Enter', '   ', null],
    ['Enter', 'Tide table', null],
    ['Escape', 'Moon table', null],
  ])('%s after "%s" saves at most once', async (key, text, saved) => {
    const { onRename } = draw();
    const box = await startRename();
    fireEvent.change(box, { target: { value: text } });
    // One act around both events holds back the redraw, so the blur still reaches the box that
    // Enter or Escape has just ended.
    act(() => {
      fireEvent.keyDown(box, { key });
      fireEvent.blur(box);
    });
    // The name is trimmed before it is compared: "Moon table " is saved as "Moon table", while
    // three spaces leave nothing to save. An unchanged name is not reported either.
    expect(onRename.mock.calls).toEqual(saved ? [saved] : []);
    expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Tide table' }));
  });

  it('saves when the box is left, and leaves Enter to an input method that composes', async () => {
    const { onRename } = draw();
    const box = await startRename();
    fireEvent.change(box, { target: { value: '潮' } });
    // This Enter only confirms the characters being composed, so the box must stay open and save
    // nothing until Tab leaves it.
    fireEvent.keyDown(box, { key: 'Enter', isComposing: true });
    expect(onRename).not.toHaveBeenCalled();
    await userEvent.tab();
    expect(onRename.mock.calls).toEqual([['a', '潮']]);
  });

  it('keeps Escape from the window, which would stop the agent', async () => {
    const onWindow = vi.fn();
    // The window is the last stop of a bubbling event, so the mock stays silent only if the box
    // has stopped the key on its way.
    window.addEventListener('keydown', onWindow);
    draw();
    fireEvent.keyDown(await startRename(), { key: 'Escape' });
    expect(onWindow).not.toHaveBeenCalled();
    // The cleanup after each test unmounts components but does not take off this listener.
    window.removeEventListener('keydown', onWindow);
  });
});

describe('a chat in the list', () => {
  it('names its state, and its unsent words unless it is open', () => {
    // Both chats hold a draft and only the first is open, so the missing word there comes from
    // activeId. The empty title of the second must be replaced by "Untitled".
    const items = [
      { id: 'a', title: 'A', status: 'waiting' as const, hasDraft: true },
      { id: 'b', title: '', status: 'working' as const, hasDraft: true },
    ];
    draw({ groups: [{ name: 'Today', items }], activeId: 'a' });
    const [first, second] = screen.getAllByRole('listitem') as [HTMLElement, HTMLElement];
    expect(within(first).getByRole('img', { name: 'Needs your input' })).toBeTruthy();
    expect(within(first).queryByText('Draft')).toBeNull();
    expect(within(second).getByRole('button', { name: /Replying.*Untitled.*Draft/ })).toBeTruthy();
  });

  it.each([
    [false, ['Pin', 'Rename', 'Archive', 'Delete']],
    [true, ['Rename', 'Restore', 'Delete']],
  ])('offers what fits the list (archived: %s)', async (archived, expected) => {
    draw({ archived });
    await userEvent.click(screen.getByRole('button', { name: 'Actions for Tide table' }));
    expect(menuItems()).toEqual(expected);
  });
});

describe('a list of thousands', () => {
  // A view of 640 holds 20 rows of 32, so with row 1000 at its top the last row in view is 1019.
  const ROW = 32;
  const VIEW = 640;
  const items = Array.from({ length: 2_000 }, (_, number) => ({ id: `c${number}`, title: `Chat ${number}` }));
  const drawnTitles = () => [...document.querySelectorAll('.av-chatrow__open')].map((button) => (button as HTMLElement).title);
  const scroller = () => screen.getByRole('navigation');

  /** As a browser lays the list out. */
  function layOut() {
    // Where nothing is laid out, heights measure 0 and RowList draws every row; these sizes make
    // it choose.
    vi.spyOn(Element.prototype, 'getBoundingClientRect').mockImplementation(function (this: Element) {
      const list = document.querySelector('nav');
      if (this.matches('.av-chatrow__open')) return new DOMRect(0, 0, 200, ROW);
      // The nav stays in place while the list moves up under it: scrolled to row 1000, the list's
      // top is at -32000.
      return this === list ? new DOMRect(0, 0, 200, VIEW) : new DOMRect(0, -(list?.scrollTop ?? 0), 200, items.length * ROW);
    });
  }
  const scrollTo = (row: number) => {
    scroller().scrollTop = row * ROW;
    // RowList looks again on the scroll event, so it is fired by hand after the position is set.
    act(() => void fireEvent.scroll(scroller()));
  };
  // The replaced method sits on Element.prototype and would otherwise give later tests the same
  // sizes.
  afterEach(() => vi.restoreAllMocks());

  it('draws the rows in view, each with its place among all', () => {
    layOut();
    draw({ groups: [{ name: 'Today', items }] });
    expect(drawnTitles()[0]).toBe('Chat 0');
    scrollTo(1_000);
    // With 600 pixels ahead on both sides and steps of 8 rows, the range is 976 up to but not
    // including 1040, which makes 64 rows.
    expect(drawnTitles().length).toBeLessThan(100);
    for (const inView of ['Chat 1000', 'Chat 1019']) expect(drawnTitles()).toContain(inView);
    const row = screen.getByRole('button', { name: 'Chat 1000' }).closest('li')!;
    expect([row.getAttribute('aria-posinset'), row.getAttribute('aria-setsize')]).toEqual(['1001', '2000']);
    // Drawn or not, all take their room.
    const gaps = [...document.querySelectorAll<HTMLElement>('nav li')].map(({ style }) =>
      Number.parseInt(style.marginBlockStart || style.blockSize || '0', 10),
    );
    // The gap before the first drawn row stands for 976 rows and the filler after the last for
    // 960; with the 64 drawn ones that makes 2000.
    expect(gaps.reduce((sum, gap) => sum + gap, 0) / ROW + drawnTitles().length).toBe(items.length);
  });

  it('keeps the row that has the focus, and the next ones for the Tab key', async () => {
    layOut();
    draw({ groups: [{ name: 'Today', items }] });
    const focused = screen.getByRole('button', { name: 'Chat 5' });
    // The focus must be set before scrolling, because RowList reads the active element when it
    // looks again.
    focused.focus();
    scrollTo(1_500);
    expect(document.activeElement).toBe(focused);
    // Rows 4 to 6 are kept around the focus and sorted before the range in view, which starts at
    // row 1480.
    expect(drawnTitles().slice(0, 4)).toEqual(['Chat 4', 'Chat 5', 'Chat 6', expect.stringMatching(/^Chat 14/)]);
  });
});

describe('a project folder', () => {
  // There is no disconnect here, so the menus below leave that item out.
  const actions = () => ({ reveal: vi.fn(), copy: vi.fn(), terminal: vi.fn(), change: vi.fn(), locate: vi.fn(), newChat: vi.fn() });
  const folder = (more: Partial<SidebarFolder> = {}): SidebarFolder => ({
    path: '/home/sam/tides',
    collapsed: false,
    missing: false,
    labels,
    actions: actions(),
    onToggle: vi.fn(),
    ...more,
  });

  it('opens its menu on the right button, on the chosen colour', async () => {
    const onColor = vi.fn();
    // The swatches are drawn only because onColor is given.
    draw({ groups: [{ name: 'tides', items: [], folder: folder({ onColor, color: 'teal' }) }] });
    fireEvent.contextMenu(screen.getByRole('button', { name: 'tides' }));
    expect(menuItems()).toEqual(['Open folder', 'Copy path', 'Open in terminal', 'New chat in this folder', 'Change folder']);
    expect(document.activeElement).toBe(screen.getByRole('menuitemradio', { name: 'Teal' }));
    await userEvent.click(screen.getByRole('menuitemradio', { name: 'No colour' }));
    expect(onColor).toHaveBeenCalledWith(null);
  });

  it('that is gone asks to be located wherever it is pressed, and never folds by its icon', async () => {
    const gone = folder({ missing: true });
    draw({ groups: [{ name: 'tides', items: [], folder: gone }] });
    // The icon lies inside the toggle, so this click would also fold the group if it were let
    // through.
    fireEvent.click(document.querySelector('.av-foldergroup__icon')!);
    expect(menuItems()).toEqual(['Locate folder…', 'Copy path', 'New chat in this folder']);
    expect(gone.actions.reveal).not.toHaveBeenCalled();
    expect(gone.onToggle).not.toHaveBeenCalled();
  });

  it('as a chip opens the folder, or its menu when the folder is gone', async () => {
    const present = actions();
    const { rerender } = render(<FolderChip path="/home/sam/tides" name="tides" missing={false} labels={labels} actions={present} />);
    await userEvent.click(screen.getByRole('button', { name: 'tides' }));
    expect(present.reveal).toHaveBeenCalledOnce();
    // Keeps the same mocks, so the count of one reveal at the end shows that the second click
    // added none.
    rerender(<FolderChip path={`/${'x'.repeat(80)}`} name="tides" missing labels={labels} actions={present} />);
    const chip = screen.getByRole('button', { name: /tides.*not there/ });
    // The path has 81 characters; its first 40 and last 39 stay, with an ellipsis between them.
    expect(chip.title).toBe(`${labels.missing} /${'x'.repeat(39)}…${'x'.repeat(39)}`);
    await userEvent.click(chip);
    expect(menuItems()).toEqual(['Locate folder…', 'Copy path', 'New chat in this folder']);
    expect(present.reveal).toHaveBeenCalledOnce();
  });
});

describe('the account', () => {
  const menu = (more: Partial<ComponentProps<typeof AccountMenu>>) =>
    render(
      <AccountMenu
        name="sam"
        planName="Plus"
        percentLeft={50}
        collapsed={false}
        links={[]}
        theme="dark"
        onTheme={vi.fn()}
        onTopUp={vi.fn()}
        onSignOut={vi.fn()}
        {...more}
      />,
    );

  it.each([
    [20.4, '20% of monthly allowance left', 'low'],
    [5.5, '6% of monthly allowance left', 'low'],
    [5, '5% of monthly allowance left', 'critical'],
    [140, '100% of monthly allowance left', undefined],
    [null, 'Checking your allowance', undefined],
  ])('with %s per cent left', (percentLeft, text, level) => {
    // The cases lie at the edges: 5 is critical while 5.5 is still low, 140 is shown as 100, and
    // null means that the share is not known yet. An undefined level means that the meter has no
    // data-level attribute.
    menu({ percentLeft });
    expect(screen.getByText(text)).toBeTruthy();
    expect((document.querySelector('.av-meter') as HTMLElement).dataset.level).toBe(level);
  });

  it('changes the theme with the menu still open, and says when a top-up can not be paid', async () => {
    const onTheme = vi.fn();
    menu({ onTheme, topUpPercentLeft: 40, topUpPaused: true });
    await userEvent.click(screen.getByRole('button', { name: /sam/ }));
    expect(screen.getByRole('menuitem', { name: 'Paused: fix payment' })).toBeTruthy();
    await userEvent.click(screen.getByRole('menuitemradio', { name: 'Light' }));
    expect(onTheme).toHaveBeenCalledWith('light');
    // Choosing a theme must not close the menu, unlike choosing a folder's colour.
    expect(screen.getByRole('menu')).toBeTruthy();
  });

  it.each([
    ['sam', 'S'],
    ['Ada King Lovelace', 'AL'],
    ['Agent Vantle', 'AV'],
    ['  ', 'A'],
  ])('has initials for "%s"', (name, initials) => expect(initialsOf(name)).toBe(initials));
});

// Fixed codes guard the hash, the alphabet and the order of the digits: a change to one of them
// would give existing chats other codes. Six digits of 5 bits show the lower 30 of the hash's 32
// bits.
it.each([
  ['abc', 'AV-D4FT8B'],
  ['', 'AV-0HS7E5'],
])('gives chat "%s" its support code', (id, code) => expect(sessionCode(id)).toBe(code));

it('counts the plan without skipped steps and those of helpers', () => {
  // Of four steps two count, the completed and the in_progress one: the cancelled step and the
  // helper's are left out, though the helper's is completed.
  const statuses = ['completed', 'in_progress', 'cancelled'] as const;
  render(
    <TodoList todos={[...statuses.map((status) => ({ id: status, content: status, status })), { id: 's', content: 'sub', status: 'completed', sub: true }]} />,
  );
  expect(screen.getByText('1 of 2 done')).toBeTruthy();
  // The last child of each item is its hidden status text, and all four steps must be listed.
  expect(screen.getAllByRole('listitem').map((item) => item.lastChild!.textContent)).toEqual(['Done', 'In progress', 'Skipped', 'Done']);
});
