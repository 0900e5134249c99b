/** Draws a slide's chart as vector figures, with the proportions of the native one. */
import { axisReach, axisWriter, gridValues, isCircular, LEAST_SHARE, reach, sliceText, valueLabels, valuesOf, valueWriter } from '../chart-values';
import type { ChartElement } from '../elements';
import { chartColors, type DeckTheme, mix } from '../themes';
import { PT, type Setter } from './text';

const LEGEND = 30;
/**
 * The share of its place that a group of bars fills. The 0.15 used below as the margin before a
 * group is half of what remains, so the two must change together.
 */
const BAR_SHARE = 0.7;
/**
 * Bounds how much height slanted names can take: at 45 degrees a name 140 long reaches about 99
 * down.
 */
const LONGEST_NAME = 140;

interface Area {
  x: number;
  y: number;
  w: number;
  h: number;
}

/**
 * The helpers come first and the drawing starts at the end of the function: title, unit and legend
 * each take their strip from the area, then one of pie, bars or upright fills what is left. The
 * helpers share the colours, the label marks and the box, already scaled by PT.
 */
export function drawChart(
  doc: PDFKit.PDFDocument,
  setter: Setter,
  { chart, language, span, ...box }: ChartElement,
  { t, rtl }: { t: DeckTheme; rtl: boolean },
): void {
  const { type, labels, series, unit, title } = chart;
  // Circular charts have a colour for each label, others for each series. The legend follows the
  // same choice, so an index means the same colour in both.
  const colors = chartColors(t, isCircular(chart) ? labels.length : series.length).map((color) => `#${color}`);
  const valueText = valueWriter(chart, language);
  const axisText = axisWriter(chart, language);
  const marks = valueLabels(chart, language, box);
  const colorOf = (index: number) => colors[index]!;
  const area: Area = { x: box.x * PT, y: box.y * PT, w: box.w * PT, h: box.h * PT };

  /** Text whose middle stands at `y`, beginning, centred or ending at `x`, no wider than `room`. */
  function write(
    text: string,
    x: number,
    y: number,
    size: number,
    color: string,
    { align = 'left', bold = false, room = Number.POSITIVE_INFINITY } = {},
  ): void {
    const look = { bold, rtl };
    const wide = setter.width(text, size, look);
    // A text 100 wide in a room of 50 gets the factor 0.5 and is set at half its size. The inner 1
    // keeps an empty text from dividing by zero.
    const factor = Math.min(1, room / Math.max(1, wide));
    const back = { left: 0, center: 0.5, right: 1 }[align] ?? 0;
    // The baseline lies about a third of the size under the middle of the letters, and y grows
    // downwards. The start moves back by the shrunken width, so the alignment holds after scaling.
    setter.draw(text, { x: x - back * wide * factor, baseline: y + 0.35 * size * factor }, size * factor, color, look);
  }

  /** The size in which all of these texts fit their room, so that they look alike. */
  const sizeFor = (texts: string[], size: number, room: number) =>
    size * Math.min(1, ...texts.map((text) => room / Math.max(1, setter.width(text, size, { rtl }))));

  function legend(names: string[]): void {
    const gap = 30;
    const widths = names.map((name) => setter.width(name, 13, { rtl }) + gap);
    // Names 50 and 70 wide give steps of 80 and 100. Without the last gap, but with 16 for the
    // first colour box, the row is 166 wide, which is where the second name ends.
    const total = widths.reduce((sum, width) => sum + width, 0) - gap + 16;
    const factor = Math.min(1, area.w / total);
    const y = area.y + area.h - 12;
    let x = area.x + (area.w - total * factor) / 2;
    for (const [index, name] of names.entries()) {
      doc.rect(x, y - 5.5, 11, 11).fill(colorOf(index));
      write(name, x + 16, y, 13 * factor, t.text);
      x += widths[index] * factor;
    }
  }

  function pie({ x, y, w, h }: Area): void {
    // Losses and gaps become 0 and stay in the list, so that later slices keep their colours.
    const values = series[0].values.map((value) => Math.max(0, value ?? 0));
    // The 1 avoids a division by zero when no value is above 0; no slice is drawn then.
    const total = values.reduce((sum, value) => sum + value, 0) || 1;
    const radius = Math.min(w, h) / 2 - 10;
    const [cx, cy] = [x + w / 2, y + h / 2];
    const ring = type === 'doughnut';
    // Share 0 points straight up and shares run clockwise: 0.25 gives angle 0, which is three
    // o'clock.
    const at = (share: number, distance: number): [number, number] => {
      const angle = (share - 0.25) * 2 * Math.PI;
      return [cx + Math.cos(angle) * distance, cy + Math.sin(angle) * distance];
    };
    let start = 0;
    const slices = values.map((value) => {
      const from = start;
      start += value / total;
      return { from, share: value / total };
    });
    for (const [index, { from, share }] of slices.entries()) {
      if (share <= 0) continue;
      const arc = Array.from({ length: 49 }, (_, step) => at(from + (share * step) / 48, radius));
      doc.polygon([cx, cy], ...arc).fill(colorOf(index));
    }
    // A single slice fills the circle, and a dividing line would look like a cut in it.
    if (slices.filter(({ share }) => share > 0).length > 1) {
      doc.lineWidth(1.5).strokeColor(`#${t.bg}`);
      for (const { from, share } of slices)
        if (share > 0)
          doc
            .moveTo(cx, cy)
            .lineTo(...at(from, radius + 1))
            .stroke();
    }
    // The hole is painted over the slices and the dividing lines, so it must come after both and
    // before the percentages.
    if (ring) doc.circle(cx, cy, radius * 0.58).fill(`#${t.bg}`);
    for (const [index, { from, share }] of slices.entries()) {
      if (share <= LEAST_SHARE) continue;
      // 0.79 is the middle between the hole's edge at 0.58 and the rim.
      const [atX, atY] = at(from + share / 2, radius * (ring ? 0.79 : 0.72));
      write(`${Math.round(share * 100)}%`, atX, atY, 13, sliceText(colorOf(index).slice(1)), { align: 'center', bold: true });
    }
  }

  function bars({ x, y, w, h }: Area): void {
    const column = Math.min(Math.max(160, w * 0.35), Math.max(...labels.map((label) => setter.width(label, 13, { rtl }))) + 12);
    const [least, most] = span ?? reach(chart);
    // Where the bars carry their numbers, grid lines are left out and the scale runs from least to
    // most.
    const grid = marks.size ? [] : gridValues(least, most);
    // If least and most are both 0, the scale ends at 1, so that place has a span to divide by.
    const [lowest, highest] = [grid[0] ?? least, grid.at(-1) ?? (most - least ? most : 1)];
    const numbers = Math.max(40, ...valuesOf(chart).map((value) => setter.width(valueText(value), 12) + 8));
    // Numbers of losses stand at the left of their bars.
    const left = x + column + (least < 0 && marks.size ? numbers : 0);
    const place = (value: number) => left + ((value - lowest) / (highest - lowest)) * (x + w - numbers - left);
    const zero = place(0);
    const band = (h - 20) / labels.length;
    for (const value of grid) {
      const at = place(value);
      doc
        .moveTo(at, y + 10)
        .lineTo(at, y + h - 10)
        .lineWidth(0.75)
        .stroke(`#${mix(t.bg, t.muted, 0.3)}`);
      write(axisText(value), at, y + h - 2, 11, t.muted, { align: 'center', room: (place(highest) - left) / 4 });
    }
    const thick = (BAR_SHARE * band) / series.length;
    // Capped by the band as well, so that names of neighbouring rows don't run into each other
    // when there are many.
    const nameSize = Math.min(sizeFor(labels, 13, column - 8), band);
    for (const [index, label] of labels.entries()) {
      const top = y + 10 + index * band;
      write(label, x, top + band / 2, nameSize, t.text);
      for (const [order, { values }] of series.entries()) {
        const value = values[index];
        if (value === null) continue;
        const end = place(value);
        const at = top + 0.15 * band + order * thick;
        // A loss ends left of zero, so the smaller of the two is the left edge. A value of 0 still
        // shows as a bar 1 wide.
        doc.rect(Math.min(zero, end), at, Math.max(1, Math.abs(end - zero)), thick).fill(colorOf(order));
        if (marks.size) write(valueText(value), end + (value < 0 ? -5 : 5), at + thick / 2, marks.size, t.text, { align: value < 0 ? 'right' : 'left' });
      }
    }
  }

  function upright({ x, y, w, h }: Area): void {
    const stacked = type === 'stacked_column';
    const all = valuesOf(chart);
    const [lowestValue, highestValue] = [Math.min(...all), Math.max(...all)];
    // Lines may start above zero, as they show change rather than length. Values from 80 to 100
    // ask for a grid from 75, a quarter of their spread below the lowest. A given span goes before
    // this.
    const isHigh = type === 'line' && lowestValue > 0;
    const grid = span
      ? gridValues(...span)
      : isHigh
        ? gridValues(Math.max(0, lowestValue - (highestValue - lowestValue) / 4), highestValue)
        : gridValues(...axisReach(chart));
    const lowest = grid[0];
    // Counts on gridValues giving five values, the last one being the top of the axis.
    const range = grid[4] - lowest;
    const names = grid.map(axisText);
    const left = x + Math.max(48, ...names.map((name) => setter.width(name, 11) + 10));
    const right = x + w - 10;
    const ceiling = y + 18;
    const slot = (right - left) / labels.length;
    // Names too long for their places stand aslant, as office programs set them.
    const flatSize = sizeFor(labels, 13, slot - 4);
    const isSlanted = flatSize < 10;
    const nameSize = isSlanted ? sizeFor(labels, 12, LONGEST_NAME) : flatSize;
    // Leaves room under the axis for the names: 30 when they lie flat, otherwise 20 and the height
    // of the longest one, its width times the sine of 45 degrees.
    const floor = y + h - (isSlanted ? 20 + Math.max(...labels.map((label) => setter.width(label, nameSize, { rtl }))) * Math.SQRT1_2 : 30);
    const level = (value: number) => floor - ((value - lowest) / range) * (floor - ceiling);

    for (const [index, value] of grid.entries()) {
      const at = level(value);
      doc
        .moveTo(left, at)
        .lineTo(right, at)
        .lineWidth(0.75)
        .stroke(`#${mix(t.bg, t.muted, 0.3)}`);
      write(names[index], left - 8, at, 11, t.muted, { align: 'right' });
    }
    for (const [index, label] of labels.entries()) {
      const middle = left + slot * (index + 0.5);
      if (!isSlanted) write(label, middle, floor + 15, nameSize, t.text, { align: 'center' });
      else {
        // The name is turned around the point where it ends, so it rises from the lower left to
        // its place. Without restore, whatever is drawn next would be turned too.
        doc.save().rotate(-45, { origin: [middle, floor + 10] });
        write(label, middle, floor + 10, nameSize, t.text, { align: 'right' });
        doc.restore();
      }
    }

    // On an axis that starts above zero the base is the axis itself, so nothing reaches below the
    // floor.
    const zero = level(Math.max(lowest, 0));
    if (type === 'line' || type === 'area') {
      for (const [order, { values }] of series.entries()) {
        // Gaps are left out but the index is kept; it tells below whether two points are
        // neighbours.
        const points = values.flatMap((value, index) =>
          value === null ? [] : [{ value, index, at: [left + slot * (index + 0.5), level(value)] as [number, number] }],
        );
        // A gap ends the line, which begins anew behind it.
        const stretches: (typeof points)[] = [];
        for (const point of points) {
          // The values 1, gap, 3, 4 give two stretches: the first point alone and the last two
          // together. A lone point has no line, just the dot drawn later.
          if (stretches.at(-1)?.at(-1)?.index === point.index - 1) stretches.at(-1)!.push(point);
          else stretches.push([point]);
        }
        for (const stretch of stretches) {
          const corners = stretch.map(({ at }) => at);
          if (type === 'area') {
            doc.polygon([corners[0][0], zero], ...corners, [corners.at(-1)![0], zero]).fillOpacity(0.35);
            // The opacity must go back to 1, or the dots and texts that follow would be pale as
            // well.
            doc.fill(colorOf(order)).fillOpacity(1);
          }
          for (const [index, [px, py]] of corners.entries()) index ? doc.lineTo(px, py) : doc.moveTo(px, py);
          doc.lineWidth(3).lineJoin('round').stroke(colorOf(order));
        }
        for (const { value, at } of points) {
          doc.circle(...at, 4).fill(colorOf(order));
          if (marks.size) write(valueText(value), at[0], at[1] - 15, marks.size, t.text, { align: 'center' });
        }
      }
      return;
    }
    if (stacked) {
      for (const [index] of labels.entries()) {
        // Gains pile up from zero and losses pile down, apart from each other: 5, -2 and 3 fill 0
        // to 5, 0 to -2 and 5 to 8.
        const ends = { up: 0, down: 0 };
        for (const [order, { values }] of series.entries()) {
          const value = values[index];
          if (value === null) continue;
          const side = value < 0 ? 'down' : 'up';
          const [from, to] = [level(ends[side]), level(ends[side] + value)];
          doc.rect(left + slot * (index + 0.2), Math.min(from, to), slot * 0.6, Math.abs(from - to)).fill(colorOf(order));
          if (marks.isShown(order, index))
            write(valueText(value), left + slot * (index + 0.5), (from + to) / 2, marks.size, sliceText(colorOf(order).slice(1)), { align: 'center' });
          // Moves on after drawing, as the next value of the same sign begins where this one ends.
          ends[side] += value;
        }
      }
      return;
    }
    const thick = (BAR_SHARE * slot) / series.length;
    for (const [index] of labels.entries()) {
      for (const [order, { values }] of series.entries()) {
        const at = left + slot * (index + 0.15) + order * thick;
        const value = values[index];
        if (value === null) continue;
        const end = level(value);
        doc.rect(at, Math.min(zero, end), thick, Math.abs(zero - end)).fill(colorOf(order));
        if (marks.size) write(valueText(value), at + thick / 2, end + (value < 0 ? 10 : -10), marks.size, t.text, { align: 'center' });
      }
    }
  }

  const circular = isCircular(chart);
  // A copy, because legend still places itself by the bottom of the full area while the strips are
  // taken off here. With title, unit and legend, a height of 300 leaves 228 for the figure.
  const inner = { ...area };
  if (title) {
    write(title, inner.x + inner.w / 2, inner.y + 12, 16, t.text, { align: 'center', room: inner.w });
    inner.y += 28;
    inner.h -= 28;
  }
  // A circular chart has no axis and prints shares in percent, so the unit isn't written above it.
  if (unit && !circular) {
    write(unit, rtl ? inner.x + inner.w : inner.x, inner.y + 8, 12, t.muted, { align: rtl ? 'right' : 'left' });
    inner.y += 14;
    inner.h -= 14;
  }
  if (circular || series.length > 1) {
    legend(circular ? labels : series.map(({ name }) => name));
    inner.h -= LEGEND;
  }
  if (circular) pie(inner);
  else if (type === 'bar') bars(inner);
  else upright(inner);
}
