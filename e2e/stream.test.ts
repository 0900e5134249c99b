/*
 * Drives the application through a browser page against a scripted model, and checks that a
 * streamed answer survives bursts, cuts, a reload, a killed engine and a restart. Answers consist
 * of numbered words, so that a sampler running inside the page can compare what is visible from
 * one frame to the next and report words that vanish or double. The tests share one application
 * and one `page`, and each takes letters of its own, so that a wait for one answer cannot be met
 * by the words of another. The last two tests restart the application and put the new page in the
 * shared variable, which the helpers read at each call.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication, until } from './harness';

let app: Application;
let page: Page;

const openChat = (title: string) => page.locator('#av-sidebar').getByText(title).first().click();
const shown = (text: string) => page.locator('.av-prose, .av-user').getByText(text).first().waitFor({ timeout: 30_000 });
const idle = () => page.getByRole('button', { name: 'Stop the reply' }).waitFor({ state: 'detached', timeout: 30_000 });

/** An answer of numbered words, "a000 a001 …", so that each can be followed. */
const answer = (letter: string, count: number, from = 0) =>
  Array.from({ length: count }, (_, index) => `${letter}${String(from + index).padStart(3, '0')}`).join(' ');

/**
 * Lives in the page between the two evaluate calls of `watch`. `seen` holds the words of the
 * latest frame alone, while `faults` grows over all frames.
 */
interface Watched {
  seen: string[];
  faults: string[];
  stop(): void;
}

/** Looks at every frame which messages and words of the conversation a person sees. */
async function watch(): Promise<() => Promise<string[]>> {
  // The loop runs inside the page because round trips from the test would miss frames. The first
  // look happens before this call returns, so the words visible at that moment are the baseline.
  await page.evaluate(() => {
    const watched: Watched = { seen: [], faults: [], stop: () => cancelAnimationFrame(frame) };
    let frame = 0;
    const look = () => {
      // Joined with spaces, so that the end of one element and the start of the next do not run
      // together.
      const text = [...document.querySelectorAll('.av-thread .av-bubble, .av-thread .av-prose')].map((element) => element.textContent).join(' ');
      // A word counts only when it is complete: "Task 1 a000 a0" gives "Task 1" and "a000", and
      // the half-written "a0" is left for a later frame.
      const now: string[] = text.match(/[a-z]\d{3}|Task \d/g) ?? [];
      // indexOf finds the first place, so a word passes the filter from its second place on: in
      // a000, a001, a000 it is the one at index 2.
      const twice = now.filter((word, index) => now.indexOf(word) !== index);
      const gone = watched.seen.filter((word) => !now.includes(word));
      if (twice.length > 0) watched.faults.push(`twice: ${twice.slice(0, 5)}`);
      if (gone.length > 0) watched.faults.push(`gone: ${gone.slice(0, 5)}`);
      // Replaced, not merged: a word that vanishes is reported in the frame where it goes, and not
      // again in each later frame.
      watched.seen = now;
      frame = requestAnimationFrame(look);
    };
    look();
    Object.assign(window, { watched });
  });
  return () =>
    page.evaluate(() => {
      const { watched } = window as unknown as { watched: Watched };
      watched.stop();
      return watched.faults;
    });
}

function killEngine(): void {
  // SIGKILL cannot be caught, so the engine gets no chance to write down what it still holds.
  const [{ pid }] = JSON.parse(readFileSync(join(app.home, 'running.json'), 'utf8'));
  process.kill(pid, 'SIGKILL');
}

/** The person's messages in the open chat, from top to bottom. */
const sent = () => page.locator('.av-thread .av-bubble').allTextContents();

beforeAll(async () => {
  app = await openApplication();
  page = await app.begin();
});
afterAll(() => app.close());

test('slow words, a burst and the next message: nothing vanishes, nothing shows twice', async () => {
  // Words a000 to a039 come slowly and a040 to a339 follow without a pace, so one answer covers
  // both the trickle and the burst.
  await app.model.script(`pace 30\nsay ${answer('a', 40)}\npace 0\nsay  ${answer('a', 300, 40)}`, { match: 'Task 1' });
  await app.model.script(`pace 10\nsay ${answer('b', 40)}`, { match: 'Task 2' });
  await app.startChat('Task 1');
  await shown('a001');
  const faults = await watch();
  await app.say('Task 2');
  await shown('b039');
  await idle();
  expect(await faults()).toEqual([]);
  expect(await sent()).toEqual(['Task 1', 'Task 2']);
});

test('an answer that is cut off is made again in its place', async () => {
  // Both attempts begin with the same words. The first ends at c029, so c049 can come only from
  // the second, and old text left standing beside it would show up as "twice".
  await app.model.script(`pace 20\nsay ${answer('c', 30)}\ncut\n---\npace 20\nsay ${answer('c', 50)}`, { match: 'Task 3' });
  await app.startChat('Task 3');
  await shown('c020');
  const faults = await watch();
  await shown('c049');
  await idle();
  // The new attempt may begin afresh, but never beside the old one.
  expect((await faults()).filter((fault) => fault.startsWith('twice'))).toEqual([]);
  expect(await page.locator('.av-thread .av-prose').allTextContents()).toEqual([answer('c', 50)]);
});

test('a page loaded in the middle of an answer shows all of it, and the queue goes on once', async () => {
  await app.model.script(`pace 60\nsay ${answer('d', 500)}`, { match: 'Task 4' });
  await app.model.script('say e000', { match: 'Task 5' });
  await app.startChat('Task 4');
  await shown('d030');
  await app.say('Task 5');
  await page.evaluate(() => {
    // The mark sits on the old document, and a reload builds one without it. The wait below
    // therefore cannot be met by the old page. The reload is put off with setTimeout so that
    // evaluate can return before its page goes away.
    document.documentElement.dataset.before = '1';
    setTimeout(() => location.reload());
  });
  await page.locator('html[data-app-ready="1"]:not([data-before])').waitFor();
  await openChat('Task 4');
  await shown('d030');
  const faults = await watch();
  expect(await page.locator('.av-thread .av-prose').first().textContent()).toMatch(/^d000 d001/);
  await shown('e000');
  await idle();
  expect(await faults()).toEqual([]);
  expect(await sent()).toEqual(['Task 4', 'Task 5']);
});

test('two chats lose their engine: both keep their words, say so and carry on', async () => {
  await app.model.script(`pace 40\nsay ${answer('f', 400)}`, { match: 'Task 6' });
  await app.model.script(`pace 40\nsay ${answer('g', 400)}`, { match: 'Task 7' });
  await app.startChat('Task 6');
  await shown('f020');
  await app.startChat('Task 7');
  await shown('g040');
  killEngine();
  // A locator is looked up anew at each wait, so this one serves for both chats.
  const news = page.getByText(/The engine stopped while working and restarted/);
  await news.waitFor();
  // The engine keeps what is older than half a second.
  await shown('g020');
  await openChat('Task 6');
  await news.waitFor();
  // From here on the new engine's history shows.
  await page.locator('.av-thread').getByText('Stopped.').waitFor();
  await shown('f020');
  await app.model.script('say h000', { match: 'Task 8' });
  // Begins only after the history has changed hands, since the words of the last moment before the
  // kill may be missing there and would count as gone.
  const faults = await watch();
  await app.say('Task 8');
  await shown('h000');
  await idle();
  expect(await faults()).toEqual([]);
});

test('messages that wait when the application ends go out once after its next start', async () => {
  // The wait keeps the answer open, so the messages that follow have to queue.
  await app.model.script(`say i000\nwait 60000`, { match: 'Task 9' });
  await app.startChat('Task 9');
  await shown('i000');
  for (const next of ['Task 1 again', 'Task 2 again']) await app.say(next);
  await until('the queue', async () => (await page.getByRole('listitem').filter({ hasText: 'again' }).count()) === 2);
  await app.quit();
  // Task 9 now gets an answer that ends, where its earlier script would hold the queue back again.
  await app.model.clearScripts();
  await app.model.script('say j000', { match: 'Task 9' });
  await app.model.script('say k000', { match: 'Task 1 again' });
  await app.model.script('say l000', { match: 'Task 2 again' });
  page = await app.start();
  await openChat('Task 9');
  // l000 answers the last message in the queue, so by now both have gone out and can be counted.
  await shown('l000');
  await idle();
  expect(await sent()).toEqual(['Task 9', 'Task 1 again', 'Task 2 again']);
});

test('a message written while the engine is away outlives the application', async () => {
  await app.model.script('say m000', { match: 'Task 3' });
  await app.model.script('say n000', { match: 'Task 4 again' });
  await app.startChat('Task 3');
  await shown('m000');
  await idle();
  killEngine();
  // The message has to fall into the gap between the kill and the new engine, and this text marks
  // that gap.
  await page.getByText('Starting').first().waitFor();
  await app.say('Task 4 again');
  await page.getByText('Your message sends in a moment').waitFor();
  await app.quit();
  page = await app.start();
  await openChat('Task 3');
  await shown('n000');
  expect(await sent()).toEqual(['Task 3', 'Task 4 again']);
});
