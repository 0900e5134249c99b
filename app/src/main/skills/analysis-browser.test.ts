/*
 * Checks where installed browsers are looked for and, if this computer has one, starts it for
 * real. The table of places needs no disk, because platform and environment are passed in. The
 * tests that open something each work in a new temporary home, so no profile carries over between
 * them. The longest one follows profiles through their life: a stale one is swept at opening, a
 * new one is used, and closing removes it.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, normalize } from 'node:path';
import { isPosix } from '@agent-vantle/system/testing';
import { expect, test } from 'vitest';
import { browserCandidates, createAnalysisBrowser } from './analysis-browser';

// Each count is browsers times root folders: 3 × 3 = 9 on Windows with all three variables and 3 ×
// 1 with one, 4 × 2 = 8 on a Mac, 5 × 3 = 15 on Linux.
test.each<[string, NodeJS.ProcessEnv, number, string[]]>([
  [
    'win32',
    { 'ProgramFiles(x86)': '/x86', ProgramFiles: '/p', LOCALAPPDATA: '/l' },
    9,
    ['/x86/Google/Chrome/Application/chrome.exe', '/p/Google/Chrome/Application/chrome.exe'],
  ],
  ['win32', { ProgramFiles: '/p' }, 3, ['/p/Google/Chrome/Application/chrome.exe', '/p/Microsoft/Edge/Application/msedge.exe']],
  [
    'darwin',
    { HOME: '/me' },
    8,
    ['/Applications/Google Chrome.app/Contents/MacOS/Google Chrome', '/me/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
  ],
  ['linux', {}, 15, ['/usr/bin/google-chrome', '/usr/local/bin/google-chrome']],
])('where browsers are on %s with %j', (platform, env, count, first) => {
  const found = browserCandidates(platform, env).map(({ file }) => file);
  // Only the first two are compared in full, which is enough to pin the order: one browser in each
  // root before the next browser.
  expect(found).toHaveLength(count);
  expect(found.slice(0, 2)).toEqual(first.map(normalize));
});

const installed = browserCandidates().some(({ file }) => existsSync(file));

test.skipIf(!installed)('a site opens in a profile of its own, to which tools can attach, and leaves nothing', async () => {
  const home = mkdtempSync(join(tmpdir(), 'av-analysis-'));
  // Stands for a profile that an earlier run could not clean up.
  mkdirSync(join(home, 'analysis-browser', 'profile-left'), { recursive: true });
  const { openForAnalysis, closeAnalysisBrowser } = createAnalysisBrowser({ home, switches: ['--headless=new'] });
  const site = 'data:,studied';
  const opened = (await openForAnalysis(site)) as { endpoint: string };
  expect(opened.endpoint).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/);
  // The port can answer before the page is listed, hence the polling.
  await expect.poll(async () => (await fetch(`${opened.endpoint}/json/list`)).text(), { timeout: 20_000 }).toContain(site);
  await expect.poll(() => readdirSync(join(home, 'analysis-browser'))).not.toContain('profile-left');
  expect(readdirSync(join(home, 'analysis-browser'))).toHaveLength(1);
  closeAnalysisBrowser();
  await expect.poll(() => readdirSync(join(home, 'analysis-browser')), { timeout: 20_000 }).toEqual([]);
});

test('without a browser, and with one that does not start, the answer says so', async () => {
  const home = mkdtempSync(join(tmpdir(), 'av-analysis-'));
  const open = (file: string) => createAnalysisBrowser({ home, candidates: () => [{ name: 'x', file }] }).openForAnalysis('https://example.com/');
  expect(await open('/none')).toEqual({ error: 'no-browser' });
  // The program ends at once, and the wait for a port stops on its exit code instead of running to
  // the deadline.
  if (isPosix) expect(await open('/bin/false')).toEqual({ error: 'not-started' });
});
