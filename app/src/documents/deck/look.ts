/** A deck in the person's own look: colours, typefaces and logo of a brand file, or the values of a design style. */
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { contrast, luminance, rgbOf } from '@agent-vantle/contract/contrast';
import { isRecord } from '@agent-vantle/contract/reading';
import { DocError, resolveRead } from '../paths';
import type { OwnFiles } from '../typefaces';
import type { Look } from './outline';
import { mix, readableOn, THEMES } from './themes';

const lightness = (color: string) => luminance(rgbOf(color));
/** What small letters need. */
const LEAST = 4.5;

interface Colours {
  bg: string;
  text: string;
  accent: string;
  surface?: string;
  muted?: string;
  accent2?: string;
  onAccent?: string;
}

/** The given colours stay as they are where they are areas; those that letters stand in or on are changed until one can read them. */
export function soundLook(name: string, given: Colours, { head, body }: { head?: string; body?: string }): Look {
  const { bg, accent } = given;
  const text = contrast(given.text, bg) >= LEAST ? given.text : readableOn(bg);
  const surface = given.surface && given.surface !== bg && contrast(text, given.surface) >= LEAST ? given.surface : mix(bg, text, 0.06);
  const grades = Array.from({ length: 11 }, (_, step) => mix(given.muted ?? mix(text, bg, 0.3), text, step / 10));
  const muted = grades.find((color) => contrast(color, bg) >= LEAST && contrast(color, surface) >= LEAST) ?? text;
  const onAccent = given.onAccent && contrast(given.onAccent, accent) >= LEAST ? given.onAccent : readableOn(accent);
  const faces = { head: head || body || THEMES.ink.head, body: body || head || THEMES.ink.body };
  return {
    name,
    dark: lightness(bg) < lightness(text),
    bg,
    surface,
    text,
    muted,
    accent,
    accent2: given.accent2 ?? mix(accent, text, 0.5),
    onAccent,
    ...faces,
  };
}

/** The same look on its dark colour instead of its light one, or the other way round. */
export const turned = ({ name, bg, text, accent, accent2, logo, files, ...faces }: Look): Look => ({
  ...soundLook(name, { bg: text, text: bg, accent, accent2 }, faces),
  ...(logo && { logo }),
  ...(files && { files }),
});

function hexOf(value: unknown): string | undefined {
  const [, digits] = /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(typeof value === 'string' ? value.trim() : '') ?? [];
  return digits && (digits.length === 3 ? digits.replace(/./g, '$&$&') : digits).toUpperCase();
}

/** Whether two bars of a chart in these colours can be told from each other. */
const isApart = (one: string, other: string): boolean => {
  const channels = rgbOf(other);
  return rgbOf(one).reduce((sum, value, index) => sum + Math.abs(value - channels[index]!), 0) > 120;
};

/** Colours are written as {hex}, as texts, or as lists of them. */
const colours = (value: unknown): string[] => (Array.isArray(value) ? value : [value]).flatMap((entry) => hexOf(isRecord(entry) ? entry.hex : entry) ?? []);
const wordOf = (value: unknown): string => (typeof value === 'string' ? value.trim().slice(0, 100) : '');

function brandLook(given: string): Look {
  const file = resolveRead(given);
  let brand: unknown;
  try {
    brand = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    throw new DocError(`${given} is not valid JSON.`);
  }
  const { palette, fonts, logo, name } = isRecord(brand) ? brand : {};
  const of = isRecord(palette) ? palette : {};
  const [accent] = colours(of.primary);
  if (!accent) throw new DocError(`${given} names no brand colour: palette.primary needs one, as "#RRGGBB".`);
  const neutrals = [of.neutrals, of.ink, of.bg, of.paper].flatMap(colours).sort((one, other) => lightness(one) - lightness(other));
  const text = neutrals.find((color) => lightness(color) < 0.2) ?? '1A1A1A';
  const bg = neutrals.findLast((color) => lightness(color) > 0.6) ?? 'FFFFFF';
  const accent2 = [of.secondary, of.accent2, of.primary].flatMap(colours).find((color) => isApart(color, accent));
  const files: OwnFiles = {};
  const faceOf = (role: string) => {
    const font = isRecord(fonts) ? fonts[role] : undefined;
    if (!isRecord(font)) return wordOf(font);
    const family = wordOf(font.family);
    const own = [font.file, font.file_bold].map(wordOf).filter(Boolean);
    if (own.length > 0) files[family] = own;
    return family;
  };
  const path = wordOf(isRecord(logo) ? logo.primary : logo);
  return {
    ...soundLook(wordOf(name) || basename(file, '.json'), { bg, text, accent, accent2 }, { head: faceOf('display'), body: faceOf('body') }),
    ...(path && { logo: { path } }),
    files,
  };
}

/** Names that stand for whatever a computer has, and typefaces that only one company has. */
const NOT_TO_HAVE = /^(?:-apple-system|system-ui|ui-.*|sans-serif|serif|monospace|SF Pro .*|sohne-var|arcadia)$/;

function styleLook(id: string, tokens: string): Look {
  const values = new Map(Array.from(tokens.matchAll(/^\s*--([\w-]+):\s*([^;]+);/gm), ([, name, value]) => [name!, value!.trim()]));
  const color = (name: string) => hexOf(values.get(name));
  const face = (name: string) =>
    values
      .get(name)
      ?.split(',')
      .map((entry) => entry.trim().replace(/^['"]|['"]$/g, ''))
      .find((entry) => !NOT_TO_HAVE.test(entry));
  const [bg = 'FFFFFF', text = '111111', accent = text] = ['bg', 'fg', 'accent'].map(color);
  const isColourful = (hex: string) => Math.max(...rgbOf(hex)) - Math.min(...rgbOf(hex)) > 60;
  const palette = [...values.keys()].filter((name) => name.startsWith('color-')).flatMap((name) => color(name) ?? []);
  const accent2 = palette.find((hex) => isApart(hex, accent) && isColourful(hex) && contrast(hex, bg) >= 1.8);
  const given = { bg, text, accent, accent2, surface: color('surface'), muted: color('muted'), onAccent: color('on-accent') };
  return soundLook(id, given, { head: face('font-display'), body: face('font-body') });
}

/** The look that a theme's name stands for when it is none of the designer's own: a brand file, or a design style. */
export function lookNamed(theme: string): Look | undefined {
  if (/\.json$/i.test(theme)) return brandLook(theme);
  const styles = process.env.AV_DOC_STYLES;
  const file = styles && /^[a-z\d-]+$/i.test(theme) ? join(styles, theme.toLowerCase(), 'tokens.css') : '';
  return file && existsSync(file) ? styleLook(theme.toLowerCase(), readFileSync(file, 'utf8')) : undefined;
}
