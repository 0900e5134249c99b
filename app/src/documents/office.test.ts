/*
 * Checks that edits of Word and PowerPoint files change what they name and leave the rest alone.
 * The first tests run the search on bare XML; later ones create a real file, rewrite some of its
 * parts so that they hold what office programs write, edit it into a second file, and read that
 * back as text or as raw parts. Because an edit writes to another path, its source stays there to
 * be compared. The sources shared by several tests are built anew by a helper at each call, so a
 * test can patch its copy without touching what the next one gets.
 */
import { readFileSync } from 'node:fs';
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { deckTools } from './deck/tools';
import { editPptx } from './edit/slides';
import { editDocx } from './edit/word';
import { openParts, type Parts } from './office/parts';
import { openPptx } from './office/presentation';
import { children, els, parseXml, replaceInParagraphs, serialize, textOf } from './office/xml';
import { writeInProject } from './paths';
import { readDocument } from './read';
import { createPptx } from './simple-slides';
import { testProject } from './testing/project';
import { createDocx } from './word';
import { docxToHtml } from './word-text';

const { at } = testProject();
/**
 * Fragments are parsed on their own, so each root has to declare the prefix that a whole document
 * would declare.
 */
const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"';
const part = async (file: string, name: string) => (await JSZip.loadAsync(readFileSync(file))).file(name)!.async('string');

/** Rewrites parts of a package in place. */
async function patch(file: string, parts: Record<string, (text: string) => string>): Promise<void> {
  // A part that is missing comes in as an empty string and is then created. A change whose pattern
  // matches nothing leaves its part as it was without any error, so it is the later expectations
  // that notice.
  const zip = await JSZip.loadAsync(readFileSync(file));
  for (const [name, change] of Object.entries(parts)) zip.file(name, change((await zip.file(name)?.async('string')) ?? ''));
  writeInProject(file, await zip.generateAsync({ type: 'uint8array' }));
}

// The replacement goes into the run where the match begins, and the other runs lose their share:
// "world" lies in "wo" and "rld!", which become "there" and "!". Text just put in is not searched
// again, so "aa" with a to ab ends as "abab" after 2 replacements. Runs left without text stay in
// place, empty.
test.each([
  [['Hello wo', 'rld!'], 'world', 'there', ['Hello there', '!'], 1],
  [['aaaa'], 'aa', 'a', ['aa'], 2],
  [['aa'], 'a', 'ab', ['abab'], 2],
  [['x', 'y', 'z'], 'xyz', '', ['', '', ''], 1],
  [['a & b'], 'b', '<c>', ['a & <c>'], 1],
])('text is found across runs: %j', (texts, find, replacement, result, count) => {
  // The texts are plain words, so the ampersand has to be escaped before parsing. One replacement
  // is enough, since no text here has two.
  const run = (text: string) => `<w:r><w:t>${text.replace('&', '&amp;')}</w:t></w:r>`;
  const document = parseXml(`<w:body ${W}><w:p>${texts.map(run).join('')}</w:p></w:body>`);
  expect(replaceInParagraphs(document, 'w', find, replacement)).toBe(count);
  expect(els(document, 'w', 't').map((node) => node.textContent)).toEqual(result);
});

// With true as the last argument the whole find text is located, but only the differing middle is
// written: of "sold 41 €  there" just the run with 41 changes, so its neighbours keep their look.
// The two emoji share the first half of their surrogate pair, so a comparison by code units alone
// would cut the character in two.
test.each([
  [['sold ', '41 €', ' there'], 'sold 41 € there', 'sold 42 € there', ['sold ', '42 €', ' there']],
  [['sold ', '41'], 'sold 41', 'sold well: 41', ['sold well: ', '41']],
  [['a', 'b'], 'ab', 'xab', ['xa', 'b']],
  [['a😀', 'b'], 'a😀b', 'a😁b', ['a😁', 'b']],
  [['a', 'b', 'c'], 'abc', 'ac', ['a', '', 'c']],
])('an edit touches only the words that differ: %j', (texts, find, replacement, result) => {
  const document = parseXml(`<w:body ${W}><w:p>${texts.map((text) => `<w:r><w:t>${text}</w:t></w:r>`).join('')}</w:p></w:body>`);
  expect(replaceInParagraphs(document, 'w', find, replacement, true)).toBe(1);
  expect(els(document, 'w', 't').map((node) => node.textContent)).toEqual(result);
});

// The find text is what a reader sees, not what the file stores. A raised 3 is matched by ³ and
// not by a plain 3, so the first two rows each change one of two similar prices. Symbols match as
// boxes. Plain blanks and a straight apostrophe find their typographic forms, and the replacement
// takes over the forms in the file.
test.each([
  ['1.250³ EUR', '1.300⁴ EUR', '1.300⁴ EUR, 1.2503 EUR'],
  ['1.2503 EUR', '9 EUR', '1.250³ EUR, 9 EUR'],
  ['☐ yes ☒ no', '☒ yes ☐ no', '☒ yes ☐ no'],
  ['12 500 €', '13 500 €', '13\u202f500\u00a0€'],
  ["l'offre 1", "l'offre 2", 'l’offre 2'],
  // Else the new price would be the one that is crossed out.
  ['80 EUR', '90 EUR', '⟦struck through: 100 EUR ⟧90 EUR'],
])('words are found as they were read: %s', async (find, replace, expected) => {
  const raised = '<w:rPr><w:vertAlign w:val="superscript"/></w:rPr>';
  const sign = (code: string) => `<w:r><w:sym w:font="Wingdings" w:char="${code}"/></w:r>`;
  const run = (text: string, look = '') => `<w:r>${look}<w:t xml:space="preserve">${text}</w:t></w:r>`;
  const lines = [
    run('1.250') + run('3', raised) + run(' EUR, 1.2503 EUR'),
    `${sign('F0A8')}${run(' yes ')}${sign('F0FD')}${run(' no')}`,
    run('12\u202f500\u00a0€ pour l’offre 1'),
    run('100 EUR ', '<w:rPr><w:strike/></w:rPr>') + run('80 EUR'),
  ];
  // Created just to have a complete package; its main part is then replaced as a whole.
  await createDocx(at('read.docx'), { markdown: 'x' });
  await patch(at('read.docx'), {
    'word/document.xml': () => `<w:document ${W}><w:body>${lines.map((line) => `<w:p>${line}</w:p>`).join('')}</w:body></w:document>`,
  });
  // Makes sure that the reader really shows the words searched for. It shows the special blanks
  // and the curly apostrophe as they are stored, hence the two replacements.
  expect(await readDocument(at('read.docx'))).toContain(find.replace('12 500 €', '12\u202f500\u00a0€').replace("'", '’'));
  // The second operation joins a struck price with the valid one. In the first five rows 80 EUR
  // still stands there, so its 0 matches come from the words being struck through. The first
  // operation is saved all the same.
  const operations = [
    { op: 'replaceText', find, replace },
    { op: 'replaceText', find: '100 EUR 80 EUR', replace: '95 EUR' },
  ];
  expect(await editDocx(at('read.docx'), at('read-2.docx'), operations)).toContain('"100 EUR 80 EUR" 0 time(s): NOTHING WAS CHANGED');
  expect(await readDocument(at('read-2.docx'))).toContain(expected);
});

test('digits lifted above those before them are a note, and a line lifted as a whole has none', async () => {
  const run = (text: string, height: number) => `<w:r><w:rPr><w:position w:val="${height}"/></w:rPr><w:t>${text}</w:t></w:r>`;
  const lines = [run('1250', 0) + run('1', 8) + run('2', 8), `${run('12', 8)}<w:bookmarkStart w:id="1" w:name="x"/>${run('50', 8)}`];
  await createDocx(at('lifted.docx'), { markdown: 'x' });
  await patch(at('lifted.docx'), {
    'word/document.xml': () => `<w:document ${W}><w:body>${lines.map((line) => `<w:p>${line}</w:p>`).join('')}</w:body></w:document>`,
  });
  expect(await readDocument(at('lifted.docx'))).toMatch(/ 1250¹²\n\S+ 1250$/);
});

test('a price written into a cell is not crossed out like the one that stood there', async () => {
  const table = [['Price'], ['OLD']];
  await createDocx(at('cell.docx'), { blocks: [{ type: 'table', rows: table }] });
  const struck = '<w:r><w:rPr><w:strike/></w:rPr><w:t>100 </w:t></w:r><w:r><w:t>80</w:t></w:r>';
  // The pattern may not cross another run start on its way to OLD. Without that it would begin at
  // the run of the heading Price and swallow everything up to this cell.
  await patch(at('cell.docx'), { 'word/document.xml': (xml) => xml.replace(/<w:r>(?:(?!<w:r>).)*OLD.*?<\/w:r>/s, struck) });
  // The address of a table is known only from reading the file, so it is taken out of that text.
  const address = /\[(t-\w+)\]/.exec(await readDocument(at('cell.docx')))![1]!;
  await editDocx(at('cell.docx'), at('cell-2.docx'), [{ op: 'setCell', table: address, row: 2, column: 1, text: '90' }]);
  expect(await readDocument(at('cell-2.docx'))).toContain('| 90 |');

  await createPptx(at('cell.pptx'), { slides: [{ title: 'T', table }] });
  // Splits the run with OLD into a struck "100 " and a plain "80", both with the old properties.
  // With four groups in the pattern, $3100 means group 3 followed by 100, and $380 means group 3
  // followed by 80. The slash or bracket that ends the properties is a group of its own so that
  // the strike attribute fits in before it.
  const old = (xml: string) => xml.replace(/<a:r>(<a:rPr[^>]*?)(\/?>)((?:(?!<a:r>).)*)OLD(.*?<\/a:r>)/s, '<a:r>$1 strike="sngStrike"$2$3100 $4<a:r>$1$2$380$4');
  await patch(at('cell.pptx'), { 'ppt/slides/slide1.xml': old });
  expect(await readDocument(at('cell.pptx'))).toContain('| ⟦struck through: 100 ⟧80 |');
  await editPptx(at('cell.pptx'), at('cell-2.pptx'), [{ op: 'setCell', slide: 1, table: 1, row: 2, column: 1, text: '90' }]);
  expect(await readDocument(at('cell-2.pptx'))).toContain('| 90 |');
});

// "on" and "end" follow each other in the file but belong to two paragraphs, so "onend" has 0
// matches. In the second call the break lands between two text elements of the same run, which
// therefore stays bold on both lines.
test('a text is never found across two paragraphs, and new lines become breaks', () => {
  const document = parseXml(`<w:body ${W}><w:p><w:r><w:t>on</w:t></w:r></w:p><w:p><w:r><w:rPr><w:b/></w:rPr><w:t>end here</w:t></w:r></w:p></w:body>`);
  expect(replaceInParagraphs(document, 'w', 'onend', 'x')).toBe(0);
  replaceInParagraphs(document, 'w', 'end', 'a\nb');
  expect(serialize(document)).toContain('<w:t xml:space="preserve">a</w:t><w:br/><w:t xml:space="preserve">b here</w:t>');
});

// Entities are declared in a doctype, so any doctype is refused, even this one that declares none.
// Tags that don't match give a different message.
test('declarations of entities are refused', () => {
  expect(() => parseXml('<!doctype a><a/>')).toThrow('This file contains XML the tools refuse to parse.');
  expect(() => parseXml('<a><b></a>')).toThrow('This file contains damaged XML.');
});

/**
 * Bold ends in the middle of "grew by 24", so an edit of these words has to cross runs. "Asia"
 * stands once, in a table cell, which makes it the test for whatever paragraphs in cells need.
 */
async function report(): Promise<string> {
  const markdown = 'Revenue **grew by** 24 % this year.\n\n| Region | Sum |\n|---|---|\n| Asia | 5 |\n\n1. one\n\nThe end.';
  await createDocx(at('report.docx'), { title: 'Report', markdown });
  // German Word has a name of its own for the style of headings.
  await patch(at('report.docx'), { 'word/styles.xml': (text) => text.replaceAll('w:styleId="Heading2"', 'w:styleId="berschrift2"') });
  return at('report.docx');
}

test('a Word edit changes what it names and nothing else', async () => {
  const source = await report();
  const before = readFileSync(source);
  // The operations run in order, each on the result of the one before: "rose by" exists only after
  // the first. The asterisks in the second stand for bold text. The insert has to come before the
  // deletion, because afterwards no paragraph holds "Asia". The new heading and bullet go behind
  // the whole table, not into the cell.
  const answer = await editDocx(source, at('edited.docx'), [
    { op: 'replaceText', find: 'grew by 24', replace: 'rose by 27' },
    { op: 'replaceText', find: '**rose by** 27', replace: '**fell by** 27' },
    { op: 'replaceText', find: 'no such words', replace: 'x' },
    { op: 'insert', after: 'Asia', markdown: '## Outlook\n\n- *good*' },
    { op: 'deleteParagraph', find: 'Asia' },
    { op: 'append', text: 'שלום' },
  ]);
  expect(answer.split('; ')).toEqual([
    'replaced "grew by 24" 1 time(s)',
    'replaced "**rose by** 27" 1 time(s)',
    expect.stringMatching(/^replaced "no such words" 0 time\(s\): NOTHING WAS CHANGED/),
    expect.stringMatching(/^inserted 2 element\(s\) after the whole table that holds \[p-\w+\] "Asia" in a table$/),
    expect.stringMatching(/^emptied 1 paragraph\(s\) that the document needs: \[p-\w+\] "Asia"/),
    'appended 1 element(s)',
  ]);
  // The edit may not write to its source, which is compared byte by byte.
  expect(readFileSync(source)).toEqual(before);
  // Addresses are cut off and the first two lines skipped, so that only the content is compared.
  // The row of Asia is still there with an empty first cell.
  expect(
    (await readDocument(at('edited.docx')))
      .replace(/^\[\S+\] /gm, '')
      .split('\n')
      .slice(2),
  ).toEqual(['# Report', 'Revenue fell by 27 % this year.', 'Table:', '| Region | Sum |', '|  | 5 |', '## Outlook', '• good', '1. one', 'The end.', 'שלום']);
  const body = els(parseXml(await part(at('edited.docx'), 'word/document.xml')), 'w', 'body')[0]!;
  // The page settings of the body have to stay its last child, so appended text goes in before
  // them.
  expect(children(body).at(-1)?.localName).toBe('sectPr');
  // Word refuses a cell without a paragraph.
  expect(els(body, 'w', 'tc').every((cell) => els(cell, 'w', 'p').length > 0)).toBe(true);
  // The style of the new heading has to be found by something other than its usual id, which this
  // file doesn't have.
  expect(serialize(body)).toContain('<w:pStyle w:val="berschrift2"/>');
  // The inserted heading and bullet have to make do with the styles and numbering that are already
  // there.
  for (const name of ['word/styles.xml', 'word/numbering.xml']) expect(await part(at('edited.docx'), name)).toBe(await part(source, name));
});

test('a form in Word is filled in: its cells, its placeholders, and rows that it lacks', async () => {
  const rows = [
    ['Name', ''],
    ['Town', ''],
  ];
  await createDocx(at('form.docx'), {
    blocks: [
      { type: 'table', rows },
      { type: 'paragraph', text: 'PLACE' },
    ],
  });
  // A field that still shows its prompt: a flag says that the words are a placeholder, and they
  // are grey. Both have to go once it is filled in, or the answer would still count as a prompt.
  const control =
    '<w:sdt><w:sdtPr><w:showingPlcHdr/></w:sdtPr><w:sdtContent><w:r><w:rPr><w:color w:val="808080"/></w:rPr><w:t>Click here</w:t></w:r></w:sdtContent></w:sdt>';
  // The state of a box is stored twice, as the checked value and as the sign that is shown.
  const box =
    '<w:p><w:sdt><w:sdtPr><w14:checkbox xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"><w14:checked w14:val="0"/></w14:checkbox></w:sdtPr><w:sdtContent><w:r><w:t>☐</w:t></w:r></w:sdtContent></w:sdt><w:r><w:t xml:space="preserve"> New</w:t></w:r></w:p>';
  await patch(at('form.docx'), {
    'word/document.xml': (xml) => xml.replace(/<w:r>(?:(?!<w:r>).)*PLACE.*?<\/w:r>/s, control).replace('<w:body>', `<w:body>${box}`),
  });
  const table = /\[(t-\w+)\]/.exec(await readDocument(at('form.docx')))![1]!;
  // The table has two rows, so setting a cell in row 3 adds that row first. The last operation
  // puts a table right behind another one.
  const answer = await editDocx(at('form.docx'), at('filled.docx'), [
    { op: 'setCell', table, row: 1, column: 2, text: 'Ada' },
    { op: 'setCell', table, row: 3, column: 1, text: 'Guests' },
    { op: 'replaceText', find: 'Click here', replace: '4711' },
    { op: 'replaceText', find: '☐ New', replace: '☒ New' },
    { op: 'insert', after: table, blocks: [{ type: 'table', rows: [['Next']] }] },
  ]);
  expect(answer).toContain(`set row 1, column 2 of [${table}]; added row 3 and set column 1 of [${table}]; replaced`);
  const read = await readDocument(at('filled.docx'));
  expect(read).toMatch(/\| Name \| Ada \|\n\| Town \| {2}\|\n\| Guests \| {2}\|\n.*Table:\n\| Next \|\n\[p-\w+\] 4711$/);
  const xml = await part(at('filled.docx'), 'word/document.xml');
  // Replacing the sign has to set the stored state, too, since the HTML takes its checked
  // attribute from there.
  expect(await docxToHtml(readFileSync(at('filled.docx')))).toMatch(/<input type="checkbox" checked="checked" \/> New/);
  // Two tables with nothing between them would become one in Word, so a paragraph has to part
  // them. The reader doesn't list that paragraph.
  expect(xml).not.toMatch(/showingPlcHdr|808080|<\/w:tbl>\s*<w:tbl>/);
});

test('a text is what it says: in cells, beside tabs, as code', async () => {
  await createDocx(at('offer.docx'), {
    blocks: [
      {
        type: 'table',
        rows: [
          ['Kind', 'Size'],
          ['Chairs', '1'],
          ['JOINED', '2'],
        ],
      },
      { text: 'ROW' },
      { text: '19 pieces' },
    ],
  });
  // The first change makes a paragraph with tabs out of the same words as a table row. The second
  // turns the cell JOINED into the continuation of the cell above: a vMerge without a value means
  // just that.
  await patch(at('offer.docx'), {
    'word/document.xml': (xml) =>
      xml
        .replace('<w:t xml:space="preserve">ROW</w:t>', '<w:t>Chairs</w:t><w:tab/><w:t>1</w:t><w:tab/><w:t>9 EUR</w:t>')
        .replace(/(<w:tcPr>(?:(?!<w:tcPr>).)*?)(<\/w:tcPr>(?:(?!<w:tcPr>).)*JOINED)/s, '$1<w:vMerge/>$2'),
  });
  const table = /\[(t-\w+)\]/.exec(await readDocument(at('offer.docx')))![1]!;
  // Markdown signs in text are plain letters, while the markdown of the last operation is parsed,
  // and its code block keeps them as well. Row 4 is new and must not take over the joining of row
  // 3, or its first cell would vanish into the one above.
  await editDocx(at('offer.docx'), at('offer2.docx'), [
    { op: 'replaceText', find: '19', replace: '16' },
    { op: 'setCell', table, row: 4, column: 1, text: '__Tables__' },
    { op: 'setCell', table, row: 4, column: 2, text: '120*60*75 cm' },
    { op: 'append', text: '*as* <it> stands' },
    { op: 'append', markdown: '```\n__init__ = "**"\n```' },
  ]);
  const read = await readDocument(at('offer2.docx'));
  for (const text of ['| __Tables__ | 120*60*75 cm |', 'Chairs\t1\t9 EUR', '16 pieces', '*as* <it> stands', '__init__ = "**"']) expect(read).toContain(text);
  // The joined cell above is the only one left.
  expect((await part(at('offer2.docx'), 'word/document.xml')).match(/<w:vMerge/g)).toHaveLength(1);
});

test('a section keeps its pages when its last paragraph goes or gets a neighbour', async () => {
  await createDocx(at('wide.docx'), { markdown: 'One\n\nWide\n\nNext' });
  // In Word the layout of a section sits in the properties of its last paragraph, here "Wide". If
  // it went away with that paragraph, these pages would take the layout of the section that
  // follows.
  const layout = '<w:sectPr><w:pgSz w:w="16838" w:h="11906" w:orient="landscape"/></w:sectPr>';
  await patch(at('wide.docx'), { 'word/document.xml': (xml) => xml.replace(/<w:p>(?=(?:(?!<w:p>).)*Wide)/s, `<w:p><w:pPr>${layout}</w:pPr>`) });
  // Tells which paragraphs carry a section layout after one edit. Each call starts from wide.docx
  // again, so the two edits don't build on each other. The layout of the last section belongs to
  // the body and isn't counted.
  const holder = async (operation: object) => {
    await editDocx(at('wide.docx'), at('wide2.docx'), [operation]);
    const paragraphs = els(parseXml(await part(at('wide2.docx'), 'word/document.xml')), 'w', 'p');
    return paragraphs.filter((paragraph) => els(paragraph, 'w', 'sectPr').length > 0).map((paragraph) => textOf(paragraph, 'w'));
  };
  expect(await holder({ op: 'deleteParagraph', find: 'Wide' })).toEqual(['One']);
  expect(await holder({ op: 'insert', after: 'Wide', markdown: 'More\n\nLast' })).toEqual(['Last']);
});

test('what is struck through, ticked or an equation reads as such', async () => {
  await createDocx(at('looks.docx'), { text: 'PLACE' });
  const run = (look: string, text: string) => `<w:r><w:rPr>${look}</w:rPr><w:t>${text}</w:t></w:r>`;
  const math = (text: string) => `<m:r><m:t>${text}</m:t></m:r>`;
  // One paragraph with everything that plain text would lose. Hidden words are left out, struck
  // ones are marked, a raised 3 becomes ³, and boxes come both as symbol elements and as
  // characters in the Wingdings font. The fraction gets brackets, because a+b/2 would be another
  // number.
  const words = [
    run('<w:vanish/>', 'secret'),
    run('<w:strike/>', '100 EUR'),
    run('', ' EUR 120'),
    run('<w:vertAlign w:val="superscript"/>', '3'),
    run('', ' '),
    '<w:r><w:sym w:font="Wingdings" w:char="F0FE"/></w:r>',
    run('', ' yes '),
    run('<w:rFonts w:ascii="Wingdings"/>', '\uf0a8'),
    run('', ' no '),
    `<m:oMath xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"><m:f><m:num>${math('a+b')}</m:num><m:den>${math('2')}</m:den></m:f><m:sSup><m:e>${math('h')}</m:e><m:sup>${math('2')}</m:sup></m:sSup></m:oMath>`,
  ];
  await patch(at('looks.docx'), { 'word/document.xml': (xml) => xml.replace(/<w:r>(?:(?!<w:r>).)*PLACE.*?<\/w:r>/s, words.join('')) });
  expect(await readDocument(at('looks.docx'))).toContain('⟦struck through: 100 EUR⟧ EUR 120³ ☑ yes ☐ no ((a+b)/2) h^2');
  expect(await docxToHtml(readFileSync(at('looks.docx')))).toContain('<p><s>100 EUR</s> EUR 120<sup>3</sup>');
});

test('new items of a list are numbered with it', async () => {
  await createDocx(at('list.docx'), { markdown: '1. one\n2. two' });
  await editDocx(at('list.docx'), at('list2.docx'), [
    { op: 'insert', after: 'one', markdown: '2. between' },
    { op: 'insert', after: 'two', markdown: '- last\n- least\n\nEnd' },
  ]);
  // The number beside each text counts its list properties: 1 for an item, 0 for the paragraph
  // "End". Which list an item belongs to isn't compared.
  const paragraphs = els(parseXml(await part(at('list2.docx'), 'word/document.xml')), 'w', 'p').map((node) => [
    textOf(node, 'w'),
    els(node, 'w', 'numPr').length,
  ]);
  expect(paragraphs).toEqual([
    ['one', 1],
    ['between', 1],
    ['two', 1],
    ['last', 1],
    ['least', 1],
    ['End', 0],
  ]);
});

test('a Word document is changed whatever its parts are called, and in its diagrams too', async () => {
  // A diagram keeps its words in two parts, the data and a ready drawing, and both have to change.
  // The answer counts them as one: the table cell and the diagram make 2, although three parts of
  // text are rewritten.
  const parts = await openParts(readFileSync(await report()), 'Word document');
  const diagram = `<m xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"><a:p><a:r><a:t>Plan for Asia</a:t></a:r></a:p></m>`;
  for (const name of ['Data', 'Drawing']) parts.add('word/document.xml', `word/diagrams/${name}.xml`, diagram, `diagram${name}`, 'application/xml');
  const zip = await JSZip.loadAsync(await parts.save());
  // As programs on the web name it.
  for (const [from, to] of [
    ['word/document.xml', 'word/document2.xml'],
    ['word/_rels/document.xml.rels', 'word/_rels/document2.xml.rels'],
  ] as const) {
    // The relationships of a part are found by its name, so their file has to be renamed along
    // with it. The root relationships and the content types are pointed to the new name below.
    zip.file(to, await zip.file(from)!.async('string'));
    zip.remove(from);
  }
  for (const name of ['_rels/.rels', '[Content_Types].xml']) zip.file(name, (await zip.file(name)!.async('string')).replace('document.xml', 'document2.xml'));
  writeInProject(at('web.docx'), await zip.generateAsync({ type: 'uint8array' }));
  expect(await editDocx(at('web.docx'), at('web2.docx'), [{ op: 'replaceText', find: 'Asia', replace: 'Africa' }])).toBe('replaced "Asia" 2 time(s)');
  expect(await readDocument(at('web2.docx'))).toContain('| Africa | 5 |');
  for (const name of ['Data', 'Drawing']) expect(await part(at('web2.docx'), `word/diagrams/${name}.xml`)).toContain('Plan for Africa');
});

// An empty after is refused although before is given, so it doesn't count as left out. The
// sentences are matched as a part of the message, which may say more.
test.each([
  [{ op: 'replaceText' }, 'Operation 1: replaceText needs find.'],
  [{ op: 'insert', after: '', before: 'Asia', text: 'x' }, 'Operation 1: insert needs after or before (the address or the text of an existing paragraph).'],
  [{ op: 'insert', before: 'Mars', text: 'x' }, 'Operation 1: no paragraph contains "Mars", and no block has this address now.'],
  [{ op: 'append', blocks: [{ type: 'image', path: 'a.png' }] }, 'Images can be added when creating a Word document (document_create), not in an edit.'],
  [{ op: 'sing' }, 'Operation 1: unknown op "sing" (replaceText, append, insert, deleteParagraph, setCell, setChart). It can\'t answer or resolve comments.'],
])('a Word edit is refused: %#', async (operation, sentence) => {
  await expect(editDocx(await report(), at('no.docx'), [operation])).rejects.toThrow(sentence);
});

async function deck(): Promise<string> {
  const file = at('deck.pptx');
  await createPptx(file, { slides: [1, 2, 3].map((number) => ({ title: `Slide ${number}`, bullets: ['alpha beta'], notes: `Say ${number}` })) });
  // Slide 1 gets a link to slide 2, and the presentation a custom show that consists of slide 2.
  // Deleting that slide would leave both pointing to nothing.
  const link = '<Relationship Id="rId99" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/slide" Target="/ppt/slides/slide2.xml"/>';
  const shows = (text: string) => {
    // The show needs the relationship id of the second slide, which is read from the slide list
    // because the ids are given out when the file is created.
    const second = /<p:sldId id="\d+" r:id="(\w+)"\/><p:sldId id="\d+" r:id="(\w+)"/.exec(text)![2];
    return text.replace(
      /<p:notesSz[^>]*>/,
      `$&<p:custShowLst><p:custShow name="x" id="0"><p:sldLst><p:sld r:id="${second}"/></p:sldLst></p:custShow></p:custShowLst>`,
    );
  };
  await patch(file, {
    'ppt/slides/_rels/slide1.xml.rels': (text) => text.replace('</Relationships>', `${link}</Relationships>`),
    'ppt/slides/slide1.xml': (text) => text.replace(/<a:rPr[^>]*>/, '$&<a:hlinkClick r:id="rId99" action="ppaction://hlinksldjump"/>'),
    'ppt/presentation.xml': shows,
  });
  return file;
}

test('a slide added behind a divider is no divider', async () => {
  await deckTools.create({ path: at('parts.pptx'), slides: [{ title: 'Old', points: ['a', 'b', 'c', 'd', 'e'] }] });
  // Layout 1 becomes a section header that also has a place for body text. The new slide has to
  // take layout 2 all the same, so the type counts and not just the places.
  await patch(at('parts.pptx'), {
    'ppt/slideLayouts/slideLayout1.xml': (text) =>
      text.replace('type="titleOnly"', 'type="secHead"').replace(/<p:ph type="ftr"/, '<p:ph type="body" idx="1"/>$&'),
  });
  await editPptx(at('parts.pptx'), at('parts2.pptx'), [{ op: 'addSlide', title: 'New', bullets: ['one'] }]);
  const { parts, slides } = await openPptx(readFileSync(at('parts2.pptx')));
  expect(parts.linked(slides().at(-1)!.part, 'slideLayout')).toEqual(['ppt/slideLayouts/slideLayout2.xml']);
});

test('a new slide takes the places, letters and page number of the deck that it goes into', async () => {
  await deckTools.create({ path: at('styled.pptx'), slides: [{ title: 'Old', points: ['a', 'b', 'c', 'd', 'e'] }] });
  await editPptx(at('styled.pptx'), at('styled2.pptx'), [{ op: 'addSlide', title: 'New', bullets: ['one'] }]);
  const { parts, slides } = await openPptx(readFileSync(at('styled2.pptx')));
  const added = parts.xml(slides().at(-1)!.part);
  // The order of the shapes matters here: title, content, page number. All three are placeholders,
  // and title and content name no font or size, so their look comes from the layout. The number is
  // a field that already shows 2.
  const [title, content, number] = els(added, 'p', 'sp');
  expect(els(added, 'p', 'ph')).toHaveLength(3);
  expect(serialize(title!) + serialize(content!)).not.toMatch(/typeface|sz=/);
  expect(serialize(number!)).toMatch(/type="sldNum".*type="slidenum".*>2</s);
});

test('slides are changed, moved, added and removed without leaving links to nothing', async () => {
  // Each operation counts slides as the one before left them. Deleting 2 leaves 1 and 3, so "slide
  // 2" of the replacement is the old slide 3. The new slide goes to the front (new, 1, 3), and
  // moving the first to position 3 gives 1, 3, new.
  const answer = await editPptx(await deck(), at('edited.pptx'), [
    { op: 'deleteSlide', slide: 2 },
    { op: 'replaceText', find: 'alpha beta', replace: 'gamma', slide: 2 },
    { op: 'addSlide', after: 0, title: 'New', bullets: ['**one**'] },
    { op: 'moveSlide', from: 1, to: 3 },
  ]);
  expect(answer).toBe('deleted slide 2; replaced "alpha beta" 1 time(s); added a slide at position 1; moved slide 1 to 3');
  expect((await readDocument(at('edited.pptx'))).split('\n').filter(Boolean)).toEqual([
    'PowerPoint, 3 slide(s). Showing slides 1-3 of 3.',
    '[Slide 1] Slide 1',
    'alpha beta',
    'Notes: Say 1',
    '[Slide 2] Slide 3',
    'gamma',
    'Notes: Say 3',
    '[Slide 3] New',
    'one',
  ]);
  const { parts, pres } = await openPptx(readFileSync(at('edited.pptx')));
  // The show had no other slide, so the whole list of shows goes, and slide 1 loses its link.
  expect(serialize(pres)).not.toContain('custShow');
  expect(parts.text('ppt/slides/slide1.xml')).not.toContain('rId99');
  // Every part that something points to is there.
  for (const name of parts.names().filter((file) => file.endsWith('.rels'))) {
    // A target is relative to the folder of the part that owns the relationships, which is one
    // level above _rels. The made-up host merely lets URL resolve the two dots.
    const folder = name.replace(/_rels\/[^/]+$/, '');
    for (const link of els(parts.xml(name), 'rel', 'Relationship')) {
      const target = link.getAttribute('Target')!;
      const path = target.startsWith('/') ? target.slice(1) : new URL(target, `http://x/${folder}`).pathname.slice(1);
      // Name and target are compared along with the answer so that a failure says which link is
      // broken.
      if (link.getAttribute('TargetMode') !== 'External') expect([name, target, parts.has(path)]).toEqual([name, target, true]);
    }
  }
});

// Positions count from 1, but after also takes 0, which means before the first slide.
test.each([
  [{ op: 'deleteSlide', slide: 4 }, 'Operation 1: slide 4 does not exist (the deck has 3).'],
  [{ op: 'moveSlide', from: 1, to: 4 }, 'Operation 1: position 4 is outside 1-3.'],
  [{ op: 'addSlide', after: 9 }, 'Operation 1: after must be 0-3.'],
  [{ op: 'spin' }, 'Operation 1: unknown op "spin" (replaceText, setCell, setChart, addSlide, deleteSlide, moveSlide).'],
])('a deck edit is refused: %#', async (operation, sentence) => {
  await expect(editPptx(await deck(), at('no.pptx'), [operation])).rejects.toThrow(sentence);
});

/** The parts of two packages that differ. */
async function changedParts(before: string, after: string): Promise<string[]> {
  // Compares the contents of the parts, not the packages. A part that one side lacks counts as
  // empty there, so added and removed parts are listed, too.
  const [old, edited] = await Promise.all([before, after].map(async (file) => openParts(readFileSync(file), 'file')));
  const names = [...new Set([...old!.names(), ...edited!.names()])];
  const contents = (parts: Parts, name: string) => (parts.has(name) ? parts.bytes(name).then((bytes) => Buffer.from(bytes).toString('base64')) : '');
  const same = await Promise.all(names.map(async (name) => (await contents(old!, name)) === (await contents(edited!, name))));
  return names.filter((_, index) => !same[index]).sort();
}

const MONTHS = ['Jan', 'Feb', 'Mar'];
/** Last year's deck: a chart whose workbook has a table, as office programs make it, and a table with equal cells. */
async function lastYear({ below = false } = {}): Promise<string> {
  const file = at('2025.pptx');
  const chart = { labels: MONTHS, title: 'Sales 2025', series: ['2024', '2025'].map((name) => ({ name, values: [1, 2, 3] })) };
  const rows = [
    ['Region 2025', ''],
    ['North', '100'],
    ['South', '100'],
  ];
  const slides = [{ title: 'Sales', chart, notes: 'Thank the team of 2025' }, { title: 'Targets', table: rows }, { title: 'End' }];
  // The tool gets a name relative to the project, which has to lead to the same file that is read
  // below.
  await deckTools.create({ path: '2025.pptx', slides });
  const { default: excel } = await import('exceljs');
  const workbook = new excel.Workbook();
  // Takes the place of the chart's own workbook and has to hold the same numbers, 1 to 3 in both
  // series. The first heading is a blank, as a table needs a heading for each column.
  const sheet = workbook.addWorksheet('Sheet1');
  sheet.addTable({
    name: 'Data',
    ref: 'A1',
    headerRow: true,
    columns: [' ', '2024', '2025'].map((name) => ({ name })),
    rows: MONTHS.map((name, index) => [name, index + 1, index + 1]),
  });
  // The table fills rows 1 to 4, so this note right under it blocks a fourth label.
  if (below) sheet.getCell('A5').value = 'Source: books';
  const parts = await openParts(readFileSync(file), 'presentation');
  parts.put('ppt/embeddings/chart1.xlsx', new Uint8Array(await workbook.xlsx.writeBuffer()));
  writeInProject(file, await parts.save());
  return file;
}

test("this year's deck from last year's: the chart's picture and its workbook change together, and nothing else does", async () => {
  const source = await lastYear();
  // Four labels instead of three make the table grow by a row. The null has to become an empty
  // cell, not a 0, in the chart as well as in the workbook.
  const labels = [...MONTHS, 'Apr'];
  const series = [
    { name: '2025', values: [1, 2, 3, 4] },
    { name: '2026', values: [5, 6, null, 8] },
  ];
  expect(await editPptx(source, at('2026.pptx'), [{ op: 'setChart', slide: 1, labels, series }])).toBe('changed the data of chart 1 on slide 1');
  expect(await changedParts(source, at('2026.pptx'))).toEqual(['customXml/item1.xml', 'ppt/charts/chart1.xml', 'ppt/embeddings/chart1.xlsx']);
  expect((await readDocument(at('2026.pptx'), { count: 1 })).split('\n').slice(3)).toEqual([
    'Chart 1, column, "Sales 2025":',
    '|  | 2025 | 2026 |',
    '| Jan | 1 | 5 |',
    '| Feb | 2 | 6 |',
    '| Mar | 3 |  |',
    '| Apr | 4 | 8 |',
    '1',
    'Notes: Thank the team of 2025',
  ]);
  const { parts } = await openPptx(readFileSync(at('2026.pptx')));
  // Saved as a file of its own, so that the workbook inside the chart can be read with the usual
  // reader.
  writeInProject(at('data.xlsx'), await parts.bytes('ppt/embeddings/chart1.xlsx'));
  expect((await readDocument(at('data.xlsx'))).split('\n').slice(3)).toEqual([
    '1: |   | 2025 | 2026 |',
    '2: | Jan | 1 | 5 |',
    '3: | Feb | 2 | 6 |',
    '4: | Mar | 3 |  |',
    '5: | Apr | 4 | 8 |',
  ]);
  // A table whose headings differ from its cells makes the office program repair the workbook.
  expect(await part(at('data.xlsx'), 'xl/tables/table1.xml')).toMatch(/ref="A1:C5".*name="2025".*name="2026"/s);
});

test('a chart in a Word document is read and changed as one on a slide', async () => {
  const deck = await openParts(readFileSync(await lastYear()), 'presentation');
  const document = await openParts(readFileSync(await report()), 'Word document');
  const type = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml';
  const id = document.add('word/document.xml', 'word/charts/chart1.xml', deck.text('ppt/charts/chart1.xml'), 'chart', type);
  // Taken over unchanged: the workbook lies at the same place relative to the chart, in the
  // embeddings folder beside it.
  document.put('word/charts/_rels/chart1.xml.rels', deck.text('ppt/charts/_rels/chart1.xml.rels'));
  document.put('word/embeddings/chart1.xlsx', await deck.bytes('ppt/embeddings/chart1.xlsx'));
  const drawing = `<w:p><w:r><w:drawing><c:chart xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" r:id="${id}"/></w:drawing></w:r></w:p></w:body>`;
  document.put('word/document.xml', document.text('word/document.xml').replace('</w:body>', drawing));
  writeInProject(at('chart.docx'), await document.save());
  // Without names, series go by position: the empty object leaves the first as it is, and the
  // second gets the new values. Labels that aren't given stay.
  expect(await editDocx(at('chart.docx'), at('new.docx'), [{ op: 'setChart', series: [{}, { values: [7, 8, 9] }] }])).toBe(
    'changed the data of chart 1 in the document',
  );
  expect(await readDocument(at('new.docx'))).toContain('Chart 1, column, "Sales 2025":\n|  | 2024 | 2025 |\n| Jan | 1 | 7 |');
  expect(await changedParts(at('chart.docx'), at('new.docx'))).toEqual(['word/charts/chart1.xml', 'word/embeddings/chart1.xlsx']);
});

test('the series that is named gets the new numbers, and labels that say the old ones are mentioned', async () => {
  const source = await lastYear();
  // Reads the source again at each call, so the last call sees the label that is patched in before
  // it.
  const set = (series: object[]) => editPptx(source, at('named.pptx'), [{ op: 'setChart', slide: 1, series }]);
  // The name decides, not the position: this is the first entry given, but 2025 is the second
  // series, and 2024 keeps its values.
  await set([{ name: '2025', values: [7, 8, 9] }]);
  expect(await readDocument(at('named.pptx'))).toMatch(/\| {2}\| 2024 \| 2025 \|\n\| Jan \| 1 \| 7 \|/);
  await expect(set([{ name: 'Costs', values: [7, 8, 9] }])).rejects.toThrow('has no series "Costs" (it has "2024", "2025")');
  const label = '<c:dLbls><c:dLbl><c:idx val="0"/><c:tx><c:rich><a:bodyPr/><a:p><a:r><a:t>Best: 1</a:t></a:r></a:p></c:rich></c:tx></c:dLbl>';
  await patch(source, { 'ppt/charts/chart1.xml': (text) => text.replace('<c:dLbls>', label) });
  expect(await set([{ name: '2025', values: [7, 8, 9] }])).toContain('1 of its labels were written by hand');
});

test('on slides, words on two lines are no one word', async () => {
  await createPptx(at('lines.pptx'), { slides: [{ title: 'Days', text: 'sun\nday' }] });
  expect(await editPptx(at('lines.pptx'), at('x.pptx'), [{ op: 'replaceText', find: 'sunday', replace: 'Monday' }])).toContain('NOTHING WAS CHANGED');
});

test('words are replaced in charts, too, and the answer names where they stay', async () => {
  const answer = await editPptx(await lastYear(), at('words.pptx'), [{ op: 'replaceText', find: '2025', replace: '2026' }]);
  // The three are the chart title, the name of a series and the cell "Region 2025". The notes are
  // left alone, so the answer has to say that the year still stands there.
  expect(answer).toBe('replaced "2025" 3 time(s). It still stands in the notes of slide 1, which this tool does not change');
  expect(await readDocument(at('words.pptx'))).toMatch(/"Sales 2026".*\| 2024 \| 2026 \|.*\| Region 2026 \|/s);
});

test('of two equal cells the one that was named changes', async () => {
  const source = await lastYear();
  // Rows count from 1 with the heading included, so row 3 is South. North holds the same 100 and
  // has to keep it.
  await editPptx(source, at('cell.pptx'), [{ op: 'setCell', slide: 2, table: 1, row: 3, column: 2, text: '120' }]);
  expect(await readDocument(at('cell.pptx'))).toContain('| North | 100 |\n| South | 120 |');
  expect(await changedParts(source, at('cell.pptx'))).toEqual(['customXml/item1.xml', 'ppt/slides/slide2.xml']);
});

test('with a slide goes everything that only it had', async () => {
  await editPptx(await lastYear(), at('less.pptx'), [{ op: 'deleteSlide', slide: 1 }]);
  const { parts } = await openPptx(readFileSync(at('less.pptx')));
  // Only slide 1 had a chart and notes, so no such part may be left, nor the workbook. The other
  // slides keep their file names: if they were renumbered, a new slide1.xml would show up here.
  expect(parts.names().filter((name) => /chart|notesSlide|slide1\.xml/i.test(name) && !/Layout|Master/.test(name))).toEqual([]);
});

test.each([
  [{ op: 'setChart', slide: 2, series: [] }, 'Operation 1: there is no chart on slide 2.'],
  [{ op: 'setChart', slide: 1, series: [{ values: [1, 2] }] }, 'Operation 1: chart 1 on slide 1 needs as many values as labels in each series'],
  [{ op: 'setChart', slide: 1, series: [{ values: [1, 2, 'many'] }] }, 'takes numbers for its values, not "many".'],
  [{ op: 'setChart', slide: 1, series: [{}, {}, {}] }, 'has 2 series, and none can be added.'],
  [{ op: 'setChart', slide: 1, labels: ['a', 'b', 'c', 'd'], series: Array(2).fill({ values: [1, 2, 3, 4] }) }, 'has no room for more labels'],
  [{ op: 'setCell', slide: 2, row: 9, column: 1, text: 'x' }, 'Operation 1: table 1 has 3 rows and 2 columns; give row and column from 1.'],
])("a change of a deck's data is refused: %#", async (operation, sentence) => {
  // The note under the table matters for the case with four labels, which finds the cell below
  // taken. The case of row 9 names no table and is answered for table 1.
  await expect(editPptx(await lastYear({ below: true }), at('no.pptx'), [operation])).rejects.toThrow(sentence);
});

test('Word files hold every character they can, and line breaks', async () => {
  // XML can't hold the two control characters, so they are dropped; the angle brackets are
  // letters, not a tag; and the new line becomes a break, which has no text of its own. That is
  // why the paragraph reads "a", the brackets with b, then "c". The two blanks in the code have to
  // survive.
  await createDocx(at('chars.docx'), { blocks: [{ text: 'a\u000b\u0002<b>\nc' }, { type: 'code', text: 'x  y' }], title: 'T & co' });
  const document = parseXml(await part(at('chars.docx'), 'word/document.xml'));
  expect(textOf(document, 'w')).toBe('T & coa<b>cx  y');
  expect(els(document, 'w', 'br')).toHaveLength(1);
});
