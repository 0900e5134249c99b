/** What the covers and pages of a directed book draw from, beyond what every book has. */

import { type BrandRecord, list } from '../base/brand/record';
import { twoDigits } from './chapters/page';
import { e } from './colour';
import { type BookContext, familyName } from './context';
import type { DirectionPlan, Sector } from './direction';

export interface DirectedContext extends BookContext {
  /**
   * Hex codes in the order primary, secondary, neutrals, so the first four that `specs` shows are
   * the main colours where there are enough of them.
   */
  swatches: string[];
  kick: string;
  tag: string;
  mission: string;
  initial: string;
  arname: string;
  specs: string;
  /** The style of a picture area: the brand's next picture, or a colour. */
  cell: (colour: string) => string;
  index: string;
  sector: Sector;
  /** Texts as they were given, to be measured. */
  plain: { name: string; arname: string; mission: string };
  /**
   * Bare family names for style rules. `serif` falls back to `SERIF`, and `arabic` goes from the
   * Arabic display face to the Arabic text face to `disp`.
   */
  families: { disp: string; serif: string; mono: string; arabic: string };
}

/**
 * Page ids without an entry here, such as cover, contents, clearspace or back, add no line to
 * `index`.
 */
const PAGE_TITLES: Record<string, string> = {
  story: 'Brand story',
  logo: 'Logo',
  colour: 'Colour',
  type: 'Typography',
  imagery: 'Imagery',
  devices: 'Graphic elements',
  voice: 'Voice and tone',
  packaging: 'Packaging',
  signage: 'Signage',
  ui: 'Product interface',
  uniforms: 'Uniforms',
  vehicles: 'Vehicles',
  photography: 'Photography',
  stationery: 'Stationery',
  social: 'Social',
};

export const SERIF = 'DM Serif Display';

export function directedContext(brand: BrandRecord, context: BookContext, { seq, sector }: DirectionPlan): DirectedContext {
  const { P, F, acc, dark, disp, body, mono, nextPhoto } = context;
  const given = [P.primary, P.secondary, P.neutrals].flatMap((entries) => list(entries)).map(({ hex }) => hex);
  // With two colours or fewer the accent and the dark colour are added, so one given colour makes
  // three swatches.
  const swatches = given.length <= 2 ? [...given, acc, dark] : given;
  const name = String(brand.name ?? '');
  // `||` rather than `??` lets an empty Arabic name fall back to the plain name too.
  const arname = String(brand.name_ar || name);
  // The index counts titles, not pages: in "cover contents story logo clearspace variations misuse
  // colour", story is 1, logo 2 and colour 3.
  const titles = seq.flatMap((id) => PAGE_TITLES[id] ?? []);
  return {
    ...context,
    swatches,
    sector,
    kick: `Brand guidelines · v${e(brand.version || '1.0')}`,
    tag: e(brand.tagline),
    mission: e(brand.story?.mission),
    initial: e([...name][0]),
    arname: e(arname),
    specs: [...swatches.slice(0, 4), `${e(disp)} / ${e(body)}`].join('<br>'),
    // Each call asks for the next picture, so call it once for each area and keep the result. The
    // colour serves only when no picture comes back.
    cell: (colour) => {
      const photo = nextPhoto();
      return photo ? `background-image:url('${photo}')` : `background-color:${colour}`;
    },
    index: titles.map((text, at) => `${twoDigits(at + 1)} ${text}`).join('<br>'),
    plain: { name, arname, mission: String(brand.story?.mission ?? '') },
    families: { disp, mono, serif: familyName(F.serif?.family) || SERIF, arabic: familyName(F.arabic_display?.family || F.arabic?.family) || disp },
  };
}
