/** Reads any document as text for the agent, one window at a time. */
import { readFileSync, statSync } from 'node:fs';
import { basename, extname } from 'node:path';
import { readDelimited } from './delimited';
import { contentLines, openPptx, PRESENTATION, slideText } from './office/presentation';
import { slideRemarks } from './office/remarks';
import { DocError } from './paths';
import { type PageText, pageTexts, readPage, withPdf } from './pdf-text';
import type { WorkbookSheet } from './sheet-grid';
import { textIn } from './text-encoding';
import { docToText, docxToText } from './word-text';
import { openWorkbook } from './workbooks';

const MB = 1024 * 1024;
const MAX_FILE = 60 * MB;
const MAX_REPLY = 100_000;
const CHECKED_HEAD = 8192;
/**
 * The keys are the units that windowOf counts in, and its notes print them with an s added, as in
 * "pages 1-10". A unit needs an entry both here and in LIMITS.
 */
export const DEFAULTS = { page: 10, row: 200, slide: 20, character: 20_000 };
export const LIMITS = { page: 100, row: 5000, slide: 200, character: 100_000 };
const TEXT = new Set('.txt .md .markdown .json .log .yaml .yml .xml .html .htm .ini .toml'.split(' '));

/**
 * The fields are unknown because they are taken as the caller sent them: windowOf turns from and
 * count into numbers, and pickSheet compares sheet with the names.
 */
export interface ReadOptions {
  from?: unknown;
  count?: unknown;
  sheet?: unknown;
}

/**
 * Start and end count from 1 and both belong to the window. With 25000 characters, from=-3 and
 * count=2.9 give 1-2 and a hint to go on at 3. Past the end, start stays above end, which numbered
 * and slice turn into nothing.
 */
function windowOf(total: number, { from, count }: ReadOptions, unit: keyof typeof DEFAULTS): { start: number; end: number; note: string } {
  // Text that is no number becomes NaN, and NaN and 0 both fall back to 1; a negative number is
  // lifted to 1.
  const start = Math.max(1, Math.trunc(Number(from)) || 1);
  // A count of 0 or one that is no number takes the default of its unit, while a negative count
  // gives a single item.
  const size = Math.min(LIMITS[unit], Math.max(1, Math.trunc(Number(count)) || DEFAULTS[unit]));
  const end = Math.min(total, start + size - 1);
  const more = end < total ? ` More: call again with from=${end + 1}.` : '';
  let note = `Showing ${unit}s ${start}-${end} of ${total}.${more}`;
  // The empty case must be tested first: start is at least 1, so a total of 0 would also pass the
  // test below.
  if (total === 0) note = `No ${unit}s.`;
  else if (start > total) note = `Only ${total} ${unit}s; nothing from ${start}.`;
  return { start, end, note };
}

function readChars(label: string, text: string, options: ReadOptions): string {
  const { start, end, note } = windowOf(text.length, options, 'character');
  // Only the start is shifted by one, because slice counts from 0 and leaves out its end: the
  // window 24999-25000 becomes slice(24998, 25000).
  return `${label}, ${text.length} characters. ${note}\n\n${text.slice(start - 1, end)}`;
}

/**
 * For a window past the end, such as start 30 and end 10, the length would be -19; the maximum
 * makes it an empty list.
 */
const numbered = ({ start, end }: { start: number; end: number }): number[] =>
  Array.from({ length: Math.max(0, end - start + 1) }, (_, index) => start + index);

async function readPdf(bytes: Buffer, options: ReadOptions): Promise<string> {
  return withPdf(bytes, async (pdf) => {
    const range = windowOf(pdf.numPages, options, 'page');
    const lines = [`PDF, ${pdf.numPages} page(s). ${range.note}`];
    const pages: PageText[] = [];
    // Pages are read one after another, and only those of the window. pageTexts then gets them
    // together as one list.
    for (const page of numbered(range)) pages.push(await readPage(pdf, page));
    // The index counts within the window, so range.start is added to print the page's number in
    // the whole file.
    for (const [index, text] of pageTexts(pages).entries()) lines.push('', `[Page ${range.start + index}]`, text.replace(/[ \t]+\n/g, '\n').trim());
    // The test looks at words and not at the finished text, because a scan may still carry a link
    // that shows up in its text. The length check keeps a window without pages from counting as
    // scanned, since every is true for an empty list.
    if (pages.length > 0 && pages.every(({ words }) => !words.trim()))
      lines.push('', 'These pages have no selectable text (probably scanned images); OCR is needed to read them.');
    return lines.join('\n');
  });
}

/**
 * What sheetBlock needs of a table, whatever file it came from. Row numbers start at 1, and row is
 * called only for those within the window.
 */
interface ReadSheet {
  name: string;
  total: number;
  row(number: number): string[];
  hides?(number: number): boolean;
}

function sheetBlock({ name, total, row, hides }: ReadSheet, options: ReadOptions): string {
  const range = windowOf(total, options, 'row');
  const place = (number: number) => (hides?.(number) ? `${number} (hidden)` : number);
  // A bar in a cell would look like a column border and a line break would split the row, so a
  // cell holding x|y, a break and z becomes x\|y z.
  const cell = (text: string) => text.replaceAll('|', '\\|').replace(/\r?\n/g, ' ');
  return [`Sheet "${name}": ${range.note}`, ...numbered(range).map((number) => `${place(number)}: | ${row(number).map(cell).join(' | ')} |`)].join('\n');
}

function pickSheet<Sheet extends { name: string }>(sheets: Sheet[], wanted: unknown): Sheet {
  // Without a wanted name the first sheet is taken; otherwise the name must match exactly,
  // including upper and lower case.
  const sheet = wanted ? sheets.find(({ name }) => name === wanted) : sheets[0];
  if (!sheet) throw new DocError(`No sheet named "${wanted}". Sheets: ${sheets.map(({ name }) => name).join(', ')}`);
  return sheet;
}

const rowsOf = ({ name, rowCount, columnCount, text, hides }: WorkbookSheet): ReadSheet => ({
  name,
  total: rowCount,
  // Cells are fetched only when sheetBlock asks for the row, so a large sheet costs no more than
  // its window.
  row: (number) => Array.from({ length: columnCount }, (_, column) => text(number, column + 1)),
  hides,
});

async function readXlsx(bytes: Buffer, extension: string, options: ReadOptions): Promise<string> {
  const sheets = await openWorkbook(bytes, extension);
  if (sheets.length === 0) return 'Workbook with no sheets.';
  const sheet = pickSheet(sheets, options.sheet);
  // This list counts filledRows, while the window below runs over rowCount, so the two figures for
  // a sheet may differ.
  const sizes = sheets.map(({ name, filledRows, columnCount, hidden }) => `"${name}" (${filledRows} rows x ${columnCount} columns${hidden ? ', hidden' : ''})`);
  return [
    `Excel workbook, ${sheets.length} sheet(s): ${sizes.join(', ')}. Row 1 is usually the header; formula cells show "value (=formula)", or just the formula when no value was saved.`,
    '',
    ...sheet.remarks(),
    sheetBlock(rowsOf(sheet), options),
  ].join('\n');
}

/**
 * Serves .xls and .ods alike, with kind as the only difference in the reply. Sheets are listed
 * without their sizes.
 */
async function readXls(kind: string, bytes: Buffer, extension: string, options: ReadOptions): Promise<string> {
  const sheets = await openWorkbook(bytes, extension);
  const names = sheets.map((sheet) => `"${sheet.name}"${sheet.hidden ? ' (hidden)' : ''}`).join(', ');
  const sheet = pickSheet(sheets, options.sheet);
  return [`${kind}, sheets: ${names}.`, '', ...sheet.remarks(), sheetBlock(rowsOf(sheet), options)].join('\n');
}

async function readCsv(bytes: Buffer, file: string, options: ReadOptions): Promise<string> {
  const { rows, delimiter } = await readDelimited(bytes, extname(file).toLowerCase());
  // The assertion holds because sheetBlock asks only for rows from 1 to total.
  const block = sheetBlock({ name: basename(file), total: rows.length, row: (number) => rows[number - 1]! }, options);
  return `CSV file, delimiter "${delimiter === '\t' ? 'tab' : delimiter}".\n\n${block}`;
}

async function readPptx(bytes: Buffer, options: ReadOptions): Promise<string> {
  const deck = await openPptx(bytes);
  const slides = deck.slides();
  const range = windowOf(slides.length, options, 'slide');
  const lines = [`PowerPoint, ${slides.length} slide(s). ${range.note}`];
  for (const number of numbered(range)) {
    const slide = slides[number - 1]!;
    const { title, contents, notes } = slideText(deck, slide, { marked: true });
    // The attribute is an XML boolean, so both 0 and false hide a slide; one without it is shown.
    const isHidden = /^(?:0|false)$/.test(deck.parts.xml(slide.part).documentElement!.getAttribute('show') ?? '');
    lines.push('', `[Slide ${number}${isHidden ? ', hidden' : ''}]${title && ` ${title}`}`, ...contentLines(contents));
    if (notes) lines.push(`Notes: ${notes}`);
    lines.push(...slideRemarks(deck.parts, PRESENTATION, slide.part));
  }
  return lines.join('\n');
}

async function readText(bytes: Buffer, file: string, options: ReadOptions): Promise<string> {
  // Files with a listed extension skip the check for a zero byte, so a .log that contains one is
  // still read while a .dat is refused.
  if (!TEXT.has(extname(file).toLowerCase()) && bytes.subarray(0, CHECKED_HEAD).includes(0))
    throw new DocError(`${basename(file)} is not a document these tools can read (PDF, DOCX, DOC, XLSX, XLS, CSV, PPTX or text).`);
  return readChars('Text file', await textIn(bytes), options);
}

async function read(file: string, bytes: Buffer, options: ReadOptions): Promise<string> {
  // Many of these are called .doc.
  if (bytes.subarray(0, 5).toString('latin1') === '{\\rtf')
    throw new DocError(
      `${basename(file)} is Rich Text, which these tools can't read. Any word processor saves it as .docx; on a Mac, so does "textutil -convert docx".`,
    );
  const extension = extname(file).toLowerCase();
  switch (extension) {
    case '.pdf':
      return readPdf(bytes, options);
    case '.docx':
      return readChars('Word document', await docxToText(bytes, { addresses: true }), options);
    case '.doc':
      return readChars('Word 97-2003 document', await docToText(bytes), options);
    case '.xlsx':
    case '.xlsm':
      return readXlsx(bytes, extension, options);
    case '.xls':
      return readXls('Excel 97-2003 workbook', bytes, extension, options);
    case '.ods':
      return readXls('OpenDocument workbook', bytes, extension, options);
    case '.csv':
    case '.tsv':
      return readCsv(bytes, file, options);
    case '.pptx':
      return readPptx(bytes, options);
    default:
      return readText(bytes, file, options);
  }
}

/**
 * Size is checked before the file is loaded. After that, read picks the reader by extension, and
 * the reader cuts out the window itself.
 */
export async function readDocument(file: string, options: ReadOptions = {}): Promise<string> {
  const { size } = statSync(file);
  if (size > MAX_FILE) throw new DocError(`${basename(file)} is ${Math.round(size / MB)} MB; the document tools read files up to 60 MB.`);
  const answer = await read(file, readFileSync(file), options);
  // The limits per unit say nothing about length: a few wide rows can exceed this one. The notice
  // is added after the cut, so a shortened reply ends slightly above MAX_REPLY.
  return answer.length > MAX_REPLY ? `${answer.slice(0, MAX_REPLY)}\n[cut: ask for a smaller count]` : answer;
}
