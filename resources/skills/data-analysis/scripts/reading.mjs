// Reads a table from a CSV, workbook, JSON, JSON lines or contacts (.vcf) file: { columns, rows, lines, about }.
// What a cell may be, kinds.mjs says; `lines` says where each row stands in the file.
import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { decode, openTable } from './build/tables.mjs';
import { textOf } from './kinds.mjs';

/** Says what is wrong with what was given, in words for whoever runs the script. */
export class TableError extends Error {}

/**
 * Turns a JSON value into a cell. Null and undefined become null and numbers stay numbers; a list
 * is kept whole as its JSON text, and true becomes the text "true".
 */
const plain = (value) => {
  if (value === null || value === undefined) return null;
  if (typeof value === 'number') return value;
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
};

/** Nested records become columns such as "address.city". */
function flatten(record, prefix = '') {
  // Only a bare item of the list gets here, as nested values are tested before the recursion: a
  // list [5, 6] gives a single column "value".
  if (record === null || typeof record !== 'object') return { [prefix || 'value']: plain(record) };
  return Object.entries(record).reduce((flat, [key, value]) => {
    // Lists are not opened: { a: { b: 1 }, c: [1, 2] } gives "a.b" with 1 and "c" with the text
    // "[1,2]". A nested record without keys adds no column.
    const isRecord = value !== null && typeof value === 'object' && !Array.isArray(value);
    return Object.assign(flat, isRecord ? flatten(value, `${prefix}${key}.`) : { [prefix + key]: plain(value) });
  }, {});
}

/**
 * Columns stand in the order in which their keys first turn up in any record, and a record without
 * a key gets null there. Rows are numbered by record, from 1.
 */
function fromRecords(records, about) {
  const flat = records.map((record) => flatten(record));
  const columns = [...new Set(flat.flatMap(Object.keys))];
  const rows = flat.map((record) => columns.map((column) => record[column] ?? null));
  return { columns, rows, lines: rows.map((_, index) => index + 1), about };
}

function readJson(text, about) {
  let value = JSON.parse(text);
  if (!Array.isArray(value)) {
    // Empty lists and lists of bare values don't count as tables, so { "tags": ["x"], "items": [{
    // … }] } is read as its "items".
    const lists = Object.entries(value).filter(([, each]) => Array.isArray(each) && each.length > 0 && typeof each[0] === 'object');
    if (lists.length > 1)
      throw new TableError(`The file holds several lists (${lists.map(([key]) => key).join(', ')}): save the one you mean as its own file.`);
    if (lists.length === 1) about += `, list "${lists[0][0]}"`;
    // Without such a list the object itself becomes the only row.
    value = lists[0]?.[1] ?? [value];
  }
  return fromRecords(value, about);
}

/** Numbers keep every digit that was written: JSON would round long ones. */
const keepLongNumbers = (text) => text.replace(/("(?:[^"\\]|\\.)*")|(-?\d{16,})(?=\s*[,}\]])/g, (_all, string, number) => string ?? `"${number}"`);

const CONTACT = { FN: 'name', TEL: 'phone', EMAIL: 'email', ORG: 'company', TITLE: 'title', BDAY: 'birthday', NOTE: 'note', URL: 'website', ADR: 'address' };

function readContacts(text) {
  // Both kinds of broken lines must be joined before the split: a quoted-printable line that ends
  // in "=" with the next one starting in "=", and a folded line that goes on after a blank.
  const lines = text
    .replace(/=\r?\n(?==)/g, '')
    .replace(/\r?\n[ \t]/g, '')
    .split(/\r?\n/);
  const contacts = [];
  for (const line of lines) {
    if (/^BEGIN:VCARD/i.test(line)) contacts.push({});
    // "item1.TEL;type=CELL:123" gives the key "TEL", the options ";type=CELL" and the value "123".
    // A line that doesn't match leaves all of them undefined and is skipped below.
    const [, key, options, value] = /^(?:item\d+\.)?([A-Z-]+)((?:;[^:]*)?):(.*)$/i.exec(line) ?? [];
    const field = CONTACT[key?.toUpperCase()];
    if (!field || !value || contacts.length === 0) continue;
    // Each "=XX" first becomes one character that stands for one byte. Read back as UTF-8,
    // "=C3=A4" then gives "ä" and not two wrong characters.
    const bytes = /QUOTED-PRINTABLE/i.test(options) && value.replace(/=([0-9A-F]{2})/gi, (_all, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
    // Splitting comes before unescaping, or an escaped semicolon inside a part would divide it.
    // Empty parts go: ";;Main Road 1;Town;;;" becomes "Main Road 1, Town".
    const words = (bytes ? Buffer.from(bytes, 'latin1').toString() : value)
      .split(/(?<!\\);/)
      .map((part) => part.replace(/\\n/gi, '\n').replace(/\\(.)/g, '$1').trim())
      .filter(Boolean)
      .join(', ');
    const contact = contacts.at(-1);
    const kind = field === 'phone' ? /\b(?:CELL|FAX)\b/i.exec(options)?.[0].toUpperCase() : undefined;
    const label = { CELL: 'mobile', FAX: 'fax' }[kind] ?? field;
    let name = label;
    // A second value of the same label gets its own column, "phone 2", then "phone 3", so that it
    // doesn't replace the first.
    for (let count = 2; name in contact; count++) name = `${label} ${count}`;
    contact[name] = words;
  }
  return fromRecords(contacts, 'contacts');
}

/** The header is the first row that fills most of the width: reports often begin with a title. */
function withHeader({ cells, about, delimiter }) {
  const filled = ({ row }) => row.filter((cell) => textOf(cell).trim()).length;
  const width = cells.reduce((most, { row }) => Math.max(most, row.length), 0);
  // The median of the filled cells per row, so a few title lines or sparse rows hardly move it.
  const typical = cells.map(filled).sort((a, b) => a - b)[Math.floor(cells.length / 2)] ?? 0;
  // With 1, 0, 5, 5 and 5 filled cells the median is 5 and the limit 3.5, so the third row is the
  // header. If none of the first 20 rows reaches the limit, findIndex gives -1 and the first row
  // is taken.
  const at = Math.max(
    0,
    cells.slice(0, 20).findIndex((each) => filled(each) >= typical * 0.7),
  );
  const used = new Map();
  const columns = Array.from({ length: width }, (_, index) => {
    const name =
      textOf(cells[at].row[index] ?? null)
        .replace(/\s+/g, ' ')
        .trim() || `column ${index + 1}`;
    // Names must differ, as other code finds columns by name: a second "Price" becomes "Price
    // (2)".
    used.set(name, (used.get(name) ?? 0) + 1);
    return used.get(name) > 1 ? `${name} (${used.get(name)})` : name;
  });
  const body = cells.slice(at + 1);
  return {
    columns,
    rows: body.map(({ row }) => columns.map((_, index) => row[index] ?? null)),
    lines: body.map(({ line }) => line),
    about,
    above: cells.slice(0, at).map(({ row }) => row.map(textOf).filter(Boolean).join(' ')),
    /** The whole file as it stands. */
    all: cells,
    delimiter,
  };
}

/**
 * Text formats are decoded and parsed here, whatever else is left to openTable, the only reader
 * that gets the sheet name.
 */
export async function readTable(file, { sheet } = {}) {
  const bytes = readFileSync(file);
  const kind = extname(file).toLowerCase();
  if (!['.json', '.jsonl', '.ndjson', '.vcf'].includes(kind)) {
    const table = await openTable(bytes, file, sheet).catch((error) => {
      throw new TableError(error.message);
    });
    if (table.cells.length === 0) throw new TableError(`${file} holds no rows.`);
    return withHeader(table);
  }
  const { text, encoding } = await decode(bytes);
  // Long numbers must be put in quotes before parsing, since JSON.parse has lost their last digits
  // afterwards.
  if (kind === '.json') return readJson(keepLongNumbers(text), `JSON, ${encoding}`);
  if (kind === '.vcf') return readContacts(text);
  // The line break at the end of a file leaves an empty piece, on which JSON.parse would throw.
  const lines = text.split(/\r?\n/).filter((line) => line.trim());
  return fromRecords(
    lines.map((line) => JSON.parse(keepLongNumbers(line))),
    `JSON lines, ${encoding}`,
  );
}
