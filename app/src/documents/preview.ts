/** Turns office files into records that the window can draw without any office program. */
import { readFileSync, statSync } from 'node:fs';
import { basename, extname } from 'node:path';
import type { PreviewContent, PreviewSheet } from '@agent-vantle/contract';
import { readDelimited } from './delimited';
import { kindOf } from './preview-kinds';
import { presentationPreview } from './preview-slides';
import { docToText, docxToHtml } from './word-text';
import { openWorkbook } from './workbooks';
import type { ZipLimits } from './zip';

const MB = 1024 * 1024;
/**
 * Sheets are cut to these sizes. documentPreview also sends them along as rowLimit and
 * columnLimit, beside the true totals.
 */
export const ROWS = 500;
export const COLS = 60;
/** Tighter than for the agent's tools: a preview must come soon and stay small. */
const LIMITS: ZipLimits = { archive: 12 * MB, expanded: 150 * MB, entries: 5000 };

/**
 * Totals are counted before the cut, so 600 rows of 100 columns report 600 and 100 but carry 500
 * rows of 60 cells. The reduce starts at 0, which gives an empty file 0 columns.
 */
const capped = (name: string, rows: unknown[][]): PreviewSheet => ({
  name,
  totalRows: rows.length,
  totalColumns: rows.reduce((most, row) => Math.max(most, row.length), 0),
  rows: rows.slice(0, ROWS).map((row) => row.slice(0, COLS).map((cell) => String(cell ?? ''))),
});

async function sheetsOf(path: string, bytes: Buffer): Promise<PreviewSheet[]> {
  const extension = extname(path).toLowerCase();
  if (extension === '.csv' || extension === '.tsv') return [capped(basename(path), (await readDelimited(bytes, extension)).rows)];
  // The arrays count from 0, but shown counts rows and columns from 1. Rows are filled to one
  // width here, while those from capped may differ in length.
  return (await openWorkbook(bytes, extension, LIMITS)).map(({ name, rtl, rowCount, columnCount, shown }) => ({
    name,
    totalRows: rowCount,
    totalColumns: columnCount,
    rows: Array.from({ length: Math.min(rowCount, ROWS) }, (_, row) =>
      Array.from({ length: Math.min(columnCount, COLS) }, (_, column) => shown(row + 1, column + 1)),
    ),
    ...(rtl !== undefined && { rtl }),
  }));
}

export async function documentPreview(path: string): Promise<PreviewContent | undefined> {
  const kind = kindOf(path);
  if (!kind) return undefined;
  const { size } = statSync(path);
  // The size comes from the file's metadata, so a file over its limit is turned away before its
  // bytes are loaded.
  if (size > (kind === 'pdf' ? 40 : 12) * MB) return { kind: 'too-large' };
  const bytes = readFileSync(path);
  switch (kind) {
    case 'pdf':
      return { kind, data: new Uint8Array(bytes) };
    case 'html':
      // Both Word formats arrive here as html, but a .doc leaves as plain text, so the kind in the
      // reply changes with it.
      return extname(path).toLowerCase() === '.doc'
        ? { kind: 'text', text: await docToText(bytes, { marks: false }) }
        : { kind, html: await docxToHtml(bytes, LIMITS) };
    case 'slides': {
      const { slides, limitation } = await presentationPreview(bytes);
      return { kind, slides, limitation };
    }
    case 'sheet':
      return { kind, sheets: await sheetsOf(path, bytes), rowLimit: ROWS, columnLimit: COLS };
    default:
      // A new kind without a case of its own makes this line fail the type check.
      return kind satisfies never;
  }
}
