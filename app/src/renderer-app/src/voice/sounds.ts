/** The call's own sounds, made as they are heard. Where nothing can be played the call is silent but works. */

const RING_MS = 3_000;
const RING_TONES = [440, 480];
const BURSTS = [0.05, 0.6];

const START = { notes: [659.25, 987.77, 1318.51], fades: 0.9 };
const END = { notes: [987.77, 659.25], fades: 0.7 };
const PARTIALS = [
  [1, 1],
  [2, 0.18],
  [3, 0.06],
] as const;
const SILENT = 0.0001;

function speaker(volume: number): { context: AudioContext; master: GainNode } | null {
  try {
    const context = new AudioContext();
    const master = context.createGain();
    master.gain.value = volume;
    master.connect(context.destination);
    return { context, master };
  } catch {
    return null; // no way to play anything
  }
}

/** One sine tone whose loudness follows the given points: seconds after its start, and the level reached by then. */
function tone(master: GainNode, frequency: number, start: number, stop: number, points: readonly (readonly [at: number, level: number])[]): void {
  const { context } = master;
  const oscillator = context.createOscillator();
  const envelope = context.createGain();
  oscillator.frequency.value = frequency;
  envelope.gain.setValueAtTime(SILENT, start);
  for (const [at, level] of points) envelope.gain.exponentialRampToValueAtTime(level, start + at);
  oscillator.connect(envelope).connect(master);
  oscillator.start(start);
  oscillator.stop(start + stop);
}

/** Rings until it is stopped. */
export function ring(): () => void {
  const output = speaker(0.05);
  if (!output) return () => undefined;
  const { context, master } = output;
  const twice = () => {
    for (const after of BURSTS) {
      for (const frequency of RING_TONES) {
        tone(master, frequency, context.currentTime + after, 0.45, [
          [0.05, 1],
          [0.35, 1],
          [0.4, SILENT],
        ]);
      }
    }
  };
  twice();
  const again = setInterval(twice, RING_MS);
  return () => {
    clearInterval(again);
    master.gain.setTargetAtTime(0, context.currentTime, 0.05);
    setTimeout(() => void context.close(), 400);
  };
}

export function chime(kind: 'start' | 'end'): void {
  const output = speaker(0.22);
  if (!output) return;
  const { context, master } = output;
  const { notes, fades } = kind === 'start' ? START : END;
  for (const [index, note] of notes.entries()) {
    for (const [times, level] of PARTIALS) {
      tone(master, note * times, context.currentTime + index * 0.11, 1, [
        [0.012, level],
        [fades, SILENT],
      ]);
    }
  }
  setTimeout(() => void context.close(), 1600);
}
