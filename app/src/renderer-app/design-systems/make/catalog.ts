/** A style's row in the catalog that the window shows. */
import type { DesignStyle } from '../../src/styles-screen/design-styles';
import { webFonts } from './fonts';
import { FEATURED, type StyleSource } from './source';
import { tokensOf } from './tokens';

/**
 * A colour's value can also be written as rgba(...), which this leaves out.
 */
const isHex = ({ value }: { value: string }) => value.startsWith('#');

export function rowOf(style: StyleSource): DesignStyle {
  const { short, colours, row } = style;
  const tokens = new Map(tokensOf(style));
  // A token that the style lacks reads as an empty string, which lets the large radius give way to
  // the medium one below.
  const token = (name: string) => tokens.get(name) ?? '';
  const featured = style.category === FEATURED;
  // The filter runs before the cut: a featured style with 20 colours, 3 of them rgba, has 17 left
  // and shows the first 14. A product style's first 16 go in unfiltered, and catalogFaults reports
  // those that aren't hex.
  const palette = featured ? colours.filter(isHex).slice(0, 14) : colours.slice(0, 16);
  return {
    id: style.id,
    name: style.name,
    category: style.category,
    summary: style.summary,
    bg: short.bg,
    fg: short.fg,
    accent: short.accent,
    surface: short.surface,
    fonts: webFonts(style),
    fontDisplay: style.fonts.display,
    fontBody: style.fonts.body,
    radius: row?.radius ?? (token('--radius-lg') || token('--radius-md')),
    border: short.border,
    muted: short.muted,
    accentOn: short['on-accent'],
    samples: ['landing'],
    dark: style.dark,
    palette: palette.map(({ name, value }) => [name, value]),
    displaySize: row?.displaySize ?? token('--type-display-xl-size'),
    displayWeight: row?.displayWeight ?? Number(token('--type-display-xl-weight')),
    radiusButton: row?.radiusButton ?? token('--radius-md'),
    do: style.do,
    dont: style.dont,
  };
}
