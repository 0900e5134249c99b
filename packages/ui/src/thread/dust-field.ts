/** A slowly swirling dust of light that stands where a picture is being made. */

const PARTICLES = 84;
/**
 * Callbacks that come sooner are skipped: at 60 Hz they arrive about 17 ms apart, so roughly every
 * second one draws.
 */
const FRAME_MS = 30;
/**
 * In seconds. After a stall of 400 ms the dust moves on by 0.05 s instead of leaping.
 */
const LONGEST_STEP = 0.05;
const FIRST_STEP = 0.016;
const COLOURS_EVERY = 60; // frames
const SPRITE = 32;

export type Colour = [red: number, green: number, blue: number];

export function seededRandom(seed: number): () => number {
  // Zero would stay zero through every shift and xor below, so a seed of 0 starts from 1.
  let state = Math.imul(seed, 2_654_435_761) || 1;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    // The shift by zero makes the signed state unsigned, which keeps the result from 0 up to, but
    // not including, 1.
    return ((state >>> 0) % 100_000) / 100_000;
  };
}

/**
 * Reads three or six hex digits, or rgb() and rgba() with whole numbers, and ignores the alpha.
 * "#0af" is doubled to 00, aa, ff and gives [0, 170, 255]. Any other text, including that of an
 * unset property, gives the fallback.
 */
export function parseColor(text: string, fallback: Colour): Colour {
  const value = text.trim();
  const hex = value.match(/^#([0-9a-f]{6}|[0-9a-f]{3})$/i)?.[1];
  if (hex) {
    const digits = hex.length === 3 ? [...hex].map((digit) => digit + digit) : hex.match(/../g)!;
    return digits.map((pair) => Number.parseInt(pair, 16)) as Colour;
  }
  const numbers = value.match(/^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)/i);
  return numbers ? (numbers.slice(1).map(Number) as Colour) : fallback;
}

/** One soft glow, drawn once and stamped for every particle. */
export function glowSprite([red, green, blue]: Colour): HTMLCanvasElement {
  const sprite = document.createElement('canvas');
  sprite.width = sprite.height = SPRITE;
  const pen = sprite.getContext('2d');
  if (!pen) return sprite;
  const middle = SPRITE / 2;
  // The glow reaches zero opacity at the sprite's edge, so the square stamp shows no border.
  const glow = pen.createRadialGradient(middle, middle, 0, middle, middle, middle);
  for (const [at, opacity] of [
    [0, 1],
    [0.3, 0.55],
    [1, 0],
  ] as const) {
    glow.addColorStop(at, `rgba(${red}, ${green}, ${blue}, ${opacity})`);
  }
  pen.fillStyle = glow;
  pen.fillRect(0, 0, SPRITE, SPRITE);
  return sprite;
}

/**
 * Radius is a share of the drawing's reach, spin is in radians per second and pull in radius per
 * second. Tone picks the sprite, and life rises from 0 to 1 as a new particle fades in.
 */
interface Particle {
  angle: number;
  radius: number;
  spin: number;
  pull: number;
  size: number;
  tone: 0 | 1;
  phase: number;
  life: number;
}

export interface DustField {
  resize(): void;
  run(on: boolean): void;
  still(): void;
}

export function dustField(canvas: HTMLCanvasElement, seed: number): DustField {
  const pen = canvas.getContext('2d')!;
  const random = seededRandom(seed + 1);
  // The first particles are spread over the whole disc at full strength; later ones enter near the
  // rim, at 0.9 to 1.15, and start invisible. The order of the random calls matters: changing it
  // changes the picture that a seed gives.
  const particle = (isNew: boolean): Particle => ({
    angle: random() * 2 * Math.PI,
    radius: isNew ? 0.9 + random() * 0.25 : 0.12 + random() * 0.95,
    spin: 0.22 + random() * 0.4,
    pull: 0.02 + random() * 0.05,
    size: 0.8 + random() * 2.4,
    tone: random() < 0.68 ? 0 : 1,
    phase: random() * 2 * Math.PI,
    life: isNew ? 0 : 1,
  });
  const particles = Array.from({ length: PARTICLES }, () => particle(false));
  let time = random() * 10;
  let [width, height] = [1, 1];
  let accent: Colour = [0, 0, 0];
  let sprites: HTMLCanvasElement[] = [];
  let isDark = false;
  let coloursLeft = 0;
  let frame = 0;
  let drawnAt = 0;

  function readColours(): void {
    const style = getComputedStyle(canvas);
    const colour = (name: string, fallback: Colour) => parseColor(style.getPropertyValue(name), fallback);
    accent = colour('--accent', [15, 118, 110]);
    sprites = [accent, colour('--viz-2', [107, 91, 194])].map(glowSprite);
    const [red, green, blue] = colour(style.getPropertyValue('--surface-2').trim() ? '--surface-2' : '--bg', [242, 240, 235]);
    // Weighted brightness of the background. The fallback [242, 240, 235] gives about 0.94, which
    // counts as light.
    isDark = (0.2126 * red + 0.7152 * green + 0.0722 * blue) / 255 < 0.5;
    coloursLeft = COLOURS_EVERY;
  }

  // Setting a canvas's size wipes it and resets its transform, so the scale is set last and
  // callers must draw afterwards. Drawing code then works in CSS pixels: at a ratio of 3, capped
  // to 2, a width of 300 gets 600 real pixels.
  function measure(): void {
    const ratio = Math.min(2, window.devicePixelRatio || 1);
    width = Math.max(1, canvas.clientWidth);
    height = Math.max(1, canvas.clientHeight);
    canvas.width = Math.round(width * ratio);
    canvas.height = Math.round(height * ratio);
    pen.setTransform(ratio, 0, 0, ratio, 0, 0);
  }

  function drawGlow(reach: number): void {
    const glow = pen.createRadialGradient(width / 2, height / 2, 0, width / 2, height / 2, reach * 0.75);
    const opacity = (isDark ? 0.2 : 0.12) + 0.05 * Math.sin(time * 1.1);
    glow.addColorStop(0, `rgba(${accent.join(', ')}, ${opacity})`);
    glow.addColorStop(1, `rgba(${accent.join(', ')}, 0)`);
    pen.fillStyle = glow;
    pen.fillRect(0, 0, width, height);
  }

  function draw(step: number): void {
    // The counter starts at 0, so even a draw that comes before still() loads the sprites first.
    // Later readings pick up a changed theme.
    if (coloursLeft-- <= 0) readColours();
    time += step;
    const reach = 0.42 * Math.hypot(width, height);
    pen.clearRect(0, 0, width, height);
    drawGlow(reach);
    pen.globalCompositeOperation = isDark ? 'lighter' : 'source-over';
    for (let index = 0; index < PARTICLES; index++) {
      let dust = particles[index]!;
      // Dust turns faster further in: the factor is 0.7 at radius 1 and about 1.2 at radius 0.1.
      dust.angle += dust.spin * step * (1.25 - dust.radius * 0.55);
      dust.radius -= dust.pull * step;
      dust.life = Math.min(1, dust.life + step * 0.7);
      // Dust that has nearly reached the middle is replaced in its slot, so the number of
      // particles stays constant.
      if (dust.radius < 0.05) {
        dust = particle(true);
        particles[index] = dust;
      }
      const { angle, radius, phase, size, tone, life } = dust;
      const x = width / 2 + Math.cos(angle) * radius * reach + Math.sin(time * 0.7 + phase) * 3;
      const y = height / 2 + Math.sin(angle) * radius * reach * 0.9 + Math.cos(time * 0.9 + phase) * 3;
      const twinkle = 0.45 + 0.55 * (0.5 + 0.5 * Math.sin(time * 2.2 + phase * 3));
      // Below a radius of about 0.31 the dust dims towards the middle, so it has faded before it
      // is replaced.
      pen.globalAlpha = Math.max(0, Math.min(1, life * Math.min(1, radius * 3.2) * twinkle * (isDark ? 0.9 : 0.75)));
      pen.drawImage(sprites[tone]!, x - size * 3, y - size * 3, size * 6, size * 6);
    }
    // Otherwise the background glow of the next frame would be drawn with the last particle's
    // opacity and blending.
    pen.globalAlpha = 1;
    pen.globalCompositeOperation = 'source-over';
  }

  function loop(now: number): void {
    // Requested before the early return, so that a skipped frame does not end the loop.
    frame = requestAnimationFrame(loop);
    if (drawnAt && now - drawnAt < FRAME_MS) return;
    draw(drawnAt ? Math.min(LONGEST_STEP, (now - drawnAt) / 1000) : FIRST_STEP);
    drawnAt = now;
  }

  return {
    resize() {
      measure();
      // Measuring has wiped the canvas. A running loop repaints it soon; a resting one needs this
      // draw, whose zero step moves nothing.
      if (!frame) draw(0);
    },
    run(on) {
      // The pending frame's id doubles as the running flag, so repeated calls with the same value
      // neither start a second loop nor disturb the first.
      if (on === Boolean(frame)) return;
      // Forgets the last drawing time, so that a pause is not counted as elapsed time.
      drawnAt = 0;
      if (on) {
        frame = requestAnimationFrame(loop);
        return;
      }
      cancelAnimationFrame(frame);
      frame = 0;
    },
    still() {
      measure();
      readColours();
      draw(0);
    },
  };
}
