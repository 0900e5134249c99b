/** Writes a planned deck as a PDF, a page for each slide. */
import PDFDocument from 'pdfkit';
import { collected } from '../../pdf';
import { H, type ImageElement, type SlideElement, W } from '../elements';
import type { DeckOutline } from '../outline';
import type { DeckPlan } from '../plan';
import { drawChart } from './chart';
import { drawIcon } from './icon';
import { marked } from './mark';
import { drawTable } from './table';
import { createSetter, PT } from './text';

/**
 * Goes through the planned slides: adds a page, paints its background, then draws the elements in
 * their order, so that later ones cover earlier ones. Boxes come in the plan's units and are
 * multiplied by PT into points. One setter serves the whole document, and it works out a slide's
 * text factors before that slide's elements are drawn.
 */
const PROGRAM = 'Agent Vantle';
const SIZE: [number, number] = [W * PT, H * PT];

function drawImage(doc: PDFKit.PDFDocument, { img, ...box }: ImageElement): void {
  const [x, y, w, h] = [box.x, box.y, box.w, box.h].map((value) => value * PT);
  const { turn = 0 } = img;
  const [cx, cy] = [x + w / 2, y + h / 2];
  // A quarter turn swaps the sides: a box of 4 by 3 gets a picture of 3 by 4, which fills it once
  // turned about the centre.
  const [wide, high] = turn % 180 ? [h, w] : [w, h];
  // Cuts off what the covering picture has beyond the box. Set before the rotation, the cut
  // follows the box as it lies on the slide.
  doc.rect(x, y, w, h).clip();
  doc.rotate(turn, { origin: [cx, cy] });
  doc.image(img.data, cx - wide / 2, cy - high / 2, { cover: [wide, high], align: 'center', valign: 'center' });
}

export async function renderPdf(plan: DeckPlan, { title, author, look }: DeckOutline): Promise<Buffer> {
  const { t, slides } = plan;
  const doc = new PDFDocument({
    size: SIZE,
    margin: 0,
    autoFirstPage: false,
    info: { Title: title || 'Presentation', Author: author || PROGRAM, Creator: PROGRAM },
  });
  const setter = createSetter(doc, t.body, look?.files);

  function draw(el: SlideElement, factor: number): void {
    const [x, y, w, h] = [el.x, el.y, el.w, el.h].map((value) => value * PT);
    switch (el.t) {
      case 'rect': {
        const shape = el.radius ? doc.roundedRect(x, y, w, h, el.radius * PT) : doc.rect(x, y, w, h);
        // Transparency is in percent: 25 gives an opacity of 0.75, and none given means opaque.
        shape.fillOpacity(1 - (el.transparency ?? 0) / 100).fill(`#${el.fill}`);
        break;
      }
      case 'ellipse':
        doc
          .ellipse(x + w / 2, y + h / 2, w / 2, h / 2)
          .fillOpacity(1 - (el.transparency ?? 0) / 100)
          .fill(`#${el.fill}`);
        break;
      case 'line':
        doc
          .moveTo(x, y)
          .lineTo(x + w, y)
          .lineWidth(el.width)
          .stroke(`#${el.color}`);
        break;
      case 'icon':
        drawIcon(doc, el);
        break;
      case 'text':
        setter.textBox(el, factor);
        break;
      case 'chart':
        drawChart(doc, setter, el, plan);
        break;
      case 'table':
        drawTable(doc, setter, el, plan);
        break;
      case 'image':
        drawImage(doc, el);
    }
  }

  for (const { els } of slides) {
    doc.addPage({ size: SIZE, margin: 0 });
    doc.rect(0, 0, ...SIZE).fill(`#${t.bg}`);
    const factors = setter.factors(els);
    for (const el of els) {
      // Keeps an element's clip, rotation and opacity from reaching the next one.
      doc.save();
      draw(el, el.t === 'text' ? factors.get(el)! : 1);
      doc.restore();
    }
  }
  // The mark holds a digest of all bytes before it, so it has to be added last.
  return marked(await collected(doc));
}
