/** Which documents the window can show, and as what. Kept apart so that asking costs nothing. */
import { extname } from 'node:path';

const KINDS = {
  '.pdf': 'pdf',
  '.docx': 'html',
  '.doc': 'html',
  '.pptx': 'slides',
  '.xlsx': 'sheet',
  '.xlsm': 'sheet',
  '.xls': 'sheet',
  '.ods': 'sheet',
  '.csv': 'sheet',
  '.tsv': 'sheet',
} as const;

export function kindOf(path: string): (typeof KINDS)[keyof typeof KINDS] | undefined {
  return KINDS[extname(path).toLowerCase() as keyof typeof KINDS];
}
