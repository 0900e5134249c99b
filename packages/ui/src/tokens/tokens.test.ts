/*
 * Checks the contrast of the colour tokens in tokens.css, once for each theme. The stylesheet is
 * read as text, one rule's custom properties are cut out of it, and a table says which text
 * colours stand on which grounds. Those pairs must reach a ratio of 4.5, as must the plain texts
 * on surfaces under a translucent wash. Folder colours and the control line need 3 against the
 * page.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { contrast } from '@agent-vantle/contract/contrast';
import { expect, test } from 'vitest';
import { FOLDER_COLORS } from '../folder-colors';

const sheet = readFileSync(join(import.meta.dirname, 'tokens.css'), 'utf8');

/**
 * Quotes are made alike only for the search. One character replaces one, so the index found also
 * fits the original sheet. The block ends at the first `}`, and only lower-case hex values are
 * collected.
 */
function colours(selector: string): Record<string, string> {
  const block = sheet.slice(sheet.replaceAll('"', "'").indexOf(selector)).split('}')[0]!;
  return Object.fromEntries([...block.matchAll(/--([\w-]+): (#[0-9a-f]{6,8});/g)].map(([, name, value]) => [name, value]));
}

const SURFACES = ['page', 'raised', 'sunken'];
const READ_ON: [string[], string[]][] = [
  [['text', 'muted', 'faint', 'accent', 'good', 'warn', 'danger', 'code-comment', 'code-string', 'code-number', 'code-keyword', 'code-function'], SURFACES],
  [
    ['text', 'accent'],
    ['accent-wash', 'bubble'],
  ],
  [['text', 'good'], ['good-wash']],
  [['text', 'warn'], ['warn-wash']],
  [['text', 'danger'], ['danger-wash']],
  [['on-accent'], ['accent', 'accent-hover']],
  [['on-danger'], ['danger', 'danger-hover']],
];

test.each(["[data-theme='light'] {", "[data-theme='dark'] {"])('every text colour of %s can be read', (selector) => {
  const theme = colours(selector);
  const weak = READ_ON.flatMap(([texts, grounds]) =>
    texts.flatMap((text) => grounds.map((ground) => ({ text, ground, ratio: contrast(theme[text]!, theme[ground]!) }))),
  );
  // Under the pointer, and on the pressed row of the chats' column, a ground is a little nearer to the text.
  const washed = (ground: string, wash: string) => {
    // The digits after `#rrggbb` are the wash's alpha: `14` is 20 / 255, so about 8% of the wash
    // is mixed into the ground.
    const share = Number.parseInt(wash.slice(7), 16) / 255;
    const part = (colour: string, at: number) => Number.parseInt(colour.slice(at, at + 2), 16);
    return `#${[1, 3, 5]
      .map((at) =>
        Math.round(part(wash, at) * share + part(ground, at) * (1 - share))
          .toString(16)
          .padStart(2, '0'),
      )
      .join('')}`;
  };
  for (const text of ['text', 'muted', 'faint'])
    for (const [ground, wash] of [...SURFACES.map((surface) => [surface, 'hover']), ['sunken', 'press']] as [string, string][])
      weak.push({ text, ground: `${ground} ${wash}`, ratio: contrast(theme[text]!, washed(theme[ground]!, theme[wash]!)) });
  // Written as a negation so that a NaN ratio is reported too; `ratio < 4.5` would let it pass.
  expect(weak.filter(({ ratio }) => !(ratio >= 4.5))).toEqual([]);

  const folders = colours(':root {');
  const unseen = [...FOLDER_COLORS.map((name) => folders[`folder-${name}`]!), theme['control-line']!].filter((colour) => !(contrast(colour, theme.page!) >= 3));
  expect(unseen).toEqual([]);
});
