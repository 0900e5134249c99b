/** How much longer everyday documents take than the libraries underneath need for the bare work. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import excel from 'exceljs';
import PDFDocument from 'pdfkit';
import { deckTools } from './deck/tools';
import { fontPath } from './fonts';
import { collected, createPdf } from './pdf';
import { withPdf } from './pdf-text';
import { readDocument } from './read';
import { createXlsx } from './sheets';
import { createPptx } from './simple-slides';

const ROUNDS = 3;
const SENTENCE = 'The quarter went better than planned, because renewals came early and two new partners joined in spring. ';

/**
 * Answers how many times longer work takes than bare. The fastest round of each counts, which
 * leaves out chance delays: 300, 240 and 260 ms against 100, 120 and 110 ms give 240 / 100 = 2.4.
 * The two take turns, so that a slow spell of the machine is likelier to touch both.
 */
async function ratio(work: () => Promise<unknown>, bare: () => Promise<unknown>): Promise<number> {
  const times = [work, bare].map(() => Number.POSITIVE_INFINITY);
  for (let round = 0; round < ROUNDS; round++)
    for (const [index, run] of [work, bare].entries()) {
      const started = performance.now();
      await run();
      times[index] = Math.min(times[index]!, performance.now() - started);
    }
  return times[0]! / times[1]!;
}

export async function bench(): Promise<{ name: string; value: number; unit: string; limit?: number }[]> {
  const folder = mkdtempSync(join(tmpdir(), 'av-bench-'));
  const at = (name: string) => join(folder, name);
  // Must be set before the deck is made: deckTools.create gets only the relative path "deck.pptx",
  // while the other calls get full paths.
  process.env.AV_DOC_PROJECT = folder;
  const paragraphs = Array.from({ length: 140 }, () => SENTENCE.repeat(5));
  // 100,000 rows of five cells, numbers and text mixed; both ways of writing the sheet get the
  // same array.
  const rows = Array.from({ length: 100_000 }, (_, index) => [index, `Item ${index}`, index * 1.5, 'open', 12]);
  const points = ['Renewals came early', 'Two new partners', 'Costs held'];

  async function bareText(texts: string[]): Promise<Buffer> {
    const doc = new PDFDocument({ size: 'A4', margin: 56, font: fontPath('latin-400') });
    for (const text of texts) doc.fontSize(11).text(text, { lineGap: 4 }).moveDown(0.5);
    return collected(doc);
  }
  async function bareSheet(): Promise<unknown> {
    const workbook = new excel.Workbook();
    workbook.addWorksheet('Sheet').addRows(rows);
    return workbook.xlsx.writeBuffer();
  }
  // This baseline is the project's own plain createPptx with the same three points on ten slides,
  // not a library by itself.
  const bareDeck = () => createPptx(at('bare.pptx'), { slides: Array(10).fill({ text: points.join('\n') }) });
  // Made once, outside the timing. 140 such paragraphs fill about 20 pages, or 7 a page, so 2,100
  // give about 300. Fewer pages would break the bare reading, which asks for each page up to 300.
  await createPdf(at('long.pdf'), { text: Array.from({ length: 2100 }, () => SENTENCE.repeat(5)).join('\n\n') });
  const barePages = () =>
    withPdf(readFileSync(at('long.pdf')), async (pdf) => {
      for (let page = 1; page <= 300; page++) await (await pdf.getPage(page)).getTextContent();
    });
  async function readPages(): Promise<void> {
    // Pages 1 to 100, 101 to 200 and 201 to 300, so that both sides read the same pages.
    for (const from of [1, 101, 201]) await readDocument(at('long.pdf'), { from, count: 100 });
  }

  // Each await ends before the next entry starts, so the measurements don't disturb one another.
  // limit is the highest ratio meant to be accepted; nothing here enforces it.
  const results = [
    {
      name: 'a 10-slide deck with its PDF, to a bare presentation',
      limit: 15,
      value: await ratio(
        () => deckTools.create({ path: 'deck.pptx', slides: Array.from({ length: 10 }, (_, slide) => ({ title: `Result ${slide}`, points })) }),
        bareDeck,
      ),
    },
    {
      name: 'a 20-page document, to bare text in a PDF',
      limit: 4,
      value: await ratio(
        () => createPdf(at('a.pdf'), { text: paragraphs.join('\n\n') }),
        () => bareText(paragraphs),
      ),
    },
    { name: 'a sheet of 100,000 rows, to a bare workbook', limit: 4, value: await ratio(() => createXlsx(at('a.xlsx'), { rows }), bareSheet) },
    { name: 'reading 300 pages, to a bare reading', limit: 2, value: await ratio(readPages, barePages) },
  ];
  rmSync(folder, { recursive: true, force: true });
  return results.map((result) => ({ ...result, unit: 'times' }));
}
