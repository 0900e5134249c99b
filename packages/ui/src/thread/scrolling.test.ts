// @vitest-environment node
import { existsSync } from 'node:fs';
import { build } from 'esbuild';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { AssistantRow, ToolRow, UiRow, UserRow } from '../rows';

declare const window: { show(rows: UiRow[], busy?: boolean): void };

/**
 * Where no file lies at this path, the whole suite is skipped instead of failing.
 */
const CHROMIUM = process.env.CHROMIUM ?? '/usr/bin/chromium';
/**
 * As high as `main` on the page, so that places in the window and in the scrolling area are the
 * same.
 */
const HEIGHT = 600;

let browser: Browser;
let code: { js: string; css: string };
let page: Page;

const person = (id: string, text = 'How high is the water?'): UserRow => ({ kind: 'user', id, text, images: [] });
/**
 * A paragraph ends with each 40th word: 100 words make two full paragraphs and one of 20. A
 * shorter text is the beginning of a longer one, so rising counts under one id look like a stream.
 */
const says = (id: string, words: number, streaming = false): AssistantRow => ({
  kind: 'assistant',
  id,
  streaming,
  text: Array.from({ length: words }, (_, index) => (index % 40 === 39 ? `word${index}.\n\n` : `word${index}`)).join(' '),
});
const step = (id: string): ToolRow => ({
  kind: 'tool',
  id,
  name: 'shell',
  status: 'running',
  summary: '',
  files: [],
  startedAt: 1,
  output: 'line\n'.repeat(9),
});
/**
 * Two rows for each turn, with answers of 60 to 600 words that repeat after seven turns.
 * `history(5)` equals the beginning of `history(100)`, ids included.
 */
const history = (turns: number): UiRow[] => Array.from({ length: turns }, (_, index) => [person(`p${index}`), says(`a${index}`, 60 + (index % 7) * 90)]).flat();

/**
 * The callback runs in the page and cannot see the variables of the test, so the rows are handed
 * over as an argument.
 */
const show = (rows: UiRow[], busy = false) => page.evaluate(([rows, busy]) => window.show(rows, busy), [rows, busy] as const);
/**
 * `left` is what remains to scroll, 0 at the very end; `sent` turns negative once the last sent
 * message has left the view at the top.
 */
const look = () =>
  page.evaluate(() => {
    const area = document.querySelector('main')!;
    const sent = document.querySelector('[data-last-user]')!.getBoundingClientRect();
    return { top: area.scrollTop, left: area.scrollHeight - area.scrollTop - area.clientHeight, sent: Math.round(sent.top) };
  });
const button = (name: string) => page.getByRole('button', { name });
/**
 * Real time, as the glide runs in the browser: longer than the 160 ms after which a resting hand
 * lets the view follow again.
 */
const settle = () => page.waitForTimeout(400);

/**
 * Both bounds are drawn if the steps of 20 meet them: from 10 to 150 makes eight renders.
 */
async function stream(before: UiRow[], id: string, from: number, to: number, each?: () => Promise<void>): Promise<void> {
  for (let words = from; words <= to; words += 20) {
    await show([...before, says(id, words, true)], true);
    // About one frame, so that the glide gets to move between two renders.
    await page.waitForTimeout(16);
    await each?.();
  }
}

describe.runIf(process.platform !== 'win32' && existsSync(CHROMIUM))('scrolling in a browser', () => {
  beforeAll(async () => {
    // The bundle stays in memory; `outdir` only lets esbuild name the script and the styles as
    // separate outputs. Fonts are left empty.
    const { outputFiles } = await build({
      entryPoints: [`${import.meta.dirname}/scrolling.page.tsx`],
      bundle: true,
      write: false,
      outdir: 'out',
      jsx: 'automatic',
      define: { 'process.env.NODE_ENV': '"production"' },
      loader: { '.woff2': 'empty' },
    });
    const text = (end: string) => outputFiles.find(({ path }) => path.endsWith(end))!.text;
    code = { js: text('.js'), css: text('.css') };
    // Chromium does not start as root with its sandbox on. `getuid` is missing on some platforms,
    // hence the optional call.
    browser = await chromium.launch({ executablePath: CHROMIUM, args: process.getuid?.() === 0 ? ['--no-sandbox'] : [] });
  }, 60_000);
  // There is no browser to close when the build or the launch has failed.
  afterAll(() => browser?.close());
  // A new page for each test, so that no scroll position or steering state is carried over. The
  // script comes last because it appends to the body as soon as it runs.
  beforeEach(async () => {
    await page?.close();
    page = await browser.newPage({ viewport: { width: 900, height: HEIGHT } });
    await page.setContent('<!doctype html><html><body></body></html>');
    await page.addStyleTag({ content: code.css });
    await page.addScriptTag({ content: code.js });
  });

  it('opens a long chat at its end, at once', async () => {
    await show(history(60));
    // Measured without settling: the first `show` has to jump to the end, not glide there.
    expect((await look()).left).toBeLessThanOrEqual(1);
  });

  it('puts a sent message at the top, leaves it there while the answer fills the room, then follows', async () => {
    const rows = [...history(5), person('new')];
    await show(history(5));
    await show(rows, true);
    await settle();
    const { sent: place } = await look();
    // 24 is the gap that the steering leaves above a sent message.
    expect(Math.abs(place - 24)).toBeLessThanOrEqual(1);

    // The set gathers each different place seen during the stream; a single member means that the
    // message did not move by even a pixel.
    const places = new Set<number>();
    await stream(rows, 'answer', 10, 150, async () => void places.add((await look()).sent));
    expect(places).toEqual(new Set([place]));

    // Long enough to use up the room below the message. From then on the end moves down, and the
    // message leaves the view at the top.
    await stream(rows, 'answer', 150, 1500);
    await expect.poll(async () => (await look()).left, { timeout: 5_000 }).toBeLessThanOrEqual(1);
    expect((await look()).sent).toBeLessThan(0);
  }, 30_000);

  it('keeps the sent message at the top when the view gains and loses height', async () => {
    const rows = [...history(3), person('new')];
    await show(history(3));
    await show(rows, true);
    await settle();
    // As when an approval card appears below the thread, and is answered.
    const places = await page.evaluate(async () => {
      const area = document.querySelector('main')!;
      const seen = new Set<number>();
      // The empty value takes the inline height away again, which brings back the 600 px of the
      // stylesheet.
      for (const height of ['250px', '']) {
        area.style.height = height;
        for (let count = 0; count < 20; count++) {
          // The timeout started in a frame runs after that frame, so the place is read once the
          // resize handling has had its turn.
          await new Promise((painted) => requestAnimationFrame(() => setTimeout(painted)));
          seen.add(Math.round(document.querySelector('[data-last-user]')!.getBoundingClientRect().top));
        }
      }
      return [...seen];
    });
    expect(places).toHaveLength(1);
    expect(Math.abs(places[0] - 24)).toBeLessThanOrEqual(1);
    await show([...rows, says('answer', 20)]);
    await settle();
    expect(await button('New results').count()).toBe(0);
  });

  it('takes a message that is sent again to the top, although nothing was added', async () => {
    const failed: UiRow = { kind: 'error', id: 'failed', message: 'Slow down.' };
    await show(history(5));
    await show([...history(5), person('new'), failed]);
    await settle();
    await page.getByText('Could not finish').click(); // what a press makes grow does not move the view
    // One message was sent before and one now, and with the error gone there are even fewer items.
    // Only the new id beginning with `pending-` tells that something was sent.
    await show([...history(5), person('pending-1')], true);
    await settle();
    expect(Math.abs((await look()).sent - 24)).toBeLessThanOrEqual(1);
    expect(await button('New results').count()).toBe(0);
  });

  it('never moves the view of a person who scrolled up, tells of news, and leads back', async () => {
    const rows = [...history(5), person('new')];
    await show(rows, true);
    await stream(rows, 'answer', 10, 900);
    // Wheel events go to what lies under the pointer, so it has to stand over the thread first.
    await page.mouse.move(400, 300);
    await page.mouse.wheel(0, -700);
    await settle();
    const { top } = await look();
    // The growing answer keeps its id and adds no item, so it offers the way back but does not
    // count as news. The error row further down is an item more, and does.
    await stream(rows, 'answer', 900, 1400);
    expect((await look()).top).toBe(top);
    expect(await button('Go to the latest message').isVisible()).toBe(true);

    await show([...rows, says('answer', 1400), { kind: 'error', id: 'failed', message: 'The engine stopped.' }]);
    expect((await look()).top).toBe(top);
    await button('New results').click();
    await expect.poll(async () => (await look()).left, { timeout: 5_000 }).toBeLessThanOrEqual(1);
    expect(await button('New results').count()).toBe(0);
  }, 30_000);

  it('tells of no news that is in sight, above the room left for the answer', async () => {
    const rows = [...history(5), person('new')];
    await show(history(5));
    await show(rows, true);
    await settle();
    await page.mouse.move(400, 300);
    // 150 px is more than the 80 within which the view still follows, so the person counts as
    // elsewhere. The error still fits above the lower edge, since only empty room lies below it.
    await page.mouse.wheel(0, -150);
    await settle();
    await show([...rows, { kind: 'error', id: 'failed', message: 'The engine stopped.' }]);
    await settle();
    expect(await page.getByText('The engine stopped.').isVisible()).toBe(true);
    expect(await button('New results').count()).toBe(0);
  });

  it('lets a hand that scrolls up win against a fast stream', async () => {
    const rows = [person('new')];
    await show(rows, true);
    await stream(rows, 'answer', 10, 1200);
    await page.mouse.move(400, 300);
    for (let turn = 0; turn < 6; turn++) {
      // One turn of 60 px stays within the 80 px that count as being at the end; only a view that
      // holds still between the turns lets them add up to 360.
      await page.mouse.wheel(0, -60);
      // The range is shorter than one step of 20, so this draws once, with 24 words more each
      // time.
      await stream(rows, 'answer', 1200 + turn * 24, 1212 + turn * 24);
    }
    await settle();
    expect((await look()).left).toBeGreaterThan(200);
  }, 30_000);

  it('keeps a list in place when the person opens it', async () => {
    const rows = [...history(5), person('new'), ...Array.from({ length: 12 }, (_, index) => step(`s${index}`))];
    await show(history(5));
    await show(rows, true);
    await settle();
    const summary = page.locator('.av-activity summary');
    const before = await summary.boundingBox();
    // The press is noted before the list grows, and growth within 400 ms of it is not followed.
    await summary.click();
    await settle();
    expect(await summary.boundingBox()).toMatchObject({ y: before!.y });
  });

  it('follows an answer that begins right after the person has pressed something else', async () => {
    const rows = [...history(3), person('new'), says('a', 900)];
    await show(rows, true);
    await page.getByRole('button', { name: 'Copy message' }).last().click();
    // Comes well within those 400 ms, but a copy button opens nothing to read and must not hold
    // the view back.
    await show([...rows, says('b', 700, true)], true);
    await stream(rows, 'b', 700, 1000);
    await expect.poll(async () => (await look()).left, { timeout: 5_000 }).toBeLessThanOrEqual(1);
  });

  it('shows earlier turns without a jump while the person scrolls through them', async () => {
    await show(history(100));
    await page.mouse.move(400, 300);
    const markedTop = () =>
      page.evaluate(() => {
        // Three heights are tried because a point may fall into the gap between two messages.
        const seen = [300, 340, 380].map((y) => document.elementFromPoint(400, y)?.closest('.av-msg')).find(Boolean)!;
        const marked = document.querySelector('[data-marked]');
        const top = marked?.getBoundingClientRect().top ?? 0;
        marked?.removeAttribute('data-marked');
        seen.setAttribute('data-marked', '');
        return { before: top, now: seen.getBoundingClientRect().top };
      });
    // Nothing is marked yet, so this call only sets the first mark and its result is of no use.
    await markedTop();
    const moves: number[] = [];
    let { now } = await markedTop();
    for (let turn = 0; turn < 40; turn++) {
      await page.mouse.wheel(0, -400);
      await page.waitForTimeout(100);
      const next = await markedTop();
      // How far the message marked last time has moved since. Each must be exactly the 400 px of
      // the wheel; earlier turns drawn above at a wrong height would show as another number.
      moves.push(Math.round(next.before - now));
      now = next.now;
    }
    expect(new Set(moves)).toEqual(new Set([400]));
  }, 60_000);

  // Both places matter: browsers do not anchor the scroll position by themselves when it is 0.
  it.each([0, 700])('keeps what is read in its place when earlier rows come above it, %s px from the top', async (top) => {
    const rows = history(90);
    const seen = () =>
      page.evaluate(() => {
        const first = [...document.querySelectorAll('.av-msg')].find((message) => message.getBoundingClientRect().bottom > 10)!;
        return [first.textContent, Math.round(first.getBoundingClientRect().top)] as const;
      });
    // Of 180 rows the last 80 come first, beginning with the question `p50`; the other 100 are
    // then added above them.
    await show(rows.slice(100));
    await settle();
    await page.evaluate((top) => document.querySelector('main')!.scrollTo(0, top), top);
    await settle();
    const [text, place] = await seen();
    await show(rows);
    await settle();
    const now = await seen();
    expect(now[0]).toBe(text);
    expect(Math.abs(now[1] - place)).toBeLessThanOrEqual(2);
  });
});
