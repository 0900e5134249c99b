/** Colours as "#RRGGBB" texts, and what a brand book needs to know of them. */
import { contrast, luminance, rgbOf as rgb } from '@agent-vantle/contract/contrast';

export { contrast, rgb };
export type Rgb = [r: number, g: number, b: number];

export const INK = '#0A0A0A';
export const WHITE = '#FFFFFF';

export const lum = (hex: string): number => luminance(rgb(hex));

/** White or ink: the text colour that reads better on a background. */
export const on = (background: string): string => (contrast(background, WHITE) >= contrast(background, INK) ? WHITE : INK);

/** The plain conversion without a colour profile, in whole per cent. */
export function cmyk(hex: string): [c: number, m: number, y: number, k: number] {
  const parts = rgb(hex).map((value) => value / 255);
  const k = 1 - Math.max(...parts);
  if (k >= 1) return [0, 0, 0, 100];
  const [c, m, y] = parts.map((part) => Math.round(((1 - part - k) / (1 - k)) * 100)) as Rgb;
  return [c, m, y, Math.round(k * 100)];
}

export function sat(hex: string): number {
  const parts = rgb(hex);
  const max = Math.max(...parts);
  return max === 0 ? 0 : (max - Math.min(...parts)) / max;
}

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#x27;' };

/** Any value as text that is safe in a page's text and attributes. */
export const e = (value: unknown): string => String(value ?? '').replace(/[&<>"']/g, (sign) => ESCAPES[sign]!);

/** The colour moved towards ink or white until text in it can be read on the background. */
export function readable(hex: string, background: string, least = 4.5): string {
  const goal = rgb(on(background));
  const parts = rgb(hex);
  for (let step = 0; step <= 20; step += 1) {
    const moved = parts.map((part, index) => Math.round(part + ((goal[index]! - part) * step) / 20));
    const shade = `#${moved.map((part) => part.toString(16).padStart(2, '0')).join('')}`.toUpperCase();
    if (contrast(shade, background) >= least) return shade;
  }
  return on(background);
}
