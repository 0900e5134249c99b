/** Pictures of finished slides, side by side, for the agent to look at. */
import { createRequire } from 'node:module';
import { withPdf } from '../pdf-text';
import { H, W } from './elements';

const COLUMNS = 3;
const WIDTH = 520;
const HEIGHT = Math.round((WIDTH * H) / W);
const GAP = 8;
const ON_A_SHEET = 12;
const MAX_SHEETS = 3;
export const MOST_SHOWN = ON_A_SHEET * MAX_SHEETS;

/** JPEG files in Base64, of twelve slides each; none where this computer has no drawing library. */
export async function slideSheets(pdf: Uint8Array): Promise<string[]> {
  let canvas: typeof import('@napi-rs/canvas');
  try {
    canvas = createRequire(import.meta.url)('@napi-rs/canvas');
  } catch {
    return []; // it comes in a form for each kind of computer
  }
  return withPdf(pdf, async (document) => {
    const sheets: string[] = [];
    for (let first = 1; first <= document.numPages && sheets.length < MAX_SHEETS; first += ON_A_SHEET) {
      const count = Math.min(ON_A_SHEET, document.numPages - first + 1);
      const columns = Math.min(COLUMNS, count);
      const sheet = canvas.createCanvas(columns * (WIDTH + GAP) + GAP, Math.ceil(count / columns) * (HEIGHT + GAP) + GAP);
      const surface = sheet.getContext('2d');
      surface.fillStyle = '#808080';
      surface.fillRect(0, 0, sheet.width, sheet.height);
      for (let index = 0; index < count; index++) {
        const page = await document.getPage(first + index);
        const viewport = page.getViewport({ scale: WIDTH / page.getViewport({ scale: 1 }).width });
        const slide = canvas.createCanvas(WIDTH, HEIGHT);
        await page.render({ canvas: slide as unknown as Parameters<typeof page.render>[0]['canvas'], viewport }).promise;
        surface.drawImage(slide, GAP + (index % columns) * (WIDTH + GAP), GAP + Math.floor(index / columns) * (HEIGHT + GAP));
        page.cleanup();
      }
      sheets.push((await sheet.encode('jpeg', 80)).toString('base64'));
    }
    return sheets;
  });
}
