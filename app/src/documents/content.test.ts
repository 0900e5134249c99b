/*
 * Pins what becomes of a document's content from its raw form to its layout. Markdown, plain text
 * or ready-made blocks go through blocksOf, which gives one flat list of blocks whose texts still
 * carry inline Markdown. That list then goes on to the steps that number list items, drop a
 * repeated title or choose how the pages lie, while runs and plain resolve the inline marks.
 * Pictures, column widths and fonts are tested on their own small inputs. The tests share no
 * state, so they can run in any order.
 */
import { expect, test } from 'vitest';
import { blocksOf, isRtl, plain, runs, withoutTitle } from './blocks';
import { familiesOf, missingGlyphs } from './fonts';
import { fit, imageInfo } from './images';
import { countedItems } from './list-numbers';
import { columnWidths, numberColumns, pagesFor, wholeNumbers } from './tables';

// Blank lines between the samples keep them apart: without one, the rule at the end would still
// belong to the HTML above it.
test('Markdown becomes blocks', () => {
  const markdown = [
    '# Title',
    '- a\n  1. b\n  2. *c*\n- d',
    '| x | y |\n|---|---|\n| 1 | **2** |',
    '![A chart](chart.png)',
    '- [ ] open\n- [x] done',
    'See ![this](a.png) here',
    '> one\n>\n> two',
    '```\n  code\n```',
    '<!--  PageBreak -->',
    '<div>kept</div>',
    '---',
  ].join('\n\n');
  // Nested items come out in one flat list, with their depth in places, which is absent when the
  // list has a single level. A picture alone is a block, but amid words it stays text. The closing
  // rule leaves no block at all.
  expect(blocksOf({ markdown })).toEqual([
    { type: 'heading', level: 1, text: 'Title' },
    {
      type: 'list',
      ordered: false,
      items: ['a', 'b', '*c*', 'd'],
      places: [
        { level: 0, ordered: false },
        { level: 1, ordered: true },
        { level: 1, ordered: true },
        { level: 0, ordered: false },
      ],
    },
    {
      type: 'table',
      header: true,
      rows: [
        ['x', 'y'],
        ['1', '**2**'],
      ],
    },
    { type: 'image', path: 'chart.png', caption: 'A chart' },
    { type: 'list', ordered: false, items: ['□ open', '✓ done'] },
    { type: 'paragraph', text: 'See ![this](a.png) here' },
    { type: 'paragraph', text: 'one' },
    { type: 'paragraph', text: 'two' },
    { type: 'code', text: '  code' },
    { type: 'pagebreak' },
    { type: 'paragraph', text: '<div>kept</div>' },
  ]);
});

// The cases go past plain Markdown. Pipes inside code don't split a cell, and a surplus third cell
// joins the last as "2 | 3". A line starting with a dash inside $$ is no list. In the HTML table,
// cells covered by rowspan or colspan become empty strings, so the second row is '', d, '' and the
// columns stay aligned.
test.each([
  [
    '1. a\n\n   b\n   - c\n\n   | x |\n   |---|\n   | 1 |',
    [
      { type: 'list', items: ['a\nb', 'c'] },
      { type: 'table', rows: [['x'], ['1']] },
    ],
  ],
  [
    '| x | y |\n|---|---|\n| or | `a || b` |\n| 1 | 2 | 3 |',
    [
      {
        type: 'table',
        rows: [
          ['x', 'y'],
          ['or', '`a || b`'],
          ['1', '2 | 3'],
        ],
      },
    ],
  ],
  [
    'So:\n$$\na \\\\\n- b_1\n$$',
    [
      { type: 'paragraph', text: 'So:' },
      { type: 'paragraph', text: '$$\na \\\\\n- b_1\n$$' },
    ],
  ],
  [
    '<table><caption>Costs</caption><tr><th rowspan="2">a</th><th>b</th><th>c</th></tr><tr><td colspan=2>d</td></tr><tr><td>e<td><p>f</p><p>g</p><td>h</table>',
    [
      { type: 'paragraph', text: 'Costs' },
      {
        type: 'table',
        rows: [
          ['a', 'b', 'c'],
          ['', 'd', ''],
          ['e', 'f\ng', 'h'],
        ],
      },
    ],
  ],
])('nothing of %j is lost or out of place', (markdown, blocks) => {
  // Matching lets properties that the cases leave out, such as ordered or header, pass, but arrays
  // must agree in length, so a lost or added block still fails.
  expect(blocksOf({ markdown })).toMatchObject(blocks);
});

test("what stands in a list stays there, or beside it where it can't", () => {
  const markdown = [
    '1. Run:',
    '   ```',
    '   if a`b:',
    '     go',
    '   ```',
    '2. See',
    '',
    '   | a |',
    '   |---|',
    '   | 1 |',
    '',
    '   - inner',
    '3. <Your Name>',
  ].join('\n');
  const blocks = blocksOf({ markdown });
  // The code's lines become code spans joined by line breaks, with double backticks because one
  // line holds a backtick itself. A table can't stand in an item, so it splits the list, and
  // start: 3 lets the outer numbering go on behind it.
  expect(blocks).toEqual([
    { type: 'list', ordered: true, items: ['Run:\n``if a`b:``\n``  go``', 'See'] },
    { type: 'table', header: true, rows: [['a'], ['1']] },
    {
      type: 'list',
      ordered: true,
      items: ['inner', '<Your Name>'],
      places: [
        { level: 1, ordered: false },
        { level: 0, ordered: true },
      ],
      start: 3,
    },
  ]);
  // The inner bullet counts 1 for itself, and the outer item after it still gets 3 from start.
  expect(countedItems(blocks[2] as Parameters<typeof countedItems>[0]).map(({ count }) => count)).toEqual([1, 3]);
  // Reading the item back gives the code line by line, with the indentation of "go" intact.
  expect(runs('``if a`b:``\n``  go``').map(({ text }) => text)).toEqual(['if a`b:', '\n', '  go']);
});

// Markdown would take "[Note]: paid" for a link definition and show nothing. Asterisks in an HTML
// table are plain signs, so they come out escaped, or 2*3*4 would turn italic when the cell's
// inline marks are read.
test('tags that no reader knows are words, and remarks are none', () => {
  const markdown = 'Dear\n<Your Name>\n\n<!-- ask -->\n\n<Date>\n\n[Note]: paid\n\n<table><tr><th>Item</th></tr>\n<tr><td>2*3*4<br>x</td></tr></table>\n\nEnd';
  expect(blocksOf({ markdown })).toEqual([
    { type: 'paragraph', text: 'Dear\n<Your Name>' },
    { type: 'paragraph', text: '<Date>' },
    { type: 'paragraph', text: '[Note]: paid' },
    { type: 'table', header: true, rows: [['Item'], ['2\\*3\\*4\nx']] },
    { type: 'paragraph', text: 'End' },
  ]);
});

// Markdown alone would make lists of both dates and lose their numbers as text.
test('a list goes on where the text counts on, and a date is no list', () => {
  const markdown = '1. Juni 2026\n\nText\n\n25. Dezember 2026\n\nText\n\n1. Mix\n\n```\nx\n```\n\n2. Bake\n3. Eat';
  const blocks = blocksOf({ markdown });
  expect(blocks.filter(({ type }) => type !== 'code')).toEqual([
    { type: 'paragraph', text: '1. Juni 2026' },
    { type: 'paragraph', text: 'Text' },
    { type: 'paragraph', text: '25. Dezember 2026' },
    { type: 'paragraph', text: 'Text' },
    { type: 'list', ordered: true, items: ['Mix'] },
    { type: 'list', ordered: true, items: ['Bake', 'Eat'], start: 2 },
  ]);
  // The code block between the two lists doesn't restart the count: the second carries start: 2,
  // so the items read 1, 2, 3.
  expect(blocks.flatMap((block) => (block.type === 'list' ? countedItems(block).map(({ count }) => count) : []))).toEqual([1, 2, 3]);
});

// Markdown heeds only a list's first number, so 24, 26, 31 would be shown as 24, 25, 26. Such
// dates therefore keep their number in the item's text, and the list is unordered. Repeated 1s are
// still an ordered list.
test.each([
  ['- 3. März: Start\n- 17. März: Ende', ['3. März: Start', '17. März: Ende'], false],
  ['24. December\n26. December\n31. December', ['24. December', '26. December', '31. December'], false],
  ['- When\n\n  3. May\n  5. May', ['When', '3. May', '5. May'], false],
  ['0. Plan\n1. Do', ['Plan', 'Do'], true],
  ['1. a\n1. b', ['a', 'b'], true],
])('the numbers of %j stay as they were written', (markdown, items, ordered) => {
  // A start of 0 has to survive, though a mere truth test would drop it.
  expect(blocksOf({ markdown })).toMatchObject([{ type: 'list', ordered, items, ...(markdown.startsWith('0') && { start: 0 }) }]);
});

// A block without a type is a paragraph. Control characters and half surrogate pairs are dropped,
// level 9 is cut to 6, an unreadable level becomes 1, and null in a cell becomes an empty string.
test('blocks are put right where that is safe', () => {
  const blocks = [
    { text: 'a\u0001\ud800b' },
    { type: 'heading', level: 9 },
    { type: 'heading', level: 'x' },
    { type: 'table', rows: [[1, null]], header: false },
  ];
  expect(blocksOf({ blocks })).toEqual([
    { type: 'paragraph', text: 'ab' },
    { type: 'heading', level: 6, text: '' },
    { type: 'heading', level: 1, text: '' },
    { type: 'table', header: false, rows: [['1', '']] },
  ]);
  // A line of nothing but spaces parts paragraphs just as an empty one does.
  expect(blocksOf({ text: 'a\n  \nb\n\nc' })).toHaveLength(3);
});

// Blocks are counted from 1 in the messages, so the faulty second entry is "List block 2". Each
// sentence need only be part of the message thrown. 5001 blocks is one above the limit.
test.each([
  [{}, 'Give the content as blocks, markdown or text.'],
  [{ blocks: [3] }, 'Block 1 is not an object.'],
  [{ blocks: [{}, { type: 'list' }] }, 'List block 2 needs items.'],
  [{ blocks: [{ type: 'table', rows: ['a'] }] }, 'Table block 1 needs rows (an array of arrays).'],
  [{ blocks: [{ type: 'image' }] }, 'Image block 1 needs a path.'],
  [{ blocks: [{ type: 'video' }] }, 'Block 1 has an unknown type "video"'],
  [{ blocks: Array(5001).fill({}) }, 'Keep a document to 5000 blocks or fewer.'],
])('unusable content is refused: %#', (content, sentence) => expect(() => blocksOf(content)).toThrow(sentence));

// Styles add up where they nest, so "c" is bold and italic. Entities are decoded in words but stay
// as typed in code.
test('inline Markdown keeps its styles, in every script', () => {
  expect(runs('a **b *c*** `x&amp;`<br>&lt;d')).toEqual([
    { text: 'a ' },
    { text: 'b ', bold: true },
    { text: 'c', bold: true, italic: true },
    { text: ' ' },
    { text: 'x&amp;', code: true },
    { text: '\n' },
    { text: '<d' },
  ]);
  // Strict Markdown wouldn't close bold between a percent sign and a letter, which is common in
  // scripts written without spaces.
  expect(runs('比で**24%**増加')[1]).toEqual({ text: '24%', bold: true });
  expect(plain('[link](http://a) ~~b~~ \\*')).toBe('link b *');
  expect(runs('~~100~~ 80')).toEqual([{ text: '100', struck: true }, { text: ' 80' }]);
  // Asterisks between digits are multiplication signs; only the outer pair of *5*3* is emphasis.
  expect(plain('120*60*75 cm, 2**3**4, *5*3*')).toBe('120*60*75 cm, 2**3**4, 5*3');
  // Content given as text must come back sign for sign, although the same signs would be markup in
  // Markdown.
  expect(plain(blocksOf({ text: '*a* __b__ <c> ~~d~~ 1. \\' }).map((block) => 'text' in block && block.text))).toBe('*a* __b__ <c> ~~d~~ 1. \\');
  // Empty text still gives one run, not an empty array.
  expect(runs('')).toEqual([{ text: '' }]);
});

// The letters are weighed, not the first one: one Arabic letter before nine Latin ones stays
// left-to-right, while five against five counts as right-to-left. Digits alone don't.
test('direction goes by the letters', () => {
  const cases: [string, boolean][] = [
    ['سsomething', false],
    ['سلام على abcde', true],
    ['abcdeاحخدر', true],
    ['شكرا OK 123', true],
    ['123', false],
    ['שלום', true],
    ['Слово שלום есть', false],
  ];
  // The text stands on both sides so that a failure names the case.
  for (const [text, rtl] of cases) expect([text, isRtl(text)]).toEqual([text, rtl]);
  // The second argument overrules the letters.
  expect(isRtl('سلام', false)).toBe(false);
});

// The number after the slash tells the lists apart. The one below "d" is list 2, not a
// continuation of list 1, so "e" starts at 1, while the outer list goes on to 2.
test('inner lists count for themselves', () => {
  const markdown = '1. a\n   1. b\n   2. c\n2. d\n   1. e';
  const [list] = blocksOf({ markdown });
  const counts = countedItems(list as Parameters<typeof countedItems>[0]).map(({ text, count, list: own }) => `${text}${count}/${own}`);
  expect(counts).toEqual(['a1/0', 'b1/1', 'c2/1', 'd2/0', 'e1/2']);
});

// The heading is compared without its inline marks, so "The *plan*" equals "The plan".
test('a title is not shown twice', () => {
  const blocks = blocksOf({ markdown: '# The *plan*\n\ntext' });
  expect(withoutTitle(blocks, 'The plan')).toHaveLength(1);
  expect(withoutTitle(blocks, 'Another')).toHaveLength(2);
});

// PNG sizes are big-endian and BMP sizes little-endian. A BMP's negative height only means that
// its rows run from the top, so -30 reads as 30.
test('pictures are known by their bytes and fitted', () => {
  const png = Buffer.alloc(30);
  png.writeUInt32BE(0x89504e47);
  png.writeUInt32BE(1200, 16);
  png.writeUInt32BE(800, 20);
  const bmp = Buffer.alloc(30);
  bmp.write('BM');
  bmp.writeInt32LE(40, 18);
  bmp.writeInt32LE(-30, 22);
  const jpg = Buffer.from('ffd8ffe00004aaaaffc0001108012c0190030122000211010311', 'hex');
  expect(imageInfo(png)).toMatchObject({ type: 'png', width: 1200, height: 800 });
  expect(imageInfo(bmp)).toMatchObject({ width: 40, height: 30 });
  expect(imageInfo(jpg)).toMatchObject({ type: 'jpg', width: 400, height: 300 });
  // An unsupported type, a JPEG cut off before its size and an empty buffer give undefined instead
  // of an error.
  expect([Buffer.from('GIF89a1234'), jpg.subarray(0, 8), Buffer.alloc(0)].map(imageInfo)).toEqual([undefined, undefined, undefined]);
  const picture = { width: 1200, height: 800 };
  // Proportions hold throughout: 1200 × 800 is halved to fit 600, a wanted width of 300 gives 200,
  // and a height of 3000 cut to 800 takes the width from 300 to 80.
  expect(fit(picture, { maxWidth: 600, maxHeight: 800 })).toEqual({ width: 600, height: 400 });
  expect(fit(picture, { maxWidth: 600, width: 300 })).toEqual({ width: 300, height: 200 });
  expect(fit({ width: 300, height: 3000 }, { maxWidth: 600, maxHeight: 800 })).toEqual({ width: 80, height: 800 });
});

test('tables line numbers up and give room where it is needed', () => {
  const rows = [
    ['Item', 'Price', 'Code'],
    ['Chair', '€1,240.50', 'A1'],
    ['**Sum**', '-4 %', '–'],
  ];
  // The word "Price" in the header doesn't keep its column from counting as numbers, nor do a
  // currency or percent sign.
  expect(numberColumns(rows, true)).toEqual([false, true, false]);
  const measure = (text: string) => text.length;
  expect(columnWidths(rows, 60, measure)).toEqual([20, 20, 20]);
  // A text of 150 characters can't fit in 60, so it gets most of the room, but the two widths
  // still fill the total.
  const [short, long] = columnWidths([['a', 'word '.repeat(30)]], 60, measure);
  expect(long).toBeGreaterThan(short! * 5);
  expect(short! + long!).toBeCloseTo(60);
});

test('the pages lie for a table whose numbers would break, and a wider one is named', () => {
  const year = (amount: string) => [
    {
      type: 'table',
      header: true,
      rows: [
        ['Cost centre', ...Array(12).fill('Jan'), 'Total'],
        ['Rent', ...Array(13).fill(amount)],
      ],
    } as const,
  ];
  // Reduces each stretch of pages to its direction and its number of blocks.
  const liesIn = (blocks: object[]) => pagesFor(blocks as never).stretches.map(({ lies, blocks }) => `${lies ? 'lies' : 'stands'} ${blocks.length}`);
  const wide = year('17 900,51');
  expect(liesIn(year('17.90'))).toEqual(['stands 1']);
  // The pattern allows a single sentence, so no table is named as too wide even for landscape.
  expect(pagesFor(wide as never).note).toMatch(/^\. The pages are in landscape[^.]*$/);
  expect(liesIn([{ type: 'paragraph', text: 'See:' }, ...wide])).toEqual(['lies 2']);
  // In a long text only the table's own pages do, with its heading.
  const long = { type: 'paragraph', text: 'word '.repeat(600) };
  // The page break is counted in no stretch, since the change of direction already starts a new
  // page.
  expect(liesIn([long, { type: 'heading', level: 1, text: 'Costs' }, ...wide, { type: 'pagebreak' }, long])).toEqual(['stands 1', 'lies 2', 'stands 1']);
  expect(pagesFor(year('12,317,900.51') as never).note).toContain('break: table 1.');
  // Only spaces within a number become unbreakable; those before the currency and after the comma
  // may still break.
  expect(wholeNumbers('17 900 EUR, 5 100')).toBe('17\u00a0900 EUR, 5\u00a0100');
});

test('characters that no font has are named', () => expect(missingGlyphs('aШש語한पा✅ไ这ai\u0301')).toEqual(['ไ']));

// The same first sign changes family with its neighbour, because the second text holds a sign used
// only in Chinese.
test('signs that both share are drawn as Chinese in a Chinese text', () => {
  expect(familiesOf('直骨')).toEqual(['japanese', 'japanese']);
  expect(familiesOf('直这')).toEqual(['chinese', 'chinese']);
});

// In Markdown an unclosed script tag swallows everything to the end of the text, heading included.
test('loses nothing below a stray tag', () => {
  expect(blocksOf({ markdown: '<script>x\n# Facts\n\nAll **of** them' })).toEqual([
    { type: 'paragraph', text: '<script>x' },
    { type: 'heading', level: 1, text: 'Facts' },
    { type: 'paragraph', text: 'All **of** them' },
  ]);
});

// Inside a formula, asterisks, underscores and backslashes are kept. Dollar signs before prices
// open no formula, so the bold marks go, and the escaped brackets around "net" become plain ones.
test.each([
  ['$a*b_1*c$ \\(x_1 \\, y\\)', '$a*b_1*c$ \\(x_1 \\, y\\)'],
  ['**$5** to **$6** \\(net\\)', '$5 to $6 (net)'],
])('formulas stand as they were typed, prices are words: %s', (text, words) => {
  expect(plain(text)).toBe(words);
});
