/** The last line of a deck's PDF tells that nobody has changed it since it was made: one with a reader's notes is the reader's. */
import { createHash } from 'node:crypto';

const markOf = (pdf: Uint8Array) => Buffer.from(`%agentvantle-deck ${createHash('sha256').update(pdf).digest('hex')}\n`);
const LENGTH = markOf(Buffer.of()).length;

export const marked = (pdf: Uint8Array): Buffer => Buffer.concat([pdf, markOf(pdf)]);
export const isMarked = (pdf: Buffer): boolean => pdf.length > LENGTH && markOf(pdf.subarray(0, -LENGTH)).equals(pdf.subarray(-LENGTH));
