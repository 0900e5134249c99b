/** The icons as figures of a PDF page, filled in the current colour. */
import type { IconElement } from '../elements';
import { PT } from './text';

/**
 * Turns an icon's box into points and fills the figure for its shape in one opaque colour. Figures
 * given as shares of the box stretch with it, while stars and hexagons are measured by half the
 * shorter side and stay regular. A shape without a case of its own becomes a plain disc.
 */
type Corner = [x: number, y: number];

export function drawIcon(doc: PDFKit.PDFDocument, el: IconElement): void {
  const [x, y, w, h] = [el.x, el.y, el.w, el.h].map((value) => value * PT);
  const [cx, cy] = [x + w / 2, y + h / 2];
  const radius = Math.min(w, h) / 2;
  const polygon = (...corners: Corner[]) => doc.polygon(...corners).fill();
  /** Corners given as shares of the box. */
  const figure = (...corners: Corner[]) => polygon(...corners.map(([across, down]): Corner => [x + across * w, y + down * h]));
  // Corners stand at equal angles around the centre. As y grows downwards on the page, -90 degrees
  // puts the first one at the top.
  const around = (count: number, distance: (index: number) => number, first = -90) =>
    polygon(
      ...Array.from({ length: count }, (_, index): Corner => {
        const angle = ((first + (360 / count) * index) * Math.PI) / 180;
        return [cx + Math.cos(angle) * distance(index), cy + Math.sin(angle) * distance(index)];
      }),
    );
  // Tips and notches take turns: five points make ten corners 36 degrees apart, the even ones at
  // the full radius, the odd ones at ratio times it.
  const star = (points: number, ratio: number) => around(points * 2, (index) => (index % 2 ? ratio : 1) * radius);
  const disc = (size: number, atX = cx, atY = cy) => doc.circle(atX, atY, size * radius).fill();

  doc.fillColor(`#${el.fill}`, 1);
  switch (el.shape) {
    case 'star5':
      return void star(5, 0.45);
    case 'gear6':
      return void star(12, 0.78);
    case 'sun':
      return void star(12, 0.6);
    case 'diamond':
      return void figure([0.5, 0], [1, 0.5], [0.5, 1], [0, 0.5]);
    case 'hexagon':
    case 'cube':
      // Starting at 0 degrees puts a corner at the right, so the hexagon lies flat at top and
      // bottom.
      return void around(6, () => radius, 0);
    case 'triangle':
      return void figure([0.5, 0], [1, 1], [0, 1]);
    case 'funnel':
      return void figure([0, 0], [1, 0], [0.62, 0.6], [0.62, 1], [0.38, 1], [0.38, 0.6]);
    case 'upArrow':
      return void figure([0.5, 0], [1, 0.5], [0.7, 0.5], [0.7, 1], [0.3, 1], [0.3, 0.5], [0, 0.5]);
    case 'rightArrow':
      return void figure([0, 0.25], [0.6, 0.25], [0.6, 0], [1, 0.5], [0.6, 1], [0.6, 0.75], [0, 0.75]);
    case 'leftArrow':
      return void figure([1, 0.25], [0.4, 0.25], [0.4, 0], [0, 0.5], [0.4, 1], [0.4, 0.75], [1, 0.75]);
    case 'chevron':
      return void figure([0, 0], [0.6, 0], [1, 0.5], [0.6, 1], [0, 1], [0.4, 0.5]);
    case 'lightningBolt':
      return void figure([0.55, 0], [0.15, 0.55], [0.45, 0.55], [0.35, 1], [0.85, 0.4], [0.55, 0.4]);
    case 'mathPlus':
      figure([0.35, 0], [0.65, 0], [0.65, 1], [0.35, 1]);
      return void figure([0, 0.35], [1, 0.35], [1, 0.65], [0, 0.65]);
    case 'heart':
      doc
        .moveTo(cx, y + h)
        .bezierCurveTo(x - 0.1 * w, cy, x + 0.1 * w, y - 0.1 * h, cx, y + 0.28 * h)
        .bezierCurveTo(x + 0.9 * w, y - 0.1 * h, x + 1.1 * w, cy, cx, y + h);
      return void doc.fill();
    case 'cloud':
      disc(0.45, x + 0.3 * w, cy + 0.1 * h);
      disc(0.55, x + 0.55 * w, cy - 0.1 * h);
      disc(0.4, x + 0.75 * w, cy + 0.12 * h);
      // Fills the gap below, from the centre of the left disc to that of the right one.
      return void doc.rect(x + 0.3 * w, cy + 0.1 * h, 0.45 * w, 0.4 * radius).fill();
    case 'teardrop':
      disc(0.75, cx, cy + 0.1 * h);
      return void polygon([cx - 0.7 * radius, cy], [cx, y], [cx + 0.7 * radius, cy]);
    case 'donut':
      // Both circles belong to one path, so the even-odd rule leaves the inner one empty; filled
      // one by one they would make a full disc.
      return void doc
        .circle(cx, cy, radius)
        .circle(cx, cy, radius / 2)
        .fill('even-odd');
    case 'moon':
      return void disc(1);
    default:
      return void disc(0.85);
  }
}
