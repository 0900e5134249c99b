/** Writes a PDF from content blocks on A4 pages. */
import PDFDocument from 'pdfkit';
import { blocksOf, type DocumentBlock, type DocumentContent, directionOf, isListRtl, withoutTitle } from '../blocks';
import { loadPicture } from '../drawings';
import { missingGlyphs } from '../fonts';
import { countedItems } from '../list-numbers';
import { DocError, writeInProject } from '../paths';
import { pagesFor } from '../tables';
import { xmlText } from '../xml-text';
import { createPage, QUIET } from './page';
import { drawTable } from './table';

/**
 * Sizes in points, looked up by level minus one: level 1 gets 22 and level 6 gets 11, the size of
 * body text, so there bold alone sets it apart.
 */
const HEADING = [22, 17, 14, 12.5, 11.5, 11];
const LIST_INDENT = 20;
/** Around a list item's bullet or number. */
const MARKER_GAP = 9;

const ARABIC = /\p{Script=Arabic}/u;

/** Readers turn a line of Arabic around letter by letter, so a figure that stands for several letters names them from the last to the first. */
function nameLigatures(doc: PDFKit.PDFDocument): void {
  const { _fontFamilies: fonts } = doc as unknown as { _fontFamilies: Record<string, { unicode?: number[][] }> };
  // The set matters when one font is filed under two names: a second reversal would put its
  // letters back in the first order.
  for (const { unicode } of new Set(Object.values(fonts)))
    for (const [figure, letters] of unicode?.entries() ?? [])
      if (letters?.length > 1 && ARABIC.test(String.fromCodePoint(...letters))) unicode![figure] = letters.toReversed();
}

/** The whole file, once the writer has ended it. */
export function collected(doc: PDFKit.PDFDocument): Promise<Buffer> {
  // This has to come before `doc.end()`, which writes the fonts' letter tables into the file.
  nameLigatures(doc);
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    doc.on('data', (chunk: Buffer) => chunks.push(chunk));
    doc.on('end', () => resolve(Buffer.concat(chunks)));
    doc.on('error', reject);
    doc.end();
  });
}

/**
 * Settles direction and page layout first, then draws the blocks one after another at the place
 * `page` keeps, numbers the pages and writes the file. The answer sums up blocks, pages and
 * characters without a glyph.
 */
export async function createPdf(output: string, { title, rtl, ...content }: DocumentContent & { title?: unknown; rtl?: unknown }): Promise<string> {
  const blocks = blocksOf(content);
  const heading = xmlText(String(title ?? ''));
  const direction = directionOf(blocks, heading, rtl);
  const { stretches, note } = pagesFor(withoutTitle(blocks, heading));
  // Buffered pages let `numberPages` go back to finished ones. The margin must equal `MARGIN` in
  // page.ts, which works out the edges by itself.
  const doc = new PDFDocument({
    size: 'A4',
    layout: stretches[0]!.lies ? 'landscape' : 'portrait',
    margin: 56,
    bufferPages: true,
    info: { Title: heading, Author: 'Agent Vantle', Creator: 'Agent Vantle' },
  });
  const page = createPage(doc, direction);

  function list(block: Extract<DocumentBlock, { type: 'list' }>): void {
    const items = countedItems(block).map((item) => ({ ...item, marker: item.ordered ? `${item.count}.` : item.level % 2 ? '◦' : '•' }));
    // The widest marker sets the step for the whole list, so items of one level line up. A marker
    // 14 points wide needs 23, more than 20, so the step is 23. An empty list gets 20.
    const step = Math.max(LIST_INDENT, MARKER_GAP + Math.max(...items.map(({ marker }) => page.markerWidth(marker))));
    const right = isListRtl(blocks, block, direction);
    for (const { text, level, marker } of items) {
      // With a step of 20, level 0 has its text at 20 and its marker at 4; level 1 has them at 40
      // and 24.
      const indent = step * (level + 1);
      // The marker is drawn before its text and does not move the place. A line is at most 19.25
      // points high here, so after this check the first line of text cannot go to a new page
      // without its marker.
      page.ensure(20);
      page.marker(marker, indent - step + 4, right);
      page.paragraph(text, { rtl: right, gap: 3, ...(right ? { x1: page.right - indent } : { x0: page.left + indent }) });
    }
    page.skip(4);
  }

  async function image({ path, width, caption }: Extract<DocumentBlock, { type: 'image' }>): Promise<void> {
    const picture = await loadPicture(path);
    if (picture.type !== 'png' && picture.type !== 'jpg') throw new DocError('PDF images must be PNG or JPEG.');
    const widest = Math.min(page.right - page.left, width ? width * 0.75 : Number.POSITIVE_INFINITY);
    // Pictures shrink but never grow. A 1000 by 500 picture on upright A4 has about 483 points of
    // width, so it is drawn at about 483 by 242. The 40 points kept free hold the gap and a
    // caption of one line.
    const scale = Math.min(1, widest / picture.width, (page.bottom - page.top - 40) / picture.height);
    const [w, h] = [picture.width * scale, picture.height * scale];
    // Room comes first, because a page break changes the `page.y` that the picture is placed at.
    page.ensure(h + 8);
    doc.image(picture.data, (page.left + page.right - w) / 2, page.y, { width: w, height: h });
    page.skip(h + 8);
    if (caption) page.paragraph(caption, { size: 9.5, gap: 8, color: QUIET, center: true });
  }

  if (heading) page.paragraph(heading, { size: 26, bold: true, gap: 14 });
  for (const [index, { lies }] of stretches.entries()) {
    if (index > 0) page.turn(lies);
    // Waiting for each block keeps the order, since a picture is loaded before it is drawn and all
    // blocks share one place on the page.
    for (const block of stretches[index]!.blocks) await draw(block);
  }

  async function draw(block: DocumentBlock): Promise<void> {
    switch (block.type) {
      case 'heading': {
        const size = HEADING[block.level - 1]!;
        page.skip(block.level <= 2 ? 8 : 4);
        // Keeps a heading with what follows: at level 1 this asks for 77 points, while a heading
        // of one line and its gap take 39 from left to right.
        page.ensure(size * 3.5);
        page.paragraph(block.text, { size, bold: true });
        break;
      }
      case 'paragraph':
        page.paragraph(block.text);
        break;
      case 'code':
        page.code(block.text);
        break;
      case 'list':
        list(block);
        break;
      case 'table':
        drawTable(doc, page, block, direction);
        break;
      case 'image':
        await image(block);
        break;
      case 'pagebreak':
        page.next();
    }
  }

  page.numberPages();
  // Paths are left out because they are not printed, so odd letters in a file name raise no
  // notice.
  const missing = missingGlyphs(heading + JSON.stringify(blocks, (key, value) => (key === 'path' ? undefined : value)));
  // The buffer is complete before the file is written, so a failure while drawing or collecting
  // leaves the output untouched.
  writeInProject(output, await collected(doc));
  const unseen = missing.length > 0 ? `. No font here has these characters, so they show as boxes: ${missing.slice(0, 20).join(' ')}` : '';
  return `${blocks.length} block(s), ${page.count} page(s)${note}${unseen}`;
}
