/** Colours as they arrive on the screen, and how well one is read on another. */
export type Colour = [red: number, green: number, blue: number, alpha: number];

const canvas = document.createElement('canvas');
canvas.width = 1;
canvas.height = 1;
const pen = canvas.getContext('2d', { willReadFrequently: true })!;
const known = new Map<string, Colour>();

/** Reads every notation that the browser knows. */
export function parse(text: string): Colour {
  const plain = /^rgba?\((\d+), (\d+), (\d+)(?:, ([\d.]+))?\)$/.exec(text);
  if (plain) return [Number(plain[1]), Number(plain[2]), Number(plain[3]), Number(plain[4] ?? 1)];
  const found = known.get(text);
  if (found) return found;
  pen.clearRect(0, 0, 1, 1);
  pen.fillStyle = text;
  pen.fillRect(0, 0, 1, 1);
  const [red = 0, green = 0, blue = 0, alpha = 0] = pen.getImageData(0, 0, 1, 1).data;
  const colour: Colour = [red, green, blue, alpha / 255];
  known.set(text, colour);
  return colour;
}

export function over([red, green, blue, alpha]: Colour, [r, g, b, a]: Colour): Colour {
  const all = alpha + a * (1 - alpha);
  if (all === 0) return [0, 0, 0, 0];
  const mix = (top: number, below: number) => (top * alpha + below * a * (1 - alpha)) / all;
  return [mix(red, r), mix(green, g), mix(blue, b), all];
}

export { contrastOf as contrast } from '@agent-vantle/contract/contrast';

export const hex = ([red, green, blue]: Colour): string => `#${[red, green, blue].map((value) => Math.round(value).toString(16).padStart(2, '0')).join('')}`;
