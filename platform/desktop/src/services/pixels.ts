// Work on decoded pictures: four bytes a pixel, red first, colours not multiplied by alpha.
import type { Rectangle } from 'electron';

export interface Pixels {
  width: number;
  height: number;
  /**
   * Rows follow each other without padding, so the pixel at x, y starts at (y * width + x) * 4.
   */
  data: Uint8Array | Uint8ClampedArray;
}

/**
 * Both edges are rounded and then held within the picture: an x of -2 with a width of 5 keeps
 * columns 0 to 2. Null means that nothing is left.
 */
export function crop({ width, height, data }: Pixels, area: Rectangle): Pixels | null {
  const left = Math.max(0, Math.round(area.x));
  const top = Math.max(0, Math.round(area.y));
  const right = Math.min(width, Math.round(area.x + area.width));
  const bottom = Math.min(height, Math.round(area.y + area.height));
  if (right <= left || bottom <= top) return null;
  const cut = new Uint8Array((right - left) * (bottom - top) * 4);
  // subarray() only gives a view of the row; set() does the copying, so the result shares no
  // memory with the source.
  for (let y = top; y < bottom; y++) cut.set(data.subarray((y * width + left) * 4, (y * width + right) * 4), (y - top) * (right - left) * 4);
  return { width: right - left, height: bottom - top, data: cut };
}

/** Which source pixels make up one target pixel, and their shares. */
function shares(from: number, to: number): { start: number; weights: number[] }[] {
  // From 100 to 10 the scale is 10, and target pixel 1 has its centre at 15 and draws on source
  // pixels 5 to 24, the nearest weighing most.
  const scale = from / to;
  // At least one source pixel to each side, or enlarging could find no pixel with any weight.
  const reach = Math.max(1, scale);
  return Array.from({ length: to }, (_, index) => {
    const center = (index + 0.5) * scale;
    const start = Math.max(0, Math.floor(center - reach));
    const end = Math.min(from, Math.ceil(center + reach));
    const weights = Array.from({ length: end - start }, (_item, place) => Math.max(0, 1 - Math.abs(start + place + 0.5 - center) / reach));
    // The picture's edges cut off part of the weights, so they are divided by their sum and add up
    // to 1 again.
    const sum = weights.reduce((total, weight) => total + weight, 0);
    return { start, weights: weights.map((weight) => weight / sum) };
  });
}

/** Each target pixel is the weighted mean of those it covers, first along the rows, then down the columns. */
export function resize({ width, height, data }: Pixels, toWidth: number, toHeight: number): Pixels {
  // The shares are the same for each row and each column, so they are worked out once per
  // direction.
  const columns = shares(width, toWidth);
  const rows = shares(height, toHeight);
  // Colours count as much as they are seen, or transparent edges would bleed.
  const narrow = new Float32Array(toWidth * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < toWidth; x++) {
      const { start, weights } = columns[x];
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      for (let index = 0, at = (y * width + start) * 4; index < weights.length; index++, at += 4) {
        // From here until the end of the second pass colours are multiplied by alpha; a fully
        // transparent pixel adds nothing.
        const seen = weights[index] * data[at + 3];
        red += data[at] * seen;
        green += data[at + 1] * seen;
        blue += data[at + 2] * seen;
        alpha += seen;
      }
      narrow.set([red, green, blue, alpha], (y * toWidth + x) * 4);
    }
  }
  const result = new Uint8ClampedArray(toWidth * toHeight * 4);
  for (let y = 0; y < toHeight; y++) {
    const { start, weights } = rows[y];
    for (let x = 0; x < toWidth; x++) {
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      // One step is a whole row of the narrowed picture, so this walks down a single column.
      for (let index = 0, at = (start * toWidth + x) * 4; index < weights.length; index++, at += toWidth * 4) {
        red += narrow[at] * weights[index];
        green += narrow[at + 1] * weights[index];
        blue += narrow[at + 2] * weights[index];
        alpha += narrow[at + 3] * weights[index];
      }
      const to = (y * toWidth + x) * 4;
      // Dividing by alpha takes the weighting out again. Opaque red mixed evenly with transparency
      // gives red 255 at alpha 128 after rounding. Where alpha is 0 the pixel stays all zero,
      // which avoids dividing by 0.
      if (alpha > 0) result.set([red / alpha, green / alpha, blue / alpha, alpha], to);
    }
  }
  return { width: toWidth, height: toHeight, data: result };
}

/**
 * Works on a copy and leaves the input as it was. Doing it twice gives the first order back.
 */
export function swapRedAndBlue(data: Pixels['data']): Buffer {
  const swapped = Buffer.from(data);
  for (let at = 0; at < swapped.length; at += 4) [swapped[at], swapped[at + 2]] = [swapped[at + 2], swapped[at]];
  return swapped;
}
