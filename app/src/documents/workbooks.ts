/** Opens workbooks and tables of every kind that the tools read. */
import type { CellObject } from '@e965/xlsx';
import type { Workbook } from 'exceljs';
import { textIn } from './text-encoding';
import { checkZip, type ZipLimits } from './zip';

export async function openWorkbook(bytes: Buffer, limits?: ZipLimits): Promise<Workbook> {
  await checkZip(bytes, 'workbook', limits);
  const { default: excel } = await import('exceljs');
  const workbook = new excel.Workbook();
  await workbook.xlsx.load(bytes as unknown as Parameters<Workbook['xlsx']['load']>[0]);
  return workbook;
}

export interface OldSheet {
  name: string;
  rows: unknown[][];
}

const DAY = 86_400_000;

/** A date cell as the same date and time in UTC; the library's own dates depend on this computer's time zone. */
function dateOf({ t, v, z, w }: CellObject, epoch: number, isDate: (format: string) => boolean): Date | undefined {
  if (t === 'n' && z && isDate(String(z))) return new Date(epoch + Math.round((v as number) * 86_400) * 1000);
  if (t === 'd' && v instanceof Date) return w?.includes(':') ? new Date(v.getTime() - v.getTimezoneOffset() * 60_000) : v;
  return undefined;
}

/** Sheets of older and OpenDocument workbooks; `shown` gives the cells as the workbook displays them. */
export async function readOldWorkbook(bytes: Buffer, { shown = false, limits }: { shown?: boolean; limits?: ZipLimits } = {}): Promise<OldSheet[]> {
  const zipped = bytes.subarray(0, 2).toString('latin1') === 'PK';
  if (zipped) await checkZip(bytes, 'workbook', limits);
  const { default: xlsx } = await import('@e965/xlsx');
  const workbook = xlsx.read(bytes, { type: 'buffer', cellNF: true, cellDates: zipped });
  const epoch = Date.UTC(1899, 11, 30) + (workbook.Workbook?.WBProps?.date1904 ? 1462 * DAY : 0);
  return workbook.SheetNames.map((name) => {
    const sheet = workbook.Sheets[name]!;
    for (const cell of shown ? [] : (Object.values(sheet) as CellObject[])) {
      const date = cell && dateOf(cell, epoch, xlsx.SSF.is_date);
      if (date) Object.assign(cell, { t: 'd', v: date });
    }
    return { name, rows: xlsx.utils.sheet_to_json(sheet, { header: 1, defval: '', raw: !shown, blankrows: true }) };
  });
}

export async function readDelimited(bytes: Buffer, extension: string): Promise<{ rows: string[][]; delimiter: string }> {
  const { default: papa } = await import('papaparse');
  const { data, meta } = papa.parse<string[]>(textIn(bytes), {
    skipEmptyLines: 'greedy',
    ...(extension === '.tsv' && { delimiter: '\t' }),
  });
  return { rows: data, delimiter: meta.delimiter };
}
