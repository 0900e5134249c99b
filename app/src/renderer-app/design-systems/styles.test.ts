// @vitest-environment node
import { expect, it } from 'vitest';
import { CATALOG } from '../src/styles-screen/catalog';
import { rowOf } from './make/catalog';
import { faultsOf } from './make/check';
import { guideOf } from './make/guide';
import { parseSource, readSources } from './make/source';
import { tokensCss } from './make/tokens';

/**
 * Read once and shared by the tests below, so a test that needs a changed style has to work on a
 * copy.
 */
const styles = readSources();

it('keeps every rule in every style', () => {
  expect(styles.flatMap(faultsOf)).toEqual([]);
  // The set drops repeated ids, so this fails on a duplicate as well as on a style added or
  // removed. The number has to be changed along with the styles.
  expect(new Set(styles.map(({ id }) => id)).size).toBe(43);
});

it('has a catalog that was written from the sources', () => {
  // Order counts here too. After a change to a source this fails until `writeStyles` has written
  // the catalog again.
  expect(CATALOG).toEqual(styles.map(rowOf));
});

it('tells a broken style from a sound one', () => {
  const [style] = styles;
  const broken = {
    ...style!,
    short: { ...style!.short, fg: '#cccccc' },
    guide: style!.guide.replace('## Motion', '## Movement').replace('`--ease`', '`--easy`'),
    dont: ['Nothing'],
    category: 'Finance',
    fonts: { ...style!.fonts, body: "system-ui, 'Inter', sans-serif" },
  };
  // The pattern also fixes the order in which the faults are reported: font, rules to avoid,
  // contrast, then the guide.
  expect(faultsOf(broken).join('\n')).toMatch(/hides its web font[\s\S]*rules to avoid[\s\S]*contrast[\s\S]*Movement[\s\S]*--easy/);
});

it('writes tokens, guide and catalog row from one source', () => {
  const text = `---
name: Calm
category: Finance
summary: x
short: canvas ink canvas ink canvas rgba(0, 0, 0, 0.1) ink
colours: |
  canvas #ffffff The page
  ink #111111 Text
fonts: { display: "sohne, 'Inter', serif" }
type: |
  display-xl clamp(44px, 6vw, 88px) 400 1 0 Titles
radii: lg 20px, arch 9px 9px 0 0
spacing: xs 4px
row: { radius: 20px, radiusButton: 999px, displaySize: 44px, displayWeight: 400 }
---
## Colors

Few.`;
  const style = parseSource('calm', text);
  // The seven words of `short` fill `--bg` to `--muted` in turn: `ink` becomes its colour's value,
  // and the `rgba(…)` counts as one word despite its spaces. With no body font named, the display
  // font serves for both.
  expect(tokensCss(style)).toBe(`:root {
  --color-canvas: #ffffff;
  --color-ink: #111111;
  --bg: #ffffff;
  --fg: #111111;
  --accent: #ffffff;
  --on-accent: #111111;
  --surface: #ffffff;
  --border: rgba(0, 0, 0, 0.1);
  --muted: #111111;
  --font-display: sohne, 'Inter', serif;
  --font-body: sohne, 'Inter', serif;
  --type-display-xl-size: clamp(44px, 6vw, 88px);
  --type-display-xl-weight: 400;
  --type-display-xl-line-height: 1;
  --type-display-xl-tracking: 0;
  --radius-lg: 20px;
  --radius-arch: 9px 9px 0 0;
  --space-xs: 4px;
}
`);
  // The table of colours goes between the heading and the guide's own words.
  expect(guideOf(style)).toMatch(/^# Calm\n\n## Colors\n\n\| Token[\s\S]*`--color-ink` \| #111111 \| Text[\s\S]*\n\nFew\.\n$/);
  expect(rowOf(style)).toMatchObject({
    fonts: ['Inter'],
    radius: '20px',
    palette: [
      ['canvas', '#ffffff'],
      ['ink', '#111111'],
    ],
  });
});
