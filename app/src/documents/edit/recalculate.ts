/** Brings the results of a workbook's formulas up to date after its cells have changed. */
import { type Area, type Book, type Place, readsOf, type Sheet } from '../formulas/book';
import { calculator } from '../formulas/calculate';
import { Cells, staleCells, type Worker } from '../formulas/stale';
import { FormulaError, type Scalar } from '../formulas/values';
import { named, type Parts } from '../office/parts';
import type { OpenSheet } from './book';
import { addressOf, type FormulaCell } from './sheet-xml';

export interface Pivot {
  name: string;
  area: Area;
  cache: string | undefined;
}

interface Formula extends FormulaCell {
  sheet: OpenSheet;
  /** Where it fills more than its own cell. */
  fills: Area | undefined;
}

interface OpenBook {
  parts: Parts;
  book: Book;
  sheets: readonly OpenSheet[];
  pivots: readonly Pivot[];
  changed: Cells;
  changedNames: Set<string>;
  /** The file leaves calculating to the program that opens it. */
  isLeft: boolean;
}

export function areaOf(sheet: Sheet, range: string): Area {
  const [from = '', to = from] = range.replaceAll('$', '').split(':');
  const corner = (address: string): [number, number] => {
    const [, letters = '', row = '1'] = /^([A-Z]*)(\d*)$/i.exec(address) ?? [];
    return [Number(row), [...letters.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0) || 1];
  };
  const [[top, left], [bottom, right]] = [corner(from), corner(to)];
  return { sheet, top, left, bottom, right };
}

/** Cells as people name them, those below each other as one range. */
export function runsOf(cells: Cells): string[] {
  return [...cells]
    .filter((place) => !cells.has({ ...place, row: place.row - 1 }))
    .map(({ sheet, row, column }) => {
      let last = row;
      while (cells.has({ sheet, row: last + 1, column })) last++;
      return `${sheet.name}!${addressOf(row, column)}${last > row ? `:${addressOf(last, column)}` : ''}`;
    });
}

const same = (a: Scalar | undefined, b: Scalar | undefined): boolean => {
  if (a instanceof FormulaError || b instanceof FormulaError) return a instanceof FormulaError && b instanceof FormulaError && a.code === b.code;
  return a === b || (typeof a === 'number' && typeof b === 'number' && Math.abs(a - b) <= Math.abs(a) * 1e-14);
};

/** Programs that don't calculate save no results, or zeros, and leave the work to the one that opens the file. */
export const isUncertain = ({ value }: { value?: Scalar } = {}, isLeft: boolean): boolean => value === undefined || (value === 0 && isLeft);

const formulasIn = (sheets: readonly OpenSheet[]): Formula[] =>
  sheets.flatMap((sheet) =>
    [...sheet.xml.formulas()].map((formula) => ({ sheet, ...formula, fills: formula.range ? areaOf(sheet, formula.range) : undefined })),
  );

/** Formulas that read something else now, or another day. */
function renewedIn(formulas: readonly Formula[], { book, changed, isLeft }: OpenBook): Cells {
  const saved = calculator(book, () => false);
  const renewed = new Cells();
  for (const formula of formulas) {
    if (changed.has(formula)) renewed.add(formula);
    const cell = formula.sheet.cell(formula.row, formula.column);
    const old = cell?.value;
    if (old === undefined || !(isUncertain(cell, isLeft) || /\b(?:TODAY|NOW)\(/i.test(formula.formula))) continue;
    const today = saved(formula);
    if (today === undefined || same(today, old)) continue;
    renewed.add(formula);
    changed.add(formula);
  }
  return renewed;
}

function workerOf(book: Book, { kind, fills, ...formula }: Formula): Worker {
  const reads = readsOf(book, formula.formula, formula);
  // A table of trials also reads the formulas and values along its edges.
  if (kind === 'dataTable' && fills) reads.areas.push({ ...fills, top: fills.top - 1, left: fills.left - 1 });
  return { reads, fills: fills ?? { sheet: formula.sheet, top: formula.row, left: formula.column, bottom: formula.row, right: formula.column } };
}

/** A pivot table is worked out from cells as a formula is. */
function sourceOf({ book, parts }: OpenBook, { cache, area }: Pivot): Worker['reads'] {
  const [source] = cache ? named(parts.xml(cache), 'worksheetSource') : [];
  const sheet = book.sheets.find(({ name }) => name === source?.getAttribute('sheet'));
  const [range, name] = [source?.getAttribute('ref'), source?.getAttribute('name')];
  if (sheet && range && cache) return { areas: [areaOf(sheet, range)], names: [cache.toLowerCase()], anything: false };
  return name ? readsOf(book, name, { sheet: area.sheet, row: area.top, column: area.left }) : { areas: [], names: [], anything: false };
}

/** Writes the results that are old; answers the cells without one, and those that show an error since. */
function renewResults(formulas: readonly Formula[], book: Book, isStale: (place: Place) => boolean): { unknown: string[]; broken: Cells } {
  const resultAt = calculator(book, isStale);
  const unknown: string[] = [];
  const broken = new Cells();
  for (const { sheet, row, column, fills, formula } of formulas) {
    const old = sheet.cell(row, column)?.value;
    if (old !== undefined && !isStale({ sheet, row, column })) continue;
    const result = resultAt({ sheet, row, column });
    if (!same(result, old)) sheet.xml.setResult(row, column, result);
    if (!(old instanceof FormulaError) && (result instanceof FormulaError || (result === undefined && formula.includes('#REF!'))))
      broken.add({ sheet, row, column });
    if (result !== undefined) continue;
    unknown.push(`${sheet.name}!${addressOf(row, column)}`);
    for (let y = fills?.top ?? 1; y <= (fills?.bottom ?? 0); y++)
      for (let x = fills!.left; x <= fills!.right; x++) if (sheet.cell(y, x)?.formula === undefined) sheet.xml.setResult(y, x, undefined);
  }
  return { unknown, broken };
}

/** Answers the cells whose results are unknown now, those that show an error since, and the pivot tables that show old numbers. */
export function recalculate(open: OpenBook): { unknown: string[]; broken: string[]; pivots: string[] } {
  const { parts, book, sheets, pivots, changed, changedNames } = open;
  const formulas = formulasIn(sheets);
  const renewed = renewedIn(formulas, open);
  const summaries = pivots.map((pivot) => ({ pivot, worker: { reads: sourceOf(open, pivot), fills: pivot.area } }));
  const workers = [...formulas.map((formula) => workerOf(book, formula)), ...summaries.map(({ worker }) => worker)];
  const stale = staleCells(workers, changed, changedNames);
  const { unknown, broken } = renewResults(formulas, book, (place) => stale.has(place) || renewed.has(place));
  const old = summaries.filter(({ worker: { fills } }) => stale.has({ sheet: fills.sheet, row: fills.top, column: fills.left }));
  for (const { pivot } of old) if (pivot.cache) parts.xml(pivot.cache).documentElement!.setAttribute('refreshOnLoad', '1');
  return { unknown, broken: runsOf(broken), pivots: old.map(({ pivot }) => pivot.name) };
}
