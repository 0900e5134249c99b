/** Small pictures, made in a real hidden window. */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build as bundle } from 'esbuild';
import jpeg from 'jpeg-js';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { type Driver, startApp } from '../../../../platform/desktop/test-app/driver';

const folder = mkdtempSync(join(tmpdir(), 'av-thumbnails-'));
let app: Driver;

/** A photo that is blue on its left and red on its right, with a note of how the camera was held. */
function photo(width: number, height: number, orientation: number): Buffer {
  const data = Buffer.alloc(width * height * 4, 255);
  // Writes three of each pixel's four bytes; the alpha keeps its 255 from alloc.
  for (let at = 0; at < width * height; at += 1) data.set(at % width < width / 2 ? [0, 0, 255] : [255, 0, 0], at * 4);
  const picture = jpeg.encode({ data, width, height }, 90).data;
  // The orientation has to be one hex digit, as a second would shift the bytes after it.
  const note = Buffer.from(`ffe100224578696600004d4d002a0000000800010112000300000001000${orientation}000000000000`, 'hex');
  // The note goes right behind the two-byte marker that opens a JPEG.
  return Buffer.concat([picture.subarray(0, 2), note, picture.subarray(2)]);
}

beforeAll(async () => {
  const stdin = { contents: `export * from './thumbnails'; export * from './picture-page';`, resolveDir: import.meta.dirname, loader: 'ts' as const };
  await bundle({ stdin, bundle: true, platform: 'node', format: 'esm', outfile: join(folder, 'tools.mjs'), external: ['electron'] });
  app = await startApp();
  // The function stays on globalThis because the test calls it from a separate app.main. With no
  // ffmpeg, no program is started, so orphans.adopt isn't reached and an empty object will do.
  await app.main(`
    const { createThumbnails, createPicturePage } = await import(${JSON.stringify(join(folder, 'tools.mjs'))});
    const { shrink } = createPicturePage({ BrowserWindow, session: () => session.fromPartition('pictures') });
    globalThis.thumbnail = createThumbnails({ shrink, ffmpeg: () => null, orphans: {} });`);
});
// app is still unset if the setup failed before startApp returned.
afterAll(() => app?.dispose());

it('photos stand upright, drawings are drawn, and what is neither gives no picture', async () => {
  // The file's ending passes the check by name, so its null has to come from the attempt to draw
  // it.
  writeFileSync(join(folder, 'broken.png'), 'x');
  writeFileSync(join(folder, 'broken.svg'), '<svg');
  writeFileSync(join(folder, 'drawn.svg'), '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 90 60"><rect width="45" height="60" fill="blue"/></svg>');
  writeFileSync(join(folder, 'flat.jpg'), photo(4000, 3000, 1));
  writeFileSync(join(folder, 'held.jpg'), photo(4000, 3000, 6));
  const made = await app.main(
    `return Promise.all(['flat.jpg', 'held.jpg', 'drawn.svg', 'broken.png', 'broken.svg'].map((name) => thumbnail(${JSON.stringify(folder)} + '/' + name)))`,
  );
  expect(made.slice(3)).toEqual([null, null]);
  // Returns the size, then whether the top left, the top right and a point 145 down the left side
  // are blue.
  const look = (source: string) =>
    app.page(`
      const image = new Image();
      image.src = ${JSON.stringify(source)};
      await image.decode();
      const surface = document.createElement('canvas').getContext('2d');
      surface.drawImage(image, 0, 0);
      const blue = (x, y) => surface.getImageData(x, y, 1, 1).data[2] > 128;
      return [image.naturalWidth, image.naturalHeight, blue(5, 5), blue(image.naturalWidth - 5, 5), blue(5, 145)];`);
  // Turned upright, the held photo is 3000 by 4000, and a height of 270 makes it 202.5 wide,
  // rounded to 203. Its blue half now lies on top, so both upper corners are blue, while y 145 is
  // just below the middle at 135.
  expect([await look(made[0]), await look(made[1]), await look(made[2])]).toEqual([
    [360, 270, true, false, true],
    [203, 270, true, true, false],
    [225, 150, true, false, true],
  ]);
});
