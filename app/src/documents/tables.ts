/** How the cells of a table are set, whatever the file they go into. */
import { plain } from './inline';

const SIGNS = /[\s\d\u0660-\u066c\u06f0-\u06f9.,:;'’/+\-−–()%‰~≈±\p{Sc}]/gu;
const isNumber = (text: string): boolean => /\p{Nd}/u.test(text) && /^(?:[A-Z]{3}|[kKmMxX])?$/.test(text.replace(SIGNS, ''));

/** For each column whether it holds numbers, which stand flush with the column's far edge so that their digits line up. */
export function numberColumns(rows: string[][], header: boolean): boolean[] {
  const body = rows.slice(header ? 1 : 0);
  const columns = Math.max(1, ...rows.map((row) => row.length));
  return Array.from({ length: columns }, (_, column) => {
    const texts = body.map((row) => plain(row[column]).trim()).filter((text) => text && !/^[-–—]$/.test(text));
    return texts.length > 0 && texts.every(isNumber);
  });
}

/**
 * The columns' widths: equal, as long as nothing has to wrap for it; otherwise room goes to the columns that need it.
 * `measure` gives the width of a cell with this text, with the space around it.
 */
export function columnWidths(rows: string[][], room: number, measure: (text: string) => number): number[] {
  const columns = Math.max(1, ...rows.map((row) => row.length));
  const equal = room / columns;
  const widest = (parts: RegExp) =>
    Array.from({ length: columns }, (_, column) =>
      rows.reduce((most, row) => Math.max(most, ...((row[column] ?? '').match(parts) ?? []).map(measure)), measure('')),
    );
  const wanted = widest(/[^\n]+/g);
  if (wanted.every((width) => width <= equal)) return wanted.map(() => equal);
  const least = widest(/\S+/g).map((width) => Math.min(width, room / 3));
  const leastTotal = least.reduce((sum, width) => sum + width, 0);
  if (leastTotal >= room) return least.map((width) => (width * room) / leastTotal);
  // What is left after the longest words goes by how much more each column could use; long texts don't take it all.
  const more = wanted.map((width, column) => Math.sqrt(Math.max(0, width - least[column]!)) + 1);
  const moreTotal = more.reduce((sum, share) => sum + share, 0);
  return least.map((width, column) => width + ((room - leastTotal) * more[column]!) / moreTotal);
}
