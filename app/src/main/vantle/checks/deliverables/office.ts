/** Sections of Word documents and sheets of workbooks, as their packages hold them. */

import { countWords, LONGEST_TEXT } from '../../../../base/words';
import { openArchive, textOf } from './archive';

export interface Section {
  /** Empty for what stands before the first heading. */
  heading: string;
  words: number;
}

export interface Sheet {
  name: string;
  rows: number;
}

/**
 * The ampersand has to come last: "&amp;lt;" stands for the text "&lt;", and decoding it first
 * would turn that into "<".
 */
const ENTITIES: [RegExp, string][] = [
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
  [/&quot;/g, '"'],
  [/&apos;/g, "'"],
  [/&amp;/g, '&'],
];
const decodeXml = (text: string) => ENTITIES.reduce((plain, [entity, sign]) => plain.replace(entity, sign), text);

/** The contents of every such element; an empty one written as a single tag has none. */
const elements = (xml: string, name: string): string[] =>
  [...xml.matchAll(new RegExp(`<${name}(?:\\s[^>]*)?(?<!/)>([\\s\\S]*?)</${name}>`, 'g'))].map(([, content = '']) => content);
/**
 * Joined without a space, because a single word may be spread over several elements.
 */
const textIn = (xml: string, name: string) => decodeXml(elements(xml, name).join(''));

const HEADING = /<w:pStyle\s[^>]*w:val="(?:Heading\d|Title)"/;

/**
 * Goes through the paragraphs in order; a heading opens a section and other text adds to the
 * latest one. Words in headings are part of `text` but of no count.
 */
export async function docxSections(bytes: Buffer): Promise<{ sections: Section[]; words: number; text: string }> {
  const archive = await openArchive(bytes);
  // Some programs number this part.
  const main = archive.entries.find(({ fileName }) => /^word\/document\d*\.xml$/.test(fileName))?.fileName;
  const xml = await textOf(archive, main ?? 'word/document.xml');
  // There is always a section to add to, even when the document has no heading.
  const sections: Section[] = [{ heading: '', words: 0 }];
  const texts: string[] = [];
  for (const paragraph of elements(xml, 'w:p')) {
    const text = textIn(paragraph, 'w:t');
    if (!text.trim()) continue;
    texts.push(text);
    if (HEADING.test(paragraph)) sections.push({ heading: text.trim(), words: 0 });
    else (sections.at(-1) as Section).words += countWords(text);
  }
  // Only the first section can be the one without a heading, and it goes if nothing stood before
  // the first heading. A document without any text ends with no sections and 0 words.
  if (sections[0]?.words === 0) sections.shift();
  return { sections, words: sections.reduce((sum, { words }) => sum + words, 0), text: texts.join('\n').slice(0, LONGEST_TEXT) };
}

const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const MOST_ERRORS = 10;

/** Only in a cell of its own or beside the date: "call on Tuesday" may well be said of another day. */
function namesDay(cells: string[], date: string, day: string): boolean {
  const name = `(?:${day}|${day.slice(0, 3)})`;
  // Three forms: the day alone in its cell, or just before or after the date with one to three
  // signs between, as in "Mon, 2025-03-04".
  const form = new RegExp(`^\\W*${name}\\W*$|\\b${name}\\b\\W{1,3}${date}|${date}\\W{1,3}${name}\\b`, 'i');
  return cells.some((cell) => form.test(cell));
}

/**
 * Judges a row only when it holds exactly one date and one weekday; with more, nobody could tell
 * which belong together.
 */
function weekdayError(cells: string[]): string | null {
  const [date, ...others] = cells.join(' ').match(/\b20\d{2}-\d{2}-\d{2}\b/g) ?? [];
  const [stated, ...more] = date ? WEEKDAYS.filter((day) => namesDay(cells, date, day)) : [];
  if (!date || !stated || others.length || more.length) return null;
  // Both the parsing and the weekday are in UTC, or the machine's time zone could shift the day.
  // An impossible month such as 13 gives no weekday and so no error.
  const real = WEEKDAYS[new Date(`${date}T00:00:00Z`).getUTCDay()];
  return real && real !== stated ? `${date} is a ${real}, not ${stated}` : null;
}

/**
 * Passes over a formula and captures its stored result, or else the inline text. Cells without
 * either don't match.
 */
const CELL = /<c(\s[^>]*)?>(?:<f[^>]*\/>|<f[^>]*>[^<]*<\/f>)?(?:<v[^>]*>([^<]*)<\/v>|<is>([\s\S]*?)<\/is>)<\/c>/g;

const cellsOf = (row: string, shared: string[]): string[] =>
  [...row.matchAll(CELL)].map(([, attributes = '', value = '', inline]) => {
    if (inline !== undefined) return textIn(inline, 't');
    // With t="s" the value is an index into the shared strings and not the text itself.
    return /\st="s"/.test(attributes) ? (shared[Number(value)] ?? '') : decodeXml(value);
  });

export async function xlsxSheets(bytes: Buffer): Promise<{ sheets: Sheet[]; weekdayErrors: string[] }> {
  const archive = await openArchive(bytes);
  const names = [...(await textOf(archive, 'xl/workbook.xml')).matchAll(/<sheet\s[^>]*?\bname="([^"]*)"/g)].map(([, name = '']) => decodeXml(name));
  const shared = elements(await textOf(archive, 'xl/sharedStrings.xml'), 'si').map((entry) => textIn(entry, 't'));
  const sheets: Sheet[] = [];
  const weekdayErrors: string[] = [];
  for (const [index, name] of names.entries()) {
    const xml = await textOf(archive, `xl/worksheets/sheet${index + 1}.xml`);
    const rows = elements(xml, 'row');
    // Counts opening tags, so that rows written as a single tag are included, which `rows` leaves
    // out.
    sheets.push({ name, rows: xml.match(/<row[\s>]/g)?.length ?? 0 });
    for (const row of rows) {
      // The limit holds for the whole workbook. Only this loop ends, so later sheets still get
      // their names and row counts.
      if (weekdayErrors.length >= MOST_ERRORS) break;
      const error = weekdayError(cellsOf(row, shared));
      if (error) weekdayErrors.push(error);
    }
  }
  return { sheets, weekdayErrors };
}
