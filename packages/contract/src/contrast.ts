/** How well two colours can be told apart, as the accessibility guidelines define it. */

/** Red, green and blue from 0 to 255; more is passed over. */
export type Rgb = readonly [red: number, green: number, blue: number, ...rest: number[]];

/** Of "#rrggbb" or "rrggbb". */
export const rgbOf = (hex: string) => [-6, -4, -2].map((at) => Number.parseInt(hex.slice(at, at + 2 || undefined), 16)) as [number, number, number];

export function luminance(colour: Rgb): number {
  const [red, green, blue] = colour.slice(0, 3).map((value) => {
    const part = value / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** From 1 to 21. */
export function contrastOf(one: Rgb, other: Rgb): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

export const contrast = (one: string, other: string): number => contrastOf(rgbOf(one), rgbOf(other));
