/** Formulas as text: whether a spreadsheet program can read them, and how they are written in a file. */
import { parse, parseStructRef, stringifyStructRef, tokenize } from '@borgar/fx';

/** Functions younger than the file format carry a prefix in the file; without it they show as an unknown name. */
const YOUNGER = new Set(
  `IFS SWITCH TEXTJOIN CONCAT MAXIFS MINIFS XLOOKUP XMATCH LET IFNA XOR DAYS ISOWEEKNUM SHEET SHEETS FORMULATEXT NUMBERVALUE UNICODE UNICHAR ARABIC BASE DECIMAL
  CEILING.MATH FLOOR.MATH PDURATION RRI SEQUENCE RANDARRAY UNIQUE TEXTSPLIT TEXTBEFORE TEXTAFTER VSTACK HSTACK STDEV.S STDEV.P VAR.S VAR.P MODE.SNGL RANK.EQ RANK.AVG
  PERCENTILE.INC PERCENTILE.EXC QUARTILE.INC QUARTILE.EXC PERCENTRANK.INC COVARIANCE.P COVARIANCE.S NORM.DIST NORM.INV NORM.S.DIST NORM.S.INV T.DIST T.INV T.TEST
  CHISQ.DIST CHISQ.INV CHISQ.TEST F.DIST F.INV F.TEST BINOM.DIST POISSON.DIST EXPON.DIST CONFIDENCE.NORM CONFIDENCE.T FORECAST.LINEAR`.split(/\s+/),
);
const YOUNGEST = new Set(['FILTER', 'SORT', 'SORTBY']);

export const isFormula = (text: string): boolean => {
  try {
    parse(tokenize(text));
    return true;
  } catch {
    return false;
  }
};

/** `table` is the one around the formula's cell: people may leave out its name, a file may not. */
export const toFile = (formula: string, table = ''): string =>
  tokenize(formula, { withLocation: false })
    .map(({ type, value }) => {
      const reference = type === 'structured' ? parseStructRef(value) : undefined;
      if (reference) return stringifyStructRef({ ...reference, table: reference.table || table }, { thisRow: true });
      const name = type === 'func' ? value.toUpperCase() : '';
      if (YOUNGEST.has(name)) return `_xlfn._xlws.${name}`;
      return YOUNGER.has(name) ? `_xlfn.${name}` : value;
    })
    .join('');

export const fromFile = (formula: string): string => formula.replace(/_xlfn\.(?:_xlws\.)?/g, '');

const MOST_NAMED = 12;
/** For the agent, which would else tell people numbers that nobody knows. */
export function unknownResults(cells: string[]): string[] {
  if (cells.length === 0) return [];
  const more = cells.length > MOST_NAMED ? ` and ${cells.length - MOST_NAMED} more` : '';
  return [
    `These formulas have no result yet, as only a spreadsheet program can work them out when it opens the file, where names of functions are English: ${cells.slice(0, MOST_NAMED).join(', ')}${more}. Don't state their values.`,
  ];
}

/** What other workbooks hold can't be looked up. */
export const readsElsewhere = (formula: string): boolean => /\[[^\]]+\][^!'*+\-/(),&=<>^:]+'?!/.test(formula);

/** Only inside a table may a formula name a column alone. */
export const lacksTable = (formula: string): boolean =>
  tokenize(formula, { withLocation: false }).some(({ type, value }) => type === 'structured' && !parseStructRef(value)?.table);
