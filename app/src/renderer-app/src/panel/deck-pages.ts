/** Pictures of a finished deck's pages, drawn once in the window's life. */
import { call, host } from '../bridge';
import { openPdf, pageCanvas } from './documents/pdf';

const THUMB_WIDTH = 960;
const MAX_PAGES = 60;
const QUALITY = 0.86;

const known = new Map<string, Promise<string[]>>();

async function draw(folder: string, path: string): Promise<string[]> {
  const record = await call(host().engine.previewFile(folder, path));
  if (record.kind !== 'pdf') throw new Error('The deck has no PDF.');
  const pdf = await openPdf(record.data);
  try {
    const document = await pdf.document;
    const pages: string[] = [];
    for (let number = 1; number <= Math.min(document.numPages, MAX_PAGES); number++) {
      const { canvas, drawn } = pageCanvas(await document.getPage(number), THUMB_WIDTH);
      await drawn;
      pages.push(canvas.toDataURL('image/jpeg', QUALITY));
    }
    return pages;
  } finally {
    pdf.close();
  }
}

/** `stamp` tells one design of a file from the next. */
export function pagesOf(folder: string, path: string, stamp: string): Promise<string[]> {
  const key = [folder, path, stamp].join('\0');
  let pages = known.get(key);
  if (!pages) {
    pages = draw(folder, path);
    known.set(key, pages);
    pages.catch(() => known.delete(key));
  }
  return pages;
}
