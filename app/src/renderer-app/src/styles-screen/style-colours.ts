/** The few colours and measures that a drawing of a style is made of. */
import type { CSSProperties } from 'react';
import type { DesignStyle } from './design-styles';

export type ShowcaseStyle = Omit<DesignStyle, 'muted' | 'samples'>;

const HEX = /^#[0-9a-f]{3,8}$/i;
const MOST = 6;
const VIVID = 0.25;

export const same = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

function chroma(hex: string): number {
  const digits = hex.slice(1);
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits.slice(0, 6);
  const number = Number.parseInt(full, 16);
  const parts = [(number >> 16) & 255, (number >> 8) & 255, number & 255];
  return Number.isNaN(number) ? 0 : (Math.max(...parts) - Math.min(...parts)) / 255;
}

/** A style's colours beyond its ground, the vivid ones first. */
export function colours({ accent, palette, bg }: Pick<ShowcaseStyle, 'accent' | 'palette' | 'bg'>): string[] {
  const all = [accent, ...palette.map(([, colour]) => colour)]
    .filter((colour) => HEX.test(colour) && !same(colour, bg))
    .filter((colour, index, list) => list.findIndex((other) => same(other, colour)) === index);
  const isVivid = (colour: string) => chroma(colour) > VIVID;
  return [...all.filter(isVivid), ...all.filter((colour) => !isVivid(colour))].slice(0, MOST);
}

/** Everything that the style sheet of tiles and specimens reads. */
export function styleVars(style: ShowcaseStyle): CSSProperties {
  const [first, second, third] = colours(style);
  return {
    '--s-bg': style.bg,
    '--s-fg': style.fg,
    '--s-ac': style.accent,
    '--s-on': style.accentOn,
    '--s-sf': style.surface,
    '--s-bd': style.border,
    '--s-c1': first ?? style.accent,
    '--s-c2': second ?? style.fg,
    '--s-c3': third ?? style.border,
    '--s-r': style.radius,
    '--s-rb': style.radiusButton,
    '--s-fd': style.fontDisplay,
    '--s-fb': style.fontBody,
    '--s-fw': String(style.displayWeight || 600),
  } as CSSProperties;
}

/** A rule's references to tokens, such as "{typography.hero-display}", in plain words. */
export const plainRule = (rule: string) => rule.replace(/\{(?:[a-z]+\.)?([a-z0-9-]+)\}/gi, (_, name: string) => name.replaceAll('-', ' '));
