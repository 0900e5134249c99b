/** Another theme for a deck whose slides stay as they are: they name its colours by their place. */

import { contrast } from '@agent-vantle/contract/contrast';
import type { Element } from '@xmldom/xmldom';
import type { Parts } from '../../office/parts';
import { chartsOn, PRESENTATION, type Presentation } from '../../office/presentation';
import { els, parseXml } from '../../office/xml';
import { widthOf } from '../measure';
import { chartColors, type DeckTheme, mix } from '../themes';
import { masterXml, themeXml } from './frame';

/** Large letters in the accent must stay readable. */
const LEAST = 3;

/**
 * XML allows both "1" and "true" for a boolean, and files from other programs may have either.
 */
export const runsRtl = ({ pres }: Presentation): boolean => /^(?:1|true)$/.test(pres.documentElement!.getAttribute('rtl') ?? '');

/**
 * The new node comes from another document and has to be imported first. If either one is missing,
 * the old part stays.
 */
const replaceBy = (old: Element | undefined, other: Element | undefined) => {
  if (old && other) old.parentNode!.replaceChild(old.ownerDocument!.importNode(other, true), old);
};

/** Letters of a typeface that runs wider get smaller, so that each text keeps its lines. */
function changeFaces(parts: Parts, part: string, from: DeckTheme, to: DeckTheme): void {
  // Only faces that name one of the old theme's fonts change; a font that a person chose stays.
  // References to the theme's fonts don't match either and follow the font scheme instead.
  for (const face of ['latin', 'cs'].flatMap((tag) => els(parts.xml(part), 'a', tag))) {
    const old = face.getAttribute('typeface') ?? '';
    if (old !== from.head && old !== from.body) continue;
    let shape = face.parentNode as Element | null;
    while (shape && shape.localName !== 'sp') shape = shape.parentNode as Element | null;
    // When the old theme uses one font for both roles, the name can't tell a heading from body
    // text. Then the shape around it decides: a title placeholder gets the heading font, and
    // everything else, including text outside a shape, the body font.
    const isHead = from.head === from.body ? Boolean(shape && els(shape, 'p', 'ph')[0]?.getAttribute('type') === 'title') : old === from.head;
    const wanted = isHead ? to.head : to.body;
    face.setAttribute('typeface', wanted);
    const look = face.parentNode as Element;
    const size = Number(look.getAttribute('sz'));
    const ratio = widthOf(old) / widthOf(wanted);
    // Size 2400 with a ratio of 0.9 gives 2160, rounded down to 2150, a step of half a point. Only
    // the latin face does this, so a run that also has a cs face isn't shrunk twice. A narrower
    // font never enlarges the text.
    if (face.localName === 'latin' && size && ratio < 1) look.setAttribute('sz', String(Math.floor((size * ratio) / 50) * 50));
  }
}

/**
 * changeLiterals pairs two palettes by index, so the order must be the same for every theme.
 */
const palette = (t: DeckTheme) => [t.bg, t.text, t.surface, t.muted, ...chartColors(t), t.onAccent];

/** Some programs write the theme's colours out when they save, on each slide and in its charts. */
function changeLiterals(parts: Parts, slide: string, from: DeckTheme, to: DeckTheme): void {
  const next = palette(to);
  // Where the old theme has one colour in two places, the later entry of a Map wins. Reversing the
  // pairs lets the first place count, as in painter.
  const changed = new Map(
    palette(from)
      .map((color, index): [string, string] => [color, next[index]!])
      .toReversed(),
  );
  for (const part of [slide, ...chartsOn(parts, slide)])
    for (const color of els(parts.xml(part), 'a', 'srgbClr')) {
      const value = color.getAttribute('val')!;
      color.setAttribute('val', changed.get(value.toUpperCase()) ?? value);
    }
}

/**
 * Replaces the colour map and the schemes in the file, which recolours whatever names its colours
 * by place. Colours and faces written out on the slides need the passes at the end.
 */
export function recolour(deck: Presentation, name: string, from: DeckTheme, to: DeckTheme, withFaces: boolean): void {
  const { parts, slides } = deck;
  const rtl = runsRtl(deck);
  // Tries eleven mixes of accent and text in turn and takes the first with enough contrast to the
  // new ground. If none has it, the text colour serves as the accent.
  const readable = Array.from({ length: 11 }, (_, step) => mix(to.accent, to.text, step / 10)).find((color) => contrast(color, to.bg) >= LEAST);
  const t = { ...to, accent: readable ?? to.text };
  for (const master of parts.linked(PRESENTATION, 'slideMaster')) {
    // The map has to change with the scheme: between a light and a dark theme dk1 and lt1 swap the
    // roles of ground and letters.
    replaceBy(els(parts.xml(master), 'p', 'clrMap')[0], els(parseXml(masterXml(t, rtl)), 'p', 'clrMap')[0]);
    for (const theme of parts.linked(master, 'theme')) {
      const made = parseXml(themeXml(name, t, rtl));
      for (const part of ['clrScheme', ...(withFaces ? ['fontScheme'] : [])]) replaceBy(els(parts.xml(theme), 'a', part)[0], els(made, 'a', part)[0]);
    }
  }
  // One slide background with a written-out colour is taken as the sign that a program has done
  // this to the deck, and then all slides are changed. Without it, literal colours are left alone.
  const isLiteral = slides().some(({ part }) => els(parts.xml(part), 'p', 'bg').some((ground) => els(ground, 'a', 'srgbClr').length > 0));
  for (const { part } of isLiteral ? slides() : []) changeLiterals(parts, part, from, t);
  // themeXml uses Arial for right-to-left decks whatever the theme's fonts are, so there are no
  // faces to exchange on their slides.
  if (withFaces && !rtl) for (const { part } of slides()) changeFaces(parts, part, from, to);
}
