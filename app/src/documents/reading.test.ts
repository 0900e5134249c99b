/*
 * Checks reading, previewing and text extraction of documents from end to end, mostly on files
 * that the tests make themselves. A test writes its file into the project folder, through the
 * program's own writers, a library or raw bytes, then reads it back and compares the text or
 * records. Files from the program's own writers thus test writing and reading together, while
 * pdfkit, JSZip and hand-made bytes stand for files from elsewhere. The folder is shared by the
 * whole suite, so some names are written again by later tests.
 */
import { once } from 'node:events';
import { readFileSync, truncateSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import jpeg from 'jpeg-js';
import JSZip from 'jszip';
import PDFDocument from 'pdfkit';
import { expect, test } from 'vitest';
import { extract } from './extract-text';
import { faceOf, fontBytes } from './fonts';
import { imageInfo } from './images';
import { createPdf } from './pdf';
import { readPage, withPdf } from './pdf-text';
import { readyPhoto } from './photos';
import { documentPreview } from './preview';
import { presentationPreview } from './preview-slides';
import { readDocument } from './read';
import { createXlsx } from './sheets';
import { createPptx } from './simple-slides';
import { openTable } from './tables-library';
import { testProject } from './testing/project';
import { createDocx } from './word';

/**
 * As the tests use them, put writes a file into the project and returns its path, and at gives the
 * path for a name. Without content put makes an empty file.
 */
const { at, put } = testProject();
/**
 * One picture serves several tests: stretched over a page it plays a scan, and its exact bytes are
 * expected back in the slide preview.
 */
const PICTURE = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==', 'base64');

test.each([
  [{}, 'Showing characters 1-20000 of 25000. More: call again with from=20001.'],
  [{ from: 24999, count: 'x' }, 'Showing characters 24999-25000 of 25000.'],
  [{ from: -3, count: 2.9 }, 'Showing characters 1-2 of 25000. More: call again with from=3.'],
  [{ from: 30000 }, 'Only 25000 characters; nothing from 30000.'],
])('a long text comes in windows: %j', async (options, note) => {
  // The reply is a header line, a blank line and then the text, so the second part is skipped. The
  // long text has no line breaks, which keeps the window in one piece.
  const [first, , text] = (await readDocument(put('long.txt', '0123456789'.repeat(2500)), options)).split('\n');
  expect(first).toBe(`Text file, 25000 characters. ${note}`);
  if (note.startsWith('Showing characters 24999')) expect(text).toBe('89');
});

test('tables keep a row on its line', async () => {
  // The byte order mark and the blank line must vanish, leaving two rows. The semicolon has to win
  // as delimiter, or 1,5 would fall into two cells.
  put('t.csv', '\ufeffa;b\n\n"x|y\nz";1,5\n');
  expect(await readDocument(at('t.csv'))).toBe('CSV file, delimiter ";".\n\nSheet "t.csv": Showing rows 1-2 of 2.\n1: | a | b |\n2: | x\\|y z | 1,5 |');
  // These bytes are not valid UTF-8, so the reader has to fall back to a Windows code page, where
  // the byte 80 is the euro sign.
  expect(await readDocument(put('old.csv', Buffer.from('Gr\xf6\xdfe;Preis \x80\n', 'latin1')))).toContain('| Größe | Preis € |');
  expect(await readDocument(put('empty.csv'))).toContain('Sheet "empty.csv": No rows.');
  await createXlsx(at('t.xlsx'), { sheets: [{ name: 'One', rows: [['a', { date: '2026-01-31' }]] }] });
  expect(await readDocument(at('t.xlsx'), { sheet: 'One' })).toContain('1: | a | 2026-01-31 |');
  // The lookup is exact, and the error lists the names that do exist so that the caller can ask
  // again.
  await expect(readDocument(at('t.xlsx'), { sheet: 'two' })).rejects.toThrow('No sheet named "two". Sheets: One');
});

/**
 * Keeps only the numbered rows of a reply, without headers and remarks. A hidden row is printed as
 * "3 (hidden):" and would not match.
 */
const linesOf = async (file: string) => (await readDocument(file)).split('\n').filter((line) => /^\d+: /.test(line));

test.each<[string, string | Buffer, string[]]>([
  ['tabs.xls', 'Betrag\tPLZ\n12.500,00\t01067\n', ['1: | Betrag | PLZ |', '2: | 12.500,00 | 01067 |']],
  [
    'page.xls',
    '<html><table><tr><th rowspan=2>A<th>05/03/2026</tr><tr><td>12,50&nbsp;&euro;<td>1.20</table></html>',
    ['1: | A | 05/03/2026 |  |', '2: |  | 12,50 € | 1.20 |'],
  ],
  ['shop.xls', '<table><tr><td><s>99,00</s> 89,00<td>1.250<sup>3</sup><td>10 m<sup>2</sup></table>', ['1: | ⟦struck through: 99,00⟧ 89,00 | 1.250³ | 10 m2 |']],
  ['burger.csv', 'item,price\n"Big" burger,5\n"a,b",2\n', ['1: | item | price |', '2: | "Big" burger | 5 |', '3: | a,b | 2 |']],
  ['one.csv', 'Betrag\n12,50\n13,20\n', ['1: | Betrag |', '2: | 12,50 |', '3: | 13,20 |']],
  ['excel.csv', 'sep=;\r\na;1,5\r\n', ['1: | a | 1,5 |']],
  // "Дата;Сумма / Аренда офиса;5" and "品名,価格 / りんご,120" as Windows programs write them there.
  ['ru.csv', Buffer.from('c4e0f2e03bd1f3ecece00ac0f0e5ede4e020eef4e8f1e03b350a', 'hex'), ['1: | Дата | Сумма |', '2: | Аренда офиса | 5 |']],
  ['ja.csv', Buffer.from('956996bc2c89bf8a690a82e882f182b22c3132300a', 'hex'), ['1: | 品名 | 価格 |', '2: | りんご | 120 |']],
])('%s reads as it stands', async (name, content, lines) => expect(await linesOf(put(name, content))).toEqual(lines));

test('older workbooks keep the words in cells meant for dates, their addresses and links, as the preview does', async () => {
  const { default: xlsx } = await import('@e965/xlsx');
  // Starting at B2 leaves row 1 and column A empty, and both must appear in the output, or the
  // addresses of the cells would shift. The number 46027 is the day 2026-01-05, and 1.6875 days
  // are 40.5 hours, shown as 40:30.
  const sheet = xlsx.utils.sheet_add_aoa(
    {},
    [
      ['Paid on', 'Hours'],
      [46_027, 1.6875],
      ['sick', null],
    ],
    { origin: 'B2' },
  );
  // The date format is set on the words Paid on and sick as well, which must come through as
  // words.
  for (const address of ['B2', 'B3', 'B4']) sheet[address].z = 'yyyy-mm-dd';
  sheet.C3.z = '[h]:mm';
  const book = xlsx.utils.book_new();
  xlsx.utils.book_append_sheet(book, sheet, 'Pay');
  const file = put('pay.xls', xlsx.write(book, { type: 'buffer', bookType: 'xls' }));
  expect(await linesOf(file)).toEqual(['1: |  |  |  |', '2: |  | Paid on | Hours |', '3: |  | 2026-01-05 | 40:30 |', '4: |  | sick |  |']);
  // The same file goes through the other path, where cells come from shown and not from text; both
  // must give the same values.
  expect(await documentPreview(file)).toMatchObject({
    sheets: [
      {
        rows: [
          ['', '', ''],
          ['', 'Paid on', 'Hours'],
          ['', '2026-01-05', '40:30'],
          ['', 'sick', ''],
        ],
      },
    ],
  });
});

test('amounts keep their currencies for a computation only in a column that holds several', async () => {
  const rows = [
    [5, 5],
    [7.5, 6],
  ];
  // Column A mixes euros and dollars, so its amounts turn into texts with their currency. Column B
  // holds euros only and stays numeric, ready for sums.
  await createXlsx(at('money.xlsx'), { sheets: [{ header: false, rows, numberFormats: { 'A1:B1': '0.00 "€"', A2: '[$$-409]0.00', B2: '0.00 "€"' } }] });
  const { cells } = await openTable(readFileSync(at('money.xlsx')), 'money.xlsx');
  expect(cells.map(({ row }) => row)).toEqual([
    ['5 €', 5],
    ['7.5 $', 6],
  ]);
});

test('older workbooks tell which words of a cell are struck through or raised, however long their texts are', async () => {
  // In 16-bit characters these 45 texts exceed 10,000 bytes, while one record of an .xls file
  // holds at most 8224. They must therefore run on into a further record, and the formatting has
  // to stay with the right letters across that border.
  const lines = await linesOf(fileURLToPath(new URL('./testing/prices.xls', import.meta.url)));
  expect(lines).toEqual(Array.from({ length: 45 }, (_, row) => `${row + 1}: | Rope ${row} ${'ş'.repeat(100)} ⟦struck through: ${row + 9} EUR⟧ ${row}² |`));
});

test('protected files are called protected', async () => {
  // This is no complete encrypted file, just eight leading bytes and the name EncryptedPackage in
  // UTF-16, so protection has to be recognised from those alone.
  const locked = Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.from('EncryptedPackage', 'utf16le')]);
  for (const name of ['a.docx', 'a.xlsx', 'a.pptx']) {
    await expect(readDocument(put(name, locked))).rejects.toThrow('is protected by a password.');
    await expect(documentPreview(at(name))).rejects.toThrow('is protected by a password.');
  }
});

/** A PDF with these words at their places, and with a picture over each page of `scans`. */
async function placed(words: [text: string, x: number, y: number, size?: number][], scans = 0): Promise<Buffer> {
  // With no margin and no line breaking, each text stays exactly where it is put and never wraps.
  // Places are in points from the top left corner.
  const doc = new PDFDocument({ margin: 0 });
  for (const [text, x, y, size = 12] of words) doc.fontSize(size).text(text, x, y, { lineBreak: false });
  // Each scan gets a page of its own after the one with the words, so one scan makes a file of two
  // pages.
  for (let page = 0; page < scans; page++) doc.addPage().image(PICTURE, 0, 0, { width: doc.page.width, height: doc.page.height });
  const { collected } = await import('./pdf');
  return Buffer.from(await collected(doc));
}

test('an empty cell of a table in a PDF stays visible', async () => {
  const rows = [
    ['Day', 'Text', 'Debit', 'Credit'],
    ['1 May', 'Rent', '800.00', ''],
    ['2 May', 'Salary', '', '1,900.00'],
    ['3 May', 'Refund', '', '12.50'],
  ];
  const words = rows.flatMap((row, line) =>
    row.flatMap((text, column): [string, number, number][] => (text ? [[text, 50 + column * 110, 100 + line * 20]] : [])),
  );
  const table = rows.map((row) => `| ${row.join(' | ')} |`).join('\n');
  expect(await readDocument(put('statement.pdf', await placed(words)))).toContain(table);
  // Some programs write a table column by column.
  const byColumn = words.toSorted((a, b) => a[1] - b[1]);
  expect(await readDocument(put('columns.pdf', await placed(byColumn)))).toContain(table);
});

test('a table in a PDF keeps its columns beside a text, with a head that touches only long figures, and with raised digits', async () => {
  // New begins at 220 but 5.00 and 7.10 only at 250; the long 1250.00, from 230, is what joins the
  // head to its column. The small 2 starts where that figure ends, 43.4 points further on, and one
  // point higher, so it must be read as ². The remarks at x 350 lie between the table's lines and
  // must not be mixed into its rows.
  const file = await placed([
    ['Item', 50, 100],
    ['Old', 150, 100],
    ['New', 220, 100],
    ['Screw', 50, 120],
    ['12.50', 150, 120],
    ['5.00', 250, 120],
    ['Nail', 50, 140],
    ['1250.00', 230, 140],
    ['2', 230 + 43.4, 139, 6],
    ['Rope', 50, 160],
    ['7.10', 250, 160],
    // Its lines stand between those of the table.
    ['Prices without tax,', 350, 111, 9],
    ['from 500 pieces', 350, 131, 9],
    ['less 3 percent', 350, 151, 9],
  ]);
  const table = ['| Item | Old | New |', '| Screw | 12.50 | 5.00 |', '| Nail |  | 1250.00² |', '| Rope |  | 7.10 |'].join('\n');
  expect(await readDocument(put('prices.pdf', file))).toContain(table);
});

test('a centred head in a PDF stands above its figures, also where that of the words does not', async () => {
  // Total at 360 lies above 3750.00, which starts at 350, but Item at 120 stands far right of
  // Advice at 50. The words therefore get a column with an empty head, and Item a column with
  // nothing below it.
  const rows: [string, number][][] = [
    [
      ['Item', 120],
      ['Count', 190],
      ['Off', 290],
      ['Total', 360],
    ],
    [
      ['Advice', 50],
      ['3', 235],
      ['3750.00', 350],
    ],
    [
      ['Travel', 50],
      ['1', 235],
      ['5%', 320],
      ['76.00', 360],
    ],
  ];
  const file = await placed(rows.flatMap((row, line) => row.map(([text, x]): [string, number, number] => [text, x, 100 + line * 20])));
  const table = ['|  | Item | Count | Off | Total |', '| Advice |  | 3 |  | 3750.00 |', '| Travel |  | 1 | 5% | 76.00 |'].join('\n');
  expect(await readDocument(put('centred.pdf', file))).toContain(table);
});

test('tables that follow each other in a PDF have columns of their own', async () => {
  // The second table follows at the same line spacing, so only its new head marks the border. Its
  // columns start at 90, 170 and 250 and not at 130 and 210; one grid for both tables would tear
  // the cells apart.
  const rows: [number, string][][] = [
    [50, 130, 210].map((x, index) => [x, ['Day', 'In', 'Out'][index]!]),
    [
      [50, '1 May'],
      [130, '5.00'],
    ],
    [
      [50, '2 May'],
      [210, '3.00'],
    ],
    [50, 90, 170, 250].map((x, index) => [x, ['Day', 'Voucher', 'In', 'Out'][index]!]),
    [
      [50, '3 M'],
      [90, '77'],
      [250, '12.00'],
    ],
    [
      [50, '4 M'],
      [90, '78'],
      [170, '20.00'],
    ],
  ];
  const file = await placed(rows.flatMap((row, line) => row.map(([x, text]): [string, number, number] => [text, x, 100 + line * 20])));
  const lines = [
    '| Day | In | Out |',
    '| 1 May | 5.00 |  |',
    '| 2 May |  | 3.00 |',
    '| Day | Voucher | In | Out |',
    '| 3 M | 77 |  | 12.00 |',
    '| 4 M | 78 | 20.00 |  |',
  ];
  expect(await readDocument(put('two.pdf', file))).toContain(lines.join('\n'));
});

test('a scanned page among others is told from a read one, also with a stamp or a link on it', async () => {
  // Page 1 has words and page 2 only a picture, so the note about missing text stands at that
  // page. The remark for the whole reply appears only when no page of the window has words.
  const mixed = await readDocument(put('mixed.pdf', await placed([['Cover', 50, 50]], 1)));
  expect(mixed).toMatch(/Cover\n\n\[Page 2\]\n⟦no selectable text: .* OCR⟧$/);
  const doc = new PDFDocument();
  // The link adds an address to the page's text but no words, so the page must still count as
  // scanned.
  doc.image(PICTURE, 0, 0, { width: doc.page.width, height: doc.page.height }).link(0, 0, 9, 9, 'https://example.com/');
  const { collected } = await import('./pdf');
  const scan = await readDocument(put('scan.pdf', Buffer.from(await collected(doc))));
  expect(scan).toMatch(/⟦link: https:\/\/example.com\/⟧\n\nThese pages have no selectable text/);
});

test('files that are no documents, too large or damaged are refused', async () => {
  await expect(readDocument(put('x.dat', 'a\0b'))).rejects.toThrow('x.dat is not a document these tools can read');
  // The same bytes that are refused as .dat are read as .log, because a known text extension skips
  // the check for zero bytes.
  expect(await readDocument(put('x.log', 'a\0b'))).toContain('a\0b');
  await expect(readDocument(put('no.pdf', '%PDF-1.4\n'))).rejects.toThrow('This PDF is damaged: it cannot be read.');
  // Truncating an empty file to a greater length fills it up with zeros, which gives 61 MB without
  // writing them from here. Its content is no PDF, but the size must be refused first.
  truncateSync(put('big.pdf'), 61 * 1024 * 1024);
  await expect(readDocument(at('big.pdf'))).rejects.toThrow('big.pdf is 61 MB; the document tools read files up to 60 MB.');
  for (const [name, label] of [
    ['a.docx', 'Word document'],
    ['a.xlsx', 'workbook'],
    ['a.pptx', 'presentation'],
  ] as const)
    await expect(readDocument(put(name, 'nonsense'))).rejects.toThrow(`This ${label} is damaged or not an Office file.`);
});

/** A package that unpacks to `size` bytes and says that it is `told` for each of its parts. */
async function bomb(parts: number, size: number, told: number): Promise<Buffer> {
  const zip = new JSZip();
  for (let part = 0; part < parts; part++) zip.file(`word/part${part}.xml`, Buffer.alloc(size));
  const bytes = await zip.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' });
  // Each entry in a ZIP's central directory begins with this signature and holds the unpacked size
  // as four bytes at offset 24. Overwriting them changes what the archive claims and leaves its
  // data alone.
  for (let from = bytes.indexOf('PK\x01\x02'); from >= 0; from = bytes.indexOf('PK\x01\x02', from + 4)) bytes.writeUInt32LE(told, from + 24);
  return bytes;
}
test('small files that unpack to huge ones are refused before a library opens them', async () => {
  // The first archive claims ten parts of 45,000,000 bytes, 450 million in total, though each
  // really holds 10, so its refusal rests on the claim. The second claims 100 bytes and unpacks to
  // a million, so claims must also be checked against what comes out.
  const [honest, lying] = [await bomb(10, 10, 45_000_000), await bomb(1, 1_000_000, 100)];
  for (const name of ['b.docx', 'b.xlsx', 'b.ods']) {
    await expect(readDocument(put(name, honest))).rejects.toThrow('expands to more than 400 MB.');
    await expect(readDocument(put(name, lying))).rejects.toThrow('is damaged or not an Office file.');
    // The preview has the tighter limit, so the same archive is refused with 150 MB in the
    // message.
    await expect(documentPreview(put(name, honest))).rejects.toThrow('expands to more than 150 MB.');
  }
});

test('a PDF holds its text, pages and scripts, and reads in order', async () => {
  const markdown = 'Körper *kursiv*\n\nПривет 日本語\n\n<!-- pagebreak -->\n\n- a\n- b\n\n| x | y |\n|---|---|\n| 1 | 2 |';
  // The page break counts as a block: two paragraphs, the break, the list and the table make five.
  // The title is not counted.
  expect(await createPdf(at('a.pdf'), { title: 'Title', markdown })).toBe('5 block(s), 2 page(s)');
  const text = await readDocument(at('a.pdf'));
  expect(text).toMatch(/^PDF, 2 page\(s\)\. Showing pages 1-2 of 2\.\n\n\[Page 1\]\nTitle\nKörper\s+kursiv\nПривет/);
  expect(text.slice(text.indexOf('[Page 2]'))).toMatch(/•\s+a\n•\s+b\nx\s+y\n1\s+2\n2$/);
  // Missing characters do not stop the writing; the result names them, each one separately.
  expect(await createPdf(at('a.pdf'), { text: 'ไทย' })).toContain('No font here has these characters, so they show as boxes: ไ ท ย');
  await expect(createPdf(at('no.pdf'), { blocks: [{ type: 'image', path: put('x.gif', 'GIF89a\x01\x00\x01\x00aa') }] })).rejects.toThrow(
    'PDF images must be PNG or JPEG.',
  );
});

test('no text of a long table row is lost, and words are cut only when nothing else helps', async () => {
  // One cell with 3000 words cannot fit on a page, so its row has to be split over several.
  const words = Array.from({ length: 3000 }, (_, index) => `w${index}`);
  await createPdf(at('row.pdf'), {
    blocks: [
      {
        type: 'table',
        rows: [
          ['Head', 'b'],
          ['x', words.join(' ')],
        ],
      },
      { text: 'M'.repeat(100) },
    ],
  });
  await withPdf(readFileSync(at('row.pdf')), async (pdf) => {
    const pages = await Promise.all(Array.from({ length: pdf.numPages }, async (_, page) => (await readPage(pdf, page + 1)).words));
    // Joining with a blank keeps the last word of a page apart from the first of the next.
    const found = pages.join(' ');
    // The word borders matter: without them w1 would be found inside w10 and its loss would go
    // unnoticed.
    expect(words.filter((word) => !new RegExp(`\\b${word}\\b`).test(found))).toEqual([]);
    // The table's head must be repeated on each page that the row reaches.
    expect(pages.filter((text) => text.includes('Head'))).toHaveLength(pdf.numPages);
    // A hundred M are wider than a line and offer no place to break, so they must be cut, but none
    // may get lost.
    expect(found.replace(/[^M]/g, '')).toHaveLength(100);
  });
});

test('links keep their addresses', async () => {
  const markdown = 'Read [our terms](https://example.com/terms?a=1&b=2) or write to me@example.com.';
  await createPdf(at('links.pdf'), { markdown });
  await createDocx(at('links.docx'), { markdown });
  // In a PDF the address follows the line that holds the link, while the Word text has it directly
  // after the linked words. The mail address is plain text and gets no mark.
  expect(await readDocument(at('links.pdf'))).toContain('Read our terms or write to me@example.com.\n⟦link: https://example.com/terms?a=1&b=2⟧');
  expect(await readDocument(at('links.docx'))).toContain('Read our terms⟦link: https://example.com/terms?a=1&b=2⟧ or write to me@example.com.');
});

test('right-to-left text stands at the right edge in reading order', async () => {
  await createPdf(at('rtl.pdf'), { text: 'شركة (قديمة) Acme 12' });
  const items = await withPdf(readFileSync(at('rtl.pdf')), async (pdf) => (await (await pdf.getPage(1)).getTextContent()).items);
  // Entry 4 of an item's transform is its x position, so adding the width gives its right edge.
  const placed = items.flatMap((item) =>
    'str' in item && item.str.trim() ? [{ text: item.str.trim(), left: item.transform[4], right: item.transform[4] + item.width }] : [],
  );
  // An A4 page is 595.28 points wide and the margin is 56, so the text furthest right has to end
  // at 539.28, give or take a point.
  expect(Math.abs(Math.max(...placed.map(({ right }) => right)) - (595.28 - 56))).toBeLessThan(1);
  const of = (text: string) => placed.find((item) => item.text.includes(text))!;
  // Acme comes later in the sentence, so in right-to-left reading it has to stand further left.
  expect(of('Acme').left).toBeLessThan(of('شركة').left);
});

test('Arabic is read as it is written from files that join letters and keep brackets as they are meant', async () => {
  // The expected lines are in the order of writing, not of display, so a reader that returned
  // letters or brackets as they lie on the page would fail.
  const lines = ['السلام عليكم خلال الأيام', 'الإيجار (السنوي) لا يزيد'];
  const doc = new PDFDocument();
  doc.font(fontBytes(faceOf('arabic', {})));
  for (const line of lines) doc.text(line, { features: [] });
  const pieces: Buffer[] = [];
  doc.on('data', (piece: Buffer) => pieces.push(piece));
  // The wait for the end is set up before doc.end is called, so the event cannot pass unnoticed.
  const ended = once(doc, 'end');
  doc.end();
  await ended;
  const read = await readDocument(put('joined.pdf', Buffer.concat(pieces)));
  for (const line of lines) expect(read).toContain(line);
});

test('a list of foreign names stands on the side of the text before it', async () => {
  const markdown = 'نحتاج إلى الأجهزة التالية:\n\n- HP LaserJet\n- Microsoft 365\n\nPlease confirm:\n\n- delivery';
  await createPdf(at('names.pdf'), { title: 'طلب عرض سعر للمكتب الجديد في الرياض', markdown });
  const items = await withPdf(readFileSync(at('names.pdf')), async (pdf) => (await (await pdf.getPage(1)).getTextContent()).items);
  // A bullet beyond 300 points lies in the right half of the page. The Latin names follow an
  // Arabic sentence and so belong on the right, and the item after the English sentence on the
  // left.
  const bullets = items.flatMap((item) => ('str' in item && item.str === '•' ? [item.transform[4] > 300] : []));
  expect(bullets).toEqual([true, true, false]);
});

test('right-to-left text reads back in the order it was written in', async () => {
  // Each line mixes what runs in opposite directions: brackets, a mail address, a phone number, a
  // percentage, Latin names, or Arabic within an English sentence. The comparison is exact, so one
  // swapped part makes it fail.
  const lines = [
    'تقرير المبيعات (السنوي)',
    'الكتابة إلى info@example.com أو الاتصال على +966 50 123 4567',
    'ارتفعت المبيعات بنسبة 24% في Acme Corp Ltd عام 2025',
    'The words سلام عليكم mean peace',
    'שלום עולם (יפה)',
  ];
  await createPdf(at('order.pdf'), { text: lines.join('\n\n') });
  const read = await readDocument(at('order.pdf'));
  for (const line of lines) expect(read).toContain(line);
});

test('numbers of any length stand clear of their items', async () => {
  // Starting at 98 takes the list from two digits to three, and 100 needs more room than 99.
  await createPdf(at('list.pdf'), { blocks: [{ type: 'list', ordered: true, start: 98, items: ['Ant', 'Bee', 'Cat'] }] });
  // Figures that touch or cover each other are read as one word or as two lines.
  expect(await readDocument(at('list.pdf'))).toMatch(/98\. +Ant *\n99\. +Bee *\n100\. +Cat/);
});

test('pictures are found by names with blanks, however they are written', async () => {
  put('team photo (1).png', PICTURE);
  // The four spellings are plain, percent-encoded, in angle brackets and with a title behind the
  // name; each has to lead to the same file.
  for (const name of ['team photo (1).png', 'team%20photo%20(1).png', '<team photo (1).png>', 'team photo (1).png "Us"'])
    expect(await createPdf(at('picture.pdf'), { markdown: `![x](${name})` })).toBe('1 block(s), 1 page(s)');
  // Each round overwrites picture.pdf, so this looks at the last spelling only.
  const pictures = readFileSync(at('picture.pdf'), 'latin1').match(/\/Subtype \/Image/g);
  expect(pictures?.length).toBeGreaterThan(0);
});

test('a photo taken upright stands upright', () => {
  // Four bytes per pixel, all 255, make a white picture with full opacity. The loop then blackens
  // the left 16 of 32 columns and leaves the fourth byte, the opacity, as it is.
  const pixels = Buffer.alloc(32 * 16 * 4, 255);
  for (let pixel = 0; pixel < 32 * 16; pixel++) if (pixel % 32 < 16) pixels.fill(0, pixel * 4, pixel * 4 + 3);
  const { data } = jpeg.encode({ data: pixels, width: 32, height: 16 }, 95);
  // The camera's note: turn by 90 degrees to the right.
  const note = Buffer.from('ffe1002245786966000049492a00080000000100120103000100000006000000000000000000'.slice(0, 72), 'hex');
  // The note has to stand directly behind the two bytes that open a JPEG, so the data is split
  // there.
  const photo = readyPhoto({ ...imageInfo(data)!, data: Buffer.concat([data.subarray(0, 2), note, data.subarray(2)]) });
  const shown = jpeg.decode(photo.data);
  // Both the reported size and the decoded pixels must have changed from 32 by 16 to 16 by 32; a
  // photo that was only relabelled would fail.
  expect([photo.width, photo.height, shown.width, shown.height]).toEqual([16, 32, 16, 32]);
  // What was on the left, black, is now on top.
  expect([shown.data[0]! < 40, shown.data[(31 * 16 + 8) * 4]! > 215]).toEqual([true, true]);
});

test('attached documents give their text or say why not', async () => {
  await createDocx(at('a.docx'), { markdown: '# One\n\ntwo' });
  expect(await extract('a.docx', readFileSync(at('a.docx')))).toBe('# One\ntwo');
  await createPdf(at('b.pdf'), { text: 'Hello' });
  // The name is in capitals, so the extension has to be recognised whatever its case.
  expect(await extract('B.PDF', readFileSync(at('b.pdf')))).toBe('[Page 1]\nHello');
  const blank = new PDFDocument({ bufferPages: true });
  // A new pdfkit document already has its first page, so these 200 make 201, one more than
  // allowed.
  for (let page = 1; page < 201; page++) blank.addPage();
  const { collected } = await import('./pdf');
  const pages = await collected(blank);
  // Each input breaks a different rule, and the sentence is what the user gets to see. The text
  // with a zero byte is refused as no text, and one with only blanks counts as empty.
  const cases: [string, Uint8Array, string][] = [
    ['a.rtf', Buffer.from('x'), 'Use PDF, DOC, DOCX, Markdown, text, CSV, JSON or HTML.'],
    ['a.pdf', Buffer.alloc(0), 'Documents must be nonempty and no larger than 20 MiB.'],
    ['a.pdf', pages, 'Attach a PDF with 200 pages or fewer, or split it into sections.'],
    ['a.txt', Buffer.from('a\0'), 'This does not appear to be a UTF-8 text document.'],
    ['a.txt', Buffer.from(' \n'), 'No readable text was found in this document.'],
    ['a.txt', Buffer.alloc(180_001, 'a'), 'This document is too long. Attach a smaller section.'],
  ];
  for (const [name, bytes, sentence] of cases) await expect(extract(name, bytes)).rejects.toThrow(sentence);
});

test('the window gets records it can draw', async () => {
  // A text file has no kind of preview, which gives undefined and not an error.
  expect(await documentPreview(put('a.txt'))).toBeUndefined();
  // 13 MB is above the 12 MB for office files, and the size decides before the empty content is
  // looked at.
  truncateSync(put('big.docx'), 13 * 1024 * 1024);
  expect(await documentPreview(at('big.docx'))).toEqual({ kind: 'too-large' });
  // Each line has 99 times x and a comma plus a last x, which makes 100 columns. The totals must
  // tell the full size, 600 by 100, although only 500 rows of 60 cells are sent.
  expect(await documentPreview(put('wide.csv', `${'x,'.repeat(99)}x\n`.repeat(600)))).toMatchObject({
    kind: 'sheet',
    sheets: [{ name: 'wide.csv', totalRows: 600, totalColumns: 100, rows: { length: 500, 0: { length: 60 } } }],
  });
  await createXlsx(at('p.xlsx'), {
    sheets: [
      {
        name: 'ش',
        rows: [
          ['مبلغ', 'x'],
          [{ date: '2026-01-31' }, '=1200*2'],
        ],
        numberFormats: { B: '#,##0.00' },
      },
    ],
  });
  // The formula has to arrive as its result in the column's number format: 1200*2 becomes
  // 2,400.00. The Arabic sheet must also be marked as running from right to left.
  expect(await documentPreview(at('p.xlsx'))).toMatchObject({
    sheets: [
      {
        rtl: true,
        rows: [
          ['مبلغ', 'x'],
          ['2026-01-31', '2,400.00'],
        ],
      },
    ],
  });
});

test('slides are shown as text and pictures, and odd packages not at all', async () => {
  put('dot.png', PICTURE);
  await createPptx(at('s.pptx'), { slides: [{ title: 'One', bullets: ['مرحبا'], image: 'dot.png' }, { title: 'Two' }] });
  const bytes = readFileSync(at('s.pptx'));
  const { slides } = await presentationPreview(bytes);
  // Direction is settled for the slide and not for each text: One is Latin but runs from right to
  // left beside an Arabic bullet, while Two stays on auto.
  expect(slides.map(({ number, blocks }) => [number, ...blocks.map((block) => (block.type === 'text' ? `${block.text}:${block.dir}` : block.url))])).toEqual([
    [1, 'One:rtl', 'مرحبا:rtl', `data:image/png;base64,${PICTURE.toString('base64')}`],
    [2, 'Two:auto'],
  ]);
  // Targets inside a package may be relative or start at its root. The rewrite turns ../media/
  // into /ppt/media/ and slides/ into /ppt/slides/, and the slides must come out the same.
  const absolute = await JSZip.loadAsync(bytes);
  for (const name of ['ppt/_rels/presentation.xml.rels', 'ppt/slides/_rels/slide1.xml.rels']) {
    const text = await absolute.file(name)!.async('string');
    absolute.file(name, text.replace(/Target="(?:\.\.\/)?(?=media|slide)/g, 'Target="/ppt/'));
  }
  expect((await presentationPreview(await absolute.generateAsync({ type: 'uint8array' }))).slides).toEqual(slides);
  // In turn: a document type declaration, a relationship with the Id rId1 added, a target with
  // escaped blanks, a presentation that lists no slides, and a part with a colon in its name.
  const odd: [string, (text: string) => string][] = [
    ['ppt/slides/slide1.xml', (text) => text.replace('<p:sld', '<!DOCTYPE x><p:sld')],
    ['ppt/slides/_rels/slide1.xml.rels', (text) => text.replace('</Relationships>', '<Relationship Id="rId1" Type="x" Target="a"/></Relationships>')],
    ['ppt/slides/_rels/slide1.xml.rels', (text) => text.replace(/Target="[^"]+"/, 'Target="a%20b.png"')],
    ['ppt/presentation.xml', (text) => text.replace(/<p:sldId .*?\/>/g, '')],
    ['a:b.xml', () => ''],
  ];
  for (const [name, change] of odd) {
    // The package is loaded afresh for each case, so it holds one oddity at a time and a refusal
    // can be traced to it.
    const zip = await JSZip.loadAsync(bytes);
    // The part with the colon does not exist yet, so its change gets an empty string and the part
    // is added.
    zip.file(name, change((await zip.file(name)?.async('string')) ?? ''));
    await expect(presentationPreview(await zip.generateAsync({ type: 'uint8array' }))).rejects.toThrow('This presentation is invalid, unsafe, or too large');
  }
});
