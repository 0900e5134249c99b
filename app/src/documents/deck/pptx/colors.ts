/** Colours and text settings in the words of office drawings. */
import { escapeXml } from '../../xml-text';
import type { DeckTheme } from '../themes';

/** The theme's colours by their place in the file, so that another colour scheme recolours the slides. */
const SCHEME = { bg: 'bg1', text: 'tx1', surface: 'bg2', muted: 'tx2', accent: 'accent1', accent2: 'accent2' } as const;

export type Paint = (color: string, transparency?: number) => string;

export function painter(t: DeckTheme): Paint {
  const places = new Map(Object.entries(SCHEME).map(([field, place]) => [t[field as keyof typeof SCHEME], place]));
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
