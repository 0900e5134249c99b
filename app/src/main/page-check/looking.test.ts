/** The page scripts on pages with a known fault each, and on sound ones that look suspicious: a false alarm costs the agent a turn. */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { isPosix } from '@agent-vantle/system/testing';
import { type Browser, chromium } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import type { PageProblem } from '../../base/page-results';
import { buildPages } from '../../renderer/build.mjs';
import { FAULTY, SOUND } from './testing/pages';

interface Item {
  id: number;
}

const program = '/usr/bin/chromium';
/**
 * Both suites are skipped when this is false, and the set-up returns at once. The folder and the
 * browser then stay undefined, which is why the clean-up tests for each before using it.
 */
const hasBrowser = isPosix && existsSync(program);
let browser: Browser;
let folder: string;
let scripts: { check: string; audit: string };

beforeAll(async () => {
  if (!hasBrowser) return;
  folder = mkdtempSync(join(tmpdir(), 'av-looking-'));
  await buildPages(folder, { logLevel: 'error', bundle: true, platform: 'node', external: ['electron'] });
  // The built scripts are kept as text because they are evaluated inside the checked page, not
  // imported here.
  const read = (name: string) => readFile(join(folder, 'pages', `${name}.js`), 'utf8');
  scripts = { check: await read('page-check'), audit: await read('visual-audit') };
  browser = await chromium.launch({ executablePath: program, args: ['--no-sandbox'] });
});
afterAll(async () => {
  await browser?.close();
  if (folder) rmSync(folder, { recursive: true, force: true });
});

/**
 * Gives the kinds of fault found in one look, repeats included. Each look has its own browser
 * context, so looks can run side by side with different widths and themes. All of them write into
 * one folder, so the name must be unique: two looks with the same name would overwrite each
 * other's file.
 */
async function look(name: string, html: string, width: number, { dark = false, still = false } = {}): Promise<string[]> {
  const file = join(folder, `${name.replaceAll(' ', '-')}.html`);
  writeFileSync(file, html);
  const colorScheme = dark ? 'dark' : 'light';
  const context = await browser.newContext({ viewport: { width, height: 900 }, colorScheme, reducedMotion: still ? 'reduce' : 'no-preference' });
  const page = await context.newPage();
  const run = <T>(code: string) => page.evaluate(code) as Promise<T>;
  const devtools = await context.newCDPSession(page);
  try {
    await page.goto(pathToFileURL(file).href);
    await page.waitForTimeout(900); // entrances come to their end
    // Evaluating the script text leaves its functions on the page, and the later calls by name
    // depend on that. The page must not be reloaded in between.
    const { problems } = await run<{ problems: PageProblem[] }>(`${scripts.check}\n;__vantlePageCheck()`);
    const { issues, uncertain } = await run<{ issues: object[]; uncertain: Item[] }>(`${scripts.audit}\n;__vantleVisualAudit({ digits: 'western' })`);
    for (const item of uncertain.slice(0, 12)) {
      const clip = await run<{ x: number; y: number; width: number; height: number } | null>(`__vantleVisualBox(${item.id})`);
      if (!clip) continue;
      // The item is hidden while the picture is taken, so that the picture holds what lies behind
      // it, and shown again before the next item has its turn.
      await run(`__vantleVisualHide(${item.id})`);
      const { data } = await devtools.send('Page.captureScreenshot', { clip: { ...clip, scale: 1 }, captureBeyondViewport: true });
      await run('__vantleVisualHide(null)');
      const issue = await run<object | null>(`__vantleSampleBehind('data:image/png;base64,${data}', ${JSON.stringify(item)})`);
      if (issue) issues.push(issue);
    }
    const found = await run<{ problems: PageProblem[] }>(`__vantleVisualProblems(${JSON.stringify(issues)}, null, ${dark})`);
    // Clicking can change the page, so it comes after everything that judges its look.
    const clicked = width === 1280 ? await run<{ problems: PageProblem[] }>('__vantleClickThrough(40)') : { problems: [] };
    const kinds = [...problems, ...found.problems, ...clicked.problems].map(({ kind }) => kind);
    // Dark wins over still. In a still look only hidden content gets a new name: hidden-content
    // becomes reduced-motion, while text-cut stays text-cut.
    return kinds.map((kind) => (dark ? `dark-${kind}` : still && kind === 'hidden-content' ? 'reduced-motion' : kind));
  } finally {
    await context.close();
  }
}

/**
 * The two extra looks are taken only if the HTML names the media feature. A fault seen at both
 * widths is counted once, so the expected lists name each kind once.
 */
const everyLook = async (name: string, html: string): Promise<string[]> => {
  const looks = [look(`${name} phone`, html, 360), look(`${name} desktop`, html, 1280)];
  if (html.includes('prefers-color-scheme')) looks.push(look(`${name} dark`, html, 360, { dark: true }));
  if (html.includes('prefers-reduced-motion')) looks.push(look(`${name} still`, html, 360, { still: true }));
  return [...new Set((await Promise.all(looks)).flat())].sort();
};

/** Told by the application itself: errors in the console and files that are not there. */
const OUTSIDE = new Set(['console', 'link-file']);

describe('a page with', { concurrent: true, skip: !hasBrowser }, () => {
  it.each(Object.entries(FAULTY))('%s', async (name, { html, finds }) => {
    expect(await everyLook(name, html)).toEqual(finds.filter((kind) => !OUTSIDE.has(kind)).sort());
  });
});

describe('no fault is found on', { concurrent: true, skip: !hasBrowser }, () => {
  it.each(Object.entries(SOUND))('%s', async (name, html) => {
    expect(await everyLook(name, html)).toEqual([]);
  });
});
