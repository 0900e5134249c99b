/** Looks at a logo's pixels for what decides how a book can show it: its colours, and whether there is a background behind it. */
import jpeg from 'jpeg-js';
import { PNG } from 'pngjs';
import { loadPicture } from '../../documents/drawings';
import { paletteFromRgba } from './palette';

export interface LogoLook {
  colours: string[];
  /** A silhouette of it would be a plain box. */
  boxed: boolean;
}

/** Colours on a smaller part of the logo may vanish without harm. */
const SMALL_SHARE = 6;
const SAMPLES = 40_000;

export async function lookAtLogo(path: string): Promise<LogoLook | null> {
  let pixels: { data: Uint8Array; width: number; height: number };
  try {
    const { type, data } = await loadPicture(path);
    if (type !== 'png' && type !== 'jpg') return null;
    pixels = type === 'png' ? PNG.sync.read(data) : jpeg.decode(data, { useTArray: true });
  } catch {
    return null; // the page shows whether the browser can draw it
  }
  const { data, width, height } = pixels;
  const step = Math.max(1, Math.round(Math.sqrt((width * height) / SAMPLES)));
  const sample: number[] = [];
  for (let y = 0; y < height; y += step) for (let x = 0; x < width; x += step) sample.push(...data.subarray((y * width + x) * 4, (y * width + x) * 4 + 4));
  const solid = (x: number, y: number) => data[(y * width + x) * 4 + 3]! > 200;
  return {
    colours: paletteFromRgba(sample)
      .filter(({ share }) => share! >= SMALL_SHARE)
      .map(({ hex }) => hex),
    boxed: [0, width - 1].every((x) => [0, height - 1].every((y) => solid(x, y))),
  };
}
