/** The line between the application and the program that a browser starts for its extension: short frames, and both ends prove who they are. */
import { createHmac, timingSafeEqual } from 'node:crypto';
import type { Readable } from 'node:stream';

/** Browsers pass on no longer message from an extension. */
const LONGEST = 64 * 1024 * 1024;

/** The form in which browsers talk to their helper programs: a length, and JSON. */
export function frame(message: object): Buffer {
  const text = Buffer.from(JSON.stringify(message));
  const length = Buffer.alloc(4);
  length.writeUInt32LE(text.length);
  return Buffer.concat([length, text]);
}

const parsed = (text: string): unknown => {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
};

/** Calls back for each message; a stream that sends anything else is ended. */
export function readFrames(stream: Readable, hear: (message: unknown) => void): void {
  let parts: Buffer[] = [];
  let size = 0;
  let wanted = 4;
  stream.on('data', (part: Buffer) => {
    parts.push(part);
    size += part.length;
    while (size >= wanted) {
      const bytes = Buffer.concat(parts);
      const end = 4 + bytes.readUInt32LE(0);
      wanted = end;
      if (end > LONGEST) return void stream.destroy();
      parts = [bytes];
      if (size < end) return;
      const message = parsed(bytes.toString('utf8', 4, end));
      if (message === undefined) return void stream.destroy();
      parts = [bytes.subarray(end)];
      size -= end;
      wanted = 4;
      hear(message);
    }
  });
}

export type End = 'application' | 'browser';

/** Shows that an end knows the key, without saying it: after a crash another program may listen in the application's place. */
export const proofOf = (key: string, end: End, nonce: string): string => createHmac('sha256', key).update(`${end} ${nonce}`).digest('base64url');

export function proves(given: unknown, key: string, end: End, nonce: string): boolean {
  const [a, b] = [Buffer.from(String(given)), Buffer.from(proofOf(key, end, nonce))];
  return a.length === b.length && timingSafeEqual(a, b);
}

/** Where the application listens, and the key; a file that only this person can read. */
export interface Address {
  port: number;
  key: string;
}
