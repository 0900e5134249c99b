/** Works out the formulas of a workbook, so that previews and readers that don't calculate show results too. */
import { type AstExpression, parse, parseA1Ref, tokenize } from '@borgar/fx';
import type { CellFormulaValue, CellValue, Workbook, Worksheet } from 'exceljs';
import { cellText, cellValueOf } from '../cells';
import { FUNCTIONS, toSerial } from './functions';
import { fromFile } from './text';
import { compare, FormulaError, isTable, type Scalar, single, toNumber, toText, toTruth, Unknown, type Value } from './values';

/** Past these the spreadsheet program does it alone when it opens the file. */
const MAX_READS = 10_000_000;
const MAX_DEPTH = 500;

type Result = Scalar | { error: string } | undefined;

const isFormulaValue = (value: unknown): value is CellFormulaValue => typeof value === 'object' && value !== null && 'formula' in value;

const OPERATORS: Record<string, (a: Scalar, b: Scalar) => Scalar> = {
  '+': (a, b) => toNumber(a) + toNumber(b),
  '-': (a, b) => toNumber(a) - toNumber(b),
  '*': (a, b) => toNumber(a) * toNumber(b),
  '/'(a, b) {
    if (toNumber(b) === 0) throw new FormulaError('#DIV/0!');
    return toNumber(a) / toNumber(b);
  },
  '^': (a, b) => toNumber(a) ** toNumber(b),
  '&': (a, b) => toText(a) + toText(b),
  '=': (a, b) => compare(a, b) === 0,
  '<>': (a, b) => compare(a, b) !== 0,
  '<': (a, b) => compare(a, b) < 0,
  '>': (a, b) => compare(a, b) > 0,
  '<=': (a, b) => compare(a, b) <= 0,
  '>=': (a, b) => compare(a, b) >= 0,
};

const alone = (value: Value): Value => (isTable(value) && value.length === 1 && value[0]!.length === 1 ? value[0]![0]! : value);

/** Applies an operation to two values, cell by cell where one of them is a table. */
function each(first: Value, second: Value, work: (a: Scalar, b: Scalar) => Scalar): Value {
  const [a, b] = [alone(first), alone(second)];
  if (!isTable(a) && !isTable(b)) return work(a, b);
  const shape = isTable(a) ? a : (b as Scalar[][]);
  if (isTable(a) && isTable(b) && (a.length !== b.length || a[0]?.length !== b[0]?.length)) throw new Unknown();
  return shape.map((row, y) => row.map((_, x) => work(isTable(a) ? a[y]![x]! : a, isTable(b) ? b[y]![x]! : b)));
}

export function calculate(workbook: Workbook): void {
  const sheets = new Map(workbook.worksheets.map((sheet) => [sheet.name.toLowerCase(), sheet]));
  const results = new Map<string, Result | 'running'>();
  let reads = 0;
  let depth = 0;

  function valueAt(sheet: Worksheet, row: number, column: number): Scalar {
    if (++reads > MAX_READS) throw new Unknown();
    const cell = sheet.findRow(row)?.findCell(column);
    const value = cell && cellValueOf(cell);
    if (value === undefined || value === null) return null;
    const result = isFormulaValue(value) ? resultOf(sheet, row, column, value) : value instanceof Date ? toSerial(value) : value;
    if (result === undefined) throw new Unknown();
    if (typeof result !== 'object' || result === null) return result as Scalar;
    if ('error' in result) throw new FormulaError(result.error as FormulaError['code']);
    return cellText(result);
  }

  function reference(source: string, home: Worksheet): Value {
    const found = parseA1Ref(source);
    if (!found || !('range' in found) || !found.range || (found.context?.length ?? 0) > 1) throw new Unknown();
    const name = found.context?.[0];
    const sheet = name ? sheets.get(name.toLowerCase()) : home;
    if (!sheet) throw new FormulaError('#REF!');
    const { top, left, bottom, right } = found.range;
    const [firstRow, firstColumn] = [(top ?? 0) + 1, (left ?? 0) + 1];
    // A whole column or row ends where the sheet does; other ranges keep their size, which functions compare.
    const lastRow = bottom === null || bottom === undefined ? Math.max(firstRow, sheet.rowCount) : bottom + 1;
    const lastColumn = right === null || right === undefined ? Math.max(firstColumn, sheet.columnCount) : right + 1;
    if ((lastRow - firstRow + 1) * (lastColumn - firstColumn + 1) > MAX_READS) throw new Unknown();
    return Array.from({ length: lastRow - firstRow + 1 }, (_, y) =>
      Array.from({ length: lastColumn - firstColumn + 1 }, (_, x) => valueAt(sheet, firstRow + y, firstColumn + x)),
    );
  }

  function evaluate(node: AstExpression | null, home: Worksheet): Value {
    if (!node) return null;
    const value = (other: AstExpression | null | undefined) => evaluate(other ?? null, home);
    switch (node.type) {
      case 'Literal':
        return node.value as Scalar;
      case 'ReferenceIdentifier':
        return reference(node.value, home);
      case 'UnaryExpression': {
        const [inner] = node.arguments;
        if (node.operator === '%') return each(value(inner), 100, OPERATORS['/']!);
        if (node.operator === '-') return each(0, value(inner), OPERATORS['-']!);
        if (node.operator === '+') return value(inner);
        throw new Unknown();
      }
      case 'BinaryExpression': {
        const work = OPERATORS[node.operator];
        if (!work) throw new Unknown();
        return each(value(node.arguments[0]), value(node.arguments[1]), work);
      }
      case 'CallExpression':
        return call(node, value);
      default:
        throw new Unknown();
    }
  }

  function call(
    { callee, arguments: given }: Extract<AstExpression, { type: 'CallExpression' }>,
    value: (node: AstExpression | null | undefined) => Value,
  ): Value {
    const name = callee.type === 'Identifier' ? callee.name.toUpperCase() : '';
    if (name === 'IF') return toTruth(single(value(given[0]))) ? value(given[1]) : given.length > 2 ? value(given[2]) : false;
    if (name === 'IFS') {
      for (let place = 0; place < given.length; place += 2) if (toTruth(single(value(given[place])))) return value(given[place + 1]);
      throw new FormulaError('#N/A');
    }
    if (name === 'IFERROR' || name === 'IFNA') {
      try {
        return value(given[0]);
      } catch (error) {
        if (error instanceof FormulaError && (name === 'IFERROR' || error.code === '#N/A')) return value(given[1]);
        throw error;
      }
    }
    const work = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined;
    if (!work) throw new Unknown();
    return work(given.map(value));
  }

  function resultOf(sheet: Worksheet, row: number, column: number, { formula, result: last }: CellFormulaValue): Result {
    // What other workbooks hold can't be looked up here, so the last known value stays.
    if (formula.includes('[')) return last instanceof Date ? toSerial(last) : (last as Result);
    const key = `${sheet.id} ${row} ${column}`;
    const known = results.get(key);
    if (known === 'running' || depth > MAX_DEPTH) throw new Unknown();
    if (results.has(key)) return known;
    results.set(key, 'running');
    depth++;
    let result: Result;
    try {
      result = single(evaluate(parse(tokenize(fromFile(formula), { withLocation: false })) as AstExpression, sheet)) ?? 0;
      if (typeof result === 'number' && !Number.isFinite(result)) result = { error: '#NUM!' };
    } catch (error) {
      result = error instanceof FormulaError ? { error: error.code } : undefined;
    }
    depth--;
    results.set(key, result);
    return result;
  }

  for (const sheet of workbook.worksheets)
    sheet.eachRow((cells, row) =>
      cells.eachCell((cell, column) => {
        const value = cellValueOf(cell);
        if (!isFormulaValue(value) || value.formula.includes('[')) return;
        const result = reads > MAX_READS ? undefined : resultOf(sheet, row, column, value);
        const { result: _, ...rest } = cell.value as CellFormulaValue;
        cell.value = rest as CellValue;
        // Given with the value, the library would lose a result of zero.
        cell.model.result = result as typeof cell.model.result;
      }),
    );
}
