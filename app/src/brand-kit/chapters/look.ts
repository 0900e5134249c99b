/** The pages on colours, typefaces, pictures and graphic elements. */

import { type BrandRecord, type ColourEntry, list } from '../../base/brand/record';
import { cmyk, contrast, e, on, rgb, WHITE } from '../colour';
import type { BookContext } from '../context';
import { type BookPage, doAndAvoid, figure, label, lead, note, split } from './page';

/**
 * The name, use and printed hex are escaped, while the RGB and CMYK figures and the text colour
 * are worked out from the hex as given.
 */
const swatch = ({ hex, name, use }: ColourEntry, kind = '') => `<div class="swatch ${kind}" style="background:${e(hex)};color:${on(hex)}">
<b>${e(name)}</b><span class="data">HEX ${e(hex)}<br>RGB ${rgb(hex).join(' ')}<br>CMYK ${cmyk(hex).join(' ')}</span><p>${e(use)}</p></div>`;

export function colourPage(_brand: BrandRecord, { P, neutrals, light, prim, acc }: BookContext): BookPage {
  const main = [...list(P.primary).map((entry) => swatch(entry, 'large')), ...list(P.secondary).map((entry) => swatch(entry))];
  // Backgrounds repeat after three, so a fourth segment is light again. The share is a flex weight
  // with a basis of zero: 60, 30 and 10 divide the bar in that ratio, and the numbers needn't add
  // up to 100. A share that isn't a number, such as "60%", counts as 0.
  const segments = list(P.ratio).map(({ label: text, pct }, index) => {
    const background = [light, prim, acc][index % 3]!;
    const share = Number(pct) || 0;
    return `<span style="flex:${share} 1 0;background:${background};color:${on(background)}">${e(text)} ${share}%</span>`;
  });
  return {
    title: 'Colour palette',
    kicker: '03 · Colour',
    label: 'Colour',
    body: `<div class="swatches">${main.join('')}</div><div class="swatches neutral">${neutrals.map((entry) => swatch(entry)).join('')}</div>${
      segments.length > 0 ? `${label('Proportion')}<div class="ratio">${segments.join('')}</div>` : ''
    }`,
  };
}

function grade(text: string, background: string): string {
  // Letter case is ignored, so #ffffff on #FFFFFF counts as the same colour and gets no ratio.
  if (text.toUpperCase() === background.toUpperCase()) return '<td class="same">same colour</td>';
  const ratio = contrast(text, background);
  // The limits are tested from the highest down, on the unrounded ratio. A ratio of 4.46 is
  // printed as 4.5 but falls short of 4.5, so its mark is "AA large".
  const [mark, kind] = ratio >= 7 ? ['AAA', 'good'] : ratio >= 4.5 ? ['AA', 'good'] : ratio >= 3 ? ['AA large', 'middling'] : ['✕', 'bad'];
  return `<td><span class="sample" style="background:${background};color:${text}">Aa</span>${ratio.toFixed(1)} <b class="${kind}">${mark}</b></td>`;
}

const dotted = (hex: string, text: string) => `<i class="dot" style="background:${e(hex)}"></i>${text}`;

export function accessPage(_brand: BrandRecord, { P, prim, dark }: BookContext): BookPage {
  const columns = [prim, WHITE, dark];
  // Seven rows at most, with primary colours first and neutrals last, so neutrals are the first to
  // drop out. Two primary, three secondary and four neutral colours leave room for two of the
  // neutrals.
  const rows = [P.primary, P.secondary, P.neutrals].flatMap((entries) => list(entries)).slice(0, 7);
  const head = columns.map((hex) => `<th>${dotted(hex, e(hex))}</th>`).join('');
  const body = rows.map(
    ({ hex, name }) => `<tr><th>${dotted(hex, `${e(name)} <small>${e(hex)}</small>`)}</th>${columns.map((text) => grade(text, hex)).join('')}</tr>`,
  );
  return {
    title: 'Colour accessibility',
    kicker: '03 · Colour',
    body: `${lead(
      'Columns are text colours, rows are backgrounds. AA (4.5:1) is for body text; AA large (3:1) only for titles above 24 px.',
    )}<table class="matrix"><tr><th>Background</th>${head}</tr>${body.join('')}</table>`,
  };
}

export function typePage(brand: BrandRecord, { disp, body, mono, name, fitted }: BookContext): BookPage {
  const { display, arabic } = brand.fonts ?? {};
  // Starts in the middle of a line: the body below puts the "Display" label in front. Each `bdi`
  // keeps the direction of its text apart from its surroundings, so names in left-to-right and
  // right-to-left scripts don't reorder each other.
  const shown = `<bdi>${e(disp)}</bdi> · <bdi>Body</bdi>: <bdi>${e(body)}</bdi> · <bdi>Data</bdi>: <bdi>${e(mono)}</bdi>${display?.source ? ` (${e(display.source)})` : ''}`;
  // Appears only when the record names an Arabic family. The source may be missing, and `filter`
  // then drops it before the parts are joined, so no stray dot is left.
  const arabicPart = arabic?.family
    ? `${label('Arabic')}<p class="arabic" dir="rtl" style="font-family:'${e(arabic.family)}'">${e(arabic.sample || 'أبجد هوز')}</p>${note(
        `${[arabic.family, arabic.source, 'Western digits 0-9'].filter(Boolean).map(e).join(' · ')}`,
      )}`
    : '';
  const clear = 'Clear words, short sentences.';
  const scale: [row: string, family: string, weight: number, size: string, sample: string][] = [
    ['Display', disp, 800, '44pt', name],
    ['Heading 1', disp, 800, '28pt', name],
    ['Heading 2', disp, 800, '18pt', name],
    ['Body', body, 500, '11pt', clear],
    ['Caption', body, 500, '8.5pt', clear],
    ['Code / data', mono, 500, '9pt', clear],
  ];
  /** As many words of the name as a line holds at its true size; none ends in a lone "&". */
  const specimen = (family: string, points: number): [text: string, points: number] => {
    // Tries the whole name first, then drops words from the end. "North & South Trading" gives
    // itself, "North & South" and "North"; "North &" is left out because its last word has no
    // letter or digit.
    const words = String(brand.name ?? '').split(' ');
    const starts = words.map((_, index) => words.slice(0, words.length - index).join(' ')).filter((text) => /[\p{L}\p{N}]\S*$/u.test(text));
    // `fitted` returning the size it was given means the text fits without shrinking, so this
    // finds the longest start that keeps its true size.
    const whole = starts.find((text) => fitted(family, text, points, { width: 84 }) === points);
    const shortest = starts.at(-1) ?? String(brand.name);
    // If no start fits, the shortest is used at the reduced size. A name without any letter or
    // digit has no starts and is taken whole.
    return [e(whole ?? shortest), fitted(family, whole ?? shortest, points, { width: 84 })];
  };
  const rows = scale.map(([row, family, weight, size, text]) => {
    // Rows that show the brand's name go through `specimen`, which may shorten or shrink it; the
    // others keep their sentence. `parseFloat` reads "8.5pt" as 8.5, and the small print still
    // gives the nominal size from the scale.
    const [sample, points] = text === name ? specimen(family, Number.parseFloat(size)) : [text, Number.parseFloat(size)];
    const style = `font:${weight} ${points}pt/1.1 '${family}'`;
    return `<div class="row"><span>${row}</span><p style="${style}">${sample}</p><small>${e(family)} ${weight} · ${size}</small></div>`;
  });
  return {
    title: 'Typography',
    kicker: '04 · Typography',
    label: 'Typography',
    body: split(
      `<p class="aa" style="font-size:${fitted(disp, 'Aa', 190, { width: 80 })}pt">Aa</p><p class="alphabet">ABCDEFGHIJKLMNOPQRSTUVWXYZ<br>abcdefghijklmnopqrstuvwxyz<br>0123456789 ! ? &amp; @</p>${note(`<bdi>Display</bdi>: ${shown}`)}${arabicPart}`,
      `<div class="scale">${rows.join('')}</div>`,
      'wide-right',
    ),
  };
}

export function imageryPage({ imagery = {} }: BrandRecord, { imgs }: BookContext): BookPage {
  // Six pictures at most. Their number goes into the class, from count-0 to count-6, so the
  // stylesheet can lay out the board by it.
  const board = imgs.slice(0, 6).map((image) => `<div class="photo" style="background-image:url('${image}')"></div>`);
  return {
    title: 'Imagery',
    kicker: '05 · Imagery',
    label: 'Imagery',
    body: split(`<div class="board count-${board.length}">${board.join('')}</div>`, doAndAvoid(list(imagery.do), list(imagery.dont)), 'wide-left'),
  };
}

export const components = ({ button, dark }: BookContext) =>
  `<div class="tile components" style="background:${dark}"><span class="pill" style="background:${button};color:${on(button)}">Button</span><span class="pill outlined">Secondary</span></div>`;

/**
 * Takes the context whole because `components` needs it as well.
 */
export function devicesPage(_brand: BrandRecord, context: BookContext): BookPage {
  const { prim, acc, silhouette, pattern } = context;
  // Without a silhouette the pattern's place is an empty string, which vanishes in the join and
  // leaves two figures. The 135° in the gradient's caption is plain text and has to change along
  // with the angle in its style.
  const tiles = [
    silhouette
      ? figure(
          `<div class="tile" style="background:${prim}">${pattern(prim)}</div>`,
          '<b>Pattern.</b> The symbol repeated at 8 % opacity on the brand colour, for covers and backgrounds.',
        )
      : '',
    figure(
      `<div class="tile gradient display" style="background:linear-gradient(135deg,${prim},${acc});color:${on(prim)}">Gradient ${prim} → ${acc}</div>`,
      '<b>Gradient.</b> Only between the two brand colours, at 135°, and never on text.',
    ),
    figure(components(context), '<b>Components.</b> Pills with a corner radius of 999 px, and one accent for each screen.'),
  ];
  return { title: 'Graphic elements', kicker: '06 · Graphic elements', label: 'Graphic elements', body: `<div class="tiles tall">${tiles.join('')}</div>` };
}
