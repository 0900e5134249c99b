/** Writes a plain presentation from titles, points, texts, tables and pictures, without any design work. */
import { loadPicture } from './drawings';
import { fit } from './images';
import { isRtl, plain } from './inline';
import { DocError, writeInProject } from './paths';
import { xmlText } from './xml-text';

const MAX_SLIDES = 300;
const [WIDTH, HEIGHT, MARGIN] = [13.33, 7.5, 0.6];
const FULL = WIDTH - 2 * MARGIN;
const HALVES = WIDTH - 3 * MARGIN;
const [INK, QUIET, HEADER_FILL] = ['1F1E1C', '57534E', 'EDEBE7'];

export interface SimpleSlide {
  title?: string;
  subtitle?: string;
  bullets?: string[];
  text?: string;
  table?: unknown[][];
  image?: string;
  notes?: string;
}

const shown = (text: unknown): string => xmlText(plain(text));
const wordsOf = ({ title, subtitle, text, bullets }: SimpleSlide): string => [title, subtitle, text, ...(bullets ?? [])].filter(Boolean).join(' ');

export async function createPptx(output: string, { title, rtl, slides }: { title?: string; rtl?: unknown; slides?: SimpleSlide[] }): Promise<string> {
  if (!Array.isArray(slides) || slides.length === 0) throw new DocError('Give slides: [{ title, bullets | text | table | image, notes }].');
  if (slides.length > MAX_SLIDES) throw new DocError(`Keep a presentation to ${MAX_SLIDES} slides or fewer.`);
  const forced = typeof rtl === 'boolean' ? rtl : undefined;
  const { default: Presentation } = await import('pptxgenjs');
  const deck = new Presentation();
  deck.layout = 'LAYOUT_WIDE';
  deck.author = 'Agent Vantle';
  if (title) deck.title = xmlText(title);
  const deckRtl = isRtl(slides.map(wordsOf).join(' '), forced);
  if (deckRtl) deck.rtlMode = true;

  for (const content of slides) {
    const slide = deck.addSlide();
    const right = isRtl(wordsOf(content), forced);
    const look = { fontFace: 'Arial', color: INK, rtlMode: right, lang: right ? 'ar-SA' : 'en-US', align: right ? 'right' : 'left' } as const;
    const { bullets, text, table, image, notes } = content;
    const written = Boolean(bullets?.length || text || table?.length);
    if (!written && !image) {
      slide.addText(shown(content.title), { ...look, x: MARGIN, y: 2.4, w: FULL, h: 1.4, fontSize: 40, bold: true, align: 'center', valign: 'middle' });
      if (content.subtitle) slide.addText(shown(content.subtitle), { ...look, x: MARGIN, y: 3.9, w: FULL, h: 1, fontSize: 22, color: QUIET, align: 'center' });
    } else {
      if (content.title) slide.addText(shown(content.title), { ...look, x: MARGIN, y: 0.35, w: FULL, h: 1, fontSize: 30, bold: true, valign: 'middle' });
      const y = content.title ? 1.5 : 0.5;
      const h = HEIGHT - y - 0.5;
      const split = written && Boolean(image);
      const w = split ? HALVES * 0.55 : FULL;
      const x = split && right ? WIDTH - MARGIN - w : MARGIN;
      if (bullets?.length) {
        const points = bullets.map((point) => ({
          text: shown(point),
          options: { bullet: true, breakLine: true, paraSpaceAfter: 8, align: look.align, rtlMode: right },
        }));
        slide.addText(points, { ...look, x, y, w, h, fontSize: 20, valign: 'top' });
      } else if (text) slide.addText(shown(text), { ...look, x, y, w, h, fontSize: 20, valign: 'top' });
      else if (table?.length) {
        const columns = Math.max(...table.map((row) => row.length));
        const rows = table.map((row, index) => {
          const cells = Array.from({ length: columns }, (_, column) => ({
            text: shown(row[column]),
            options: { bold: index === 0, fill: { color: index === 0 ? HEADER_FILL : 'FFFFFF' }, align: look.align },
          }));
          return deckRtl || right ? cells.reverse() : cells;
        });
        slide.addTable(rows, { x, y, w, fontFace: 'Arial', color: INK, fontSize: 14, border: { type: 'solid', pt: 1, color: 'BBBBBB' }, autoPage: false });
      }
      if (image) {
        const picture = await loadPicture(image);
        const room = split ? HALVES - w : FULL;
        const left = split && !right ? WIDTH - MARGIN - room : MARGIN;
        const size = fit(picture, { maxWidth: room * 100, maxHeight: h * 100 });
        const [width, height] = [size.width / 100, size.height / 100];
        slide.addImage({ data: `data:${picture.mime};base64,${picture.data.toString('base64')}`, x: left + (room - width) / 2, y, w: width, h: height });
      }
    }
    if (notes) slide.addNotes(xmlText(notes));
  }
  writeInProject(output, (await deck.write({ outputType: 'nodebuffer', compression: true })) as Uint8Array);
  return `${slides.length} slide(s)`;
}
