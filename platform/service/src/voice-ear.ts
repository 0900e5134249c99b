/** Cuts a stream of sound into what is said in one breath. */

/** 20 ms of samples. */
const FRAME = 640;
const frames = (seconds: number) => seconds * 50;

const VOICED = 0.012;
/** Kept from before the first loud moment, as words begin softly. */
const LEAD = frames(0.3);
const PAUSE = frames(0.8);
const SHORTEST = frames(0.2);
const LONGEST = frames(30);

function isLoud(frame: Buffer): boolean {
  let sum = 0;
  for (let at = 0; at < FRAME; at += 2) sum += (frame.readInt16LE(at) / 32_768) ** 2;
  return Math.sqrt(sum / (FRAME / 2)) > VOICED;
}

/** Takes 16 kHz samples of 16 bits. `onBegin` comes as soon as somebody speaks up, `onWords` once they pause. */
export function createEar({ onBegin, onWords }: { onBegin(): void; onWords(samples: Buffer): void }) {
  let rest = Buffer.alloc(0);
  let kept: Buffer[] = [];
  let voiced = 0;
  let quiet = 0;

  function take(frame: Buffer): void {
    kept.push(frame);
    if (isLoud(frame)) {
      voiced += 1;
      quiet = 0;
      if (voiced === SHORTEST) onBegin();
    } else quiet += 1;
    if (voiced === 0) kept = kept.slice(-LEAD);
    if (voiced === 0 || (quiet < PAUSE && kept.length < LONGEST)) return;
    if (voiced >= SHORTEST) onWords(Buffer.concat(kept));
    kept = [];
    voiced = 0;
  }

  return (samples: Buffer): void => {
    rest = Buffer.concat([rest, samples]);
    let at = 0;
    for (; at + FRAME <= rest.length; at += FRAME) take(rest.subarray(at, at + FRAME));
    rest = rest.subarray(at);
  };
}
