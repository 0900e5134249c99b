/** Pictures for documents: recognised by their bytes, measured, and fitted into the space there is. */
import { readFileSync, statSync } from 'node:fs';
import { DocError, resolveRead } from './paths';

export type ImageType = 'png' | 'gif' | 'bmp' | 'jpg';
export interface ImageInfo {
  type: ImageType;
  mime: string;
  width: number;
  height: number;
}
export type LoadedImage = ImageInfo & { data: Buffer };

export const MAX_BYTES = 20 * 1024 * 1024;

/**
 * Walks from marker to marker until a frame header, which holds the size. Gives undefined when the
 * bytes end before one, so a cut-off file counts as no image.
 */
function jpegSize(bytes: Buffer): [width: number, height: number] | undefined {
  let at = 2;
  while (at + 9 < bytes.length) {
    if (bytes[at] !== 0xff) {
      at++;
      continue;
    }
    const marker = bytes[at + 1]!;
    if (marker === 0xff) {
      at++; // a fill byte before the marker
      continue;
    }
    // Height stands before width here. C4, C8 and CC lie in the same range but head no frame, and
    // their bytes would pass for a size.
    if (marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker)) return [bytes.readUInt16BE(at + 7), bytes.readUInt16BE(at + 5)];
    // The length counts its own two bytes but not the marker: a segment at 2 with length 16 leads
    // on to 20.
    at += 2 + bytes.readUInt16BE(at + 2);
  }
  return undefined;
}

export function imageInfo(data: Uint8Array): ImageInfo | undefined {
  // Offset and length are passed on because the array may be a view into a larger buffer.
  const bytes = Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  const info = (type: ImageType, mime: string, width: number, height: number): ImageInfo => ({ type, mime, width, height });
  if (bytes.length > 24 && bytes.readUInt32BE(0) === 0x89504e47) return info('png', 'image/png', bytes.readUInt32BE(16), bytes.readUInt32BE(20));
  if (bytes.length > 10 && bytes.toString('latin1', 0, 3) === 'GIF') return info('gif', 'image/gif', bytes.readUInt16LE(6), bytes.readUInt16LE(8));
  // A negative height means that the rows are stored from the top down.
  if (bytes.length > 26 && bytes.toString('latin1', 0, 2) === 'BM') return info('bmp', 'image/bmp', bytes.readInt32LE(18), Math.abs(bytes.readInt32LE(22)));
  const size = bytes.length > 2 && bytes.readUInt16BE(0) === 0xffd8 ? jpegSize(bytes) : undefined;
  return size && info('jpg', 'image/jpeg', ...size);
}

/** The file of a picture, also where its name was written as in a web address: "team%20photo.jpg". */
export function pictureFile(path: string): string {
  try {
    return resolveRead(path);
  } catch (error) {
    if (!/%[\da-f]{2}/i.test(path)) throw error;
    try {
      return resolveRead(decodeURIComponent(path));
    } catch {
      // The error for the name as it was given, not for the decoded one.
      throw error;
    }
  }
}

/** A picture of the project, named by the agent. */
export function loadImage(path: string): LoadedImage {
  const file = pictureFile(path);
  // Asked before reading, so that a huge file never gets into memory.
  if (statSync(file).size > MAX_BYTES) throw new DocError(`${path} is larger than 20 MB.`);
  const data = readFileSync(file);
  const info = imageInfo(data);
  if (!info || info.width <= 0 || info.height <= 0) throw new DocError(`${path} is not a PNG, JPEG, GIF or BMP image.`);
  return { ...info, data };
}

export function fit(
  picture: { width: number; height: number },
  { maxWidth, maxHeight, width = picture.width }: { maxWidth: number; maxHeight?: number; width?: number },
): { width: number; height: number } {
  // 1000 x 500 with maxWidth 600 gives 0.6, so 600 x 300; a maxHeight of 150 then lowers it to
  // 0.3, so 300 x 150.
  let scale = Math.min(width, maxWidth) / picture.width;
  if (maxHeight && picture.height * scale > maxHeight) scale = maxHeight / picture.height;
  return { width: Math.round(picture.width * scale), height: Math.round(picture.height * scale) };
}
