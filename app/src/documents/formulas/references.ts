/** Keeps references right when rows move and when sheets go or get another name. */
import { parseA1Ref, parseStructRef, stringifyA1Ref, stringifyStructRef, tokenize } from '@borgar/fx';
import { LAST_COLUMN, LAST_ROW } from './book';

/** The rows of a list before new ones joined it, and the last of these. */
export interface List {
  top: number;
  bottom: number;
  end: number;
  /** For each column its part of the list: columns beside each other, up to one with nothing in it. */
  parts: number[];
}
/** On one sheet, `removed` rows from row `at` on made room for `inserted` ones. */
export interface RowChange {
  sheet: string;
  at: number;
  removed: number;
  inserted: number;
  /** What covers this list covers its new rows, too. */
  list?: List;
}

export const sameSheet = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** The new first and last row of a range, or nothing when all of it is gone. */
export function movedRows(first: number, last: number, { at, removed, inserted, list }: RowChange): [first: number, last: number] | undefined {
  const end = at + removed;
  if (removed > 0 && first >= at && last < end) return undefined;
  const by = inserted - removed;
  const from = first < at ? first : first < end ? at + inserted : first + by;
  // What reaches to the end of the sheet still does.
  const to = last < at || last === LAST_ROW ? last : last < end ? at - 1 : last + by;
  if (!list || first > list.top || last < list.bottom || last === LAST_ROW) return [from, to];
  return [first === at && at === list.top ? at : from, Math.max(to, list.end)];
}

type Reference = NonNullable<ReturnType<typeof parseA1Ref>>;

/** Rewrites the references of a formula; `change` answers a text for a reference that changed into one, or nothing to keep it. */
function rewrite(formula: string, change: (reference: Reference, sheet: string | undefined, written: string) => string | undefined): string {
  return tokenize(formula, { withLocation: false })
    .map(({ type, value }) => {
      if (!type.startsWith('range')) return value;
      const reference = parseA1Ref(value);
      const context = reference?.context ?? [];
      // A reference into another workbook is none of ours.
      const next = reference && context.length <= 1 ? change(reference, context[0], value) : undefined;
      // A range that shrinks to one cell is still one, and grows with new rows.
      return next?.replace(value.includes(':') ? /^((?:.*!)?)(\$?[A-Z]+\$?\d+)$/ : /$^/, '$1$2:$2') ?? value;
    })
    .join('');
}

interface Standing {
  /** The cell with the formula, where it is one. */
  cell?: { row: number; column: number };
  /** Told of a formula that reads on up to the new rows, or a whole list from inside it, and doesn't take them in. */
  kept?: () => void;
  /** In a rule for many cells, references without a dollar sign count from its first cell, which moved so many rows. */
  ruleMoved?: number;
  /** Told when a reference now means more or fewer cells. */
  resized?: () => void;
}

export function moveReferences(formula: string, home: string, change: RowChange, { ruleMoved, resized, cell, kept }: Standing = {}): string {
  // Rows that only join a list at its end move nothing.
  if (change.inserted + change.removed === 0 && !formula.includes(':')) return formula;
  const { list, ...plain } = change;
  return rewrite(formula, (reference, sheet = home, written) => {
    if (!sameSheet(sheet, change.sheet) || !('range' in reference) || !reference.range) return undefined;
    const { top, bottom } = reference.range;
    if (top === null || top === undefined || bottom === null || bottom === undefined) return undefined;
    const { $top, $bottom } = reference.range;
    const relative = ruleMoved !== undefined && !$top && !$bottom;
    // With one end fixed it is a running total, which ends at its own row.
    const grows = $top === $bottom && written.includes(':');
    const isOnSheet = sameSheet(home, change.sheet);
    const isInside =
      list &&
      cell &&
      !$top &&
      isOnSheet &&
      cell.row >= list.top &&
      cell.row <= list.bottom &&
      list.parts[cell.column] === list.parts[(reference.range.left ?? 0) + 1];
    const move = (how: RowChange) => movedRows(top + 1, bottom + 1, how);
    const rows: [number, number] | undefined = relative ? [top + 1 + ruleMoved, bottom + 1 + ruleMoved] : move(grows && !isInside ? change : plain);
    const endsHere = change.removed === 0 && bottom + 2 === change.at && rows?.[1] === bottom + 1;
    // A balance goes on from the row above it, which is another one now.
    const goesOn = endsHere && top === bottom && !$top && isOnSheet && change.inserted > 0 && cell?.row === change.at;
    if (goesOn || (grows && ((endsHere && bottom > top) || (isInside && String(move(change)) !== String(rows))))) kept?.();
    if (!rows || rows[1] - rows[0] !== bottom - top) resized?.();
    if (!rows) return '#REF!';
    return stringifyA1Ref({ ...reference, range: { ...reference.range, top: rows[0] - 1, bottom: rows[1] - 1 } } as Parameters<typeof stringifyA1Ref>[0]);
  });
}

/** The formula as it reads so many rows and columns further on: references without a dollar sign go along. */
export function shiftFormula(formula: string, rows: number, columns: number): string {
  return rewrite(formula, (reference) => {
    if (!('range' in reference) || !reference.range) return undefined;
    const { range } = reference;
    const by = (place: number | null | undefined, fixed: boolean | null | undefined, steps: number) =>
      typeof place === 'number' && !fixed ? place + steps : place;
    const moved = {
      ...range,
      top: by(range.top, range.$top, rows),
      bottom: by(range.bottom, range.$bottom, rows),
      left: by(range.left, range.$left, columns),
      right: by(range.right, range.$right, columns),
    };
    const isOff = (place: number | null | undefined, end: number) => typeof place === 'number' && (place < 0 || place >= end);
    if (isOff(moved.top, LAST_ROW) || isOff(moved.bottom, LAST_ROW) || isOff(moved.left, LAST_COLUMN) || isOff(moved.right, LAST_COLUMN)) return '#REF!';
    return stringifyA1Ref({ ...reference, range: moved } as Parameters<typeof stringifyA1Ref>[0]);
  });
}

/** A sheet that gets another name or, without one, goes; `order` are all sheets as they stand before that. */
export interface SheetChange {
  from: string;
  to?: string;
  order: string[];
}

/** Points the references to a sheet at its new name, or turns them into errors when it has none. */
export function renameReferences(formula: string, { from, to, order }: SheetChange): string {
  const at = order.findIndex((name) => sameSheet(name, from));
  const tokens = tokenize(formula, { withLocation: false });
  // An error may still carry the sheet's name: 'Old sheet'!#REF!
  const isDead = (index: number) => tokens[index]?.type === 'context' && sameSheet(tokens[index].value.replace(/^'|'$/g, '').replaceAll("''", "'"), from);
  const living = tokens.filter((_, index) => !isDead(index) && !isDead(index - 1)).map(({ value }) => value);
  return rewrite(living.join(''), (reference, sheet) => {
    const ends = sheet?.split(':') ?? [];
    if (!ends.some((end) => sameSheet(end, from))) return undefined;
    // A range of sheets ends at the neighbour of one that goes.
    const next = ends.map((end, index) => (sameSheet(end, from) ? (to ?? (ends.length > 1 ? order[at + (index ? -1 : 1)] : undefined)) : end));
    const isGone = next.includes(undefined) || (ends.length > 1 && sameSheet(ends[0]!, ends[1]!) && to === undefined);
    return isGone ? '#REF!' : stringifyA1Ref({ ...reference, context: [next.join(':')] } as Parameters<typeof stringifyA1Ref>[0]);
  });
}

/** Follows the new name of a table's column; inside the table a formula may leave out the table's name. */
export function renameColumn(formula: string, table: string, isInside: boolean, from: string, to: string): string {
  return tokenize(formula, { withLocation: false })
    .map(({ type, value }) => {
      const reference = type === 'structured' ? parseStructRef(value) : undefined;
      const isMeant = reference && !reference.context?.length && (reference.table ? sameSheet(reference.table, table) : isInside);
      if (!isMeant || !reference.columns?.some((column) => sameSheet(column, from))) return value;
      return stringifyStructRef({ ...reference, columns: reference.columns.map((column) => (sameSheet(column, from) ? to : column)) }, { thisRow: true });
    })
    .join('');
}

/** A formula that reads a table which is gone must not name it any more: no program would open the file. */
export const forgetTable = (formula: string, table: string): string =>
  tokenize(formula, { withLocation: false })
    .map(({ type, value }) => {
      const name = type === 'structured' ? parseStructRef(value)?.table : type === 'range_named' ? value : undefined;
      return name && sameSheet(name, table) ? '#REF!' : value;
    })
    .join('');
