/** What the scripts of the skills read tables with; it is built into files that ship with them. */
import { basename, extname } from 'node:path';
import { readDelimited } from './delimited';
import type { PlainValue } from './sheet-grid';
import { openWorkbook } from './workbooks';

export { dateOf, numberOf, readsBack } from '@agent-vantle/contract/figures';
export { decode } from './text-encoding';

interface Row {
  /** Where it stands in the file, from 1. */
  line: number;
  row: PlainValue[];
}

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
  const all = Array.from({ length: rowCount }, (_, row) => ({
    line: row + 1,
    row: Array.from({ length: columnCount }, (_, column) => value(row + 1, column + 1)),
  }));
  return {
    cells: all.filter(({ row }) => row.some((cell) => cell !== null)),
    about: `workbook, sheet "${sheet.name}"${sheets.length > 1 ? ` of ${names}` : ''}`,
  };
}
