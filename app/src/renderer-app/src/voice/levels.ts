/** How loud a sound is at this moment, from 0 to 1. */

export type Level = () => number;

const WINDOW = 512;

export function levelOf(source: AudioNode): Level {
  const analyser = source.context.createAnalyser();
  analyser.fftSize = WINDOW;
  source.connect(analyser);
  const bytes = new Uint8Array(WINDOW);
  return () => {
    analyser.getByteTimeDomainData(bytes);
    // Silence is 128. A steady swing of 16 around it is 0.125 and reads 0.5; from a swing of 32
    // on, the level stays at 1.
    const sum = bytes.reduce((total, byte) => total + ((byte - 128) / 128) ** 2, 0);
    return Math.min(1, 4 * Math.sqrt(sum / WINDOW));
  };
}

export const meter = (stream: MediaStream, context: AudioContext): Level => levelOf(context.createMediaStreamSource(stream));
