/** Looks at a logo's pixels for what decides how a book can show it. */
import jpeg from 'jpeg-js';
import { PNG } from 'pngjs';
import { loadPicture } from '../documents/drawings';
import { paletteFromRgba } from './palette';

export interface LogoLook {
  /** The colours along its outline, the most frequent first: where they vanish, so does the logo. */
  outline: string[];
  /** It has a background of its own, which shows as a box on other colours. */
  filled: boolean;
  /** It has one colour only, and may take another. */
  silhouette: boolean;
  /** Width by height. */
  shape: number;
}

/** Colours on a smaller part of the outline may vanish without harm. */
const SMALL_SHARE = 8;
const SAMPLES = 60_000;
/** How far two values of red, green or blue lie apart that the eye takes for one colour. */
const SAME = 24;
/** Specks and soft edges don't count as a second colour, nor as a missing background. */
const NEARLY_ALL = 0.99;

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

  const outline: number[] = [];
  const covered: Uint8Array[] = [];
  const visit = (see: (colour: Uint8Array, column: number, row: number) => void) => {
    for (let row = 0; row < rows; row += 1)
      for (let column = 0; column < columns; column += 1) if (solid(column, row)) see(data.subarray(at(column, row), at(column, row) + 3), column, row);
  };
  visit((colour) => covered.push(colour));
  const middle = [0, 1, 2].map((part) => covered.map((colour) => colour[part]!).sort((a, b) => a - b)[covered.length >> 1]!);
  const alike = covered.filter((colour) => middle.every((value, part) => Math.abs(value - colour[part]!) <= SAME));
  const filled = covered.length > NEARLY_ALL * columns * rows;
  // A box may have a frame, which is not the colour of its background.
  const depth = filled ? 4 : 1;
  visit((colour, column, row) => {
    if (!solid(column + depth, row) || !solid(column, row + depth) || !solid(column - depth, row) || !solid(column, row - depth)) outline.push(...colour, 255);
  });
  return {
    outline: paletteFromRgba(outline)
      .filter(({ share }) => share! >= SMALL_SHARE)
      .map((colour) => colour.hex),
    filled,
    silhouette: !filled && alike.length > NEARLY_ALL * covered.length,
    shape: width / height,
  };
}
