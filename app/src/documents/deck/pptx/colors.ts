/** Colours and text settings in the words of office drawings. */
import { contrast } from '@agent-vantle/contract/contrast';
import { escapeXml } from '../../xml-text';
import { chartColors, type DeckTheme } from '../themes';

/** Letters on the accent take the background's colour where that can be read there. */
const READABLE = 4.5;

export type Paint = (color: string, transparency?: number) => string;

/** Paints in the theme's colours by their place in the file, so that another colour scheme recolours the slides. */
export function painter(t: DeckTheme): Paint {
  const named: [color: string, place: string][] = [
    [t.bg, 'bg1'],
    [t.text, 'tx1'],
    [t.surface, 'bg2'],
    [t.muted, 'tx2'],
    ...chartColors(t).map((color, index): [string, string] => [color, `accent${index + 1}`]),
    ...(contrast(t.bg, t.accent) >= READABLE ? [[t.onAccent, 'bg1'] as [string, string]] : []),
  ];
  // Of two places with one colour the first counts.
  const places = new Map(named.toReversed());
  return (color, transparency = 0) => {
    const alpha = transparency ? `<a:alpha val="${Math.round((100 - transparency) * 1000)}"/>` : '';
    const place = places.get(color);
    const [tag, val] = place ? ['a:schemeClr', place] : ['a:srgbClr', color];
    return `<a:solidFill><${tag} val="${val}">${alpha}</${tag}></a:solidFill>`;
  };
}

export const typeface = (face: string) => {
  const name = escapeXml(face);
  return `<a:latin typeface="${name}"/><a:cs typeface="${name}"/>`;
};
