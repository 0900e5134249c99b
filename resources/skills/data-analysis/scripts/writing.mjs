// Writes a table as CSV, TSV, JSON, JSON lines, Excel (.xlsx), contacts (.vcf) or a Markdown table (.md).
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, extname } from 'node:path';
import { deflateRawSync } from 'node:zlib';
import { textOf } from './kinds.mjs';
import { TableError } from './reading.mjs';

/**
 * Expects texts only. Blanks at either end also call for quotes, as some readers trim bare cells;
 * a"b is written as "a""b". An empty row gives an empty line, which keeps the blank lines that
 * convert passes on.
 */
const delimited = (table, delimiter) => {
  const cell = (text) => (/["\r\n]/.test(text) || text.includes(delimiter) || text !== text.trim() ? `"${text.replaceAll('"', '""')}"` : text);
  return [table.columns, ...table.rows].map((row) => row.map(cell).join(delimiter)).join('\r\n');
};

/**
 * Nulls become empty texts and dates their written form. Only columns and rows are handed on, so a
 * delimiter has to be taken from the table itself.
 */
const withTexts = ({ columns, rows }) => ({ columns: columns.map(textOf), rows: rows.map((row) => row.map(textOf)) });
/**
 * Numbers and nulls stay as they are, and dates become texts. Column names must be unique, or a
 * later value would replace an earlier one in the record.
 */
const asRecords = ({ columns, rows }) => rows.map((row) => Object.fromEntries(row.map((value, index) => [columns[index], value?.date ?? value])));

const escapeXml = (text) =>
  String(text)
    // Excel refuses a file that holds control characters.
    .replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f]/g, '')
    .replace(/[<>&"]/g, (sign) => ({ '<': '&lt;', '>': '&gt;', '&': '&amp;', '"': '&quot;' })[sign]);

/**
 * The CRC-32 that ZIP asks for, worked out bit by bit without a table. It starts with all bits set
 * and is inverted at the end.
 */
function checksum(bytes) {
  let sum = -1;
  for (const byte of bytes) {
    sum ^= byte;
    for (let bit = 0; bit < 8; bit++) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0);
  }
  // The shift makes the result unsigned; writeUInt32LE throws on a negative number.
  return ~sum >>> 0;
}

/**
 * Builds a ZIP archive in memory from names and their texts. `parts` collects the packed files,
 * `list` the directory that follows them, and `at` is the offset at which the next file begins.
 */
function zip(files) {
  const parts = [];
  const list = [];
  let at = 0;
  for (const [name, text] of Object.entries(files)) {
    const bytes = Buffer.from(text);
    // Raw, because ZIP entries hold deflate data without the zlib header and checksum.
    const packed = deflateRawSync(bytes);
    const title = Buffer.from(name);
    // These 26 bytes are the same in a file's own header and in its directory entry, so they are
    // filled once and used in both. Fields left at 0 are the flags, the time and the length of
    // extra data.
    const facts = Buffer.alloc(26);
    facts.writeUInt16LE(20, 0);
    facts.writeUInt16LE(8, 4);
    // The date 1 January 1980, the earliest that ZIP can express; a plain 0 would mean month 0 and
    // day 0.
    facts.writeUInt16LE(0x21, 8);
    facts.writeUInt32LE(checksum(bytes), 10);
    facts.writeUInt32LE(packed.length, 14);
    facts.writeUInt32LE(bytes.length, 18);
    // Counted in bytes, not in characters, as the offsets are.
    facts.writeUInt16LE(title.length, 22);
    const place = Buffer.alloc(14);
    // The directory has to point to the start of the file's header, so this must be written before
    // `at` moves on.
    place.writeUInt32LE(at, 10);
    parts.push(Buffer.from('PK\x03\x04'), facts, title, packed);
    list.push(Buffer.from('PK\x01\x02\x14\x00', 'latin1'), facts, place, title);
    // 30 is the signature of 4 bytes and the 26 of `facts`.
    at += 30 + title.length + packed.length;
  }
  const index = Buffer.concat(list);
  const end = Buffer.alloc(22);
  end.write('PK\x05\x06', 0, 'latin1');
  const count = Object.keys(files).length;
  // Once for this disk and once for the whole archive, which are the same here.
  end.writeUInt16LE(count, 8);
  end.writeUInt16LE(count, 10);
  end.writeUInt32LE(index.length, 12);
  // After the loop `at` is the length of all parts, which is just where the directory begins.
  end.writeUInt32LE(at, 16);
  return Buffer.concat([...parts, index, end]);
}

/**
 * Column letters from an index that starts at 0: 25 is Z, 26 is letters(0) and A, so AA, and 702
 * is AAA. The -1 of the recursion ends it with an empty text.
 */
function letters(index) {
  return index < 0 ? '' : letters(Math.floor(index / 26) - 1) + String.fromCharCode(65 + (index % 26));
}

const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const MAIN = 'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main"';
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';

/** One sheet with a bold, frozen header, filters, and columns as wide as their contents. */
function excel(table) {
  if (table.rows.length > 1_048_575) throw new TableError('Excel holds at most 1,048,575 rows below the header: write a CSV file.');
  const cell = (value, row, column) => {
    const place = `r="${letters(column)}${row}"`;
    // An empty cell is left out; the others keep their places, as each names its own. This test
    // must come first, since reading a date from null would throw.
    if (value === null) return '';
    // Without a format Excel shows an article's number as 4.00638E+12.
    if (typeof value === 'number') return `<c ${place}${Number.isInteger(value) && Math.abs(value) >= 1e11 ? ' s="4"' : ''}><v>${value}</v></c>`;
    if (value.date) {
      // Excel counts days, and 25,569 of them lie before 1970: 2024-01-01 is 19,723 + 25,569 =
      // 45,292. A date alone is parsed as UTC, and the "Z" makes one with a time UTC as well, so
      // the local time zone shifts neither.
      const serial = Date.parse(`${value.date.replace(' ', 'T')}${value.date.length > 10 ? 'Z' : ''}`) / 86_400_000 + 25_569;
      // Excel counts a 29 February 1900 that never was, so earlier days would be one off. They
      // stay texts, as does a date that can't be parsed, since NaN fails the comparison.
      if (serial > 60) return `<c ${place} s="${value.date.length > 10 ? 3 : 2}"><v>${serial}</v></c>`;
    }
    return `<c ${place} t="inlineStr"${row === 1 ? ' s="1"' : ''}><is><t xml:space="preserve">${escapeXml(value.date ?? value)}</t></is></c>`;
  };
  const rows = [table.columns, ...table.rows].map((row, at) => `<row r="${at + 1}">${row.map((value, column) => cell(value, at + 1, column)).join('')}</row>`);
  // Only the first 1000 rows are measured. A name of 10 characters gives at least 13 and so a
  // width of 15; 60 is the most.
  const widths = table.columns.map((name, index) => {
    const longest = table.rows.slice(0, 1000).reduce((most, row) => Math.max(most, textOf(row[index]).length), name.length + 3);
    return `<col min="${index + 1}" max="${index + 1}" width="${Math.min(60, longest + 2)}" customWidth="1"/>`;
  });
  // The filter covers the header too: three columns with ten rows give A1:C11.
  const all = `A1:${letters(table.columns.length - 1)}${table.rows.length + 1}`;
  // The parts refer to each other by path and id, so a renamed one must be changed in the content
  // types and relationships as well. The s="1" to s="4" of the cells are positions in cellXfs,
  // counted from 0: header, date, date with time, whole number.
  return zip({
    '[Content_Types].xml': `${XML}<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${[
      ['workbook', 'sheet.main'],
      ['styles', 'styles'],
      ['worksheets/sheet1', 'worksheet'],
    ]
      .map(([part, type]) => `<Override PartName="/xl/${part}.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.${type}+xml"/>`)
      .join('')}</Types>`,
    '_rels/.rels': `${XML}<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${OFFICE}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
    'xl/workbook.xml': `${XML}<workbook ${MAIN} xmlns:r="${OFFICE}"><sheets><sheet name="Data" sheetId="1" r:id="rId1"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `${XML}<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${OFFICE}/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="rId2" Type="${OFFICE}/styles" Target="styles.xml"/></Relationships>`,
    'xl/styles.xml': `${XML}<styleSheet ${MAIN}><numFmts count="2"><numFmt numFmtId="164" formatCode="yyyy\\-mm\\-dd"/><numFmt numFmtId="165" formatCode="yyyy\\-mm\\-dd\\ hh:mm"/></numFmts><fonts count="2"><font><sz val="11"/><name val="Calibri"/></font><font><b/><sz val="11"/><name val="Calibri"/></font></fonts><fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="5"><xf/><xf fontId="1" applyFont="1"/><xf numFmtId="164" applyNumberFormat="1"/><xf numFmtId="165" applyNumberFormat="1"/><xf numFmtId="1" applyNumberFormat="1"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `${XML}<worksheet ${MAIN}><sheetViews><sheetView workbookViewId="0"><pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews><cols>${widths.join('')}</cols><sheetData>${rows.join('')}</sheetData><autoFilter ref="${all}"/></worksheet>`,
  });
}

/** The names of columns, without blanks and hyphens, that a contact has a field for. */
const CONTACT = [
  [/^(?:full|display)?name$/, 'FN'],
  [/^(?:mobile|cell|handy|mobil)(?:phone|number)?$/, 'TEL;TYPE=CELL'],
  [/^(?:tele)?fax(?:number)?$/, 'TEL;TYPE=FAX'],
  [/^(?:tele(?:ph|f)on[eo]?|phone|tel)(?:number)?$/, 'TEL'],
  [/^e?mail(?:address)?$/, 'EMAIL'],
  [/^(?:company|organi[sz]ation)$/, 'ORG'],
  [/^title$/, 'TITLE'],
  [/^birthday$/, 'BDAY'],
  [/^notes?$/, 'NOTE'],
  [/^(?:website|url)$/, 'URL'],
  [/^address$/, 'ADR'],
];

function contacts({ columns, rows }) {
  const fields = columns.map((column, index) => {
    // Brings names to the form that the patterns expect: "E-Mail" becomes "email", and "Phone (2)"
    // or "phone 2" becomes "phone".
    const name = column.toLowerCase().replace(/[\s.\-_]|\(?\d+\)?$/g, '');
    const filled = rows.map((row) => row[index]).filter(Boolean);
    // A column of unknown name still counts as e-mail if each filled cell looks like an address.
    // The length is tested because every() is true for an empty list.
    return CONTACT.find(([pattern]) => pattern.test(name))?.[1] ?? (filled.length > 0 && filled.every((text) => /^\S+@\S+$/.test(text)) ? 'EMAIL' : undefined);
  });
  if (!fields.includes('FN')) throw new TableError('Contacts need a column "name".');
  // Line breaks come last, or the backslash of their "\n" would be escaped once more.
  const value = (text) => text.replace(/[\\,;]/g, '\\$&').replace(/\r?\n/g, '\\n');
  return rows
    .map((row) => {
      // An address has seven parts divided by semicolons; the whole text goes into the third, the
      // street.
      const lines = row.flatMap((text, index) =>
        fields[index] && fields[index] !== 'NOTE' && text ? [`${fields[index]}:${fields[index] === 'ADR' ? `;;${value(text)};;;;` : value(text)}`] : [],
      );
      // What a contact has no field for goes into its note.
      const notes = row.flatMap((text, index) => (!text ? [] : fields[index] === 'NOTE' ? [text] : fields[index] ? [] : [`${columns[index]}: ${text}`]));
      // Notes and leftover columns share one field, a line for each, such as "City: Rome".
      if (notes.length > 0) lines.push(`NOTE:${value(notes.join('\n'))}`);
      // Version 3.0 requires N besides FN. The full name goes undivided into its second part, as
      // nothing tells which word is the family name.
      return ['BEGIN:VCARD', 'VERSION:3.0', ...lines, `N:;${value(row[fields.indexOf('FN')])};;;`, 'END:VCARD'].join('\r\n');
    })
    .join('\r\n');
}

const markdown = ({ columns, rows }) => {
  // A bare pipe would start a new cell and a line break would end the row, so both are replaced.
  const line = (cells) => `| ${cells.map((text) => text.replaceAll('|', '\\|').replace(/\r?\n/g, '<br>')).join(' | ')} |`;
  return [line(columns), line(columns.map(() => '---')), ...rows.map(line)].join('\n');
};

/**
 * Keys are endings in small letters. Excel and JSON get the cells with their types, the rest go
 * through withTexts first.
 */
const FORMATS = {
  // With the mark at its start Excel reads the umlauts and accents right.
  '.csv': (table) => `\ufeff${delimited(withTexts(table), table.delimiter ?? ',')}\r\n`,
  '.tsv': (table) => `${delimited(withTexts(table), '\t')}\r\n`,
  '.json': (table) => `${JSON.stringify(asRecords(table), null, 2)}\n`,
  '.jsonl': (table) =>
    asRecords(table)
      .map((record) => `${JSON.stringify(record)}\n`)
      .join(''),
  '.xlsx': excel,
  '.vcf': (table) => `${contacts(withTexts(table))}\r\n`,
  '.md': (table) => `${markdown(withTexts(table))}\n`,
};

/** Cells are texts, numbers, { date } or null. */
export function writeTable(file, table) {
  const format = FORMATS[extname(file).toLowerCase()];
  if (!format) throw new TableError(`${file}: the file to write must end in one of ${Object.keys(FORMATS).join(', ')}.`);
  try {
    mkdirSync(dirname(file), { recursive: true });
    // The flag "wx" makes writing fail if the file exists, so nothing is overwritten. The table is
    // formatted before the file is opened, so an error in that step leaves no half-written file.
    writeFileSync(file, format(table), { flag: 'wx' });
  } catch (error) {
    throw error.code === 'EEXIST' ? new TableError(`${file} exists already: choose another name.`) : error;
  }
}
