/** Bad luck and impatience: each time the person keeps what they have, sees what happened and can go on. */
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, openApplication } from './harness';

let app: Application;
let page: Page;

/**
 * Looked up through `page` at each call, as a restart puts a new page there.
 */
const thread = () => page.locator('.av-thread');
/**
 * Looks in the answers alone, so the same words in a message of the person do not count.
 */
const answered = (text: string) => thread().locator('.av-prose').getByText(text).first().waitFor({ timeout: 20_000 });
/**
 * Without `exact`, "Undo" would also match "Undo this turn".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const openChat = (title: string) => page.locator('#av-sidebar').getByText(title, { exact: true }).first().click();

/** Files as the system's own dialog gives them: with their paths. */
async function attach(...files: string[]): Promise<void> {
  // The browser's own protocol sets the files by path, as a choice in the dialog would. It
  // addresses elements by node id, so the document is fetched first and the input is then searched
  // from its root.
  const devtools = await page.context().newCDPSession(page);
  const { root } = await devtools.send('DOM.getDocument');
  const { nodeId } = await devtools.send('DOM.querySelector', { nodeId: root.nodeId, selector: 'input[type=file]' });
  await devtools.send('DOM.setFileInputFiles', { nodeId, files });
  await devtools.detach();
}

beforeAll(async () => {
  app = await openApplication();
  page = await app.begin();
});
afterAll(() => app.close());

test('an allowance that ends in the middle of an answer leaves its words, and what waits goes out after the next success', async () => {
  // Two replies, parted by "---": the first asks to write a file, and the second says a few words
  // and then fails with status 402.
  await app.startChat('Tell a tale', 'call write {"filePath": "tale.txt", "content": "The tide"}\n---\nsay Once upon a time\nfail 402 weekly_quota_exceeded');
  // The open request for permission keeps the turn going, so the poem has to queue. Only the click
  // below lets the answer run on into its failure.
  await button('Allow once').waitFor();
  await app.say('Then a poem');
  await button('Allow once').click();
  await page.getByText('Your allowance is used up').waitFor();
  await answered('Once upon a time');
  await page.getByRole('listitem').filter({ hasText: 'Then a poem' }).waitFor();
  // Both scripts are in place before the click, since the success of the first sends the second
  // message right away.
  await app.model.script('say There was a tide.', { match: 'Tell a tale' });
  await app.model.script('say It came and went.', { match: 'Then a poem' });
  await button('Try again').click();
  await answered('There was a tide.');
  await answered('It came and went.');
  // Trying again makes a new answer to the same message and adds no second bubble.
  expect(await thread().locator('.av-bubble').allTextContents()).toEqual(['Tell a tale', 'Then a poem']);
  expect(await page.getByText('Your allowance is used up').count()).toBe(0);
});

test('a model that answers nothing at all is no success, and one click tries again', async () => {
  await button('New chat').click();
  // Each of these replies holds thoughts but no words for the person, and that must not pass for
  // an answer.
  await app.model.script('think Hm.\n---\nthink Hm.\n---\nthink Hm.');
  await app.say('Are you there?');
  // `force` skips Playwright's checks that the element is visible and not covered.
  await page.getByRole('radio', { name: /folder itself/ }).check({ force: true });
  await button('Start chat').click();
  await thread().getByText('The model gave no answer.').waitFor();
  await app.model.script('say Here I am.');
  await button('Try again').click();
  await answered('Here I am.');
});

test('a message whose attachment is gone is not sent without it', async () => {
  const file = join(app.folder, 'minutes.txt');
  writeFileSync(file, 'We met.');
  await attach(file);
  await page.getByRole('list', { name: 'Attachments' }).getByText('minutes.txt').waitFor();
  // Removed after the composer has listed it and before the message is sent, so the loss can be
  // noticed only on sending.
  rmSync(file);
  await app.say('Sum up the minutes');
  await page.getByText('minutes.txt is not there any more.').waitFor();
  // The text has to come back, so that nothing need be written again.
  await expect.poll(() => app.composer().inputValue()).toBe('Sum up the minutes');
  // Clears the composer, which the following tests use too.
  await button('Remove minutes.txt').click();
  await app.composer().fill('');
});

test('helpers ask the person in the chat they work for, and their files go back with its turn', async () => {
  // Writes one script line that calls a helper. The prompt doubles as the text by which the
  // helper's own script is found, so each of the two gets its own replies in whichever order they
  // ask.
  const help = (prompt: string) => `call subagent ${JSON.stringify({ agent: 'general', description: prompt, prompt })}`;
  await app.model.script('call write {"filePath": "part.txt", "content": "A part."}\n---\nsay Written.', { match: 'make a part' });
  const question = { questions: [{ question: 'Which colour?', header: 'Colour', options: [{ label: 'Blue' }, { label: 'Green' }] }] };
  await app.model.script(`call question ${JSON.stringify(question)}\n---\nsay Known.`, { match: 'find the colour' });
  // Both calls stand in one reply, and the words after "---" come when the helpers have given
  // their results.
  await app.startChat('Share the work', `${help('make a part')}\n${help('find the colour')}\n---\nsay Both are done.`);
  // A double click, as from an impatient hand: the second one must not upset anything.
  await button('Allow once').dblclick();
  await page
    .getByRole('button', { name: 'Blue' })
    .or(page.getByRole('radio', { name: 'Blue' }))
    .first()
    .click();
  await answered('Both are done.');
  expect(readFileSync(join(app.project, 'part.txt'), 'utf8')).toBe('A part.');
  // The file was written by a helper, yet it has to go with the turn of the chat that called it.
  await button('Undo this turn').click();
  await button('Undo').dblclick();
  await expect.poll(() => existsSync(join(app.project, 'part.txt'))).toBe(false);
  await expect.poll(() => app.composer().inputValue()).toBe('Share the work');
  await app.composer().fill('');
});

test('an application killed in the middle of everything comes back with all of it, once', async () => {
  // Sets up four things to lose: a half-written answer here, and in the second chat an open
  // permission, a waiting message and a draft.
  await app.startChat('Count the boats', 'say One boat, two boats,\nwait 60000');
  await answered('One boat, two boats,');
  await app.startChat('Paint the boat', 'call write {"filePath": "boat.txt", "content": "Blue."}');
  await button('Allow once').waitFor();
  await app.say('Then paint the oars');
  await page.getByRole('listitem').filter({ hasText: 'Then paint the oars' }).waitFor();
  await app.composer().fill('And perhaps');
  // The draft must have been stored before the kill, which leaves no time to save it.
  await page.waitForFunction(() => JSON.stringify(localStorage).includes('And perhaps'));
  await app.model.clearScripts();
  await app.model.script('say three boats.', { match: 'Count the boats' });
  await app.model.script('say Not painted yet.', { match: 'Paint the boat' });
  // "paint the oars" fits the waiting message and not "Paint the boat", so the two answers cannot
  // be swapped.
  await app.model.script('say The oars are red.', { match: 'paint the oars' });

  await app.quit('SIGKILL');
  page = await app.start();
  await openChat('Count the boats');
  await answered('three boats.');
  // The words from before the kill stay beside those of the new attempt.
  await answered('One boat, two boats,');
  await openChat('Paint the boat');
  await answered('The oars are red.');
  expect(await thread().locator('.av-bubble').allTextContents()).toEqual(['Paint the boat', 'Then paint the oars']);
  expect(await app.composer().inputValue()).toBe('And perhaps');
  // The writing was never allowed, so coming back must not carry it out.
  expect(existsSync(join(app.project, 'boat.txt'))).toBe(false);
  await app.composer().fill('');
});

test('a folder that was moved away is not made anew, and its chat follows it', async () => {
  const moved = `${app.project} 2026`;
  // Ends with a bare "say", so that each use below adds its own closing words.
  const write = 'call write {"filePath": "log.txt", "content": "Calm."}\n---\nsay';
  await app.startChat('Are you ready?', 'say Ready.');
  await answered('Ready.');
  renameSync(app.project, moved);
  await app.model.script(`${write} The folder is gone.`, { match: 'Keep a log' });
  await app.say('Keep a log');
  await answered('The folder is gone.');
  // Writing a file could create the folders on its path, which would leave an empty double of the
  // project at the old place.
  expect(existsSync(app.project)).toBe(false);

  // Acts as the person coming back to the window after moving the folder elsewhere.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')));
  // The answer is laid ready before the click that opens the dialog.
  await app.desktop.answerNextDialog({ paths: [moved] });
  await page
    .locator('main')
    .getByRole('button', { name: /Reports/ })
    .first()
    .click();
  await page.getByRole('menuitem', { name: /Locate folder/ }).click();
  await page.getByText('This chat now uses Reports 2026.').waitFor();
  await app.model.script(`${write} The log is there.`, { match: 'Try the log' });
  await app.say('Try the log again');
  await button('Allow once').click();
  await answered('The log is there.');
  // The script names the file without a folder, so finding it here shows that the chat now works
  // in the moved one.
  expect(readFileSync(join(moved, 'log.txt'), 'utf8')).toBe('Calm.');
});
