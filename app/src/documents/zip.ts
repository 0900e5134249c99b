/** Opens ZIP packages within limits: nothing is unpacked before the directory was checked, and no part gives more than it said. */
import JSZip, { type JSZipObject } from 'jszip';
import { DocError } from './paths';

const MB = 1024 * 1024;

export interface ZipLimits {
  archive: number;
  expanded: number;
  entries: number;
}
export const LIMITS: ZipLimits = { archive: 60 * MB, expanded: 400 * MB, entries: 5000 };

/** The library keeps the size that the directory states, but has no name for it. */
export const declaredSize = (entry: JSZipObject): number => {
  const size = (entry as unknown as { _data?: { uncompressedSize?: number } })._data?.uncompressedSize;
  return typeof size === 'number' ? size : 0;
};

export class TooLarge extends Error {}

/** Unpacks a part, piece by piece, and stops as soon as it is longer than `limit`. */
export function unpack(entry: JSZipObject, limit: number): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const pieces: Buffer[] = [];
    let length = 0;
    const stream = entry.nodeStream() as unknown as import('node:stream').Readable;
    const stop = (error: Error) => {
      stream.pause();
      stream.removeAllListeners('data');
      reject(error);
    };
    stream.on('data', (piece: Buffer) => {
      length += piece.length;
      if (length > limit) return stop(new TooLarge('A part of this file is larger than it says.'));
      pieces.push(piece);
    });
    stream.on('error', reject);
    stream.on('end', () => resolve(Buffer.concat(pieces, length)));
  });
}

/** Office programs put a protected document into a container of the older kind. */
export function checkProtection(data: Uint8Array, label: string): void {
  const bytes = Buffer.from(data.buffer, data.byteOffset, data.byteLength);
  if (bytes.toString('hex', 0, 4) === 'd0cf11e0' && bytes.includes(Buffer.from('EncryptedPackage', 'utf16le')))
    throw new DocError(`This ${label} is protected by a password. Ask for a copy without one.`);
}

export async function loadZip(data: Uint8Array, label = 'document', limits: ZipLimits = LIMITS): Promise<JSZip> {
  if (data.length > limits.archive) throw new DocError(`This ${label} is larger than ${limits.archive / MB} MB.`);
  checkProtection(data, label);
  let zip: JSZip;
  try {
    zip = await JSZip.loadAsync(data);
  } catch {
    throw new DocError(`This ${label} is damaged or not an Office file.`);
  }
  const entries = Object.values(zip.files);
  if (entries.length > limits.entries) throw new DocError(`This ${label} has too many parts.`);
  if (entries.reduce((sum, entry) => sum + declaredSize(entry), 0) > limits.expanded)
    throw new DocError(`This ${label} expands to more than ${limits.expanded / MB} MB.`);
  return zip;
}

/** For packages that a library unpacks on its own: every part must be as long as it says. */
export async function checkZip(data: Uint8Array, label: string, limits?: ZipLimits): Promise<void> {
  const zip = await loadZip(data, label, limits);
  for (const entry of Object.values(zip.files)) {
    if (entry.dir) continue;
    try {
      await unpack(entry, declaredSize(entry));
    } catch {
      throw new DocError(`This ${label} is damaged or not an Office file.`);
    }
  }
}
