/** Keeps references right when rows move and when sheets go or get another name. */
import { parseA1Ref, stringifyA1Ref, tokenize } from '@borgar/fx';

/** On one sheet, `removed` rows from row `at` on made room for `inserted` ones. */
export interface RowChange {
  sheet: string;
  at: number;
  removed: number;
  inserted: number;
}

export const sameSheet = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** The new first and last row of a range, or nothing when all of it is gone. */
export function movedRows(first: number, last: number, { at, removed, inserted }: RowChange): [first: number, last: number] | undefined {
  const end = at + removed;
  if (removed > 0 && first >= at && last < end) return undefined;
  const by = inserted - removed;
  const from = first < at ? first : first < end ? at + inserted : first + by;
  const to = last < at ? last : last < end ? at - 1 : last + by;
  return [from, to];
}

type Reference = NonNullable<ReturnType<typeof parseA1Ref>>;

/** Rewrites the references of a formula; `change` answers a text for a reference that changed into one, or nothing to keep it. */
function rewrite(formula: string, change: (reference: Reference, sheet: string | undefined) => string | undefined): string {
  return tokenize(formula, { withLocation: false })
    .map(({ type, value }) => {
      if (!type.startsWith('range')) return value;
      const reference = parseA1Ref(value);
      const context = reference?.context ?? [];
      // A reference into another workbook is none of ours.
      return reference && context.length <= 1 ? (change(reference, context[0]) ?? value) : value;
    })
    .join('');
}

interface Standing {
  /** In a rule for many cells, references without a dollar sign count from its first cell, which moved so many rows. */
  ruleMoved?: number;
  /** The formula stands right below the new rows: a total over the rows above takes them in. */
  below?: boolean;
}

export function moveReferences(formula: string, home: string, change: RowChange, { ruleMoved, below = false }: Standing = {}): string {
  return rewrite(formula, (reference, sheet = home) => {
    if (!sameSheet(sheet, change.sheet) || !('range' in reference) || !reference.range) return undefined;
    const { top, bottom } = reference.range;
    if (top === null || top === undefined || bottom === null || bottom === undefined) return undefined;
    const { $top, $bottom } = reference.range;
    const relative = ruleMoved !== undefined && !$top && !$bottom;
    const rows: [number, number] | undefined = relative ? [top + 1 + ruleMoved, bottom + 1 + ruleMoved] : movedRows(top + 1, bottom + 1, change);
    if (rows && below && top < bottom && bottom + 2 === change.at) rows[1] += change.inserted;
    if (!rows) return '#REF!';
    return stringifyA1Ref({ ...reference, range: { ...reference.range, top: rows[0] - 1, bottom: rows[1] - 1 } } as Parameters<typeof stringifyA1Ref>[0]);
  });
}

/** Points the references to a sheet at its new name, or turns them into errors when it has none. */
export function renameReferences(formula: string, from: string, to: string | undefined): string {
  return rewrite(formula, (reference, sheet) => {
    if (!sheet || !sameSheet(sheet, from)) return undefined;
    return to === undefined ? '#REF!' : stringifyA1Ref({ ...reference, context: [to] } as Parameters<typeof stringifyA1Ref>[0]);
  });
}
