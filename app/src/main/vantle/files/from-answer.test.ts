/*
 * Checks the way from an answer's Markdown to a finished document, first in parts and then as a
 * whole. The early tests parse Markdown or build blocks by hand and compare the slides, sheets and
 * file names that come out. The last two run createFromAnswer with a real documents program and
 * read some of the results back, because text could still be lost while writing. Both need that
 * program to have been built beforehand.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { fromMarkdown } from '../../../documents/blocks';
import { createDocuments } from '../../../documents/documents';
import { cellValue } from '../../../documents/sheets';
import { createFromAnswer, safeStem, sheetsFromBlocks, slidesFromBlocks } from './from-answer';

/**
 * Four levels up from this folder is the app folder, below which the built documents program is
 * looked for.
 */
const app = join(import.meta.dirname, '../../../..');

test('an answer becomes slides: one a heading, sentences as points, what comes first under the title', () => {
  const answer = 'We **grew**. Costs fell!\n\n# Next steps\n\n- Hire `two`\n- Move\n\n| a | b |\n|-|-|\n| 1 | 2 |';
  // The empty title makes the text before the first heading land under "Overview". The paragraph
  // is split into its two sentences, and Markdown marks are gone from points and cells.
  expect(slidesFromBlocks(fromMarkdown(answer), '')).toEqual([
    { title: 'Overview', bullets: ['We grew.', 'Costs fell!'] },
    {
      title: 'Next steps',
      bullets: ['Hire two', 'Move'],
      table: [
        ['a', 'b'],
        ['1', '2'],
      ],
    },
  ]);
});

test('a slide keeps the days that begin the lines of an answer', () => {
  const answer = '24. December: Eve\n25. December: Day\n\nText\n\n- 3. May\n- 17. May';
  // A day can arrive as the number of an ordered line or as the text behind a dash. Both must keep
  // it, and "24." must not count as the end of a sentence.
  expect(slidesFromBlocks(fromMarkdown(answer), 'T')[0]!.bullets).toEqual(['24. December: Eve', '25. December: Day', 'Text', '3. May', '17. May']);
});

test('cells hold what the answer showed, never a formula', () => {
  const [sheet] = sheetsFromBlocks(fromMarkdown('| **Total** | ~~9~~ 8 |\n|-|-|\n| =A1 | `__x__` |'));
  // Bold marks go, but the tildes and the underscores inside code were visible in the answer and
  // stay. "=A1" stays text.
  expect(sheet!.rows.map((row) => row.map(cellValue))).toEqual([
    ['Total', '~~9~~ 8'],
    ['=A1', '__x__'],
  ]);
});

// An empty list of values means that the whole column stays text. "$1,250" could be 1250 or 1.25,
// "01067" would lose its zero, and sixteen digits are more than a spreadsheet number keeps.
test.each<[string[], unknown[], string?]>([
  [['3', '12', '', '-4'], [3, 12, undefined, -4], '0'],
  [['€1,250.00', '€99.50'], [1250, 99.5], '"€"#,##0.00'],
  [['1.250,00 €', '-99,50 €'], [1250, -99.5], '#,##0.00 "€"'],
  [['12 500,00 €', '8,00 €'], [12_500, 8], '#,##0.00 "€"'],
  [['$1,250', '$980'], []],
  [['5 €', '5 $'], []],
  [['3.10', '3.11'], []],
  [['1.234', '5'], []],
  [['01067', '10115'], []],
  [['+49 30', '110'], []],
  [['301 234', '110'], []],
  [['3', 'none'], []],
  [['4006381333931123'], []],
])('a column of an answer with %j holds numbers only if it can be read one way', (texts, values, format) => {
  const [sheet] = sheetsFromBlocks([{ type: 'table', header: true, rows: [['n'], ...texts.map((text) => [text])] }]);
  // Where no number is expected, the cell must hold the text exactly as given, also for the empty
  // cell between numbers.
  expect(sheet!.rows.slice(1)).toEqual(texts.map((text, index) => [values[index] ?? { text }]));
  expect(sheet!.numberFormats).toEqual(format ? { A: format } : {});
  // Without a header the first row is data too, so the same texts must give the same cells from
  // the top.
  const [bare] = sheetsFromBlocks([{ type: 'table', header: false, rows: texts.map((text) => [text]) }]);
  expect(bare).toMatchObject({ header: false, rows: sheet!.rows.slice(1) });
});

test.each([
  ['# Q3: costs / "plan"', '', 'Q3 costs plan'],
  ['plain', 'Über uns...', 'Über uns'],
  ['plain', '???', 'Agent Vantle'],
])('%j titled %j is kept as %j', (markdown, title, stem) => {
  // A heading in the text wins over the title. Characters unfit for a file name become spaces,
  // trailing dots go, and a title of nothing else gives the fixed name.
  expect(safeStem(fromMarkdown(markdown), title)).toBe(stem);
});

test('every kind is written under a free name, and what an answer lacks is said', async () => {
  const documents = createDocuments({ program: join(app, 'build/servers/documents.mjs') });
  const folder = mkdtempSync(join(tmpdir(), 'av-answer-'));
  const make = (kind: string, text = '# Plan\n\nGo.\n\n| a |\n|-|\n| 1 |') => createFromAnswer(documents, folder, text, kind, 'Plan');
  // The two Word documents start together, yet their order is certain: each call reserves its name
  // before it first waits. The other kinds differ in extension and so get "Plan" without a number.
  const made = [...(await Promise.all([make('docx'), make('docx')])), await make('pdf'), await make('xlsx'), await make('pptx')];
  expect(made.map(({ path }) => basename(path))).toEqual(['Plan.docx', 'Plan (2).docx', 'Plan.pdf', 'Plan.xlsx', 'Plan.pptx']);
  expect(made.every(({ size }) => size > 500)).toBe(true);
  // Whatever is the matter with a picture, the rest is saved.
  const elsewhere = mkdtempSync(join(tmpdir(), 'av-answer-'));
  for (const place of [folder, elsewhere]) writeFileSync(join(place, 'empty.png'), '');
  // A web address, an empty picture in the project, one outside it, and a folder. In each case the
  // caption has to appear in the document.
  for (const picture of ['https://example.com/a.png', 'empty.png', join(elsewhere, 'empty.png'), '.']) {
    const withPicture = await make('docx', `See\n\n![The chart](${picture})`);
    expect(await documents.extract('a.docx', readFileSync(withPicture.path)), picture).toContain('The chart');
  }
  await expect(make('xlsx', 'No table.')).rejects.toThrow('This answer has no table to put in a spreadsheet.');
  await expect(make('txt')).rejects.toThrow('Choose a Word document');
});

test('a presentation keeps every item, text and table of a long answer', async () => {
  const documents = createDocuments({ program: join(app, 'build/servers/documents.mjs') });
  const numbers = Array.from({ length: 40 }, (_, index) => index + 1);
  const table = (name: string) => `| ${name} | Price |\n|-|-|\n${numbers.map((number) => `| ${name} ${number} | ${number * 3}.50 |`).join('\n')}`;
  // Over 2,600 characters with commas only, so it cannot be split into sentences and arrives as a
  // single point.
  const long = `${'Every word of this sentence is wanted by the person who saved it, '.repeat(40)}also the last one.`;
  const answer = `# Offer\n\nText first.\n\n${table('Bread')}\n\nText between.\n\n${table('Cake')}\n\n${numbers.map((number) => `- Item ${number} of the list`).join('\n')}\n\n${long}\n\n\`\`\`\nnpm start\n\`\`\``;
  const { path } = await createFromAnswer(documents, mkdtempSync(join(tmpdir(), 'av-answer-')), answer, 'pptx', 'Offer');
  const { slides } = await documents.slides(readFileSync(path));
  const shown = slides.flatMap(({ blocks }) => blocks.flatMap((block) => (block.type === 'text' ? block.text.split('\n') : [])));
  const wanted = [
    ...numbers.flatMap((number) => [`Bread ${number}`, `Cake ${number}`, `${number * 3}.50`, `Item ${number} of the list`]),
    ...['Text first.', 'Text between.', 'npm start'],
  ];
  // Filtering for what is absent makes a failure list the lost lines themselves.
  expect(wanted.filter((line) => !shown.includes(line))).toEqual([]);
  // The long sentence may be spread over several slides. Without the repeated title between them,
  // the pieces joined by spaces must give it back whole.
  expect(shown.filter((text) => text !== 'Offer').join(' ')).toContain(long);
});
