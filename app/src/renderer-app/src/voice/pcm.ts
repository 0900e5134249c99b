/** Sound as it travels in text: 16-bit samples, little-endian, in Base64. */

/** Longer lists of arguments are refused. */
const SLICE = 32_768;

export function toPcm(samples: Float32Array): string {
  const view = new DataView(new ArrayBuffer(samples.length * 2));
  for (let at = 0; at < samples.length; at += 1) {
    view.setInt16(at * 2, Math.trunc(Math.min(32_767, Math.max(-32_768, samples[at]! * 32_768))), true);
  }
  const bytes = new Uint8Array(view.buffer);
  let text = '';
  for (let at = 0; at < bytes.length; at += SLICE) text += String.fromCharCode(...bytes.subarray(at, at + SLICE));
  return btoa(text);
}

export function fromPcm(data: string): Float32Array<ArrayBuffer> {
  const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0));
  const view = new DataView(bytes.buffer);
  return Float32Array.from({ length: bytes.length >> 1 }, (_, at) => view.getInt16(at * 2, true) / 32_768);
}
