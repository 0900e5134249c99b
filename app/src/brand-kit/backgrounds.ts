/** Each family's signature background, as a style text. */
import { dots, stars } from './covers';
import type { DirectedContext } from './directed-context';
import type { FamilyId } from './direction';

/**
 * The colour ends at `radius` and full transparency begins 0.1 mm further out, so the rim is crisp
 * but not jagged and the layers below show around it: 22 gives colour up to 22 mm and nothing from
 * 22.1 mm.
 */
const disc = (colour: string, radius: number, place: string) => `radial-gradient(circle at ${place},${colour} ${radius}mm,transparent ${radius + 0.1}mm)`;

/** Parallel lines of a colour; `angle` 90 draws them upright. */
const lines = (angle: number, colour: string, thick: string, every: string) =>
  `repeating-linear-gradient(${angle}deg,${colour} 0 ${thick},transparent ${thick} ${every})`;

/**
 * CSS paints the first layer of a background on top and takes a plain colour only in the last one,
 * so the ground closes each list; placed earlier, it would void the whole declaration.
 */
export const FAMILY_BACKGROUNDS: Record<FamilyId, (context: DirectedContext) => string> = {
  swiss: ({ dark }) => {
    const faint = 'rgb(0 0 0/12%)';
    return `background:${lines(90, faint, '.3mm', 'calc(100%/6)')},${lines(180, faint, '.3mm', '12mm')},#fff;border-top:2.5pt solid ${dark}`;
  },
  geometric: ({ prim, acc, dark }) => `background:${disc(acc, 22, '30% 40%')},linear-gradient(90deg,transparent 60%,${dark} 60% 78%,transparent 78%),${prim}`,
  luxury: ({ light, dark }) => `background:${light};border:.3mm solid ${dark};outline:.3mm solid ${dark};outline-offset:-4.6mm`,
  tech: ({ dark, prim }) => `background:${dots(25, 5)},radial-gradient(circle,${prim},transparent 60%),${dark}`,
  playful: ({ light, prim, acc }) => `background:${disc(acc, 14, '25% 30%')},${disc(prim, 20, '70% 65%')},${light}`,
  heritage: (context) => `background:${stars(context, 16)},${context.light}`,
  magazine: ({ dark }) => {
    // `rule(8, 0.8)` is dark from 8 to 8.8 mm and clear elsewhere, `rule(10, 0.3)` from 10 to 10.3
    // mm.
    const rule = (from: number, thick: number) => `linear-gradient(transparent ${from}mm,${dark} ${from}mm ${from + thick}mm,transparent ${from + thick}mm)`;
    return `background:${rule(8, 0.8)},${rule(10, 0.3)},#fff`;
  },
  brutalist: ({ prim }) => `background:${lines(90, '#000', '1mm', '20mm')},${lines(180, '#000', '1mm', '20mm')},${prim}`,
};
