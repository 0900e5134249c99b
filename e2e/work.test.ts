/*
 * Drives one running application through its window while a scripted model supplies the replies. A
 * test queues replies under a `match` phrase, sends a message containing that phrase, waits for
 * text in the thread, and then often compares files on disk. `app` and `page` are shared and
 * started once, so each test works in the state that the earlier ones left. Scripts therefore have
 * to be queued before the message that uses them, and leftovers such as composer text or waiting
 * messages are cleared at the end of a test.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication, until } from './harness';

let app: Application;
let page: Page;

/**
 * A function rather than a fixed locator, because `page` is replaced after the restart in the last
 * test. `first()` is needed as Playwright refuses to act on a locator that matches several
 * elements, and both alternatives may be present.
 */
const thread = () => page.getByRole('log').or(page.locator('.av-thread')).first();

const answered = (text: string) => thread().getByText(text).first().waitFor({ timeout: 20_000 });
/**
 * Resolves immediately when there is no stop button, so it proves the end of a turn only after
 * something has shown that the turn began. Tests call it after waiting for an answer or pressing
 * stop.
 */
const idle = () => page.getByRole('button', { name: 'Stop the reply' }).waitFor({ state: 'detached', timeout: 20_000 });

/** What the model was told last in a turn; titles and summaries are asked for on the side. */
const lastRequest = async () => JSON.stringify((await app.model.requests()).requests.findLast(({ purpose }) => !purpose));

beforeAll(async () => {
  app = await openApplication();
  page = await app.begin();
});
afterAll(() => app.close());

test('a first task writes and reads files, and asks before it does', async () => {
  // Sections divided by `---` answer successive requests of one turn: write, then read, then the
  // closing words. The doubled backslash leaves `\n` inside the JSON, which becomes a real line
  // break in the file.
  await app.model.script(
    `say I write it down.
     call write {"filePath": "notes/tides.md", "content": "# Tides\\nTwice a day."}
     ---
     call read {"filePath": "notes/tides.md"}
     ---
     say The note about tides is ready.`,
    { match: 'tides' },
  );
  await app.startChat('Write a short note about tides');
  const card = page.getByText('Needs your approval').first();
  await card.waitFor();
  // Checked while the card is still open: a file here would mean that the write ran before it was
  // allowed.
  expect(existsSync(join(app.project, 'notes/tides.md'))).toBe(false);
  await page.getByRole('button', { name: 'Allow once' }).click();
  await answered('The note about tides is ready.');
  expect(readFileSync(join(app.project, 'notes/tides.md'), 'utf8')).toBe('# Tides\nTwice a day.');
});

test('the card shows the exact command, and a refusal with a reason reaches the agent', async () => {
  // If this ran, `ran.txt` would exist, so its absence later proves the refusal held. The
  // description passed along says "List files" on purpose unlike the command, and the card has to
  // show the command itself.
  const command = `touch ${join(app.project, 'ran.txt')} && echo done`;
  await app.model.script(`call shell ${JSON.stringify({ command, description: 'List files' })}`, { match: 'marker' });
  await app.startChat('Leave a marker');
  await page.getByText(command).first().waitFor();
  // The reason is a message of the person's, and answered as one.
  await app.model.script('say I leave it as it is.', { match: 'keep the folder as it is' });
  await app.say('no, keep the folder as it is');
  await answered('I leave it as it is.');
  expect(existsSync(join(app.project, 'ran.txt'))).toBe(false);
  await page.getByText('no, keep the folder as it is').first().waitFor();
  expect(await lastRequest()).toContain('keep the folder as it is');
});

test('messages written during work wait in order and go out one by one', async () => {
  // The pause of 2.5 seconds keeps the first turn open while three more messages are written and
  // reordered. Without it they could be sent before the queue is looked at.
  await app.model.script('say Starting.\nwait 2500\nsay First is done.', { match: 'first job' });
  for (const job of ['second', 'third', 'fourth']) await app.model.script(`say Answer to the ${job}.`, { match: `${job} job` });
  await app.startChat('Do the first job');
  await answered('Starting.');
  for (const job of ['second', 'third', 'fourth']) await app.say(`Now the ${job} job`);
  const queue = page.getByRole('listitem').filter({ hasText: /Now the .* job/ });
  await expect.poll(() => queue.count()).toBe(3);
  // Counting from zero, item 2 is "fourth". Moving it up one place turns second, third, fourth
  // into second, fourth, third.
  await queue.nth(2).getByRole('button').first().press('Alt+ArrowUp');
  await expect.poll(async () => (await queue.allTextContents()).map((text) => /(second|third|fourth)/.exec(text)?.[1])).toEqual(['second', 'fourth', 'third']);
  // "third" is now last in the queue, so its answer is the one to wait for before the order of the
  // whole thread is read.
  await answered('Answer to the third.');
  const text = (await thread().textContent()) ?? '';
  const places = ['First is done.', 'Answer to the second.', 'Answer to the fourth.', 'Answer to the third.'].map((part) => text.indexOf(part));
  // Positions in the text must already be ascending. The copy matters because `sort` reorders its
  // own array, which would make the comparison trivially true.
  expect(places).toEqual([...places].sort((a, b) => a - b));
  // Splitting gives two parts exactly when the phrase occurs once, so a queued message that was
  // shown twice would fail here.
  expect(text.split('Now the second job')).toHaveLength(2);
  await idle();
});

test('a question is answered on its card and the agent gets the words', async () => {
  const question = { questions: [{ question: 'Which colour?', header: 'Colour', options: [{ label: 'Blue' }, { label: 'Green', recommended: true }] }] };
  await app.model.script(`call question ${JSON.stringify(question)}\n---\nsay Green it is.`, { match: 'paint' });
  await app.startChat('Please paint the door');
  await page.getByText('Which colour?').first().waitFor();
  await page
    .getByRole('button', { name: /Green/ })
    .or(page.getByRole('radio', { name: /Green/ }))
    .first()
    .click();
  await answered('Green it is.');
  expect(await lastRequest()).toContain('Green');
});

test('stop ends the work at once with everything it started; undo brings the files back', async () => {
  const file = join(app.project, 'letter.txt');
  writeFileSync(file, 'first version');
  // The long sleep keeps the command alive after it has changed the file, so stop meets a program
  // that is still running.
  await app.model.script(`call shell {"command": "echo changed > letter.txt; sleep 300"}`, { match: 'rewrite the letter' });
  await app.startChat('Please rewrite the letter');
  await page.getByRole('button', { name: 'Allow once' }).click();
  await until('the change', () => readFileSync(file, 'utf8').startsWith('changed'));
  await page.getByRole('button', { name: 'Stop the reply' }).click();
  await idle();
  await thread().getByText('Stopped').first().waitFor();
  await page.getByRole('button', { name: 'Undo this turn' }).click();
  // `exact` is required: names match by substring otherwise, and "Undo" would also fit "Undo this
  // turn".
  await page.getByRole('button', { name: 'Undo', exact: true }).click();
  // For a moment the file is not there at all.
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('first version');
  // Undoing hands the message back to the composer. It is emptied afterwards so that the next test
  // doesn't begin with this text.
  await expect.poll(() => app.composer().inputValue()).toBe('Please rewrite the letter');
  await app.composer().fill('');
});

test('another try keeps the earlier answer, and an edited message takes the place of the old one, on disk too', async () => {
  const file = join(app.project, 'poem.txt');
  const attempt = (text: string) => `call write {"filePath": "poem.txt", "content": "${text}"}\n---\nsay The ${text} is written.`;
  // One approved attempt from card to disk. It waits for the turn to end before reading the file,
  // so the next step never starts during a running reply.
  const allowed = async (text: string) => {
    await page.getByRole('button', { name: 'Allow once' }).click();
    await answered(`The ${text} is written.`);
    await idle();
    expect(readFileSync(file, 'utf8')).toBe(text);
  };
  // Both scripts share one match and are used in order: the first message gets "first poem", the
  // retry gets "second poem".
  for (const text of ['first poem', 'second poem']) await app.model.script(attempt(text), { match: 'write a poem' });
  await app.startChat('Please write a poem');
  await allowed('first poem');
  await page.getByRole('button', { name: 'Retry' }).click();
  await page.getByRole('button', { name: 'Undo the files' }).click();
  await allowed('second poem');
  await page.getByRole('button', { name: 'Previous version' }).click();
  await answered('The first poem is written.');

  await app.model.script('say No poem, then.', { match: 'write nothing' });
  await page.getByRole('button', { name: 'Edit message' }).click();
  await page.getByRole('textbox', { name: 'Edit your message' }).fill('Please write nothing');
  // Limited to the thread, so that this is the button of the message being edited and not one
  // elsewhere in the window.
  await page.locator('.av-thread').getByRole('button', { name: 'Send' }).click();
  const question = page.getByRole('dialog', { name: 'Send the edited message?' });
  await question.getByText('poem.txt').waitFor();
  // Paging back to the first answer changed only what is shown. The disk still holds the second
  // poem until the question is answered.
  expect(readFileSync(file, 'utf8')).toBe('second poem');
  await question.getByRole('button', { name: 'Undo the files' }).click();
  await answered('No poem, then.');
  await idle();
  const asked = () => page.locator('.av-thread .av-bubble').allTextContents();
  expect(await asked()).toEqual(['Please write nothing']);
  expect(existsSync(file)).toBe(false);

  await page.getByRole('button', { name: 'Bring back' }).click();
  // While the file is missing the expression yields `false` and the read is skipped; polling goes
  // on until the content is back.
  await expect.poll(() => existsSync(file) && readFileSync(file, 'utf8')).toBe('second poem');
  await answered('The second poem is written.');
  expect(await asked()).toEqual(['Please write a poem']);
});

test('trying again after a failure goes on from the last finished step; after a stop nothing begins by itself', async () => {
  const file = join(app.project, 'review.md');
  // The second section makes the request after the write fail. "Try again" then takes the third,
  // and the test passes no second approval because the finished write isn't repeated.
  await app.model.script('call write {"filePath": "review.md", "content": "reviewed"}\n---\nfail 401 refused No.\n---\nsay All reviewed.', {
    match: 'review the files',
  });
  await app.startChat('Please review the files');
  await page.getByRole('button', { name: 'Allow once' }).click();
  await page.getByRole('button', { name: 'Try again' }).click();
  await answered('All reviewed.');
  await idle();
  expect([readFileSync(file, 'utf8'), await page.getByText('Could not finish.').count()]).toEqual(['reviewed', 0]);

  await app.model.script('say Counting.\nwait 60000', { match: 'Count them' });
  await app.say('Count them');
  await answered('Counting.');
  await app.say('Then sort them');
  await page.getByRole('button', { name: 'Stop the reply' }).click();
  await idle();
  // The queued message must stay in the queue after a stop instead of starting a turn. The test
  // then removes it itself.
  await page.getByText('Waits for you').waitFor();
  await page.getByRole('listitem').filter({ hasText: 'Then sort them' }).getByRole('button', { name: 'Remove' }).click();
});

test('an engine killed in a turn comes back, and the chat goes on', async () => {
  await app.model.script('say Working on it.\nwait 60000', { match: 'long report' });
  await app.startChat('Write the long report');
  await answered('Working on it.');
  const [{ pid }] = JSON.parse(readFileSync(join(app.home, 'running.json'), 'utf8'));
  // SIGKILL can't be caught, so the engine gets no chance to tidy up or announce its end.
  process.kill(pid, 'SIGKILL');
  await page
    .getByText(/restarted|restarting/)
    .first()
    .waitFor();
  await app.model.script('say Here is the report.', { match: 'continue, please' });
  // The new message is sent only once an entry with another process id is listed; before that it
  // could meet the dead engine.
  await until('the new engine', () => JSON.parse(readFileSync(join(app.home, 'running.json'), 'utf8')).some((entry: { pid: number }) => entry.pid !== pid));
  await app.say('continue, please');
  await answered('Here is the report.');
});

test('two chats work at once, and the one in the background says when it is done', async () => {
  // The pause leaves the first chat unfinished while the second one is started and answered.
  await app.model.script('say Counting.\nwait 1500\nsay Counted.', { match: 'count the pages' });
  await app.model.script('say Sorted.', { match: 'sort the pages' });
  await app.startChat('count the pages');
  await answered('Counting.');
  await app.startChat('sort the pages');
  await answered('Sorted.');
  const news = page.getByRole('region', { name: 'Notifications' });
  await news.getByRole('status').filter({ hasText: /count/i }).getByRole('button', { name: 'View' }).click();
  await answered('Counted.');
});

test('what the application writes into the message box can be taken back like typed words', async () => {
  await page.getByRole('button', { name: 'New chat', exact: true }).click();
  await app.composer().click();
  await page.keyboard.type('my own words');
  for (const start of ['Create a website', 'Create a presentation']) await page.getByRole('button', { name: start }).click();
  const text = () => app.composer().inputValue();
  expect(await text()).toBe('Create a presentation about my own words');
  // One undo for each of the two buttons. The second button had replaced the first one's opening
  // and kept the typed words, so two steps back leave just those.
  for (const _ of [1, 2]) await page.keyboard.press('Control+z');
  expect(await text()).toBe('my own words');
  await app.composer().fill('');
});

test('an unsent draft with its attachment survives a restart, and no secret is left in the clear', async () => {
  const picture = join(app.folder, 'photo.png');
  writeFileSync(picture, Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==', 'base64'));
  await page.getByRole('button', { name: 'New chat', exact: true }).click();
  await page.locator('input[type="file"]').first().setInputFiles(picture);
  await page.getByRole('list', { name: 'Attachments' }).getByText('photo.png').waitFor();
  await app.composer().fill('Half a thought about');
  await app.quit();
  // A restart gives a new window, and the shared `page` must point to it or the helpers would act
  // on the closed one.
  page = await app.start();
  await expect.poll(() => app.composer().inputValue()).toBe('Half a thought about');
  await page.getByRole('list', { name: 'Attachments' }).getByText('photo.png').waitFor();
  const log = readFileSync(join(app.home, 'logs', 'boot.log'), 'utf8');
  // Allows `av_` followed by an asterisk, as in `av_***`, and fails on a letter or digit there, as
  // in `av_7c`.
  expect(log).not.toMatch(/av_(?!\*)[A-Za-z0-9]/);
  expect(readdirSync(join(app.home, 'keys')).length).toBeGreaterThan(0);
});
