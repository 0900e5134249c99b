/**
 * Names on disk are bytes, and not all of them are text. Each odd byte of such a name stands as half a character, which
 * no other name can hold, so that the file is found again and returns under its very name.
 */
import { isUtf8 } from 'node:buffer';
import { readdirSync, readlinkSync } from 'node:fs';

const HALVES = /([\udc80-\udcff])/u;

export function onDisk(path: string): string | Buffer {
  if (!HALVES.test(path)) return path;
  return Buffer.concat(path.split(HALVES).map((piece, index) => (index % 2 ? Buffer.from([piece.charCodeAt(0) & 0xff]) : Buffer.from(piece))));
}

const fromDisk = (name: Buffer) =>
  isUtf8(name) ? name.toString() : Array.from(name, (byte) => String.fromCharCode(byte < 0x80 ? byte : 0xdc00 + byte)).join('');

export function namesIn(folder: string): string[] {
  const names = readdirSync(onDisk(folder), 'utf8');
  return names.some((name) => name.includes('\ufffd')) ? readdirSync(onDisk(folder), 'buffer').map(fromDisk) : names;
}

export const targetOf = (link: string) => fromDisk(readlinkSync(onDisk(link), 'buffer'));
