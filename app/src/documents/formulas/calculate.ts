/** Works out the formulas of a workbook, so that previews and readers that don't calculate show results too. */
import { type AstExpression, parse, tokenize } from '@borgar/fx';
import { type Area, type Book, isFixed, LAST_COLUMN, LAST_ROW, meaningOf, type Place, type Sheet } from './book';
import { DATE_FUNCTIONS, FUNCTIONS, raised, ratio } from './functions';
import { fromFile } from './text';
import { added, compare, equal, FormulaError, isNoise, isTable, type Scalar, single, toNumber, toText, toTruth, Unknown, type Value } from './values';

/** Past these the spreadsheet program does it alone when it opens the file. */
const MAX_READS = 20_000_000;
/**
 * Counts the cells of each range asked for, even a kept one, plus what functions are handed to go
 * through. The count isn't reset between cells.
 */
const MAX_LOOKS = 1_000_000_000;
/**
 * Deeper nesting throws TooDeep, and the far end is then started afresh from the top, which keeps
 * the JavaScript stack short.
 */
const MAX_DEPTH = 300;
/**
 * Names can mean formulas with further names in them; one that leads back to itself ends at this
 * limit.
 */
const MAX_NAMES = 20;
/** Columns that many formulas look through are kept. */
const LONG = 1000;

/** A chain of formulas that is too long to follow in one go; its far end has to be worked out first. */
class TooDeep extends Error {
  /**
   * The cell that was about to be worked out when the limit was reached; the calculator puts it at
   * the end of its chain.
   */
  constructor(readonly place: Place) {
    super();
  }
}

/**
 * Hands on the size of both numbers with their sum: 5 and -5 give 0 with a size of 10, which the
 * sum alone doesn't tell.
 */
const sumOf = (a: number, b: number): number => added(a + b, Math.abs(a) + Math.abs(b));
/**
 * A product of zero passes on an operand that is noise, so that a later division still notices it.
 * Otherwise it becomes a plain 0, also where JavaScript has -0, as in -3 * 0.
 */
const times = (a: number, b: number): number => a * b || (isNoise(a) ? a : isNoise(b) ? b : 0);
const OPERATORS: Record<string, (a: Scalar, b: Scalar) => Scalar> = {
  '+': (a, b) => sumOf(toNumber(a), toNumber(b)),
  '-': (a, b) => sumOf(toNumber(a), -toNumber(b)),
  '*': (a, b) => times(toNumber(a), toNumber(b)),
  '/': (a, b) => ratio(toNumber(a), toNumber(b)),
  '^': (a, b) => raised(toNumber(a), toNumber(b)),
  '&': (a, b) => toText(a) + toText(b),
  '=': equal,
  '<>': (a, b) => !equal(a, b),
  '<': (a, b) => compare(a, b) < 0,
  '>': (a, b) => compare(a, b) > 0,
  '<=': (a, b) => compare(a, b) <= 0,
  '>=': (a, b) => compare(a, b) >= 0,
};

/**
 * A reference to one cell arrives as a table of one row and one column. Without unwrapping it,
 * cellwise would refuse a plain A1+B1.
 */
const alone = (value: Value): Value => (isTable(value) && value.length === 1 && value[0]!.length === 1 ? value[0]![0]! : value);

/** Applies an operation to two values, cell by cell where one of them is a table. */
function each(first: Value, second: Value, work: (a: Scalar, b: Scalar) => Scalar): Value {
  const [a, b] = [alone(first), alone(second)];
  if (!isTable(a) && !isTable(b)) return work(a, b);
  const shape = isTable(a) ? a : (b as Scalar[][]);
  // Two tables have to agree in height and width; one row isn't repeated to fit a taller table. A
  // single value does go with every cell.
  if (isTable(a) && isTable(b) && (a.length !== b.length || a[0]?.length !== b[0]?.length)) throw new Unknown();
  return shape.map((row, y) => row.map((_, x) => work(isTable(a) ? a[y]![x]! : a, isTable(b) ? b[y]![x]! : b)));
}

/** Answers the result of any formula's cell; `isStale` says which saved results can't be trusted. An unknown result is `undefined`. */
export function calculator(book: Book, isStale: (place: Place) => boolean): (place: Place) => Scalar | undefined {
  // A stored `undefined` means tried and unknown, which differs from having no entry. 'running'
  // marks a formula that is being worked out, so that a circle is noticed.
  const results = new Map<Sheet, Map<number, Scalar | undefined | 'running'>>();
  // The same arrays go to each formula that reads the range, so functions must not sort or change
  // them in place.
  const kept = new Map<string, Scalar[][]>();
  // Holds one entry for each start of a range, with the last row summed so far.
  const totals = new Map<string, { bottom: number; total: number }>();
  // `reads` and `looks` add up over all cells asked of this calculator, while `depth` and `names`
  // go down again when a formula or name is done.
  let [reads, looks, depth, names] = [0, 0, 0, 0];
  /** Elsewhere a spreadsheet program takes one cell of a range, and which one depends on the program. */
  let worksCellByCell = false;
  // Lets real tables through in array formulas and inside SUMPRODUCT; tables of one cell pass
  // anywhere, since they count as a single value.
  function cellwise(a: Value, b: Value, work: (a: Scalar, b: Scalar) => Scalar): Value {
    if (!worksCellByCell && (isTable(alone(a)) || isTable(alone(b)))) throw new Unknown();
    return each(a, b, work);
  }

  // Takes the saved value if it can be trusted, or else works out the formula. An unknown result
  // is thrown on, so that whatever depends on the cell becomes unknown too.
  function valueAt(place: Place): Scalar {
    if (++reads > MAX_READS) throw new Unknown();
    const content = place.sheet.cell(place.row, place.column);
    const isKnown = content?.value !== undefined && !isStale(place);
    // A cell that the sheet doesn't have is empty, not unknown.
    if (!content || isKnown) return content?.value ?? null;
    const result = content.formula === undefined ? undefined : resultOf(place, content.formula, content.kind);
    if (result === undefined) throw new Unknown();
    return result;
  }

  function valuesIn({ sheet, top, left, bottom, right }: Area): Scalar[][] {
    // A whole column or row ends where the sheet does; other ranges keep their size, which functions compare.
    const lastRow = bottom === LAST_ROW ? Math.max(top, sheet.rowCount) : bottom;
    // The larger of the two keeps one column when the range starts past the used part: from column
    // 8 in a sheet of 5, it reads just column 8.
    const lastColumn = right === LAST_COLUMN ? Math.max(left, sheet.columnCount) : right;
    const size = (lastRow - top + 1) * (lastColumn - left + 1);
    looks += size;
    // Has to come before the arrays are built, as a huge range would fill the memory first.
    if (size > MAX_READS || looks > MAX_LOOKS) throw new Unknown();
    const key = `${top} ${left} ${lastRow} ${lastColumn} ${sheet.name}`;
    const known = kept.get(key);
    if (known) return known;
    const values = Array.from({ length: lastRow - top + 1 }, (_, y) =>
      Array.from({ length: lastColumn - left + 1 }, (_, x) => valueAt({ sheet, row: top + y, column: left + x })),
    );
    // Reached when all cells could be read; a range that failed on the way isn't kept half done.
    if (size >= LONG) kept.set(key, values);
    return values;
  }

  /** A column of running totals reads one row more in each line, so each goes on from the one before. */
  function totalOf({ bottom, ...area }: Area): number {
    // The bottom is left out of the key, so that A$1:A3 and A$1:A5 share an entry.
    const key = `${area.top} ${area.left} ${area.right} ${area.sheet.name}`;
    const known = totals.get(key);
    if (known?.bottom === bottom) return known.total;
    // With the total to row 3 known, a sum to row 5 reads just rows 4 and 5. A range that ends
    // higher up can't use it and starts again from its top.
    const before = known && known.bottom < bottom ? known : { bottom: area.top - 1, total: 0 };
    const added = valuesIn({ ...area, top: before.bottom + 1, bottom });
    // The earlier total goes in as a plain value beside the new cells. If SUM throws, the entry
    // stays as it was.
    const total = FUNCTIONS.SUM!([before.total, added]) as number;
    totals.set(key, { bottom, total });
    return total;
  }

  /** The one range that a word in a formula means; none when it stands for something else. */
  function areaOf(node: AstExpression | null | undefined, at: Place): Area {
    if (node?.type === 'CallExpression' && node.callee.type === 'Identifier') {
      const [first, ...rest] = node.arguments;
      const values = rest.map((other) => (other ? toNumber(single(evaluate(other, at))) : undefined));
      if (/^OFFSET$/i.test(node.callee.name)) {
        const { sheet, top, left, bottom, right } = areaOf(first, at);
        // A left out argument stays undefined and takes its default, whereas a given 0 remains 0.
        // Height and width default to those of the original range.
        const [down = 0, along = 0, height = bottom - top + 1, width = right - left + 1] = values.map((value) => value && Math.trunc(value));
        // OFFSET(B2,1,2,3,1) starts at row 3 and column 4 and ends at row 5 and column 4.
        const moved = { sheet, top: top + down, left: left + along, bottom: top + down + height - 1, right: left + along + width - 1 };
        if (moved.top < 1 || moved.left < 1 || height < 1 || width < 1) throw new FormulaError('#REF!');
        return moved;
      }
      // The text is parsed like a formula and has to lead to a range itself. With a second
      // argument the call falls through to Unknown below.
      if (/^INDIRECT$/i.test(node.callee.name) && rest.length === 0) return areaOf(parsed(toText(single(evaluate(first ?? null, at)))), at);
    }
    if (node?.type !== 'ReferenceIdentifier') throw new Unknown();
    const meaning = meaningOf(book, node.value, at);
    if ('formula' in meaning) return areaOf(parsed(meaning.formula), at);
    if (meaning.areas.length !== 1) throw new Unknown();
    return meaning.areas[0]!;
  }

  function reference(word: string, at: Place): Value {
    const meaning = meaningOf(book, word, at);
    // What is kept of a long column is found by the column itself.
    if ('areas' in meaning) return meaning.areas.length === 1 ? valuesIn(meaning.areas[0]!) : meaning.areas.flatMap(valuesIn);
    // A range that isn't fixed in a name's formula would depend on the cell that uses the name, so
    // such a name is left unknown.
    const counted = tokenize(meaning.formula, { withLocation: false }).some(({ type, value }) => type === 'range' && !isFixed(value));
    if (counted || names >= MAX_NAMES) throw new Unknown();
    names++;
    try {
      return evaluate(parsed(meaning.formula), at);
    } finally {
      names--;
    }
  }

  // Walks the tree for the cell `at`. Arguments are worked out when `value` is called on them,
  // which lets IF leave its other branch alone. An empty argument is null.
  function evaluate(node: AstExpression | null, at: Place): Value {
    if (!node) return null;
    const value = (other: AstExpression | null | undefined) => evaluate(other ?? null, at);
    switch (node.type) {
      case 'Literal':
        return node.value as Scalar;
      case 'ErrorLiteral':
        // Errors written in a formula are thrown, to be caught by errorOf for IFERROR and the
        // like, or by resultOf as the cell's result.
        throw new FormulaError(node.value);
      case 'ReferenceIdentifier':
        return reference(node.value, at);
      case 'ArrayExpression':
        return node.elements.map((row) => row.map((cell) => single(value(cell))));
      case 'UnaryExpression': {
        const [inner] = node.arguments;
        if (node.operator === '%') return cellwise(value(inner), 100, OPERATORS['/']!);
        // Counts as 0 minus the value, so it shares the rules for numbers and tables with the
        // binary minus.
        if (node.operator === '-') return cellwise(0, value(inner), OPERATORS['-']!);
        if (node.operator === '+') return value(inner);
        throw new Unknown();
      }
      case 'BinaryExpression': {
        const work = OPERATORS[node.operator];
        if (!work) throw new Unknown();
        return cellwise(value(node.arguments[0]), value(node.arguments[1]), work);
      }
      case 'CallExpression':
        return call(node, value, at);
      default:
        throw new Unknown();
    }
  }

  type Call = Extract<AstExpression, { type: 'CallExpression' }>;
  // The switch takes the functions that need their arguments unevaluated: to choose a branch, to
  // catch an error or to learn an address. Others, and cases that `break`, get evaluated values
  // from FUNCTIONS.
  function call({ callee, arguments: given }: Call, value: (node: AstExpression | null | undefined) => Value, at: Place): Value {
    const name = callee.type === 'Identifier' ? callee.name.toUpperCase() : '';
    /** The error that an argument has, if any. */
    const errorOf = (node: AstExpression | null | undefined): FormulaError | undefined => {
      try {
        single(value(node));
        return undefined;
      } catch (error) {
        if (error instanceof FormulaError) return error;
        // Unknown must not pass for an error here, or IFERROR would show its substitute for a
        // value that is merely not known. TooDeep has to reach the calculator's loop.
        throw error;
      }
    };
    switch (name) {
      case 'IF':
        return toTruth(single(value(given[0]))) ? value(given[1]) : given.length > 2 ? value(given[2]) : false;
      case 'IFS':
        for (let place = 0; place < given.length; place += 2) if (toTruth(single(value(given[place])))) return value(given[place + 1]);
        throw new FormulaError('#N/A');
      case 'SWITCH': {
        const key = single(value(given[0]));
        for (let place = 1; place + 1 < given.length; place += 2) if (equal(key, single(value(given[place])))) return value(given[place + 1]);
        // An even number of arguments leaves one over after key and pairs, which is the default:
        // key, case, result, default.
        if (given.length % 2 === 0) return value(given.at(-1));
        throw new FormulaError('#N/A');
      }
      case 'CHOOSE': {
        const place = Math.trunc(toNumber(single(value(given[0]))));
        // The choices start at given[1], so the number is also the index; 2.9 is cut to 2 and
        // takes the second choice.
        if (place < 1 || place >= given.length) throw new FormulaError('#VALUE!');
        return value(given[place]);
      }
      case 'IFERROR':
      case 'IFNA': {
        const error = errorOf(given[0]);
        // The first argument is worked out again for its value; under IFNA this throws any error
        // other than #N/A once more.
        return error && (name === 'IFERROR' || error.code === '#N/A') ? value(given[1]) : value(given[0]);
      }
      case 'ISERROR':
        return errorOf(given[0]) !== undefined;
      case 'ISNA':
        return errorOf(given[0])?.code === '#N/A';
      case 'ISNUMBER':
      case 'ISTEXT':
      case 'ISBLANK':
        if (errorOf(given[0])) return false;
        break;
      case 'SUM': {
        const meaning = given.length === 1 && given[0]?.type === 'ReferenceIdentifier' ? meaningOf(book, given[0].value, at) : undefined;
        // One range alone can go on from an earlier running total; anything else takes the
        // ordinary SUM.
        if (meaning && 'areas' in meaning && meaning.areas.length === 1) return totalOf(meaning.areas[0]!);
        break;
      }
      case 'ROW':
      case 'COLUMN': {
        // Finds the address without reading the cells, so a formula may ask for the ROW of its own
        // cell.
        const area = given.length ? areaOf(given[0], at) : { top: at.row, left: at.column };
        if ('sheet' in area && (name === 'ROW' ? area.bottom > area.top : area.right > area.left)) throw new Unknown();
        return name === 'ROW' ? area.top : area.left;
      }
      case 'ROWS':
      case 'COLUMNS': {
        const area = areaOf(given[0], at);
        return name === 'ROWS' ? area.bottom - area.top + 1 : area.right - area.left + 1;
      }
      case 'OFFSET':
      case 'INDIRECT':
        return valuesIn(areaOf({ type: 'CallExpression', callee, arguments: given }, at));
      case 'SUBTOTAL':
        return subtotal(Number(single(value(given[0]))), given.slice(1), at);
    }
    if (book.since1904 && DATE_FUNCTIONS.has(name)) throw new Unknown();
    const work = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined;
    if (!work) throw new Unknown();
    const around = worksCellByCell;
    // Only the arguments of SUMPRODUCT are worked out cell by cell; the old setting has to return
    // afterwards, as the rest of the formula shares it.
    worksCellByCell ||= name === 'SUMPRODUCT';
    let values: Value[];
    try {
      values = given.map(value);
    } finally {
      worksCellByCell = around;
    }
    // A day in a criterion is counted from 1900.
    if (book.since1904 && values.some((other) => typeof other === 'string' && /\d{4}-\d\d-\d\d/.test(other))) throw new Unknown();
    for (const other of values) looks += isTable(other) ? other.length : 1;
    const [first] = values;
    if (worksCellByCell && 'each' in work && isTable(first ?? null)) return (first as Scalar[][]).map((row) => row.map(work.each as (value: Scalar) => Scalar));
    return work(values);
  }

  /** Passes over rows that are hidden, and over other subtotals. */
  function subtotal(kind: number, given: (AstExpression | null | undefined)[], at: Place): Value {
    // 9 and 109 both lead to index 8, which is SUM; the hundred just changes how hidden rows are
    // treated below.
    const work = ['AVERAGE', 'COUNT', 'COUNTA', 'MAX', 'MIN', 'PRODUCT', 'STDEV', 'STDEVP', 'SUM', 'VAR', 'VARP'][(kind % 100) - 1];
    if (!work) throw new Unknown();
    const cells = given.flatMap((node) => {
      const area = areaOf(node, at);
      return valuesIn(area).flatMap((row, y) => {
        // Whether a filter or a person hid the row makes a difference only below 100, and isn't known.
        if (area.sheet.hides?.(area.top + y)) {
          if (kind < 100) throw new Unknown();
          return [];
        }
        // Cells that hold a SUBTOTAL themselves are left out, so that a grand total doesn't count
        // their rows twice.
        return row.filter((_, x) => !/\bSUBTOTAL\(/i.test(area.sheet.cell(area.top + y, area.left + x)?.formula ?? ''));
      });
    });
    return FUNCTIONS[work]!([[cells]]);
  }

  function resultOf(place: Place, formula: string, kind?: string): Scalar | undefined {
    const own = results.get(place.sheet) ?? new Map<number, Scalar | undefined | 'running'>();
    results.set(place.sheet, own);
    // Columns run from 1 to LAST_COLUMN, so the last cell of one row and the first of the next get
    // neighbouring but different keys.
    const key = place.row * LAST_COLUMN + place.column;
    const known = own.get(key);
    if (known === 'running') throw new Unknown();
    if (own.has(key)) return known;
    // Thrown before the cell is marked, so there is nothing to undo for it.
    if (depth > MAX_DEPTH) throw new TooDeep(place);
    own.set(key, 'running');
    depth++;
    const around = worksCellByCell;
    // Each cell follows its own kind; the setting of the formula that asked for it must not leak
    // in.
    worksCellByCell = kind === 'array';
    let result: Scalar | undefined;
    try {
      const node = parsed(formula);
      // A formula that leads to an empty cell shows 0, not nothing.
      result = single(evaluate(node, place)) ?? 0;
      // What is left of a difference that is the whole formula is a plain zero in its cell.
      if (result === 0 && node.type === 'BinaryExpression') result = 0;
      if (typeof result === 'number' && !Number.isFinite(result)) result = new FormulaError('#NUM!');
    } catch (error) {
      if (error instanceof TooDeep) {
        // Without taking back the mark, the second attempt would look like a circle.
        own.delete(key);
        throw error;
      }
      result = error instanceof FormulaError ? error : undefined;
    } finally {
      depth--;
      worksCellByCell = around;
    }
    own.set(key, result);
    return result;
  }

  // Works the chain from its end. If A1 needs A2, A2 needs A3 and so on, A302 is the first that is
  // too deep: it is pushed, worked out and popped, and A1 then starts over and finds it in
  // `results`.
  return (place) => {
    const chain = [place];
    for (let next = chain.at(-1); next; next = chain.at(-1)) {
      const { formula, kind } = next.sheet.cell(next.row, next.column) ?? {};
      if (formula === undefined || chain.length > MAX_READS / MAX_DEPTH) return undefined;
      try {
        const result = resultOf(next, formula, kind);
        chain.pop();
        // Further digits are only how decimals are stored.
        if (chain.length === 0) return typeof result === 'number' ? Number(result.toPrecision(15)) : result;
      } catch (error) {
        if (!(error instanceof TooDeep)) return undefined;
        chain.push(error.place);
      }
    }
    return undefined;
  };
}

const parsed = (formula: string): AstExpression => parse(tokenize(fromFile(formula), { withLocation: false })) as AstExpression;
