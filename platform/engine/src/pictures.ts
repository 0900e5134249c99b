/** Pictures as a model can take them. */
import { createRequire } from 'node:module';
import { resolve } from 'node:path';
import type Sharp from 'sharp';

export interface Picture {
  bytes: Buffer;
  mime: string;
  /** Set when the picture was made smaller: the size it had. */
  original?: { width: number; height: number };
}

/** Models see no more detail than this, and every step of a chat sends its pictures again. */
const LONGEST_SIDE = 1568;
const SMALL = 512 * 1024;
/** A tall picture, such as that of a whole page, would become a strip nobody can read: it goes in parts of this width. */
const PART_WIDTH = 800;
const MOST_PARTS = 6;
/** Seen twice, so that no line is cut in both parts. */
const OVERLAP = 40;

/** Recognises a picture by its first bytes: one with a wrong name would make the model refuse every later step. */
export function pictureType(bytes: Buffer): string | null {
  const starts = (text: string, at = 0) => bytes.toString('latin1', at, at + text.length) === text;
  if (starts('\x89PNG')) return 'image/png';
  if (starts('\xff\xd8\xff')) return 'image/jpeg';
  if (starts('GIF8')) return 'image/gif';
  if (starts('RIFF') && starts('WEBP', 8)) return 'image/webp';
  return null;
}

let library: typeof Sharp | null | undefined;

/** Found beside the running program, and only when the first picture comes: without it pictures go as they are. */
function load(): typeof Sharp | null {
  if (library === undefined) {
    try {
      library = createRequire(resolve(process.argv[1] ?? 'engine'))('sharp') as typeof Sharp;
      library.cache(false);
      library.concurrency(2);
    } catch {
      library = null; // not installed for this system
    }
  }
  return library;
}

/** The picture as a model needs it: upright, no larger than it can see, in few bytes. */
export async function forModel(bytes: Buffer, mime: string): Promise<Picture> {
  const same = { bytes, mime };
  const sharp = load();
  if (!sharp) return same;
  try {
    const source = sharp(bytes, { failOn: 'none' });
    const { autoOrient: size, orientation = 1, hasAlpha } = await source.metadata();
    const isLarge = Math.max(size.width, size.height) > LONGEST_SIDE;
    if (!isLarge && bytes.length <= SMALL && orientation === 1) return same;

    const fitted = source.autoOrient().resize({ width: LONGEST_SIDE, height: LONGEST_SIDE, fit: 'inside', withoutEnlargement: true });
    const jpeg = await fitted.clone().flatten({ background: 'white' }).jpeg({ quality: 85 }).toBuffer();
    // Drawings and screenshots stay sharp as PNG, and often become smaller that way.
    const png = mime === 'image/png' ? await fitted.clone().png().toBuffer() : null;
    const usesPng = png && (png.length <= jpeg.length || (hasAlpha && png.length <= SMALL));
    const made = usesPng ? { bytes: png, mime: 'image/png' } : { bytes: jpeg, mime: 'image/jpeg' };
    if (!isLarge && orientation === 1 && made.bytes.length >= bytes.length) return same;
    return { ...made, ...(isLarge && { original: size }) };
  } catch {
    return same; // damaged or of a rare kind: the model service judges it
  }
}

/** What the model is told of a part, so that it doesn't take the cuts for faults. */
export const partName = <T extends string | undefined>(name: T, index: number, count: number): T | string =>
  count > 1 ? `${name ?? 'tall picture'}, part ${index + 1} of ${count} from the top` : name;

/** The picture in as many parts, from top to bottom, as it takes to read it. */
export async function partsForModel(bytes: Buffer, mime: string): Promise<Picture[]> {
  const whole = async () => [await forModel(bytes, mime)];
  const sharp = load();
  if (!sharp) return whole();
  try {
    const source = sharp(bytes, { failOn: 'none' });
    const { autoOrient: size } = await source.metadata();
    if (size.height <= LONGEST_SIDE || size.height < size.width * 2) return whole();
    const scale = Math.min(1, PART_WIDTH / size.width, (LONGEST_SIDE * MOST_PARTS) / size.height);
    const { data, info } = await source
      .autoOrient()
      .resize({ width: Math.max(1, Math.round(size.width * scale)) })
      .flatten({ background: 'white' })
      .png()
      .toBuffer({ resolveWithObject: true });
    const step = Math.ceil(info.height / Math.ceil(info.height / (LONGEST_SIDE - OVERLAP)));
    const tops = Array.from({ length: Math.ceil(info.height / step) }, (_, index) => index * step);
    return await Promise.all(
      tops.map(async (top) => {
        const height = Math.min(step + OVERLAP, info.height - top);
        const part = await sharp(data).extract({ left: 0, top, width: info.width, height }).jpeg({ quality: 85 }).toBuffer();
        return { bytes: part, mime: 'image/jpeg', original: size };
      }),
    );
  } catch {
    return whole();
  }
}
