/** The real application after a year of use: how long anything holds up its window or its main process, and what it takes at rest. */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { findProgram } from '@agent-vantle/system/programs';
import { fill, HANDBOOK, LONG_CHAT, SHORT_CHAT } from './filled';
import { type Application, openApplication, until } from './harness';

/**
 * One measured result. bench gathers these into a flat list, with value already reduced to the
 * best or the single measurement in the given unit. The optional limit is the highest value that
 * is meant to be acceptable, in the same unit; nothing here compares the two, so a figure over its
 * limit is still returned like the others.
 */
interface Figure {
  name: string;
  value: number;
  unit: string;
  limit?: number;
}

/** Whatever a person does, nothing may keep them waiting longer before the next key is taken. */
const LONGEST_BLOCK = 200;
/**
 * How often each repeated action is measured before the smallest value is taken.
 */
const ROUNDS = 4;
/**
 * Bytes that head lets through in the terminal measurement. The names of those figures say 50 MB
 * as plain text, so they have to change along with this number.
 */
const PRINTED = 50_000_000;
/** Chromium itself is busy for a while after a start. */
const SETTLING_MS = 40_000;
/**
 * The span between two readings of processor time. At 20 seconds, 0.3 seconds of work come out as
 * 1.5 % of a core, and the limit of 2 % is reached at 0.4 seconds.
 */
const REST_MS = 20_000;

/**
 * The observer is set up in one evaluate call and read in a later one, so its durations have to
 * live on the page's window in between.
 */
declare global {
  interface Window {
    blocks: number[];
  }
}

/** Everything that runs below a process, itself included: megabytes, each shared page counted once, and seconds of processor time. */
function taken(root: number): { megabytes: number; seconds: number } {
  // The whole process table is read first, because a child can be listed before its parent and
  // descent can only be decided once all parents are known.
  const parents = new Map<number, { parent: number; ticks: number }>();
  for (const name of readdirSync('/proc').filter((entry) => /^\d+$/.test(entry))) {
    try {
      // The second field of stat is the program's name in brackets, which may itself hold spaces
      // and brackets. The greedy match cuts up to the last bracket, so index 0 is the state, 1 the
      // parent, and 11 and 12 the ticks spent in user and in system mode.
      const fields = readFileSync(`/proc/${name}/stat`, 'utf8')
        .replace(/^.*\) /s, '')
        .split(' ');
      parents.set(Number(name), { parent: Number(fields[1]), ticks: Number(fields[11]) + Number(fields[12]) });
    } catch {
      // It ended while it was looked at.
    }
  }
  // Climbs from parent to parent until it meets the root or a process that is not in the table.
  // The parent number 0 has no entry in /proc, so the climb ends there at the latest.
  const isBelow = (pid: number): boolean => pid === root || (parents.has(pid) && isBelow(parents.get(pid)!.parent));
  const sum = { megabytes: 0, seconds: 0 };
  for (const [pid, { ticks }] of parents) {
    if (!isBelow(pid)) continue;
    // Linux reports these times in hundredths of a second, so 250 ticks are 2.5 seconds.
    sum.seconds += ticks / 100;
    try {
      // Pss divides each shared page among the processes that map it, which is why the sum over a
      // whole tree doesn't count it twice. The kernel gives kilobytes; a process without that line
      // adds 0.
      sum.megabytes += Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8'))?.[1] ?? 0) / 1024;
    } catch {
      // As above.
    }
  }
  return sum;
}

/**
 * The yardstick for the memory figure: a browser with a fresh profile and an empty page, measured
 * by the same function as the application.
 */
async function blankBrowser(): Promise<number> {
  const profile = mkdtempSync(join(tmpdir(), 'av-bench-'));
  // Chromium refuses to start with its sandbox as root, so the switch is added for user 0 alone.
  // Where getuid doesn't exist the comparison is simply false.
  const args = [`--user-data-dir=${profile}`, '--no-first-run', ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), 'about:blank'];
  const browser: ChildProcess = spawn(process.env.AV_CHROMIUM || findProgram('chromium') || 'google-chrome', args, { stdio: 'ignore' });
  // Memory is read only after the browser has had time to start its helper processes.
  await sleep(8_000);
  const { megabytes } = taken(browser.pid!);
  // The listener is in place before the kill, so the exit can't be missed.
  const gone = new Promise((resolve) => browser.once('exit', resolve));
  browser.kill();
  await gone;
  // Removing the profile waits for the main process to end, and tries again because helper
  // processes may still be writing into it for a moment.
  rmSync(profile, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
  return megabytes;
}

/** The longest time that the window, and the main process, took no notice of anything during an action. */
async function blocked(app: Application, act: () => Promise<unknown>): Promise<{ window: number; main: number }> {
  const { page, desktop } = app;
  await page.evaluate(() => {
    window.blocks = [];
    // Browsers report a long task only from 50 ms on, so anything shorter shows up as 0. Observers
    // of earlier rounds push into the new array too, which leaves the maximum unchanged.
    new PerformanceObserver((list) => window.blocks.push(...list.getEntries().map(({ duration }) => duration))).observe({ type: 'longtask' });
  });
  let isOver = false;
  let main = 0;
  // Runs alongside the action and asks the main process one question after another. While that
  // process is busy the answer is late, so the slowest round trip shows the longest block, with
  // the small cost of the trip itself included.
  const asking = (async () => {
    while (!isOver) {
      const asked = performance.now();
      await desktop.menu();
      main = Math.max(main, performance.now() - asked);
      await sleep(5);
    }
  })();
  await act();
  // Work that the action set off may go on after its promise has settled, and it still counts.
  await sleep(700);
  isOver = true;
  // The last question may be the one that is held up, so its answer is awaited before main is
  // read.
  await asking;
  // The leading 0 covers a round without long tasks, where Math.max of nothing would be minus
  // infinity.
  return { window: await page.evaluate(() => Math.max(0, ...window.blocks)), main };
}

/** Of several rounds the best: what else the machine does comes and goes, what the program does stays. */
async function best(name: string, app: Application, act: () => Promise<unknown>, back?: () => Promise<unknown>): Promise<Figure[]> {
  // The two minimums are kept apart and may come from different rounds: windows of 120, 90, 210
  // and 95 ms give 90, whichever round had the quickest main process.
  const found = { window: Number.POSITIVE_INFINITY, main: Number.POSITIVE_INFINITY };
  for (let round = 0; round < ROUNDS; round++) {
    const { window, main } = await blocked(app, act);
    found.window = Math.min(found.window, window);
    found.main = Math.min(found.main, main);
    // Puts the starting state back outside the measured time. Without it the next round would
    // repeat an action that has nothing left to do.
    await back?.();
  }
  return [
    { name: `${name}: window`, value: found.window, unit: 'ms', limit: LONGEST_BLOCK },
    { name: `${name}: main process`, value: found.main, unit: 'ms', limit: LONGEST_BLOCK },
  ];
}

/** From Enter to the answer's first word. */
async function answered(app: Application, word: string): Promise<number> {
  await app.composer().fill(`Say ${word}`);
  // The clock starts after the text is filled in, so only the sending and the answer are timed.
  const started = performance.now();
  await app.composer().press('Enter');
  // The full stop tells answer from question: the person writes "Say long0" and the model answers
  // "long0.". Looking only at the stretch that isn't earlier keeps old turns out of the search.
  await app.page.waitForFunction((end) => document.querySelector('.av-thread__stretch:not(.is-earlier)')?.textContent?.includes(end), `${word}.`);
  const took = performance.now() - started;
  // Outside the timing, but needed before the next question, which should meet a chat that is no
  // longer busy.
  await app.page.locator('.av-thinking').waitFor({ state: 'detached' });
  return took;
}

async function commands(app: Application): Promise<Figure[]> {
  const { page } = app;
  await page.keyboard.press('Control+`');
  const terminal = page.getByRole('region', { name: 'Terminal', exact: true });
  await terminal.locator('.xterm-screen').waitFor();
  // Reads the rows that the terminal has drawn, so a text counts as arrived only once it is on the
  // screen.
  const text = async () => (await terminal.locator('.xterm-rows').textContent()) ?? '';
  await until('the shell', async () => (await text()).trim());
  // The keys go to whatever has the focus, so the terminal must have it when this is called.
  const type = async (line: string) => {
    await page.keyboard.type(line);
    await page.keyboard.press('Enter');
  };
  const printing = await blocked(app, async () => {
    // The shell does the sum, so "all 42 lines" can't be found in the echo of the typed command,
    // only in what is printed after the flood.
    await type(`yes | head -c ${PRINTED}; echo all $((40 + 2)) lines`);
    await until('the last line', async () => (await text()).includes('all 42 lines'), 120);
  });
  await type('yes');
  // Lets endless output pile up, so that the interrupt has to get past it.
  await sleep(3_000);
  const pressed = performance.now();
  await page.keyboard.press('Control+c');
  // The terminal echoes the interrupt as ^C. until looks every 50 ms, so the time is exact only to
  // about that step.
  await until('the end of the command', async () => (await text()).includes('^C'), 60);
  const ended = performance.now() - pressed;
  await type('exit');
  await page.getByRole('button', { name: 'Close terminal' }).click();
  return [
    { name: 'a terminal that prints 50 MB: window', value: printing.window, unit: 'ms', limit: LONGEST_BLOCK * 2 },
    { name: 'a terminal that prints 50 MB: main process', value: printing.main, unit: 'ms', limit: LONGEST_BLOCK * 2 },
    { name: 'Ctrl+C in a terminal that prints without end', value: ended, unit: 'ms', limit: 1_000 },
  ];
}

/**
 * The order matters throughout: each section leaves the window in the state from which the next
 * one starts.
 */
export async function bench(): Promise<Figure[]> {
  const app = await openApplication();
  try {
    // Measured before the application is started, so the two don't compete for the machine.
    const blank = await blankBrowser();
    // A first run creates the files that fill reads and extends: a signed-in home with one chat.
    // The application is quit before they are rewritten.
    await app.begin();
    await app.startChat('Begin', 'say Ready.');
    await app.page.getByText('Ready.', { exact: true }).waitFor();
    await app.quit();
    fill(app);
    await app.start();
    const { page } = app;
    const list = page.locator('.av-sidebar__list');
    const rows = () => list.evaluate((element) => element.scrollHeight);
    // The first run left a single chat, so more than two rows can only come from the filled store.
    await until('the chats', async () => (await list.count()) > 0 && (await page.locator('.av-chatrow').count()) > 2);

    await sleep(SETTLING_MS);
    const before = taken(app.pid);
    await sleep(REST_MS);
    const after = taken(app.pid);
    const results: Figure[] = [
      { name: 'memory at rest, to a blank browser', value: after.megabytes / blank, unit: 'times', limit: 2 },
      { name: 'signed in, at rest', value: ((after.seconds - before.seconds) / (REST_MS / 1000)) * 100, unit: '% of a core', limit: 2 },
    ];

    // As somebody who has scrolled down to their first chat.
    for (let height = 0, same = 0; same < 8; await sleep(250)) {
      // Going to the top and back to the bottom makes each pass a fresh arrival at the end of the
      // list.
      await list.evaluate((element) => element.scrollTo(0, 0));
      await sleep(50);
      await list.evaluate((element) => element.scrollTo(0, element.scrollHeight));
      const now = await rows();
      // Eight passes in a row must find the same height, at least 2.4 seconds without growth; one
      // that differs starts the count again.
      same = now === height ? same + 1 : 0;
      height = now;
    }
    await list.evaluate((element) => element.scrollTo(0, 0));

    const open = (title: string) => page.locator(`.av-chatrow__open[title="${title}"]`).click();
    const search = page.locator('#av-search');
    const shown = (title: string) => page.locator('.av-topbar__title', { hasText: title }).waitFor();
    const openLong = async () => {
      await open(LONG_CHAT);
      await shown(LONG_CHAT);
    };
    const openShort = async () => {
      await open(SHORT_CHAT);
      await shown(SHORT_CHAT);
    };
    // The long chat must not be open already, or the first round would measure nothing.
    await openShort();
    results.push(...(await best('opening a chat of 200 turns', app, openLong, openShort)));
    results.push(
      ...(await best(
        'searching 2,000 chats',
        app,
        () => search.fill('ferry'),
        () => search.fill(''),
      )),
    );
    // The measured action empties the field, so it has to be full beforehand.
    await search.fill('crew roster 10');
    results.push(
      ...(await best(
        'clearing the search',
        app,
        () => search.fill(''),
        () => search.fill('crew roster 10'),
      )),
    );
    // The last back step left the search filled in, which would hide the two chats by title.
    await search.fill('');
    await openShort();
    const preview = page.locator('.av-preview__page .av-prose').first();
    const show = async () => {
      await page
        .getByRole('button', { name: `Preview ${HANDBOOK}` })
        .first()
        .click();
      await preview.waitFor();
    };
    const hide = async () => {
      await page.keyboard.press('Escape');
      await preview.waitFor({ state: 'detached' });
    };
    results.push(...(await best('previewing 570 KB of Markdown', app, show, hide)));
    // The rounds before ended with the preview closed, and the ones that follow end with it open;
    // hence this call and the hide after them.
    await show();
    results.push(...(await best('closing that preview', app, hide, show)));
    await hide();

    const times: Record<string, number> = {};
    for (const [title, reach] of [
      [SHORT_CHAT, openShort],
      [LONG_CHAT, openLong],
    ] as const) {
      await reach();
      times[title] = Number.POSITIVE_INFINITY;
      for (let round = 0; round < ROUNDS; round++) {
        // The second word of the title and the round, such as short0 or long3, so no answer can be
        // mistaken for an earlier one.
        const word = `${title.split(' ')[1]}${round}`;
        await app.model.script(`say ${word}.`, { match: `Say ${word}` });
        // Keeps the quickest answer for each chat. The figure is their ratio, so 900 ms against
        // 450 ms gives 2 on a slow machine as on a fast one.
        times[title] = Math.min(times[title]!, await answered(app, word));
      }
    }
    results.push({ name: 'an answer in a chat of 200 turns, to one in a short chat', value: times[LONG_CHAT]! / times[SHORT_CHAT]!, unit: 'times', limit: 3 });

    // Against the least that can be done: one look at every file.
    const looked = performance.now();
    // The -newer test makes find read the time of each file. The limit grows with this look: at
    // 150 ms it is 600 + 2 × 150 = 900 ms.
    execFileSync('find', [app.project, '-type', 'f', '-newer', app.home]);
    const look = performance.now() - looked;
    await openShort();
    let card = Number.POSITIVE_INFINITY;
    for (let round = 0; round < ROUNDS; round++) {
      // A new number each round gives the model's script a text of its own to match and the
      // command a file that doesn't exist yet.
      const request = `Make file ${round}`;
      await app.model.script(`call shell ${JSON.stringify({ command: `touch made-${round}.txt` })}\n---\nsay Made ${round}.`, { match: request });
      await app.composer().fill(request);
      const started = performance.now();
      await app.composer().press('Enter');
      const allow = page.getByRole('button', { name: 'Allow once' });
      await allow.waitFor();
      card = Math.min(card, performance.now() - started);
      await sleep(1_000);
      await allow.click();
      await page.getByText(`Made ${round}.`, { exact: true }).waitFor();
      await page.locator('.av-thinking').waitFor({ state: 'detached' });
    }
    results.push({ name: 'a command’s approval card in a folder of 50,000 files', value: card, unit: 'ms', limit: 600 + 2 * look });
    return [...results, ...(await commands(app))];
  } finally {
    // Runs after a failure as well, so no application, service or folder is left behind.
    await app.close();
  }
}
