/*
 * Checks that in-memory images survive decoding, encoding, scaling and cropping, and that unusable
 * input gives an empty image instead of an error. Most cases start from a generated picture whose
 * colour and transparency follow from the position, so the expected pixel can be worked out by
 * hand. The picture is built with red first but read back through toBitmap(), so expected values
 * are in the order blue, green, red, alpha.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { NativeImage, nativeImage } from './native-image';

/** Left half red, right half blue; the lower half is transparent. */
function flag(width: number, height: number): NativeImage {
  // The lower half keeps its colour and has only its alpha at 0, so a resize that ignored alpha
  // would let hidden colour through.
  const data = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++)
      data.set(x < width / 2 ? [255, 0, 0, y < height / 2 ? 255 : 0] : [0, 0, 255, y < height / 2 ? 255 : 0], (y * width + x) * 4);
  return new NativeImage({ width, height, data });
}
/**
 * Skips to the pixel's offset and copies its four bytes into a plain array, which toEqual can
 * compare.
 */
const pixel = (image: NativeImage, x: number, y: number) => [
  ...image
    .toBitmap()
    .subarray((y * image.getSize().width + x) * 4)
    .subarray(0, 4),
];

describe('nativeImage', () => {
  it('keeps pixels through PNG and data addresses, and roughly through JPEG', () => {
    const image = flag(64, 32);
    // Column 60 of 64 lies in the right half, so this is opaque blue.
    expect(pixel(nativeImage.createFromBuffer(image.toPNG()), 60, 2)).toEqual([255, 0, 0, 255]);
    expect(pixel(nativeImage.createFromDataURL(image.toDataURL()), 2, 30)[3]).toBe(0);
    const photo = nativeImage.createFromBuffer(image.toJPEG(90));
    expect(photo.getSize()).toEqual({ width: 64, height: 32 });
    // JPEG loses detail, so red, at index 2, only has to come close to 255.
    expect(pixel(photo, 2, 2)[2]).toBeGreaterThan(240);
  });

  it('reads the other formats that people drop', () => {
    const gif = Buffer.from('R0lGODlhAQABAIAAAP8AAAAAACwAAAAAAQABAAACAkQBADs=', 'base64');
    const webp = Buffer.from('UklGRiIAAABXRUJQVlA4IBYAAAAwAQCdASoBAAEADsD+JaQAA3AAAAAA', 'base64');
    for (const bytes of [gif, webp]) expect(nativeImage.createFromBuffer(bytes).getSize()).toEqual({ width: 1, height: 1 });
  });

  it('scales down without losing colour at transparent edges, and keeps the shape when one side is given', () => {
    const small = flag(100, 50).resize({ width: 10 });
    // The shape is 2 to 1, so a width of 10 gives a height of 5.
    expect(small.getSize()).toEqual({ width: 10, height: 5 });
    expect(pixel(small, 1, 0)).toEqual([0, 0, 255, 255]);
    // Each target row stands for ten source rows. Row 2 is centred on source row 25, just where
    // the transparent half begins, so alpha ends near the middle of its range while red stays at
    // its full 255.
    const [blue, , red, alpha] = pixel(small, 1, 2);
    expect([blue, red]).toEqual([0, 255]);
    expect(alpha).toBeGreaterThan(90);
    expect(alpha).toBeLessThan(165);
  });

  it('crops to what there is', () => {
    // The area would reach to column 18, but the picture ends at 10, which leaves columns 8 and 9.
    // The second area starts beyond the right edge and leaves nothing.
    const part = flag(10, 10).crop({ x: 8, y: 0, width: 10, height: 3 });
    expect(part.getSize()).toEqual({ width: 2, height: 3 });
    expect(pixel(part, 0, 0)).toEqual([255, 0, 0, 255]);
    expect(flag(10, 10).crop({ x: 20, y: 0, width: 5, height: 5 }).isEmpty()).toBe(true);
  });

  it('is empty for damaged, foreign and missing pictures', () => {
    // Cut to 60 bytes, the picture still has its PNG signature, so it gets as far as the decoder
    // and fails there. The package.json stands for a readable file whose start matches no known
    // format.
    const png = flag(50, 50).toPNG();
    const require = createRequire(import.meta.url);
    const text = readFileSync(join(dirname(require.resolve('@cwasm/webp')), 'package.json'));
    for (const image of [
      nativeImage.createFromBuffer(png.subarray(0, 60)),
      nativeImage.createFromBuffer(text),
      nativeImage.createFromPath('/nowhere.png'),
      nativeImage.createFromDataURL('data:,x'),
    ]) {
      expect(image.isEmpty()).toBe(true);
      expect(image.toPNG()).toHaveLength(0);
      // Resizing an empty image gives an empty one again, not a picture 4 wide.
      expect(image.resize({ width: 4 }).getSize()).toEqual({ width: 0, height: 0 });
    }
  });
});
