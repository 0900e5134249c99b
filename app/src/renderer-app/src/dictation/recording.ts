/** From the microphone's chunks of samples to the recordings that are recognised. */
import { t } from '../i18n';

const RATE = 16_000;
const HEADER = 44;

/** From here on a stretch of speech closes at its next quiet moment. */
export const LONG_S = 10;
const QUIET_S = 2;
/** The recogniser takes two minutes at once. */
const MOST_S = 115;

export type Chunks = readonly Float32Array[];

export const secondsOf = (chunks: Chunks, rate: number): number => chunks.reduce((sum, { length }) => sum + length, 0) / rate;

/** How loud a chunk is, from every eighth sample. */
function energyOf(chunk: Float32Array): number {
  let sum = 0;
  for (let at = 0; at < chunk.length; at += 8) sum += chunk[at]! ** 2;
  return sum;
}

/** Where to cut the chunks so that no word is cut: just after the quietest of the last two seconds before `end`. */
export function quietCut(chunks: Chunks, from: number, end: number, rate: number): number {
  const span = Math.ceil((QUIET_S * rate) / (chunks[from]?.length || 1));
  let quietest = Math.max(from + 1, end - span);
  let least = Number.POSITIVE_INFINITY;
  for (let at = quietest; at < end; at += 1) {
    const energy = energyOf(chunks[at]!);
    if (energy < least) [least, quietest] = [energy, at];
  }
  return Math.min(end, quietest + 1);
}

/** As far as one recording may reach; beyond that, to a quiet moment. */
export function withinLimit(chunks: Chunks, from: number, rate: number): number {
  let samples = 0;
  for (let at = from; at < chunks.length; at += 1) {
    samples += chunks[at]!.length;
    if (samples > MOST_S * rate) return quietCut(chunks, from, at, rate);
  }
  return chunks.length;
}

/** A WAV file of 16-bit samples in one channel. */
export function encodeWav(samples: Float32Array, rate = RATE): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(HEADER + samples.length * 2);
  const view = new DataView(bytes.buffer);
  const text = (at: number, letters: string) => bytes.set(new TextEncoder().encode(letters), at);
  text(0, 'RIFF');
  view.setUint32(4, bytes.length - 8, true);
  text(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, rate, true);
  view.setUint32(28, rate * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  text(36, 'data');
  view.setUint32(40, samples.length * 2, true);
  for (let at = 0; at < samples.length; at += 1) {
    const sample = Math.min(1, Math.max(-1, samples[at]!));
    view.setInt16(HEADER + at * 2, Math.round(sample * (sample < 0 ? 32_768 : 32_767)), true);
  }
  return bytes;
}

export async function wavFromChunks(chunks: Chunks, rate: number): Promise<Uint8Array<ArrayBuffer>> {
  const length = chunks.reduce((sum, chunk) => sum + chunk.length, 0);
  if (length === 0) throw new Error(t('No audio captured. Check your microphone and retry.'));
  const offline = new OfflineAudioContext(1, Math.ceil((length * RATE) / rate), RATE);
  const buffer = offline.createBuffer(1, length, rate);
  let at = 0;
  for (const chunk of chunks) {
    buffer.copyToChannel(chunk as Float32Array<ArrayBuffer>, 0, at);
    at += chunk.length;
  }
  const source = offline.createBufferSource();
  source.buffer = buffer;
  source.connect(offline.destination);
  source.start();
  return encodeWav((await offline.startRendering()).getChannelData(0));
}
