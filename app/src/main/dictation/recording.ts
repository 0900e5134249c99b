/** The one form in which a recording arrives, and whether anybody speaks in it. */

const HEADER = 44;
const RATE = 16_000;
const BYTES_A_SECOND = RATE * 2;
const MAX_SECONDS = 120;

/** 20 ms of samples. */
const FRAME = 640;
const VOICED = 0.008;
const VOICED_FRAMES = 15;

export interface Recording {
  bytes: Buffer;
  speech: boolean;
}

/** A WAV file with nothing but its header and the samples: 16 kHz, one channel, 16 bits. */
function isCanonical(bytes: Buffer): boolean {
  const { length } = bytes;
  if (length < HEADER || length % 2 !== 0 || length > HEADER + MAX_SECONDS * BYTES_A_SECOND) return false;
  const text = (start: number) => bytes.toString('latin1', start, start + 4);
  return (
    text(0) === 'RIFF' &&
    bytes.readUInt32LE(4) === length - 8 &&
    text(8) === 'WAVE' &&
    text(12) === 'fmt ' &&
    bytes.readUInt32LE(16) === 16 &&
    bytes.readUInt16LE(20) === 1 &&
    bytes.readUInt16LE(22) === 1 &&
    bytes.readUInt32LE(24) === RATE &&
    bytes.readUInt32LE(28) === BYTES_A_SECOND &&
    bytes.readUInt16LE(32) === 2 &&
    bytes.readUInt16LE(34) === 16 &&
    text(36) === 'data' &&
    bytes.readUInt32LE(40) === length - HEADER
  );
}

function loudness(bytes: Buffer, start: number): number {
  let sum = 0;
  for (let at = start; at < start + FRAME; at += 2) sum += (bytes.readInt16LE(at) / 32_768) ** 2;
  return Math.sqrt(sum / (FRAME / 2));
}

function holdsSpeech(bytes: Buffer): boolean {
  let voiced = 0;
  for (let start = HEADER; start + FRAME <= bytes.length; start += FRAME) {
    if (loudness(bytes, start) > VOICED) voiced += 1;
    if (voiced === VOICED_FRAMES) return true;
  }
  return false;
}

export function validateAudio(given: unknown): Recording {
  if (!(given instanceof Uint8Array || given instanceof ArrayBuffer)) throw new Error('Invalid recording. Please record again.');
  const bytes = given instanceof ArrayBuffer ? Buffer.from(given) : Buffer.from(given.buffer, given.byteOffset, given.byteLength);
  if (!isCanonical(bytes)) throw new Error('Invalid recording format. Please record again.');
  return { bytes, speech: holdsSpeech(bytes) };
}
