/** What the scripts of the skills read tables with; it is built into files that ship with them. */
import { basename, extname } from 'node:path';
import { readDelimited } from './delimited';
import type { CellValue, PlainValue } from './sheet-grid';
import { openWorkbook } from './workbooks';

export { dateOf, numberOf, readsBack } from '@agent-vantle/contract/figures';
export { decode } from './text-encoding';

interface Row {
  /** Where it stands in the file, from 1. */
  line: number;
  row: PlainValue[];
}

const isMoney = (cell: CellValue) => cell !== null && typeof cell === 'object' && 'amount' in cell;

/** The filled rows of a table. Texts stay texts: what they mean, the column decides. */
export async function openTable(bytes: Buffer, file: string, wanted?: string): Promise<{ cells: Row[]; about: string; delimiter?: string }> {
  const extension = extname(file).toLowerCase();
  if (!/^\.(?:xlsx|xlsm|xls|ods)$/.test(extension)) {
    const { rows, places, delimiter, encoding } = await readDelimited(bytes, extension);
    const name = { ',': 'commas', ';': 'semicolons', '\t': 'tabs' }[delimiter] ?? `"${delimiter}"`;
    return { cells: rows.map((row, index) => ({ line: places[index]!, row })), about: `columns cut at ${name}, ${encoding}`, delimiter };
  }
  const sheets = await openWorkbook(bytes, extension);
  const names = sheets.map(({ name }) => `"${name}"`).join(', ');
  const sheet = wanted ? sheets.find(({ name }) => name === wanted) : sheets[0];
  if (!sheet) throw new Error(wanted ? `There is no sheet "${wanted}". Sheets: ${names}.` : `${basename(file)} has no sheets.`);
  const { rowCount, columnCount, value } = sheet;
  const currencies = Array.from({ length: columnCount }, () => new Set<string>());
  const cells = Array.from({ length: rowCount }, (_, row) =>
    Array.from({ length: columnCount }, (_, column) => {
      const cell = value(row + 1, column + 1);
      if (isMoney(cell)) currencies[column]!.add(cell.currency);
      return cell;
    }),
  );
  // Euros and dollars can't be added up: in a column that holds both, amounts keep their signs.
  const plain = (cell: CellValue, column: number) => (!isMoney(cell) ? cell : currencies[column]!.size > 1 ? `${cell.amount} ${cell.currency}` : cell.amount);
  const all = cells.map((row, index) => ({ line: index + 1, row: row.map(plain) }));
  return {
    cells: all.filter(({ row }) => row.some((cell) => cell !== null)),
    about: `workbook, sheet "${sheet.name}"${sheets.length > 1 ? ` of ${names}` : ''}`,
  };
}
