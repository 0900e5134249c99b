/** Changes a chart in a presentation or a document together with the workbook that opens when the person edits its data. */
import { type ChartCell, type ChartChange, ChartRefusal, changeChart, handwritten, replaceInChart } from '../office/charts';
import { named, type Parts } from '../office/parts';
import { NS, parseXml, replaceInParagraphs, serialize } from '../office/xml';
import { openBook } from './book';
import { type Operation, refusal } from './operations';

/** Answers what the agent should know when the workbook stays as it is. */
async function changeWorkbook(parts: Parts, chart: string, cells: ChartCell[]): Promise<string> {
  // The chart names its workbook only by a relationship id, so the id is looked up among the
  // part's links to get the file itself.
  const id = named(parts.xml(chart), 'externalData')[0]?.getAttributeNS(NS.r, 'id');
  const link = id ? parts.links(chart).find((other) => other.id === id) : undefined;
  // A workbook outside the package can't be written here. Only the chart takes the new data, and
  // this text ends up in the answer to the agent.
  if (link?.external) return ' (the workbook that it is linked to was not changed)';
  if (!link?.target || !parts.has(link.target) || cells.length === 0) return '';
  if (!/\.xls[xm]$/i.test(link.target)) throw new ChartRefusal('keeps its data in a kind of workbook that these tools cannot change');
  const book = await openBook(await parts.bytes(link.target));
  // Remembers the cells filled during this call. Two series with the same new labels both list the
  // same label cells; without this set, the second would find the first one's text there and be
  // refused for lack of room.
  const written = new Set<string>();
  for (const { sheet: name, row, column, value, isNew } of cells) {
    const sheet = book.sheets().find((other) => other.name === name);
    if (!sheet) throw new ChartRefusal(`reads "${name}", which is no sheet of its workbook`);
    // Series share the cells of their labels.
    const place = `${name} ${row} ${column}`;
    // Only cells marked as new have to be empty. Cells that the chart already read are simply
    // overwritten.
    if (isNew && !written.has(place) && (sheet.cell(row, column)?.value ?? null) !== null)
      throw new ChartRefusal('has no room for more labels: other data follow in its workbook');
    written.add(place);
    const tables = book.tables().filter((table) => table.sheet === sheet && column >= table.left && column <= table.right);
    const above = tables.find(({ bottom, totalsRows }) => bottom === row - 1 && totalsRows === 0);
    // A table that ends right above a new row takes it in, so one with its bottom in row 5 grows
    // when a label lands in row 6. A table with a totals row doesn't grow.
    if (isNew && above) book.grow(above, 1);
    const headed = tables.find(({ top, headerRows }) => top === row && headerRows > 0);
    // A table keeps its column names apart from the cells, so a heading is changed in both. The
    // index counts from the table's left edge: column 4 in a table that starts at column 2 is
    // index 2.
    if (headed && value !== null) book.renameColumn(headed, column - headed.left, String(value));
    book.setValue(sheet, row, column, value);
  }
  book.calculate();
  // The package gets the workbook only after every cell has been accepted. A refusal in the loop
  // leaves the stored one as it was.
  parts.put(link.target, await book.save());
  return '';
}

/** The `wanted`th of these charts gets new data. */
export async function setChart(
  parts: Parts,
  charts: string[],
  { chart: wanted = 1, labels, series }: Operation,
  number: number,
  place: string,
): Promise<string> {
  // Charts count from one, so 0 or a number past the end finds nothing and is refused below.
  const part = charts[Number(wanted) - 1];
  if (!part) throw refusal(number, charts.length ? `there is no chart ${wanted} ${place} (it has ${charts.length}).` : `there is no chart ${place}.`);
  if (!Array.isArray(labels) && !Array.isArray(series)) throw refusal(number, 'setChart needs labels or series: [{ name, values }].');
  try {
    const change = { ...(Array.isArray(labels) && { labels }), ...(Array.isArray(series) && { series }) } as ChartChange;
    // The chart is changed first, because that yields the cells which the workbook then has to
    // take over.
    const note = await changeWorkbook(parts, part, changeChart(parts.xml(part), change));
    const count = handwritten(parts.xml(part));
    const warning = count > 0 ? ` (${count} of its labels were written by hand and say what they said: check them)` : '';
    return `changed the data of chart ${wanted} ${place}${note}${warning}`;
  } catch (error) {
    // The messages of a ChartRefusal are the rest of a sentence that starts with the chart, such
    // as "has no room for more labels". Other errors pass through unchanged.
    throw error instanceof ChartRefusal ? refusal(number, `chart ${wanted} ${place} ${error.message}.`) : error;
  }
}

/** Replaces words on a chart and in its names and labels; those stay where the workbook behind them can't follow. */
export async function replaceOnChart(parts: Parts, part: string, find: string, replacement: string): Promise<number> {
  // The replacement is tried on a copy, so that a refusal by the workbook leaves the chart's names
  // and labels as they were.
  const copy = parseXml(serialize(parts.xml(part)));
  let replaced = 0;
  try {
    const { count, cells } = replaceInChart(copy, find, replacement);
    await changeWorkbook(parts, part, cells);
    if (count > 0) parts.put(part, serialize(copy));
    replaced = count;
  } catch (error) {
    if (!(error instanceof ChartRefusal)) throw error;
  }
  // Runs after a refusal too, since the words in the chart's own paragraphs have no cells behind
  // them. The sum counts both kinds of replacement.
  return replaced + replaceInParagraphs(parts.xml(part), 'a', find, replacement, true);
}
