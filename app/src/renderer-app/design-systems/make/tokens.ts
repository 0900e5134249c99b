/** A style's tokens as the style sheet that its pages begin with. */
import { SHORT_NAMES, type StyleSource } from './source';

/**
 * Extras come last, so an extra that repeats an earlier name, such as `bg`, wins in the browser,
 * where the later of two equal declarations counts. A style without a mono font gets no
 * `--font-mono` line at all.
 */
export function tokensOf(style: StyleSource): [string, string][] {
  const { colours, short, fonts, type, radii, spacing, extras } = style;
  return [
    ...colours.map(({ name, value }): [string, string] => [`--color-${name}`, value]),
    ...SHORT_NAMES.map((name): [string, string] => [`--${name}`, short[name]]),
    ['--font-display', fonts.display],
    ['--font-body', fonts.body],
    ...(fonts.mono ? [['--font-mono', fonts.mono] as [string, string]] : []),
    ...type.flatMap(({ name, size, weight, lineHeight, tracking }): [string, string][] => [
      [`--type-${name}-size`, size],
      [`--type-${name}-weight`, weight],
      [`--type-${name}-line-height`, lineHeight],
      [`--type-${name}-tracking`, tracking],
    ]),
    ...Object.entries(radii).map(([step, value]): [string, string] => [`--radius-${step}`, value]),
    ...Object.entries(spacing).map(([step, value]): [string, string] => [`--space-${step}`, value]),
    ...Object.entries(extras).map(([name, value]): [string, string] => [`--${name}`, String(value)]),
  ];
}

/**
 * Sets one declaration to a line: the pair `--color-ink`, `#111111` becomes `--color-ink:
 * #111111;` inside `:root`. The text ends with a newline, which `templatePage` trims off before it
 * fills its place.
 */
export const tokensCss = (style: StyleSource) =>
  `:root {\n${tokensOf(style)
    .map(([name, value]) => `  ${name}: ${value};`)
    .join('\n')}\n}\n`;
