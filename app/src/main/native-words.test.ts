/*
 * Checks that notices and dialogs come out in the window's language while the agent's own text
 * stays untouched. One part teaches a few German sentences and compares the results. The other
 * marks each known word with a tilde and sends real questions through `wordedDialog` to a fake
 * dialog that records what it would show, so any text without a mark is one that lacks words. The
 * recording list is shared by the cases, and each empties it before it asks.
 */
import { NATIVE_WORDS } from '@agent-vantle/contract';
import type { BrowserWindow, MessageBoxOptions } from 'electron';
import { describe, expect, it } from 'vitest';
import { createDialogs, offerBox } from './browser-bridge/dialogs';
import { createNativeWords, wordedDialog } from './native-words';
import { createNotifications } from './notifications';
import { createApprover } from './skills/requirements/desktop';
import { offerMove } from './update/applications-folder';

// The second title holds brackets and `$&`, which would be altered if it were read as a pattern or
// as replacement text. The last two rows match nothing that was learned and must come back
// unchanged.
it.each([
  ['Your task is done.', 'Fertig.'],
  ['Angebot (Müller) $& is done.', '„Angebot (Müller) $&“ ist fertig.'],
  ['Usage reached 80%', '80 % verbraucht'],
  ['Weekly usage reached 90%', 'Weekly usage reached 90%'],
  ['The agent said something else', 'The agent said something else'],
])('a notice that says "%s" reads "%s"', (text, read) => {
  // A fresh instance for each row, as the first expectation needs one that has learned nothing and
  // returns the text as it came.
  const words = createNativeWords();
  expect(words.sayAny(text)).toBe(text);
  words.learn({ 'Your task is done.': 'Fertig.', '{title} is done.': '„{title}“ ist fertig.', 'Usage reached {percent}%': '{percent} % verbraucht' });
  expect(words.sayAny(text)).toBe(read);
});

describe('in another language', () => {
  const words = createNativeWords();
  // Every text that has words of its own is marked, so that what stays English shows.
  words.learn(Object.fromEntries(NATIVE_WORDS.map((word) => [word, `~${word.replace('Menu: ', '')}`])));

  const shown: string[] = [];
  // Stands in for all three dialog functions. The options are the last argument, because a window
  // may come before them.
  const show = async (...given: unknown[]) => {
    const { message, detail, buttons, title } = given.at(-1) as MessageBoxOptions;
    // The title is recorded only when there is no message. Details are split into lines without
    // the empty ones, so each line has to carry its own mark or be listed as English.
    shown.push(...(message ? [message] : [title!]), ...(buttons ?? []), ...(detail ?? '').split('\n').filter(Boolean));
    // One answer that fits each of the three dialogs: the first button for a message box,
    // cancelled for the file dialogs.
    return { response: 0, canceled: true, filePaths: [] };
  };
  const dialog = wordedDialog({ showMessageBox: show, showOpenDialog: show, showSaveDialog: show } as never, words.sayAny);
  const window = { isDestroyed: () => false } as BrowserWindow;
  const browser = createDialogs({ dialog, getWindow: () => window, callPerson: () => {} });
  const offer = { extension: null, store: '', folder: '/extension' };

  // The optional third value lists the lines that rightly stay as they are, such as a folder or
  // the name of a tool.
  it.each<[string, () => unknown, string[]?]>([
    ['a browser that connects', () => browser.promptBrowserApproval('abc')],
    ['a site that is allowed', () => browser.promptSiteChange({ action: 'allow', host: 'a.test' })],
    ['a site that is blocked', () => browser.promptSiteChange({ action: 'deny', host: 'a.test' })],
    ['a rule that is removed', () => browser.promptSiteChange({ action: 'remove', host: 'a.test' })],
    ['a press', () => browser.promptPress({ name: 'Buy” on b.test?', site: 'a.test', mayHold: true })],
    ['a page that acts', () => browser.promptOpen('https://a.test/delete?id=1')],
    ['the extension', () => dialog.showMessageBox(offerBox({ ...offer, connected: false })), ['   /extension']],
    ['the connected extension', () => dialog.showMessageBox(offerBox({ ...offer, connected: true })), ['   /extension']],
    ['the tools of a skill', () => createApprover(dialog, () => window)('maps', [{ title: 'gdal', via: 'pip' } as never]), ['• gdal (pip)']],
    [
      'the Applications folder',
      () =>
        offerMove({
          app: { isPackaged: true, isInApplicationsFolder: () => false, moveToApplicationsFolder: () => true },
          dialog,
          log() {},
          platform: 'darwin',
        }),
    ],
    [
      'the appearance',
      () => dialog.showMessageBox({ message: 'Which appearance do you want?', buttons: ['Keep light', 'Use the same as the system', 'Decide later'] }),
    ],
    ['a copy', () => dialog.showSaveDialog(window, { title: 'Save a copy' })],
  ])('the question about %s has words for all it says', async (_, ask, english = []) => {
    shown.length = 0;
    await ask();
    // Without this a question that was never shown would pass, since an empty list has no unmarked
    // text.
    expect(shown.length).toBeGreaterThan(0);
    expect(shown.filter((text) => !text.startsWith('~'))).toEqual(english);
  });

  it('a word of the application within a sentence is told too', () => {
    // What fills a place named `reason`, `here` or `there` is looked up as well, so "light" gets
    // its own mark. In the next line it fills the place of a title and stays as it is.
    expect(words.sayAny('Keep light')).toBe('~Keep ~light');
    expect(words.sayAny('light is done.')).toBe('~light is done.');
  });

  it('a notice keeps what the agent wants to do it with', () => {
    const told: string[] = [];
    // An ordinary function because the notifier calls it with `new`, which an arrow function does
    // not allow. `isSupported` sits on the function itself, where the notifier asks before it
    // shows anything.
    const Notification = Object.assign(
      function (this: object, { body }: { body: string }) {
        told.push(body);
        Object.assign(this, { on() {}, show() {} });
      },
      { isSupported: () => true },
    );
    // `init` is not called: notices are on from the start, and without a window nothing counts as
    // being looked at.
    const notifications = createNotifications({ Notification: Notification as never, icon: '', openOutside() {}, say: words.sayAny });
    // The last argument would match the sentence for a finished title. It has to arrive without a
    // mark, which shows that only the text before the colon is worded.
    notifications.needsApproval('Read a file', 'chat', 'The report is done.');
    expect(told).toEqual(['~Read a file: The report is done.']);
  });
});
