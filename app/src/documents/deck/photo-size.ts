/** Keeps decks small enough to send and to preview: photos come with far more pixels than a slide shows. */
import jpeg from 'jpeg-js';
import { PNG } from 'pngjs';
import type { ImageInfo } from '../images';

/** Enough for a full slide on a large screen. */
const MAX_SIDE = 2560;
const MAX_BYTES = 1.5 * 1024 * 1024;
const QUALITY = 85;

interface Pixels {
  data: Uint8Array;
  width: number;
  height: number;
}

/** Each new pixel is the average of those it stands for. */
function scaled({ data, width, height }: Pixels): Pixels {
  const factor = Math.max(width, height) / MAX_SIDE;
  if (factor <= 1) return { data, width, height };
  const [w, h] = [Math.round(width / factor), Math.round(height / factor)];
  const result = Buffer.alloc(w * h * 4, 255);
  for (let y = 0; y < h; y++) {
    const top = Math.floor(y * factor);
    const bottom = Math.max(top + 1, Math.min(height, Math.floor((y + 1) * factor)));
    for (let x = 0; x < w; x++) {
      const left = Math.floor(x * factor);
      const right = Math.max(left + 1, Math.min(width, Math.floor((x + 1) * factor)));
      let [r, g, b] = [0, 0, 0];
      for (let row = top; row < bottom; row++) {
        for (let at = (row * width + left) * 4; at < (row * width + right) * 4; at += 4) {
          r += data[at];
          g += data[at + 1];
          b += data[at + 2];
        }
      }
      const count = (bottom - top) * (right - left);
      const to = (y * w + x) * 4;
      result[to] = r / count;
      result[to + 1] = g / count;
      result[to + 2] = b / count;
    }
  }
  return { data: result, width: w, height: h };
}

/** How many colours a JPEG is mixed from, and the segments that name its colour space: without them phone photos turn pale. */
function colorsOf(bytes: Buffer): { count: number; profile: Buffer } {
  const profile: Buffer[] = [];
  let count = 0;
  for (let at = 2; at + 9 < bytes.length && bytes[at] === 0xff && bytes[at + 1] !== 0xda; ) {
    const marker = bytes[at + 1];
    const end = at + 2 + bytes.readUInt16BE(at + 2);
    if (marker === 0xe2 && bytes.toString('latin1', at + 4, at + 15) === 'ICC_PROFILE') profile.push(bytes.subarray(at, end));
    if (marker >= 0xc0 && marker <= 0xc2) count = bytes[at + 9];
    at = end;
  }
  return { count, profile: Buffer.concat(profile) };
}

function encode(pixels: Pixels, profile?: Buffer): Buffer {
  const { data } = jpeg.encode(scaled(pixels), QUALITY);
  return profile?.length ? Buffer.concat([data.subarray(0, 2), profile, data.subarray(2)]) : data;
}

/** A smaller copy of a heavy photo, or nothing when it should stay as it is. */
export function lighter(bytes: Buffer, { type, width, height }: ImageInfo): Buffer | undefined {
  if (bytes.length <= MAX_BYTES) return undefined;
  try {
    let smaller: Buffer | undefined;
    if (type === 'jpg' && Math.max(width, height) > MAX_SIDE) {
      const { count, profile } = colorsOf(bytes);
      if (count === 3) smaller = encode(jpeg.decode(bytes, { useTArray: true, maxMemoryUsageInMB: 1024 }), profile);
    } else if (type === 'png' && bytes.length > width * height) {
      // So many bytes for each pixel are a photo; drawings stay sharp as they are.
      const png = PNG.sync.read(bytes);
      const isOpaque = png.data.every((value, index) => index % 4 !== 3 || value === 255);
      if (isOpaque) smaller = encode(png);
    }
    return smaller && smaller.length < bytes.length ? smaller : undefined;
  } catch {
    return undefined; // of a kind that can be shown but not taken apart here
  }
}
