/** What the agent made, beside the conversation and in it. */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { PNG } from 'pngjs';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication, until } from './harness';

/**
 * One application and one page serve all tests in turn, so what a test leaves open is still there
 * for the next.
 */
let app: Application;
let page: Page;

beforeAll(async () => {
  app = await openApplication();
  page = await app.begin();
});
afterAll(() => app.close());

/**
 * Builds one line of the model's script: call('write', { a: 1 }) gives 'call write {"a":1}'. In a
 * script, a line of three dashes parts one turn of the model from the next.
 */
const call = (tool: string, input: object) => `call ${tool} ${JSON.stringify(input)}`;
// A page's answer stands only after the page was looked at, at several widths: that alone takes 20 seconds and more.
const said = (text: string) => page.locator('.av-thread').getByText(text).first().waitFor({ timeout: 90_000 });
const allow = () => page.getByRole('button', { name: 'Allow once' }).click();

test('a page opens when it is written; what the person points at becomes a request, and the change shows by itself', async () => {
  // The tall block gives the page room to scroll to 900, and the id is what the request to the
  // agent later names as h1#title.
  const html = (title: string) =>
    `<!doctype html><meta name="viewport" content="width=device-width"><title>Tides</title><body><h1 id="title">${title}</h1><p>Twice a day.</p><div style="height:3000px"></div></body>`;
  const write = (title: string) => call('write', { filePath: 'index.html', content: html(title) });
  await app.model.script(`${write('Tides')}\n---\nsay The page is ready.`, { match: 'page about tides' });
  // Both scripts are laid down before the chat starts. This one waits for the message that the
  // marked-up change turns into, so it would never run if that message lacked "Changes to
  // index.html".
  await app.model.script(`${write('High water')}\n---\nsay It is changed.`, { match: 'Changes to index.html' });
  await app.startChat('Write a page about tides');
  await allow();
  // The application has the page checked before the work counts as done.
  const shown = page.frameLocator('iframe[title="App preview"]');
  await shown.getByText('Twice a day.').waitFor({ timeout: 60_000 });

  await page.getByRole('button', { name: 'iPhone', exact: true }).click();
  const body = shown.locator('body');
  // Runs inside the previewed page. The position reaches the session storage some time after the
  // scroll, so the call is polled until exactly one entry, "900", is there.
  const scroll = () => {
    scrollTo(0, 900);
    return Object.values(sessionStorage);
  };
  await expect.poll(() => body.evaluate(scroll)).toEqual(['900']);
  await page.getByRole('button', { name: 'Select element' }).click();
  // Choosing an element loads the frame under another address. Waiting for that address first
  // matters: the old document stands at 900 anyway, and the check after this would prove nothing
  // about the position being restored.
  await until('the picker', () => page.frames().some((frame) => frame.url().endsWith('av_pick=1')));
  await expect.poll(() => body.evaluate(() => scrollY)).toBe(900);
  await shown.getByRole('heading').click();
  await page.getByRole('textbox', { name: 'Add comment' }).fill('Say "High water"');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: 'Send 1 change to the chat' }).click();
  // The request is made of the element's selector, its present text and the comment. It is only
  // placed in the composer; Enter sends it.
  await expect.poll(() => app.composer().inputValue()).toContain('1. `h1#title` ("Tides"): Say "High water"');
  await app.composer().press('Enter');
  // The first approval was for one write only, so the second write asks again.
  await allow();
  await shown.getByRole('heading', { name: 'High water' }).waitFor();
  await page.keyboard.press('Escape');
});

test('a designed deck shows its slides and hands over its files', async () => {
  // The texts below follow from this number: ten slides make the thread break off with "+2 more"
  // and the preview end at "Slide 10 of 10".
  const slides = Array.from({ length: 10 }, (_, index) => ({ title: `Point ${index + 1}`, points: ['One', 'Two'] }));
  await app.model.script(`${call('agent-vantle-documents_presentation_create', { path: 'tides.pptx', title: 'Tides', slides })}\n---\nsay There it is.`, {
    match: 'deck',
  });
  await app.startChat('Make a deck');
  await allow();
  await said('+2 more');
  await page.getByRole('button', { name: 'Preview', exact: true }).click();
  await page.keyboard.press('End');
  await page.getByText('Slide 10 of 10').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Download PDF' }).click();
  // The click returns before the file is written, so the folder is polled.
  await until('the copy', () => existsSync(join(app.folder, 'Downloads', 'tides.pdf')));
});

test('pictures are chosen by number, and a long skill is saved whole', async () => {
  // Throws if the folder exists already, so no earlier test may have made it.
  mkdirSync(join(app.project, 'photos'));
  for (let photo = 1; photo <= 3; photo++) writeFileSync(join(app.project, 'photos', `${photo}.png`), PNG.sync.write(new PNG({ width: 40, height: 30 })));
  await app.model.script(`${call('agent-vantle-tasks_show_images', {})}\n---\nsay Choose.`, { match: 'my pictures' });
  // This order belongs to the scripted call. The pictures are also picked as 3, then 1, yet the
  // request has to name them as "1, 3", or the script below would not match and the closing words
  // would never appear.
  const blocks = [3, 1].map((photo) => ({ type: 'image', path: `photos/${photo}.png` }));
  await app.model.script(`${call('agent-vantle-documents_document_create', { path: 'album.pdf', blocks })}\n---\nsay Both are in album.pdf.`, {
    match: 'Make a PDF with images 1, 3.',
  });
  await app.startChat('Show my pictures');
  await page.getByRole('button', { name: 'Select image 3' }).click();
  await page.getByRole('button', { name: 'Select image 1' }).click();
  await page.getByRole('button', { name: 'Create PDF' }).click();
  await allow();
  await said('Both are in album.pdf.');

  // The sentence has 42 characters with its space, so the whole comes to 42 × 300 + 14 = 12,614.
  // The closing words occur once, at the very end, and show in the saved file whether anything was
  // cut off.
  const instructions = `${'Read the gauge and write the height down. '.repeat(300)}The last word.`;
  const skill = { name: 'tide-report', description: 'For the weekly tide report.', instructions };
  await app.model.script(`${call('agent-vantle-tasks_skill_propose', skill)}\n---\nsay Save it if you like.`, { match: 'Keep this as a skill' });
  await app.say('Keep this as a skill');
  await page.getByRole('button', { name: 'Save skill' }).click();
  await page.getByText('Skill saved. It is ready in new chats.').waitFor();
  expect(readFileSync(join(app.folder, 'skills', 'tide-report', 'SKILL.md'), 'utf8')).toContain('The last word.');
});

test('the terminal works in the chat’s folder and ends with its shell', async () => {
  await page.keyboard.press('Control+`');
  const terminal = page.getByRole('region', { name: 'Terminal', exact: true });
  await terminal.locator('.xterm-screen').waitFor();
  // An empty terminal trims to an empty string, which keeps the wait going. Typing begins only
  // when the shell has written something.
  await until('the shell', async () => ((await terminal.locator('.xterm-rows').textContent()) ?? '').trim());
  await page.keyboard.type('yes');
  await page.keyboard.press('Enter');
  const shows = (part: string) => until(part, async () => ((await terminal.locator('.xterm-rows').textContent()) ?? '').includes(part));
  // The rows' text is joined without line breaks, so lines of a single y read as "yyyy". The typed
  // command has just one y and can't satisfy this by itself.
  await shows('yyyy');
  await page.keyboard.press('Control+c');
  await shows('^C');
  // The path is written before the shell exits, so once "Closed" is shown the file can be read
  // without waiting.
  await page.keyboard.type('pwd > where.txt; exit');
  await page.keyboard.press('Enter');
  await terminal.getByText('Closed', { exact: true }).waitFor();
  expect(readFileSync(join(app.project, 'where.txt'), 'utf8').trim()).toBe(app.project);
  await page.getByRole('button', { name: 'Close terminal' }).click();
});
