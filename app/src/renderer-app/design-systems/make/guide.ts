/** The written guide of a style: its own words, with its token tables where they belong. */
import { SHORT_NAMES, type StyleSource } from './source';

/**
 * The order counts, because guideFaults compares a guide's headings with this list. Some titles
 * are also the keys of FROM_TOKENS, so a renamed section has to change there and in the guides.
 */
export const SECTIONS = [
  'Overview',
  'Colors',
  'Typography',
  'Layout',
  'Elevation & Depth',
  'Shapes',
  'Components',
  'Motion',
  "Do's and Don'ts",
  'Responsive Behavior',
  'Using template.html',
] as const;

/**
 * Cells go in as they are, so a vertical bar inside one would split it in two.
 */
const table = (heads: string[], rows: string[][]) => [heads, heads.map(() => '---'), ...rows].map((cells) => `| ${cells.join(' | ')} |`).join('\n');
/**
 * The values 1: 4px and 2: 8px under the prefix space become `--space-1` 4px, `--space-2` 8px.
 */
const steps = (prefix: string, values: Record<string, string>) =>
  Object.entries(values)
    .map(([step, value]) => `\`--${prefix}-${step}\` ${value}`)
    .join(', ');

/** What each section states from the tokens, so that the guide and the style sheet can't differ. */
const FROM_TOKENS: Partial<Record<(typeof SECTIONS)[number], (style: StyleSource) => string>> = {
  Colors: ({ colours, short }) =>
    `${table(
      ['Token', 'Value', 'Use'],
      colours.map(({ name, value, use }) => [`\`--color-${name}\``, value, use]),
    )}\n\nShort names: ${SHORT_NAMES.map((name) => `\`--${name}\` ${short[name]}`).join(', ')}.`,
  Typography: ({ type, fonts }) =>
    `Display: \`${fonts.display}\`. Body: \`${fonts.body}\`.${fonts.mono ? ` Mono: \`${fonts.mono}\`.` : ''}\n\n${table(
      ['Role', 'Size', 'Weight', 'Line height', 'Tracking', 'Use'],
      type.map(({ name, size, weight, lineHeight, tracking, use }) => [name, size, weight, lineHeight, tracking, use]),
    )}`,
  Layout: ({ spacing }) => `Spacing: ${steps('space', spacing)}.`,
  Shapes: ({ radii }) => `Radii: ${steps('radius', radii)}.`,
};

/**
 * Text before the first "## " is dropped. Headings of a deeper level, such as "### ", stay inside
 * their section.
 */
export function splitGuide(text: string): [string, string][] {
  return text
    .split(/^## /m)
    .slice(1)
    .map((section) => [section.slice(0, section.indexOf('\n')), section.slice(section.indexOf('\n') + 1).trim()]);
}

/**
 * The stated values come before the style's own words. A section without an entry in FROM_TOKENS
 * has its words alone.
 */
export function guideOf(style: StyleSource): string {
  const sections = splitGuide(style.guide).map(([title, words]) => {
    const stated = FROM_TOKENS[title as (typeof SECTIONS)[number]]?.(style);
    return `## ${title}\n\n${stated ? `${stated}\n\n` : ''}${words}\n`;
  });
  return [`# ${style.name}\n`, ...sections].join('\n');
}
