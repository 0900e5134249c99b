/*
 * Checks how range headers are read and what the application's scheme answers to page and video
 * addresses. The first table needs no files, as the parser works on a header and a size alone. The
 * second group makes one temporary folder and one protocol object, which its tests share. Requests
 * go straight to `respond`, so no Electron window or registration is involved. The video test
 * rewrites the shared film as its last step.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { createAppProtocol, parseRange } from './app-protocol';

// Both ends are inclusive, so the last 200 of 1,000 bytes are 800 to 999. False stands for a
// well-formed range that can't be met, null for a header that is passed over.
test.each([
  ['bytes=0-499', { start: 0, end: 499 }],
  ['bytes=500-', { start: 500, end: 999 }],
  ['bytes=-200', { start: 800, end: 999 }],
  ['bytes=0-5000', { start: 0, end: 999 }],
  ['bytes=-0', false],
  ['bytes=1000-', false],
  ['bytes=600-100', false],
  ['items=0-1', null],
  ['bytes=-', null],
  [null, null],
])('range %s of 1,000 bytes', (header, range) => expect(parseRange(header, 1000)).toEqual(range));

describe('the application scheme', () => {
  const root = mkdtempSync(join(tmpdir(), 'av-pages-'));
  writeFileSync(join(root, 'index.html'), '<!doctype html><html lang="en"><body>page</body></html>');
  writeFileSync(join(root, 'secret.txt'), 'inside');
  // The space and the percent sign have to survive encoding in the address.
  const movie = join(root, 'movie 100%.mp4');
  writeFileSync(movie, '0123456789');
  const pages = createAppProtocol({ root: join(root), textSize: () => 'large', site: 'https://site.example' });
  const get = (address: string, range?: string) => pages.respond(new Request(address, { headers: range ? { range } : {} }));

  test('serves the page and its routes with policy and text size', async () => {
    for (const address of ['agentvantle-app://app/', 'agentvantle-app://app/settings/account']) {
      const answer = await get(address);
      expect(await answer.text()).toContain('<html data-text-size="large" data-site="https://site.example" lang="en">');
      expect(answer.headers.get('content-security-policy')).toContain("default-src 'none'");
    }
  });

  // Each address fails at its own step: a wrong host, a missing file with an extension, an encoded
  // climb out of the root, broken percent encoding and an unknown token.
  test.each([
    'agentvantle-app://other/index.html',
    'agentvantle-app://app/missing.css',
    'agentvantle-app://app/..%2f..%2f..%2fetc%2fpasswd.txt',
    'agentvantle-app://app/%E0%A4%A',
    'agentvantle-app://app/__media/0123/movie.mp4',
  ])('%s is not found', async (address) => expect((await get(address)).status).toBe(404));

  test('a video has one unguessable address, plays from anywhere, and says when a part does not exist', async () => {
    const address = pages.mediaUrl(movie);
    expect(pages.mediaUrl(movie)).toBe(address);
    const part = await get(address, 'bytes=-3');
    expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([206, 'bytes 7-9/10', '789']);
    expect((await get(address, 'bytes=10-')).status).toBe(416);
    expect(await (await get(address)).text()).toBe('0123456789');
    // One that is made anew is another address, so that no player goes on with the old one.
    writeFileSync(movie, 'new film');
    // The path is already known, so the token stays; only the version at the end of the address
    // can make the two differ.
    const next = pages.mediaUrl(movie);
    expect([next === address, await (await get(next)).text()]).toEqual([false, 'new film']);
  });
});
