// The screens that a page can be given. An installed Chromium hands out its first screen only, so only that one is offered.
import type { DesktopCapturerSource, SourcesOptions } from 'electron';
import { drawsNoWindows } from '../browsers';
import { openDisplay } from '../chromium/x11-display';
import { type DisplayFacts, displays } from '../displays';
import { NativeImage } from './native-image';
import { swapRedAndBlue } from './pixels';

/**
 * Asks the X server for whole pixels packed one after another, rather than one bitmap per colour
 * plane.
 */
const Z_PIXMAP = 2;
/**
 * A plane mask with all 32 bits set, so no bit of a pixel is left out.
 */
const ALL_PLANES = 0xffffffff;
const THUMBNAIL = { width: 150, height: 150 };

/**
 * Display 7 becomes "screen:7:0". getSources hands this string out and isScreenSource compares
 * against it, so both must keep building it here.
 */
const sourceId = ({ id }: DisplayFacts) => `screen:${id}:0`;

/**
 * Worked out anew on each call, so a display that was plugged in or removed since then is taken
 * into account.
 */
const screens = () => (drawsNoWindows(process.env) ? [] : displays().slice(0, 1));
export const isScreenSource = (id: string) => screens().some((display) => sourceId(display) === id);

async function picture({ bounds, scaleFactor }: DisplayFacts, size: { width: number; height: number }): Promise<NativeImage> {
  // With a width or height of 0, or without DISPLAY, the thumbnail is an empty image and no
  // connection is opened.
  if (!size.width || !size.height || !process.env.DISPLAY) return new NativeImage(null);
  const { client, root } = await openDisplay(process.env.DISPLAY);
  // The bounds are in scaled units, while GetImage counts the root window's real pixels: 1280 ×
  // 720 at a factor of 1.5 is read as 1920 × 1080.
  const [x, y, width, height] = [bounds.x, bounds.y, bounds.width, bounds.height].map((value) => Math.round(value * scaleFactor));
  const { data } = await new Promise<{ data: Buffer }>((resolve, reject) =>
    client.GetImage(Z_PIXMAP, root, x, y, width, height, ALL_PLANES, (error, image) => (error ? reject(error) : resolve(image))),
  );
  const pixels = swapRedAndBlue(data);
  // The display has no transparent pixels, but doesn't say so.
  for (let index = 3; index < pixels.length; index += 4) pixels[index] = 255;
  // The tighter side decides, and the 1 prevents enlarging. For 1920 × 1080 in 150 × 150 the ratio
  // is min(0.078, 0.139, 1), which gives a width of 150. A very tall, narrow picture still keeps a
  // width of at least 1.
  const ratio = Math.min(size.width / width, size.height / height, 1);
  return new NativeImage({ width, height, data: pixels }).resize({ width: Math.max(1, Math.round(width * ratio)) });
}

export const desktopCapturer = {
  async getSources({ types, thumbnailSize = THUMBNAIL }: SourcesOptions): Promise<DesktopCapturerSource[]> {
    if (!types.includes('screen')) return [];
    return Promise.all(
      screens().map(async (display) => ({
        id: sourceId(display),
        display_id: String(display.id),
        name: 'Entire screen',
        thumbnail: (await picture(display, thumbnailSize)) as unknown as DesktopCapturerSource['thumbnail'],
        appIcon: null as unknown as DesktopCapturerSource['appIcon'],
      })),
    );
  },
};
