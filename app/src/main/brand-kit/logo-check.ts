/** Looks at a logo's pixels for what decides how a book can show it. */
import jpeg from 'jpeg-js';
import { PNG } from 'pngjs';
import { loadPicture } from '../../documents/drawings';
import { contrast } from './colour';
import { paletteFromRgba } from './palette';

export interface LogoLook {
  /** The colours along its outline, the most frequent first: where they vanish, so does the logo. */
  outline: string[];
  /** It has a background of its own, and can be seen anywhere. */
  filled: boolean;
  /** In one flat colour it is still the same logo. */
  silhouette: boolean;
  /** Width by height. */
  shape: number;
}

/** Colours on a smaller part of the outline may vanish without harm. */
const SMALL_SHARE = 8;
const SAMPLES = 60_000;
/** Even with round corners, a picture that covers more than this is a box. */
const FILLED = 0.93;
/** Lines inside the logo, as a share of its outline, that may get lost when it takes one colour. */
const INNER_LINES = 0.25;
const LINE_CONTRAST = 1.8;

export async function lookAtLogo(path: string): Promise<LogoLook> {
  let pixels: { data: Uint8Array; width: number; height: number };
  try {
    const { type, data } = await loadPicture(path);
    pixels = type === 'png' ? PNG.sync.read(data) : jpeg.decode(data, { useTArray: true });
  } catch {
    // Nothing is known of it: it is shown as it is.
    return { outline: [], filled: true, silhouette: false, shape: 1 };
  }
  const { data, width, height } = pixels;
  const step = Math.max(1, Math.sqrt((width * height) / SAMPLES));
  const [columns, rows] = [Math.floor(width / step), Math.floor(height / step)];
  const at = (column: number, row: number) => (Math.floor(row * step) * width + Math.floor(column * step)) * 4;
  const solid = (column: number, row: number) => column >= 0 && row >= 0 && column < columns && row < rows && data[at(column, row) + 3]! > 127;
  const hex = (place: number) => `#${Buffer.from(data.subarray(place, place + 3)).toString('hex')}`;

  const outline: number[] = [];
  let [covered, inner] = [0, 0];
  for (let row = 0; row < rows; row += 1)
    for (let column = 0; column < columns; column += 1) {
      if (!solid(column, row)) continue;
      covered += 1;
      const place = at(column, row);
      const next = [
        [column + 1, row],
        [column, row + 1],
        [column - 1, row],
        [column, row - 1],
      ] as const;
      if (next.some(([x, y]) => !solid(x, y))) outline.push(...data.subarray(place, place + 3), 255);
      // Two steps on, as edges are soft.
      else if (
        [at(Math.min(column + 2, columns - 1), row), at(column, Math.min(row + 2, rows - 1))].some(
          (other) => data[other + 3]! > 127 && contrast(hex(place), hex(other)) > LINE_CONTRAST,
        )
      )
        inner += 0.5;
    }
  const filled = covered > FILLED * columns * rows;
  return {
    outline: paletteFromRgba(outline)
      .filter(({ share }) => share! >= SMALL_SHARE)
      .map((colour) => colour.hex),
    filled,
    silhouette: !filled && inner < (INNER_LINES * outline.length) / 4,
    shape: width / height,
  };
}
