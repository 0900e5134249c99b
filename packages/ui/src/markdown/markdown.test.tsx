/*
 * Draws answers into a test page and checks what a reader sees there and what a click does.
 * Handlers are passed in as mocks through the contexts, so a test can tell which path or picture
 * was handed on. Where old nodes must stay or a failed drawing must recover, the same component is
 * drawn again with a longer or different text.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { ViewerContext } from '../viewer/context';
import { Markdown, PathHandlerContext, SurroundingsContext } from './markdown';

afterEach(cleanup);

test('an answer never becomes markup of its own', () => {
  const { container } = render(<Markdown text={'<img src=x onerror=alert(1)>\n\n[x](javascript:alert(1)) ![y](https://a.b/y.png)\n\n# Title'} />);
  expect(container.querySelector('img, script')).toBeNull();
  // The javascript: link is gone because Link returns only its label when safeHref gives nothing.
  // The picture is a link since no findPicture is provided here.
  expect([...container.querySelectorAll('a')].map((link) => [link.getAttribute('href'), link.target, link.rel])).toEqual([
    ['https://a.b/y.png', '_blank', 'noopener noreferrer nofollow'],
  ]);
  expect(container.querySelector('h2')?.textContent).toBe('Title');
});

test('paths open through the handler and are plain code without one', async () => {
  const open = vi.fn();
  const { unmount } = render(
    <PathHandlerContext value={open}>
      <Markdown text="Saved `out/page.html` and /home/ana/b.csv." />
    </PathHandlerContext>,
  );
  for (const chip of screen.getAllByRole('button')) await userEvent.click(chip);
  expect(open.mock.calls).toEqual([['out/page.html'], ['/home/ana/b.csv']]);
  // Without this the chips of the first drawing would still be on the page for the query below.
  unmount();
  render(<Markdown text="`out/page.html`" />);
  expect(screen.queryByRole('button')).toBeNull();
});

test('a link to a file opens as its path; one to the web or within the page is followed', () => {
  const open = vi.fn();
  render(
    <PathHandlerContext value={open}>
      <Markdown text="[a](out/my%20page.html#top) [b](/home/ana/b.csv) [c](https://a.b/c.csv) [d](#top)" />
    </PathHandlerContext>,
  );
  // fireEvent.click returns false when a handler called preventDefault, so false means the link
  // opened as a path and true that the browser may follow it. The path of #top is empty, which
  // makes showFile leave it alone.
  expect(screen.getAllByRole('link').map((link) => fireEvent.click(link))).toEqual([false, false, true, true]);
  expect(open.mock.calls).toEqual([['out/my page.html'], ['/home/ana/b.csv']]);
});

test('only a plain click on a picture link opens the viewer', () => {
  const open = vi.fn();
  render(
    <ViewerContext value={open}>
      <Markdown text="![The harbour](/files/har%20bour.png) [a page](https://a.b)" />
    </ViewerContext>,
  );
  const [picture, page] = screen.getAllByRole('link');
  expect(fireEvent.click(picture!, { ctrlKey: true })).toBe(true);
  expect(fireEvent.click(page!)).toBe(true);
  expect(open).not.toHaveBeenCalled();
  expect(fireEvent.click(picture!)).toBe(false);
  expect(open.mock.calls[0]![0][0]).toMatchObject({ src: '/files/har%20bour.png', caption: 'The harbour', file: { kind: 'image', name: 'The harbour' } });
});

test.each([
  ['blocks', 'One\n\nTw', 'o\n\n- three', 'p', 'OneTwothree'],
  ['table rows', '|a|\n|-|\n|1|\n|', '2|\n|3|', 'td', 'a123'],
  ['list items', '- 1\n- ', '2\n- 3', 'li', '123'],
])('a streaming answer leaves %s that did not change untouched', (_case, text, more, selector, expected) => {
  const { container, rerender } = render(<Markdown text={text} />);
  // The first match is a finished piece; the text is cut inside a later one. Nodes are compared by
  // identity, as a piece mounted anew would have the same words.
  const [first] = container.querySelector(selector)!.childNodes;
  rerender(<Markdown text={text + more} />);
  expect(container.querySelector(selector)?.firstChild).toBe(first);
  expect(container.textContent).toBe(expected);
});

test.each([
  ['24. December\n26. December', [24, 26]],
  ['3. Bronze\n2. Silver\n1. Gold', [3, 2, 1]],
  ['1. a\n1. b', [1, 2]],
])('the items of %j have their own numbers', (text, numbers) => {
  render(<Markdown text={text} />);
  expect(screen.getAllByRole<HTMLLIElement>('listitem').map(({ value }) => value)).toEqual(numbers);
});

test('long code folds, and is copied whole', async () => {
  const user = userEvent.setup();
  const code = Array.from({ length: 250 }, (_, line) => `line ${line}`).join('\n');
  render(<Markdown text={`\`\`\`txt\n${code}\n\`\`\``} />);
  expect([screen.queryByText(/line 29/), screen.queryByText(/line 30/)]).toEqual([expect.anything(), null]);
  // Copying comes before unfolding, so the clipboard must get the 250 lines from the code itself
  // and not from what is on the page.
  await user.click(screen.getByRole('button', { name: 'Copy code' }));
  expect(await navigator.clipboard.readText()).toBe(code);
  expect(screen.getByRole('button', { name: 'Copied' })).toBeTruthy();
  await user.click(screen.getByRole('button', { name: 'Show all (250 lines)' }));
  expect(screen.getByText(/line 249/)).toBeTruthy();
});

test('a long table cell opens by click and by key', async () => {
  // Forty times five characters is about 200, above the 140 of LONG_CELL, so the cell becomes a
  // button.
  render(<Markdown text={`|a|\n|-|\n|${'word '.repeat(40)}|`} />);
  const cell = screen.getByRole('button');
  await userEvent.click(cell);
  expect(cell.getAttribute('aria-expanded')).toBe('true');
  await userEvent.keyboard(' ');
  expect(cell.getAttribute('aria-expanded')).toBe('false');
});

test('a table row may say the same as a list item', () => {
  const list = '1. Berlin\n\n';
  const { container, rerender } = render(<Markdown text={list} />);
  // The same reader sees both texts, and the cell's words equal the source of the list item before
  // it; the number must stay in the cell.
  rerender(<Markdown text={`${list}|City|\n|-|\n|1. Berlin|`} />);
  expect([container.querySelector('li')?.textContent, container.querySelector('td')?.textContent]).toEqual(['Berlin', '1. Berlin']);
});

test('what cannot be drawn shows as its text, until there is more of it', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Throws at the call instead of returning a rejected promise: Picture swallows a rejection and
  // keeps its link, while this error ends the drawing.
  const findPicture = vi.fn(() => {
    throw new Error('no');
  });
  const around = (text: string) => (
    <SurroundingsContext value={{ findPicture, open() {} }}>
      <Markdown text={text} />
    </SurroundingsContext>
  );
  const { container, rerender } = render(around('**See** ![it](a.png)'));
  expect(container.textContent).toBe('**See** ![it](a.png)');
  rerender(around('**See** it'));
  expect(container.querySelector('strong')?.textContent).toBe('See');
});
