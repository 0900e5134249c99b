/*
 * Checks the docked preview's parts without opening a window: the panel's width, the kind given to
 * a target, the answers to a page's requests, the form of a selection and the payload built from a
 * file. The file tests write into one temporary folder through `put`, which hands back the path to
 * pass on. Page requests are plain objects given to `answerPage`, so only the status is compared.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { withLinks } from '@agent-vantle/system/testing';
import { expect, test } from 'vitest';
import { panelWidth } from '.';
import { classify } from './kinds';
import { answerPage } from './page-files';
import { buildPayload } from './payload';
import { selectionData } from './selection';

/**
 * Resolved to its real path because `answerPage` compares real paths with the entry; a temporary
 * folder reached through a link would otherwise seem to lie elsewhere.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'av-docked-')));
function put(name: string, content = name): string {
  mkdirSync(join(folder, name, '..'), { recursive: true });
  writeFileSync(join(folder, name), content);
  return join(folder, name);
}

// At 1000 the share of 42% gives 420. At 600 the minimum of 380 is cut to 600 - 320 = 280. At 400
// only 80 would be left, so the floor of 240 holds.
test.each([
  [1000, 420],
  [600, 280],
  [400, 240],
])('a window of %i pixels gives the panel %i', (window, panel) => expect(panelWidth(window)).toBe(panel));

// The ending decides, and a name whose only dot comes first has none, so `.env` differs from
// `production.env`.
test.each([
  ['production.env', 'text'],
  ['.env', 'unsupported'],
  ['Dockerfile', 'unsupported'],
  ['a.SVG', 'text'],
  ['a.doc', 'docx'],
  ['http://[::1]:3000/', 'html'],
  ['http://me@localhost/', 'unsupported'],
])('%s is shown as %s', (target, kind) => expect(classify(target)).toBe(kind));

withLinks('a page gets its neighbours, and no hidden, foreign or oversized file', async () => {
  const entry = put('site/index.html');
  put('site/css/style.css', 'body{}');
  put('site/.env');
  put('site/.keys.json');
  // The link's own name is harmless; the refusal has to come from the hidden file it points to.
  symlinkSync('.keys.json', join(folder, 'site/keys.json'));
  put('site/tool.exe');
  put('secret.css');
  symlinkSync(join(folder, 'secret.css'), join(folder, 'site/link.css'));
  // Stretches the file to one byte over the limit without writing that much content.
  truncateSync(put('site/large.png'), 16 * 1024 * 1024 + 1);
  let current = true;
  const ask = async (path: string, { method = 'GET', scope = 'directory' as 'file' | 'directory', host = 'id' } = {}) => {
    const files = { entry, scope, belongs: (url: string) => url.startsWith('av-preview://id/'), current: () => current };
    return (await answerPage(files, { url: `av-preview://${host}${path}`, method } as Request)).status;
  };
  expect(await Promise.all(['/index.html', '/css/style.css'].map((path) => ask(path)))).toEqual([200, 200]);
  // In order: hidden, a link to a hidden file, an ending not served, a link out of the folder, the
  // folder itself, an encoded backslash, and a subfolder, which has no ending.
  expect(await Promise.all(['/.env', '/keys.json', '/tool.exe', '/link.css', '/', '/a%5Cb.css', '/css'].map((path) => ask(path)))).toEqual(Array(7).fill(403));
  expect(await ask('/large.png')).toBe(413);
  expect(await ask('/gone.css')).toBe(404);
  expect(await ask('/index.html', { method: 'POST' })).toBe(403);
  expect(await ask('/index.html', { host: 'other' })).toBe(403);
  expect([await ask('/index.html', { scope: 'file' }), await ask('/css/style.css', { scope: 'file' })]).toEqual([200, 403]);
  // `current` is a function over this variable, so the change reaches the next request.
  current = false;
  expect(await ask('/index.html')).toBe(403);
});

test('a selection is taken only in the form that the inspector gives it', () => {
  const good = { tag: 'h1', selector: 'body:nth-of-type(1) > h1:nth-of-type(2)', text: 'Hello', rect: { x: 1, y: 2, width: 3, height: 4 } };
  expect(selectionData({ ...good, extra: 'x' })).toEqual(good);
  const wrong = [
    null,
    { ...good, tag: 'H1' },
    { ...good, selector: 'h1' },
    { ...good, text: 'x'.repeat(601) },
    { ...good, rect: { ...good.rect, width: -1 } },
    { ...good, rect: { ...good.rect, x: Number.NaN } },
  ];
  expect(wrong.map(selectionData)).toEqual(wrong.map(() => null));
});

test('a file becomes what the page draws, and a failure a sentence', async () => {
  // Only `extract` is needed, since `old.doc` is the one file here that goes through the
  // documents.
  const documents = { extract: async () => 'One\nmore\n\n<Two>' } as never;
  const { html, baseUrl } = await buildPayload(put('notes.md', '# Hi\na\nb'), documents);
  expect([html, baseUrl]).toEqual(['<h1>Hi</h1>\n<p>a\nb</p>\n', `${pathToFileURL(folder).href}/`]);
  expect((await buildPayload(put('old.doc'), documents)).html).toMatch(/<\/em><\/p><p>One<br>more<\/p><p>&lt;Two&gt;<\/p>$/);
  const large = put('large.txt');
  truncateSync(large, 13_000_000);
  // 13,000,000 bytes are about 12.4 MB, over the limit of 12 but rounded down to 12 in the
  // message.
  expect((await buildPayload(large, documents)).message).toBe('Too large to preview (12 MB). Open it externally instead.');
  expect((await buildPayload(join(folder, 'gone.md'), documents)).message).toBe('That file no longer exists.');
});
