/** Files that other programs made: LibreOffice, and openpyxl for the workbook. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Element } from '@xmldom/xmldom';
import { expect, test } from 'vitest';
import { editPptx } from './edit/slides';
import { editDocx } from './edit/word';
import { openParts, type Parts } from './office/parts';
import { openPptx } from './office/presentation';
import { els } from './office/xml';
import { readDocument } from './read';
import { testProject } from './testing/project';

/**
 * The edits below write to `at`, so the sample files stay as they are for the other tests.
 */
const { at, put } = testProject();
/**
 * Found from this test's own folder, whatever folder the tests are started in.
 */
const made = (name: string) => join(import.meta.dirname, 'testing', name);
const REPORT = made('report.docx');
const linesOf = async (file: string) => (await readDocument(file)).split('\n');
/** The address that the reading gives for a block with this text. */
const addressOf = async (file: string, text: string) => /^\[(.+?)\]/.exec((await linesOf(file)).find((line) => line.endsWith(text))!)![1]!;

// Each row is a passage that must stand in the reading word for word, line breaks included. "] 2.
// Weather" with its line feed thus fixes the end of the address, the counted number and the end of
// the line.
test.each([
  ['report.docx', '⟦deleted by Unknown Author, 2026-12-25: went well⟧⟦inserted by Unknown Author, 2026-12-25: grew strongly⟧. The'],
  ['report.docx', 'next year⟦comment 1 by Ana, 2026-03-05, on "next year", resolved: Done already⟧ is'],
  ['report.docx', 'percent⟦comment 2 by Jan, 2026-03-05, on "growth of 5 percent": Is this figure right?⟧.⟦footnote 1: Source: our books⟧'],
  ['report.docx', '⟦text box⟧ Call us: 0123'],
  ['report.docx', '] 2. Weather\n'],
  ['costs.xlsx', '"Margins" (1 rows x 1 columns, hidden)'],
  ['costs.xlsx', '| 300 ⟦note by Ana: Ask Jan for the bill⟧ |'],
  ['costs.xlsx', '3 (hidden): | Secret'],
  ['costs.xlsx', '⟦hidden columns: C⟧\nF9: ⟦note by Ana: on an empty cell⟧'],
  ['talk.pptx', 'One point\n⟦comment by Jan, 2026-03-05: Too long?⟧'],
  ['talk.pptx', '[Slide 2, hidden] Secret'],
  ['form.pdf', '⟦field "Name" (Full name): empty⟧'],
])('reading %s tells %j', async (file, words) => {
  expect(await readDocument(made(file))).toContain(words);
});

test('a slide that is added looks like the others where the layouts say nothing of it', async () => {
  await editPptx(made('talk.pptx'), at('talk.pptx'), [{ op: 'addSlide', after: 1, title: 'New' }]);
  const { parts, slides } = await openPptx(readFileSync(at('talk.pptx')));
  // The slide was added after slide 1, so the first two are the old one and the new one. The first
  // shape of each is taken as its title.
  const [old, added] = slides().map(({ part }) => els(parts.xml(part), 'p', 'sp')[0]!);
  // Alignment and letter size stand on the slide itself here. Both slides must have these
  // elements, or the test fails before it compares.
  const look = (title: Element) => [els(title, 'a', 'pPr')[0]!.getAttribute('algn'), els(title, 'a', 'rPr')[0]!.getAttribute('sz')];
  // Compared with the neighbour and not with fixed values, so the sample may change its look.
  expect(look(added!)).toEqual(look(old!));
});

test('a text that stands in several places changes nothing, and the answer names them by their addresses', async () => {
  const edit = (find: string) => editDocx(REPORT, at('never.docx'), [{ op: 'deleteParagraph', find }]);
  const heading = await addressOf(REPORT, '# Budget');
  // Only a part of the message is compared, so the two calls check its beginning and one of the
  // places it lists.
  await expect(edit('Budget')).rejects.toThrow(`"Budget" stands in 5 places. Nothing was changed.`);
  await expect(edit('Budget')).rejects.toThrow(`[${heading}] "Budget"; `);
});

test('an insertion goes where it is meant, beside the heading and not its entry in the contents, in the look of the document', async () => {
  // The numbered list comes right after a list with bullets, and the address has an "&", which XML
  // must escape.
  const markdown = '1. Anna\n2. Ben\n\n| Name | Since |\n|---|---|\n| Anna | 2024 |\n\nSee [us](https://example.com/?a=1&b=2).';
  const answer = await editDocx(REPORT, at('staff.docx'), [{ op: 'insert', before: 'Outlook', markdown }]);
  expect(answer).toMatch(/^inserted 5 element\(s\) before \[h-\w+\] "Outlook"; marked the contents table/);
  // Takes the addresses off, so that the lines can be compared by their words alone.
  const lines = (await linesOf(at('staff.docx'))).map((line) => line.replace(/^\[.*?\] /, ''));
  // The "# " finds the heading; an entry in the contents with the same word has none.
  const place = lines.indexOf('# Outlook');
  // Seven lines back are the last old line, "• Pears", and the six new ones. It shows that nothing
  // stands between them and that the new list starts at 1.
  expect(lines.slice(place - 7, place)).toEqual([
    '• Pears',
    '1. Anna',
    '2. Ben',
    'Table:',
    '| Name | Since |',
    '| Anna | 2024 |',
    'See us⟦link: https://example.com/?a=1&b=2⟧.',
  ]);
  const [before, after] = (await Promise.all([REPORT, at('staff.docx')].map((file) => openParts(readFileSync(file), 'file')))) as [Parts, Parts];
  // The header's colour stands in each cell.
  expect(after.text('word/document.xml').match(/w:fill="22577A"/g)).toHaveLength(5);
  // A field marked dirty is one whose result is out of date, which leaves it to Word to build the
  // contents again.
  expect(after.text('word/document.xml')).toMatch(/<w:fldChar [^>]*w:dirty="true"/);
  // Every XML part is compared as text, so an edit that touches styles or settings fails here. No
  // .rels file is among the changed ones either, although the new text has a link.
  const changed = after.names().filter((name) => /\.(?:xml|rels)$/.test(name) && after.text(name) !== before.text(name));
  expect(changed).toEqual(['word/document.xml', 'word/numbering.xml']);
});

test('addresses last while other blocks come and go, and lead nowhere once the block is gone', async () => {
  const [risks, outlook] = await Promise.all(['## Budget risks', '# Outlook'].map((text) => addressOf(REPORT, text)));
  // The second step uses the address after the first has put a block before it, so an address that
  // merely counted blocks would delete the wrong one.
  await editDocx(REPORT, at('one.docx'), [
    { op: 'insert', before: risks, text: 'New' },
    { op: 'deleteParagraph', find: risks },
  ]);
  // "# Outlook" keeps its address although one block came and another went.
  expect(await addressOf(at('one.docx'), '# Outlook')).toBe(outlook);
  // Starts from the edited file, where the block is gone; the address must fail and not lead to a
  // neighbour.
  await expect(editDocx(at('one.docx'), at('two.docx'), [{ op: 'insert', after: risks, text: 'x' }])).rejects.toThrow('no block has this address now');
  // Starts from the report again. The address is given in brackets, as the reading shows it, and
  // the sentence about the outlook elsewhere must stay.
  const answer = await editDocx(REPORT, at('two.docx'), [{ op: 'replaceText', at: `[${outlook}]`, find: 'Outlook', replace: '2026' }]);
  expect(answer).toContain('replaced "Outlook" 1 time(s)');
  expect(await readDocument(at('two.docx'))).toContain('The outlook is good');
});

test('Rich Text is refused with a way out', async () => {
  // Both files hold the same Rich Text, so the one that ends in .doc must be known by its content
  // and not by its name.
  for (const name of ['letter.rtf', 'letter.doc']) {
    await expect(readDocument(put(name, '{\\rtf1 Hello}'))).rejects.toThrow(`${name} is Rich Text, which these tools can't read.`);
  }
});
