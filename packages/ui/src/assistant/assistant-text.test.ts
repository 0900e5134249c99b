/*
 * Pins down the plain text and file helpers of the assistant: each test feeds literal input to one
 * or two functions and compares the exact output. No page is rendered and no state is shared, so
 * the tests can run in any order. Expected strings hold limits that live in the helpers, so a
 * changed limit there has to be followed here.
 */
import { expect, test } from 'vitest';
import { cleanAssistantText } from './clean-text';
import { suggestedFormats } from './formats';
import { eachFileOnce, NEVER_SHOWN_FILE, tellApart } from './produced-files';
import { revealedPart } from './reveal-text';
import { firstSentence, relativeTime, shortenMiddle } from './short-text';
import { speechText } from './speech-text';
import { stepKind, stepSummary } from './step-summary';

test('an answer is shown as the agent wrote it, without notes of the application', () => {
  const words = 'Two invoices have a missing VAT parameter. `web_search` failed: the tool returned nothing.';
  expect(cleanAssistantText(`${words}<harness_note>Carry on.</harness_note>`)).toBe(words);
});

test('steps are summed up by kind', () => {
  // Like steps are merged and a lone one gets "a"; the unknown last tool is counted as one more
  // step, not named.
  expect(stepSummary(['read', 'read', 'bash', 'agent-vantle-tasks_todo_update'])).toBe('Read files, ran a command, and 1 more step');
  expect(stepSummary(['odd', 'doom_loop'])).toBe('');
  expect(stepSummary(['notion_search', 'edit'], undefined, (name) => (name.startsWith('notion_') ? 'Notion' : null))).toBe('Used Notion, wrote a file');
  expect(['agent-vantle-web_web_search', 'magnific_images_generate', 'browser_click', 'document_read', 'imagined'].map(stepKind)).toEqual([
    'web',
    'images',
    'browser',
    'read',
    '',
  ]);
});

// The fifth row is cut for length: 27 whole words and the ellipsis make 135 characters.
test.each([
  ['I changed `a.ts` in src/app/main.ts. Then more.', 'I changed in Then more.'],
  ['1. First', '1.'],
  ['Is **this** it? Yes', 'Is this it?'],
  ['', ''],
  ['word '.repeat(40), `${'word '.repeat(27).trim()}…`],
])('first sentence of %j', (text, expected) => {
  expect(firstSentence(text)).toBe(expected);
});

test('relative time rounds half a unit toward the future and knows no unknown language', () => {
  const now = Date.UTC(2026, 0, 1);
  const ago = (seconds: number) => relativeTime(now - seconds * 1000, now, 'en');
  // 90 seconds are 1.5 minutes and round to 1, 150 are 2.5 and round to 2. 3599 seconds round up
  // to 60 minutes and do not turn into an hour.
  expect([44, 90, 150, 3599, 86_400].map(ago)).toEqual(['now', '1 minute ago', '2 minutes ago', '60 minutes ago', 'yesterday']);
  expect([relativeTime(0, now), relativeTime(Number.NaN, now), relativeTime(now, now, 'not a tag')]).toEqual(['', '', '']);
});

test('a long name keeps its start and end', () => {
  const name = `${'a'.repeat(50)}${'b'.repeat(50)}`;
  // The ellipsis counts toward the 16: eight from the start, one for it, seven from the end.
  expect(shortenMiddle(name, 16)).toBe('aaaaaaaa…bbbbbbb');
  expect(shortenMiddle('short', 5)).toBe('short');
});

test('formats fit what an answer holds', () => {
  const long = 'word '.repeat(260);
  expect(suggestedFormats('Hello')).toEqual([]);
  expect(suggestedFormats('| a |\n|---|\n| 1 |')).toEqual(['docx', 'xlsx']);
  expect(suggestedFormats(`# a\n${long}`)).toEqual(['docx', 'pdf']);
  // The pdf fits too, but only two formats are given and it comes last.
  expect(suggestedFormats(`# a\n# b\n# c\n${long}`)).toEqual(['docx', 'pptx']);
  expect(suggestedFormats(`\`\`\`\n# a\n${long}\n\`\`\``)).toEqual([]);
});

test('a file is known by its whole path, and shown once, where it was finished', () => {
  const file = (name: string, more = {}) => ({ id: name, name, url: '', ...more });
  const clients = ['Smith/quote.html', 'Jones/quote.html', 'Miller\\quote.html', 'quote.html'].map((name) => file(name));
  const once = eachFileOnce([
    { files: [file('./out/page.html'), ...clients] },
    // As a program's own words name them, and as they came from the web.
    { files: [file('page.html', { kind: 'image' }), file('boat.png', { url: 'https://a.example/boat.png?key=1' })] },
    { files: [file('out\\page.html'), file('img/boat.png')] },
  ]);
  // The page leaves the first row because the last row has the same path with other slashes. In
  // the second row, page.html is a tail of that path and carries a kind, and boat.png from the web
  // gives way to the later saved img/boat.png. The bare quote.html stays, as it has no kind.
  expect(once.map(({ files }) => files.map(({ name }) => name))).toEqual([clients.map(({ name }) => name), [], ['out\\page.html', 'img/boat.png']]);
  expect(tellApart([...clients, file('out/one.html')]).map(({ folder }) => folder)).toEqual(['Smith', 'Jones', 'Miller', undefined, undefined]);
  const hidden = ['a.JSON', '.DS_Store', 'package-lock.json', 'a.json.txt', 'page.html'].map((name) => NEVER_SHOWN_FILE.test(name));
  // Case is ignored and only the end of the name counts, so a.json.txt is shown.
  expect(hidden).toEqual([true, true, true, false, false]);
});

test('speech has no code or markup and names its language', () => {
  expect(speechText('# Hi\n```js\nx\n```\n[the page](https://a.b) is **ready**')).toEqual({ text: 'Hi the page is ready', lang: 'en-US' });
  expect(speechText("C'est la page pour vous.").lang).toBe('fr-FR');
  expect(speechText('افتح index.html').lang).toBe('ar');
});

test('streamed text never ends in half a word', () => {
  expect(revealedPart('abcde fghij', 9)).toBe('abcde');
  expect(revealedPart('abcdefghijklm', 10)).toBe('abcdefghij');
  // The one space lies 23 characters back, too far to retreat to, so the long word is cut at the
  // limit: 3 + 22 = 25.
  expect(revealedPart(`ab ${'c'.repeat(30)}`, 25)).toBe(`ab ${'c'.repeat(22)}`);
});
