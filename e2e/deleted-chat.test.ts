/** Whatever is kept of a chat goes with it. */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication, until } from './harness';

let app: Application;
/**
 * The application gets a temporary folder of its own, so files it puts there can be searched
 * without meeting those of other programs.
 */
const temporary = mkdtempSync(join(tmpdir(), 'deleted-chat-'));
beforeAll(async () => {
  app = await openApplication({ env: { TMPDIR: temporary } });
});
afterAll(async () => {
  // The application is undefined when opening it failed, and the folder still has to go.
  await app?.close();
  rmSync(temporary, { recursive: true, force: true });
});

/** The application's own files that name the word, but for the browser's and the record of the project's files. */
function mentions(word: string): string[] {
  // The project folder is left out on purpose: birds.txt holds the word and stays after the chat
  // is deleted.
  const files = [app.home, temporary].flatMap((root) =>
    readdirSync(root, { recursive: true, withFileTypes: true }).flatMap((entry) => (entry.isFile() ? [join(entry.parentPath, entry.name)] : [])),
  );
  // The path is searched together with the content, so a file that only bears the word in its name
  // counts too. Read as latin1 each byte becomes one character, which lets binary files be
  // searched as well.
  return files.filter((file) => !/\/(desktop|undo)\//.test(file) && `${file}${readFileSync(file, 'latin1')}`.includes(word));
}

test('a deleted chat leaves nothing of its words, files and output', async () => {
  const page = await app.begin();
  // 8,000 lines of 10 bytes make 80,000 bytes of output for the command to print.
  writeFileSync(join(app.project, 'birds.txt'), 'Zebrafink\n'.repeat(8000));
  const table = { name: 'Zebrafink.csv', mimeType: 'text/csv', buffer: Buffer.from('Zebrafink,1') };
  await page.locator('input[type=file]').first().setInputFiles(table);
  // The table must be attached before the chat starts, or it wouldn't belong to it.
  await page.getByText('Attached').waitFor();
  await app.startChat('All about the Zebrafink', 'call shell {"command":"cat birds.txt"}\n---\nsay That was it.');
  await page.locator('.av-thread').getByText('That was it.').waitFor();
  // The chat's title, its steps, its copy of the table, and the long output.
  expect(mentions('Zebrafink').length).toBeGreaterThan(3);

  // An item that encloses others comes before them in the document, so the last match is the
  // innermost row.
  const row = page.locator('#av-sidebar').getByRole('listitem').filter({ hasText: 'Zebrafink' }).last();
  await row.hover();
  await row.getByRole('button').last().click();
  await page.getByRole('menuitem', { name: /Delete/ }).click();
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /Delete/ })
    .click();
  await page.getByText('Chat deleted.').waitFor();
  // Files may still be going when the message appears, so the search is repeated. If time runs
  // out, the expectation fails with the names of the files that are left, which says more than the
  // timeout.
  await until('the last trace to go', () => mentions('Zebrafink').length === 0).catch(() => expect(mentions('Zebrafink')).toEqual([]));
});
