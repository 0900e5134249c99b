// Reads a table from a CSV, TSV, JSON, JSON lines, Excel (.xlsx) or contacts (.vcf) file: { columns, rows, lines, about }.
// Each cell is a text; `lines` says where each row stands in the file.
import { readFileSync } from 'node:fs';
import { extname } from 'node:path';
import { inflateRawSync } from 'node:zlib';

/** Says what is wrong with what was given, in words for whoever runs the script. */
export class TableError extends Error {}

/** What the bytes 0x80 to 0x9f mean in Windows-1252. Some versions of Node read them as invisible characters. */
const WINDOWS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

function decode(bytes) {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return [new TextDecoder('utf-16le').decode(bytes), 'UTF-16'];
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return [new TextDecoder('utf-16be').decode(bytes), 'UTF-16'];
  try {
    return [new TextDecoder('utf-8', { fatal: true }).decode(bytes), 'UTF-8'];
  } catch {
    return [bytes.toString('latin1').replace(/[\x80-\x9f]/g, (sign) => WINDOWS[sign.charCodeAt(0) - 0x80]), 'Windows-1252'];
  }
}

export function parseDelimited(text, delimiter) {
  const rows = [];
  let row = [];
  let cell = '';
  let quoted = false;
  for (let at = 0; at < text.length; at++) {
    const sign = text[at];
    if (quoted) {
      if (sign !== '"') cell += sign;
      else if (text[at + 1] === '"') cell += text[++at];
      else quoted = false;
    } else if (sign === '"' && cell === '') quoted = true;
    else if (sign === delimiter || sign === '\n' || sign === '\r') {
      row.push(cell);
      cell = '';
      if (sign === delimiter) continue;
      if (sign === '\r' && text[at + 1] === '\n') at++;
      rows.push(row);
      row = [];
    } else cell += sign;
  }
  if (quoted) throw new TableError('A quotation mark is opened and never closed: the file is cut off or not a proper CSV.');
  if (cell !== '' || row.length > 0) rows.push([...row, cell]);
  return rows;
}

/** The delimiter that cuts the first lines into the most columns, and most evenly. */
function guessDelimiter(text) {
  const head = text.slice(0, 50_000);
  const whole = head.length < text.length ? head.slice(0, head.lastIndexOf('\n') + 1) : head;
  const score = (delimiter) => {
    let widths;
    try {
      widths = parseDelimited(whole, delimiter).map((row) => row.length);
    } catch {
      // The cut went through a quoted cell.
      widths = whole.split(/\r?\n/).map((line) => line.split(delimiter).length);
    }
    const middle = [...widths].sort((a, b) => a - b)[Math.floor(widths.length / 2)] ?? 1;
    return middle > 1 ? widths.filter((width) => width === middle).length / widths.length + Math.min(middle, 20) / 100 : 0;
  };
  return [',', ';', '\t', '|'].map((delimiter) => [score(delimiter), delimiter]).sort((a, b) => b[0] - a[0])[0][1];
}

/** A real number as a text; with a further zero "1.234" can't be taken for a thousand. */
const numberText = (value) => String(value).replace(/^-?[1-9]\d{0,2}\.\d{3}$/, '$&0');

const plain = (value) =>
  typeof value === 'number'
    ? numberText(value)
    : value === null || value === undefined
      ? ''
      : typeof value === 'object'
        ? JSON.stringify(value)
        : String(value);

/** Nested records become columns such as "address.city". */
function flatten(record, prefix = '') {
  if (record === null || typeof record !== 'object') return { [prefix || 'value']: plain(record) };
  return Object.entries(record).reduce((flat, [key, value]) => {
    const isRecord = value !== null && typeof value === 'object' && !Array.isArray(value);
    return Object.assign(flat, isRecord ? flatten(value, `${prefix}${key}.`) : { [prefix + key]: plain(value) });
  }, {});
}

function fromRecords(records, about) {
  const flat = records.map((record) => flatten(record));
  const columns = [...new Set(flat.flatMap(Object.keys))];
  const rows = flat.map((record) => columns.map((column) => record[column] ?? ''));
  return { columns, rows, lines: rows.map((_, index) => index + 1), about };
}

function readJson(text, about) {
  let value = JSON.parse(text);
  if (!Array.isArray(value)) {
    const lists = Object.entries(value).filter(([, each]) => Array.isArray(each) && each.length > 0 && typeof each[0] === 'object');
    if (lists.length > 1)
      throw new TableError(`The file holds several lists (${lists.map(([key]) => key).join(', ')}): save the one you mean as its own file.`);
    if (lists.length === 1) about += `, list "${lists[0][0]}"`;
    value = lists[0]?.[1] ?? [value];
  }
  return fromRecords(value, about);
}

/** Numbers keep every digit that was written: JSON would round long ones. */
const keepLongNumbers = (text) => text.replace(/("(?:[^"\\]|\\.)*")|(-?\d{16,})(?=\s*[,}\]])/g, (_all, string, number) => string ?? `"${number}"`);

const CONTACT = { FN: 'name', TEL: 'phone', EMAIL: 'email', ORG: 'company', TITLE: 'title', BDAY: 'birthday', NOTE: 'note', URL: 'website', ADR: 'address' };

function readContacts(text) {
  const lines = text
    .replace(/=\r?\n(?==)/g, '')
    .replace(/\r?\n[ \t]/g, '')
    .split(/\r?\n/);
  const contacts = [];
  for (const line of lines) {
    if (/^BEGIN:VCARD/i.test(line)) contacts.push({});
    const [, key, options, value] = /^(?:item\d+\.)?([A-Z-]+)((?:;[^:]*)?):(.*)$/i.exec(line) ?? [];
    const field = CONTACT[key?.toUpperCase()];
    if (!field || !value || contacts.length === 0) continue;
    const bytes = /QUOTED-PRINTABLE/i.test(options) && value.replace(/=([0-9A-F]{2})/gi, (_all, hex) => String.fromCharCode(Number.parseInt(hex, 16)));
    const words = (bytes ? Buffer.from(bytes, 'latin1').toString() : value)
      .split(/(?<!\\);/)
      .map((part) => part.replace(/\\n/gi, '\n').replace(/\\(.)/g, '$1').trim())
      .filter(Boolean)
      .join(', ');
    const contact = contacts.at(-1);
    let name = field;
    for (let count = 2; name in contact; count++) name = `${field} ${count}`;
    contact[name] = words;
  }
  return fromRecords(contacts, 'contacts');
}

/** The files in a ZIP archive that `wanted` names, by their names. */
function unzip(bytes, wanted) {
  let end = bytes.length - 22;
  while (end >= 0 && bytes.readUInt32LE(end) !== 0x06054b50) end--;
  if (end < 0) throw new TableError('This is no Excel file, or it is damaged. An old .xls must first be saved as .xlsx.');
  const files = new Map();
  let at = bytes.readUInt32LE(end + 16);
  for (let left = bytes.readUInt16LE(end + 10); left > 0; left--) {
    const [method, size, nameSize, extra, comment, start] = [
      bytes.readUInt16LE(at + 10),
      bytes.readUInt32LE(at + 20),
      bytes.readUInt16LE(at + 28),
      bytes.readUInt16LE(at + 30),
      bytes.readUInt16LE(at + 32),
      bytes.readUInt32LE(at + 42),
    ];
    const name = bytes.toString('utf8', at + 46, at + 46 + nameSize);
    at += 46 + nameSize + extra + comment;
    if (!wanted(name)) continue;
    const data = start + 30 + bytes.readUInt16LE(start + 26) + bytes.readUInt16LE(start + 28);
    const packed = bytes.subarray(data, data + size);
    files.set(name, (method === 8 ? inflateRawSync(packed) : packed).toString('utf8'));
  }
  return files;
}

const ENTITIES = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' };
const unescapeXml = (text) =>
  text
    .replace(/&(?:#x([0-9a-f]+)|#(\d+)|(\w+));/gi, (all, hex, number, name) =>
      name ? (ENTITIES[name] ?? all) : String.fromCodePoint(Number.parseInt(hex ?? number, hex ? 16 : 10)),
    )
    .replace(/_x000D_/g, '');
const attribute = (tag, name) => {
  const found = new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1];
  return found === undefined ? undefined : unescapeXml(found);
};
/** The words of a cell, without the reading aids that Japanese cells carry. */
const wordsIn = (xml) => [...xml.replace(/<rPh[\s\S]*?<\/rPh>/g, '').matchAll(/<t(?:\s[^>]*)?>([\s\S]*?)<\/t>/g)].map(([, text]) => unescapeXml(text)).join('');

const isDateFormat = (format) => /[ymdhs]/i.test(format.replace(/"[^"]*"|\\.|\[(?!h|m|s)[^\]]*\]|General/gi, ''));

/** Excel counts days from 1900 (or 1904), the time as a part of the day. */
function dateText(serial, since1904) {
  const moment = new Date(Math.round((serial + (since1904 ? 1462 : 0) - 25569) * 86400) * 1000).toISOString();
  if (serial < 1) return moment.slice(11, 19);
  return moment.slice(11, 19) === '00:00:00' ? moment.slice(0, 10) : moment.slice(0, 19).replace('T', ' ');
}

const columnOf = (letters) => [...letters].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) - 1;

function readExcel(bytes, wantedSheet) {
  const files = unzip(bytes, (name) => /^xl\/(workbook\.xml|styles\.xml|sharedStrings\.xml|_rels\/workbook\.xml\.rels|worksheets\/[^/]+\.xml)$/.test(name));
  const book = files.get('xl/workbook.xml') ?? '';
  const links = new Map(
    [...(files.get('xl/_rels/workbook.xml.rels') ?? '').matchAll(/<Relationship\s[^>]*>/g)].map(([tag]) => [attribute(tag, 'Id'), attribute(tag, 'Target')]),
  );
  const sheets = [...book.matchAll(/<sheet\s[^>]*>/g)].map(([tag]) => ({ name: attribute(tag, 'name'), target: links.get(attribute(tag, 'r:id')) }));
  const sheet = wantedSheet ? sheets.find(({ name }) => name === wantedSheet) : sheets[0];
  const names = sheets.map(({ name }) => `"${name}"`).join(', ');
  if (!sheet) throw new TableError(`There is no sheet "${wantedSheet}". Sheets: ${names}.`);

  const shared = [...(files.get('xl/sharedStrings.xml') ?? '').matchAll(/<si(?:\s[^>]*)?>([\s\S]*?)<\/si>|<si\/>/g)].map(([, xml]) => wordsIn(xml ?? ''));
  const styles = files.get('xl/styles.xml') ?? '';
  const own = new Map([...styles.matchAll(/<numFmt\s[^>]*>/g)].map(([tag]) => [attribute(tag, 'numFmtId'), isDateFormat(attribute(tag, 'formatCode') ?? '')]));
  const isDate = [...(/<cellXfs[\s\S]*?<\/cellXfs>/.exec(styles)?.[0] ?? '').matchAll(/<xf\s[^>]*>/g)].map(([tag]) => {
    const id = attribute(tag, 'numFmtId') ?? '0';
    return own.get(id) ?? ((id >= 14 && id <= 22) || (id >= 45 && id <= 47));
  });
  const since1904 = /date1904="(?:1|true)"/.test(book);

  const cells = [];
  const xml = files.get(`xl/${sheet.target.replace(/^\/?xl\//, '')}`) ?? '';
  for (const [, tag, body] of xml.matchAll(/<row((?:\s[^>]*)?)>([\s\S]*?)<\/row>/g)) {
    const row = [];
    for (const [, options, content = ''] of body.matchAll(/<c((?:\s[^>]*?)?)(?:\/>|>([\s\S]*?)<\/c>)/g)) {
      const place = /[A-Z]+/.exec(attribute(options, 'r') ?? '')?.[0];
      const value = unescapeXml(/<v(?:\s[^>]*)?>([\s\S]*?)<\/v>/.exec(content)?.[1] ?? '');
      const type = attribute(options, 't');
      let text = value;
      if (type === 's') text = shared[value] ?? '';
      else if (type === 'inlineStr') text = wordsIn(content);
      else if (type === 'b') text = value === '1' ? 'TRUE' : 'FALSE';
      else if (!type || type === 'n') {
        if (value !== '' && isDate[attribute(options, 's') ?? 0]) text = dateText(Number(value), since1904);
        else if (/e/i.test(value) || /\.\d{12,}/.test(value)) text = numberText(Number(Number(value).toPrecision(15)));
        else text = numberText(value);
      }
      row[place ? columnOf(place) : row.length] = text;
    }
    cells.push({ line: Number(attribute(tag, 'r')) || cells.length + 1, row: Array.from(row, (text) => text ?? '') });
  }
  const about = `Excel, sheet "${sheet.name}"${sheets.length > 1 ? ` of ${names}` : ''}`;
  return { cells, about };
}

/** The header is the first row that fills most of the width: reports often begin with a title. */
function withHeader(all, about) {
  const filled = ({ row }) => row.filter((text) => text.trim()).length;
  const cells = all.filter((each) => filled(each) > 0);
  const width = cells.reduce((most, { row }) => Math.max(most, row.length), 0);
  const typical = cells.map(filled).sort((a, b) => a - b)[Math.floor(cells.length / 2)] ?? 0;
  const at = Math.max(
    0,
    cells.slice(0, 20).findIndex((each) => filled(each) >= typical * 0.7),
  );
  const used = new Map();
  const columns = Array.from({ length: width }, (_, index) => {
    const name = (cells[at].row[index] ?? '').replace(/\s+/g, ' ').trim() || `column ${index + 1}`;
    used.set(name, (used.get(name) ?? 0) + 1);
    return used.get(name) > 1 ? `${name} (${used.get(name)})` : name;
  });
  const title = cells.slice(0, at).map(({ row }) => row.filter(Boolean).join(' '));
  const body = cells.slice(at + 1);
  return {
    columns,
    rows: body.map(({ row }) => columns.map((_, index) => row[index] ?? '')),
    lines: body.map(({ line }) => line),
    about: at > 0 ? `${about}; above the header, left out: ${title.join(' / ')}` : about,
  };
}

export function readTable(file, { sheet } = {}) {
  const bytes = readFileSync(file);
  const kind = extname(file).toLowerCase();
  if (kind === '.xlsx' || kind === '.xlsm') {
    const { cells, about } = readExcel(bytes, sheet);
    return withHeader(cells, about);
  }
  if (kind === '.xls' || kind === '.ods') throw new TableError(`Save ${file} as .xlsx first: this format can't be read here.`);
  const [text, encoding] = decode(bytes);
  if (kind === '.json') return readJson(keepLongNumbers(text), `JSON, ${encoding}`);
  if (kind === '.jsonl' || kind === '.ndjson') {
    const lines = text.split(/\r?\n/).filter((line) => line.trim());
    return fromRecords(
      lines.map((line) => JSON.parse(keepLongNumbers(line))),
      `JSON lines, ${encoding}`,
    );
  }
  if (kind === '.vcf') return readContacts(text);
  // Excel may write its delimiter into the first line.
  const [, named] = /^sep=(.)\r?\n/i.exec(text) ?? [];
  const delimiter = named ?? (kind === '.tsv' ? '\t' : guessDelimiter(text));
  const name = { ',': 'commas', ';': 'semicolons', '\t': 'tabs' }[delimiter] ?? `"${delimiter}"`;
  const rows = parseDelimited(named ? text.replace(/^.*\n/, '') : text, delimiter);
  const first = named ? 2 : 1;
  return withHeader(
    rows.map((row, index) => ({ line: index + first, row })),
    `columns cut at ${name}, ${encoding}`,
  );
}
