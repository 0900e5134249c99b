/*
 * Packs small SVGs into base64 addresses, passes them through `drawnPicture` and searches the
 * decoded result for the expected size, ground and text.
 */
import { expect, it } from 'vitest';
import { drawnPicture } from './drawings';

const address = (svg: string) => `data:image/svg+xml;base64,${btoa(String.fromCharCode(...new TextEncoder().encode(svg)))}`;
const drawn = (svg: string) => decodeURIComponent(drawnPicture(address(svg)));
const root = (attributes: string) => `<svg xmlns="http://www.w3.org/2000/svg" ${attributes}><text>Höhe</text></svg>`;

// A 40 by 20 view box is scaled by 800 / 40 = 20; one of 1600 is already past 800 and keeps its
// size. A width of 100% does not count as a size, 30px does.
it.each([
  ['viewBox="0 0 40 20"', 'width="800" height="400"'],
  ['viewBox="0,0,1600,900" width="100%"', 'width="1600" height="900"'],
  ['viewBox="0 0 40 20" width="30px" height="15"', 'width="30px" height="15"'],
])('gives a drawing with %s a size and a light ground', (attributes, size) => {
  const picture = drawn(root(attributes));
  for (const part of [...size.split(' '), 'style="background:#fff;"', 'Höhe']) expect(picture).toContain(part);
});

it('keeps a ground of the drawing’s own, leaves other pictures alone, and shows none that can’t be read', () => {
  expect(drawn(root('style="background: navy"'))).toContain('background:#fff;background: navy');
  expect(drawnPicture('data:image/png;base64,AA==')).toBe('data:image/png;base64,AA==');
  expect(drawnPicture(address('<svg'))).toBe('');
});
