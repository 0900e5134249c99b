/** A worksheet's XML. Its cells are kept as the texts they are written in, so that those nobody changes stay as they are; what surrounds them is a small document. */
import type { Document } from '@xmldom/xmldom';
import { toSerial } from '../formulas/functions';
import { shiftFormula } from '../formulas/references';
import { FormulaError, type Scalar } from '../formulas/values';
import { named } from '../office/parts';
import { parseXml, serialize } from '../office/xml';
import { columnLetters } from '../sheet-grid';
import { escapeXml } from '../xml-text';

interface SavedCell {
  /**
   * Undefined means a formula without a result, null a cell with nothing in it.
   */
  value?: Scalar;
  formula?: string;
  /** A formula written once for many cells, or one whose results fill a range. */
  kind?: string;
  group?: string;
  range?: string;
}
interface Cell {
  /**
   * This text is what counts, and `saved` is only what was read from it. Later changes put a new
   * Cell in place instead of editing this one, so no old reading stays behind.
   */
  xml: string;
  saved?: SavedCell;
}
interface Row {
  /** As written, without the number. */
  attributes: string;
  xml: string;
  /**
   * Filled by cellsOf when first needed, with the column number as index. From then on text()
   * writes these cells and not `xml`.
   */
  cells?: (Cell | undefined)[];
}

const ROW = /<(?:[\w.-]+:)?row\b([^>]*?)(?:\/>|>([\s\S]*?)<\/(?:[\w.-]+:)?row>)/g;
const CELL = /<(?:[\w.-]+:)?c(?=[\s/>])([^>]*?)(?:\/>|>([\s\S]*?)<\/(?:[\w.-]+:)?c>)/g;
/**
 * Without the g flag, as exec on a shared pattern that has one would start where the last call
 * stopped. Group 1 holds the attributes and group 2 the words.
 */
const FORMULA = /<(?:[\w.-]+:)?f(?=[\s/>])([^>]*?)(?:\/>|>([\s\S]*?)<\/(?:[\w.-]+:)?f>)/;
const VALUE = /<(?:[\w.-]+:)?v(?:\s[^>]*)?>([\s\S]*?)<\/(?:[\w.-]+:)?v>/;
const TEXT = /<(?:[\w.-]+:)?t(?:\s[^>]*)?>([\s\S]*?)<\/(?:[\w.-]+:)?t>/g;
/** How a text is to be read aloud; it isn't part of it. */
const READING = /<(?:[\w.-]+:)?rPh\b[\s\S]*?<\/(?:[\w.-]+:)?rPh>/g;

const NAMES = ['r', 's', 't', 'si', 'ref', 'hidden', 'customFormat', 'dt2D', 'dtr', 'r1', 'r2'] as const;
type Attribute = (typeof NAMES)[number];
/**
 * The space before the name keeps "r" from matching the end of "dtr", and the equals sign after it
 * keeps it from matching "r1".
 */
const ATTRIBUTES = Object.fromEntries(NAMES.map((name) => [name, new RegExp(`\\s${name}\\s*=\\s*["']([^"']*)`)])) as Record<Attribute, RegExp>;
const attribute = (attributes: string, name: Attribute): string | undefined => ATTRIBUTES[name].exec(attributes)?.[1];
const without = (attributes: string, ...names: string[]): string =>
  attributes.replace(new RegExp(`\\s(?:${names.join('|')})\\s*=\\s*(?:"[^"]*"|'[^']*')`, 'g'), '');

/** A cell's XML, standing at another place. */
const placed = (xml: string, row: number, column: number): string => {
  const head = xml.slice(0, xml.indexOf('>') + 1);
  return without(head, 'r').replace(/^<(?:[\w.-]+:)?c\b/, (tag) => `${tag} r="${addressOf(row, column)}"`) + xml.slice(head.length);
};

const isOn = (value: string | undefined): boolean => /^(?:1|true)$/.test(value ?? '');

/** A table of trials names the cells it puts its values into beside the formula; here it reads as spreadsheet programs show it. */
function trialFormula(attributes: string): string {
  // With the inputs B1 and B2 and dt2D on, this reads TABLE(B1,B2). With B1 alone it is TABLE(B1,)
  // when dtr is on and TABLE(,B1) otherwise. An input that isn't named reads as #REF!.
  const [first = '#REF!', second = '#REF!'] = (['r1', 'r2'] as const).map((name) => attribute(attributes, name));
  if (isOn(attribute(attributes, 'dt2D'))) return `TABLE(${first},${second})`;
  return isOn(attribute(attributes, 'dtr')) ? `TABLE(${first},)` : `TABLE(,${first})`;
}
function trialAttributes(attributes: string, formula: string): string {
  // The way back from trialFormula. TABLE(,B3) leaves the one input B3, which becomes r1 again;
  // dtr isn't touched and still tells which side of the comma it belongs to. An input that reads
  // #REF! turns into the del mark with its number.
  const inputs = formula.slice('TABLE('.length, -1).split(',').filter(Boolean);
  const named = inputs.map((input, index) => (input === '#REF!' ? ` del${index + 1}="1"` : ` r${index + 1}="${input}"`));
  return without(attributes, 'r1', 'r2', 'del1', 'del2') + named.join('');
}

const headOf = (cell: Cell): string => cell.xml.slice(0, cell.xml.indexOf('>') + 1);

const SIGNS: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' };
/**
 * Goes through the text once, so an escaped ampersand followed by "lt;" comes out as those
 * characters and not as a less-than sign. Names that SIGNS lacks stay as written.
 */
const plain = (xml: string): string =>
  xml.includes('&')
    ? xml.replace(/&(?:#x([\da-f]+)|#(\d+)|(\w+));/gi, (all, hex?: string, number?: string, name = '') =>
        hex || number ? String.fromCodePoint(Number.parseInt(hex ?? number!, hex ? 16 : 10)) : (SIGNS[name] ?? all),
      )
    : xml;

/** The workbook's list of texts, which its cells name by number. */
export const stringItems = (xml: string): string[] =>
  [...xml.matchAll(/<(?:[\w.-]+:)?si(?:\s[^>]*)?(?:\/>|>([\s\S]*?)<\/(?:[\w.-]+:)?si>)/g)].map(([, item = '']) => item);
/**
 * A text may be cut into several runs, whose words are joined with nothing between them. The
 * readings go first, as the t elements in them would otherwise be taken for words of the text.
 */
export const stringItem = (xml: string): string => [...xml.replace(READING, '').matchAll(TEXT)].map(([, text = '']) => plain(text)).join('');

const columnOf = (address: string): number => {
  let column = 0;
  for (let at = 0; at < address.length; at++) {
    // The low five bits of a letter are its place in the alphabet, in capitals or not. AB12 gives
    // 1, then 1 * 26 + 2 = 28, and the loop stops at the digit.
    const letter = address.charCodeAt(at) & 31;
    if (address.charCodeAt(at) < 65) break;
    column = column * 26 + letter;
  }
  return column;
};
export const addressOf = (row: number, column: number): string => `${columnLetters(column)}${row}`;

const isFilled = ({ formula, value }: SavedCell): boolean => formula !== undefined || (value ?? '') !== '';

export interface FormulaCell {
  row: number;
  column: number;
  formula: string;
  kind?: string;
  /** The cells that it fills when there are several. */
  range?: string;
}
export type SheetXml = ReturnType<typeof openSheet>;

/**
 * Rows and cells are found with patterns and held in sparse arrays whose index is the row or
 * column number, from 1 on. A row is taken apart when first asked for, and a cell is read when its
 * content is needed, so text() can write the inside of other rows as it came. Later changes to
 * cells go through place() or moveRows, which also note that the sheet has changed.
 * `sharedStrings` is called only when a cell of type "s" is read.
 */
export function openSheet(given: string, sharedStrings: () => string[]) {
  // Comments go and CDATA becomes escaped text, because the patterns would otherwise take a tag
  // inside them for a real one.
  const text = /<!--|<!\[CDATA\[/.test(given)
    ? given.replace(/<!--[\s\S]*?-->/g, '').replace(/<!\[CDATA\[([\s\S]*?)\]\]>/g, (_, inner: string) => escapeXml(inner))
    : given;
  const [opening = '', prefix = '', attributes = '', closed] = /<((?:[\w.-]+:)?)sheetData\b([^>]*?)(\/)?>/.exec(text) ?? [];
  const start = text.indexOf(opening);
  // Without a sheetData element, start and end are both 0: no rows are found, and the whole text
  // is parsed as what surrounds them. A self-closed one ends with its own tag.
  const end = closed || !opening ? start + opening.length : text.lastIndexOf(`</${prefix}sheetData>`) + `</${prefix}sheetData>`.length;
  const around = parseXml(text.slice(0, start) + (opening && `<${prefix}sheetData${attributes}/>`) + text.slice(end));
  // Later states are compared with this and not with the given text, since parsing and writing
  // back may alter the spelling by itself.
  const aroundBefore = serialize(around);
  const rows: (Row | undefined)[] = [];
  let changed = false;
  let columnCount = 0;
  const isPlaced = !/<(?:[\w.-]+:)?c(?![^>]*\sr\s*=)[\s/>]/.test(text.slice(start, end));
  for (const [, attributes = '', xml = ''] of text.slice(start + opening.length, end).matchAll(ROW)) {
    // A row without a number follows the one before: after row 7 the length is 8, and an empty
    // list gives 1. cellsOf counts columns without an address in the same way.
    const number = Number(attribute(attributes, 'r') ?? Math.max(rows.length, 1));
    const row: Row = { attributes: without(attributes, 'r'), xml };
    rows[number] = row;
    // Some programs leave out where a cell stands: it follows the one before.
    if (!isPlaced) for (const [column, cell] of cellsOf(row).entries()) if (cell && !attribute(headOf(cell), 'r')) cell.xml = placed(cell.xml, number, column);
  }

  function cellsOf(row: Row): (Cell | undefined)[] {
    if (row.cells) return row.cells;
    row.cells = [];
    for (const [xml, attributes = ''] of row.xml.matchAll(CELL)) {
      const address = attribute(attributes, 'r');
      row.cells[address ? columnOf(address) : Math.max(row.cells.length, 1)] = { xml };
    }
    columnCount = Math.max(columnCount, row.cells.length - 1);
    return row.cells;
  }
  const styleOf = (cell: Cell | undefined): number | undefined => {
    const style = cell && attribute(headOf(cell), 's');
    return style === undefined ? undefined : Number(style);
  };

  // Reads a cell once and keeps the answer with it. Callers share that object, which is why cell()
  // makes a copy before it fills in a formula worked out from elsewhere.
  function savedIn(cell: Cell): SavedCell {
    if (cell.saved) return cell.saved;
    const head = headOf(cell);
    const body = cell.xml.slice(head.length);
    const type = attribute(head, 't');
    const value = VALUE.exec(body)?.[1];
    const saved: SavedCell = {};
    const formula = /[<:]f[\s/>]/.test(body) ? FORMULA.exec(body) : null;
    if (formula) {
      const [, attributes = '', words = ''] = formula;
      saved.formula = plain(words);
      const [kind, group, range] = (['t', 'si', 'ref'] as const).map((name) => attribute(attributes, name));
      if (kind === 'dataTable') saved.formula = trialFormula(attributes);
      Object.assign(saved, kind && kind !== 'normal' && { kind }, group && { group }, range && { range });
    }
    if (type === 'inlineStr') saved.value = stringItem(body);
    else if (value === undefined) {
      // Only a cell without a formula becomes null. A formula whose result is missing keeps
      // undefined, so it can be told from an empty cell.
      if (!formula) saved.value = null;
    } else if (type === 's') saved.value = sharedStrings()[Number(value)] ?? '';
    else if (type === 'str') saved.value = plain(value);
    else if (type === 'b') saved.value = value.trim() === '1' || value.trim() === 'true';
    else if (type === 'e') saved.value = new FormulaError(plain(value));
    else if (type === 'd') saved.value = toSerial(new Date(/T/.test(value) ? `${value.replace(/Z$/, '')}Z` : value));
    else if (value.trim()) saved.value = Number(value);
    else if (!formula) saved.value = null;
    cell.saved = saved;
    return saved;
  }

  function* everyCell(): Generator<{ row: number; column: number; cell: Cell }> {
    for (const [row, entry] of rows.entries())
      if (entry && (entry.cells || entry.xml)) for (const [column, cell] of cellsOf(entry).entries()) if (cell) yield { row, column, cell };
  }
  let masters: Map<string, { row: number; column: number; formula: string }> | undefined;
  // A member of a shared formula may hold just the number of its group. Its text is then the
  // master's, shifted by the distance between them: for a master in C2 and a member in C5, 3 rows
  // and 0 columns. The masters are gathered when first needed. A group without one gives
  // undefined.
  function formulaAt(row: number, column: number, saved: SavedCell): string | undefined {
    if (saved.kind !== 'shared' || saved.formula) return saved.formula;
    if (!masters) {
      masters = new Map();
      for (const { row, column, cell } of everyCell()) {
        if (!cell.xml.includes('"shared"') && !cell.xml.includes("'shared'")) continue;
        const { kind, group, formula } = savedIn(cell);
        if (kind === 'shared' && group && formula) masters.set(group, { row, column, formula });
      }
    }
    const master = masters.get(saved.group ?? '');
    return master && shiftFormula(master.formula, row - master.row, column - master.column);
  }

  const bodyOf = (value: Scalar): [type: string, inner: string] => {
    const tag = (name: string, inner: string, more = '') => `<${prefix}${name}${more}>${inner}</${prefix}${name}>`;
    if (value === null) return ['', ''];
    if (typeof value === 'number') return ['', tag('v', String(value))];
    if (typeof value === 'boolean') return [' t="b"', tag('v', value ? '1' : '0')];
    if (value instanceof FormulaError) return [' t="e"', tag('v', escapeXml(value.code))];
    // Texts are written into the cell itself, so the workbook's list of texts needs no new entry.
    return [' t="inlineStr"', tag('is', tag('t', escapeXml(value), ' xml:space="preserve"'))];
  };
  /** The result of a formula is written differently from a text that stands in a cell. */
  const resultOf = (value: Scalar | undefined): [type: string, inner: string] => {
    if (typeof value === 'string') return [' t="str"', `<${prefix}v>${escapeXml(value)}</${prefix}v>`];
    return bodyOf(value ?? null);
  };
  // Address and type are written here, so `kept` must have neither, or the attribute would stand
  // there twice; keptOf takes both out. A cell with neither formula nor content is self-closed.
  const written = (row: number, column: number, kept: string, [type, inner]: [string, string], formula = ''): Cell => ({
    xml: `<${prefix}c r="${addressOf(row, column)}"${kept}${type}${formula || inner ? `>${formula}${inner}</${prefix}c>` : '/>'}`,
  });
  /** What a cell keeps when its content changes: its look, and for a formula also how it spreads. */
  const keptOf = (cell: Cell | undefined, ...dropped: string[]): string => {
    const attributes = (cell && /^<(?:[\w.-]+:)?c\b([^>]*?)\/?>/.exec(cell.xml)?.[1]) ?? '';
    return without(attributes, 'r', 't', ...dropped).trimEnd();
  };

  function rowAt(number: number): Row {
    const row = rows[number] ?? { attributes: '', xml: '', cells: [] };
    rows[number] = row;
    return row;
  }
  function place(row: number, column: number, cell: Cell): void {
    changed = true;
    const entry = rowAt(row);
    const cells = cellsOf(entry);
    // How far the row's cells reach is only a hint, which may now be wrong.
    if (!cells[column]) entry.attributes = without(entry.attributes, 'spans');
    cells[column] = cell;
    columnCount = Math.max(columnCount, column);
  }
  const formulaXml = (formula: string, attributes = ''): string => `<${prefix}f${attributes}>${escapeXml(formula)}</${prefix}f>`;

  /** Gives each cell of a shared formula its own. */
  function unshare(groups: Set<string>): void {
    // All formulas are worked out before the first cell is replaced, while each master still holds
    // the text that the others are derived from.
    const own: { row: number; column: number; cell: Cell; formula: string }[] = [];
    for (const { row, column, cell } of everyCell()) {
      if (!/\bsi\s*=/.test(cell.xml)) continue;
      const saved = savedIn(cell);
      if (saved.kind === 'shared' && groups.has(saved.group ?? '')) own.push({ row, column, cell, formula: formulaAt(row, column, saved) ?? '#REF!' });
    }
    for (const { row, column, cell, formula } of own) {
      // A function gives the replacement, because in a plain text the $1 of a formula such as $A$1
      // would be read as the pattern's first group. The new element has no attributes, so the cell
      // leaves its group; its result stays.
      place(row, column, { xml: cell.xml.replace(FORMULA, () => formulaXml(formula)) });
    }
    // Forgotten, as these groups are dissolved; the next formula that needs a master gathers those
    // that are left.
    masters = undefined;
  }
  // Answers only for the cell that carries the group's range. Overwriting a member without one
  // leaves the others their master, so nothing has to be done for them.
  const groupOf = (cell: Cell | undefined): string | undefined => {
    const saved = cell && savedIn(cell);
    return saved?.kind === 'shared' && saved.range ? saved.group : undefined;
  };

  return {
    around,
    get changed() {
      return changed || serialize(around) !== aroundBefore;
    },
    /** The last row that the sheet has, be it empty. */
    get rowCount() {
      return Math.max(0, rows.length - 1);
    },
    get columnCount() {
      if (columnCount === 0) for (const row of rows) if (row) cellsOf(row);
      return columnCount;
    },
    /** How far the cells go in which something stands, and how many rows have any. */
    filled(): { lastRow: number; lastColumn: number; rows: number } {
      const found = { lastRow: 0, lastColumn: 0, rows: 0 };
      for (const [number, row] of rows.entries()) {
        const last = row ? cellsOf(row).findLastIndex((cell) => cell && isFilled(savedIn(cell))) : -1;
        if (last < 0) continue;
        found.lastRow = number;
        found.rows++;
        found.lastColumn = Math.max(found.lastColumn, last);
      }
      return found;
    },
    /** The last row in which something is to be seen; in a form, formulas wait below it for their values. */
    lastShown: (): number =>
      Math.max(
        0,
        rows.findLastIndex((row) => row && cellsOf(row).some((cell) => cell && isFilled(savedIn(cell)) && savedIn(cell).value !== '')),
      ),
    hides: (row: number): boolean => isOn(attribute(rows[row]?.attributes ?? '', 'hidden')),
    /** The cell as it stands in the file. */
    xmlAt(row: number, column: number): string {
      const entry = rows[row];
      return (entry && cellsOf(entry)[column]?.xml) ?? '';
    },
    cell(row: number, column: number): SavedCell | undefined {
      const entry = rows[row];
      const cell = entry && cellsOf(entry)[column];
      if (!cell) return undefined;
      const saved = savedIn(cell);
      return saved.kind === 'shared' && !saved.formula ? { ...saved, formula: formulaAt(row, column, saved) ?? '' } : saved;
    },
    *formulas(): Generator<FormulaCell> {
      for (const [row, entry] of rows.entries()) {
        // A row that isn't taken apart yet can be skipped by a look at its text. Once it is, its
        // cells decide, since the text may be out of date.
        if (!entry || (!entry.cells && !/[<:]f[\s/>]/.test(entry.xml))) continue;
        for (const [column, cell] of cellsOf(entry).entries()) {
          if (!cell || !/[<:]f[\s/>]/.test(cell.xml)) continue;
          const saved = savedIn(cell);
          const formula = formulaAt(row, column, saved);
          // For a shared formula the range is left out: it tells how far the group reaches, not
          // what this cell fills.
          if (formula !== undefined)
            yield { row, column, formula, ...(saved.kind && saved.kind !== 'shared' && saved.range && { kind: saved.kind, range: saved.range }) };
        }
      }
    },
    /** A new cell looks like its row or column, as in a spreadsheet program. */
    styleAt(row: number, column: number): number {
      const entry = rows[row];
      const own = entry && styleOf(cellsOf(entry)[column]);
      if (own !== undefined) return own;
      // A cell that exists without a style has the default one, 0, and doesn't take that of its
      // row or column.
      if (entry && cellsOf(entry)[column]) return 0;
      if (entry && isOn(attribute(entry.attributes, 'customFormat'))) return Number(attribute(entry.attributes, 's') ?? 0);
      const wide = named(around, 'col').find((col) => Number(col.getAttribute('min')) <= column && Number(col.getAttribute('max')) >= column);
      return Number(wide?.getAttribute('style') ?? 0);
    },
    setStyle(row: number, column: number, style: number): void {
      const cell = rows[row] && cellsOf(rows[row])[column];
      const look = style ? ` s="${style}"` : '';
      const head = cell ? headOf(cell) : '';
      if (!cell) place(row, column, written(row, column, look, ['', '']));
      else place(row, column, { xml: without(head, 's').replace(/^<(?:[\w.-]+:)?c\b/, (tag) => tag + look) + cell.xml.slice(head.length) });
    },
    setValue(row: number, column: number, value: Scalar): void {
      const old = rows[row] && cellsOf(rows[row])[column];
      const group = groupOf(old);
      // The other members may hold only the number of the group, so they get their own text before
      // the master is overwritten.
      if (group) unshare(new Set([group]));
      const style = this.styleAt(row, column);
      if (value === null && !old && !style) return;
      place(row, column, written(row, column, style ? ` s="${style}"` : '', bodyOf(value)));
    },
    /** Without a result, the spreadsheet program works it out. */
    setFormula(row: number, column: number, formula: string, result?: Scalar): void {
      // Clearing first lets setValue dissolve a shared formula that starts here, and the style it
      // keeps is read again below.
      this.setValue(row, column, null);
      const style = this.styleAt(row, column);
      place(row, column, written(row, column, style ? ` s="${style}"` : '', resultOf(result), formulaXml(formula)));
    },
    /** Changes the result only: how the formula is written stays. */
    setResult(row: number, column: number, result: Scalar | undefined): void {
      const cell = rows[row] && cellsOf(rows[row])[column];
      if (!cell) return;
      // The formula element is copied whole, with its type, group and range, so a master goes on
      // serving its group.
      const formula = FORMULA.exec(cell.xml)?.[0] ?? '';
      place(row, column, written(row, column, keptOf(cell), resultOf(result), formula));
    },
    /** Rewrites formulas; `change` gives the old text to keep one. */
    rewrite(change: (formula: string, row: number, column: number) => string): void {
      // Collected first and written after the walk, as formulas() works out members from their
      // master, which mustn't change meanwhile.
      const next: { row: number; column: number; formula: string }[] = [];
      const groups = new Set<string>();
      for (const { row, column, formula } of this.formulas()) {
        const other = change(formula, row, column);
        if (other === formula) continue;
        next.push({ row, column, formula: other });
        // A group with one changed member is dissolved as a whole, because the members that keep
        // their old text could no longer be derived from a master that gets a new one.
        const { group } = this.cell(row, column)!;
        if (group) groups.add(group);
      }
      if (groups.size) unshare(groups);
      for (const { row, column, formula } of next) {
        const cell = cellsOf(rows[row]!)[column]!;
        const attributes = (FORMULA.exec(cell.xml)?.[1] ?? '').trimEnd();
        const isTrial = attribute(attributes, 't') === 'dataTable';
        // A trial table has its inputs in the attributes, so the changed text goes back there
        // through trialAttributes and the element itself stays empty.
        const next = isTrial ? formulaXml('', trialAttributes(attributes, formula)) : formulaXml(formula, attributes);
        place(row, column, { xml: cell.xml.replace(FORMULA, () => next) });
      }
    },
    /** Moves the rows from `at` on; `removed` of them go, and `inserted` empty places come. `range` moves the range that a formula fills. */
    moveRows({ at, removed, inserted }: { at: number; removed: number; inserted: number }, range: (range: string) => string): void {
      // A group is dissolved when one of its members stands at `at` or below, as the distance to
      // the master may change. Only the range that a formula fills is moved in this method; the
      // references in its words stay as they are.
      const groups = new Set<string>();
      for (const { row, cell } of everyCell()) {
        const saved = /\bsi\s*=/.test(cell.xml) && row >= at ? savedIn(cell) : undefined;
        if (saved?.kind === 'shared' && saved.group) groups.add(saved.group);
      }
      if (groups.size) unshare(groups);
      changed = true;
      const below = rows.splice(at);
      for (const [index, row] of below.entries()) {
        if (!row || index < removed) continue;
        // With at 5, removed 1 and inserted 3, the old row 6 has index 1 and goes to 5 + 1 - 1 + 3
        // = 8.
        const number = at + index - removed + inserted;
        for (const [column, cell] of cellsOf(row).entries()) {
          if (!cell) continue;
          row.cells![column] = {
            xml: placed(cell.xml, number, column).replace(FORMULA, (formula) =>
              formula.replace(/(\sref\s*=\s*")([^"]*)/, (_, name: string, old: string) => name + range(old)),
            ),
          };
        }
        rows[number] = row;
      }
    },
    /** Gives a row the height and look of another. */
    dressRow(row: number, model: number, lookFor: (style: number) => number): void {
      const from = rows[model];
      if (!from) return;
      changed = true;
      for (const [column, cell] of cellsOf(from).entries()) {
        const style = lookFor(styleOf(cell) ?? 0);
        if (style && !cellsOf(rowAt(row))[column]) place(row, column, written(row, column, ` s="${style}"`, ['', '']));
      }
    },
    text(): string {
      const cells = rows
        .flatMap((row, number) => {
          if (!row) return [];
          const inner = row.cells ? row.cells.map((cell) => cell?.xml ?? '').join('') : row.xml;
          return `<${prefix}row r="${number}"${row.attributes.trimEnd()}${inner ? `>${inner}</${prefix}row>` : '/>'}`;
        })
        .join('');
      const [extent] = named(around as Document, 'dimension');
      const first = rows.findIndex((row) => row && cellsOf(row).some(Boolean));
      if (extent && first > 0) {
        let left = Number.POSITIVE_INFINITY;
        // The 1 added turns a row without cells into 0, which leaves `left` alone; it is taken off
        // again below. A first cell in column C gives 4 here and 3 there. The walk also takes
        // every row apart, so columnCount is complete when the extent is written.
        for (const row of rows) if (row) left = Math.min(left, cellsOf(row).findIndex(Boolean) + 1 || left);
        extent.setAttribute('ref', `${addressOf(first, Math.max(1, left - 1))}:${addressOf(rows.length - 1, this.columnCount)}`);
      }
      const sheet = serialize(around);
      const data = /<((?:[\w.-]+:)?)sheetData\b([^>]*?)\/>/.exec(sheet);
      if (!data) return sheet;
      return `${sheet.slice(0, data.index)}<${prefix}sheetData${data[2]}>${cells}</${prefix}sheetData>${sheet.slice(data.index + data[0].length)}`;
    },
  };
}
