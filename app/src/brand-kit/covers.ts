/** The 24 covers, three for each design family. Lengths are millimetres on a page of A4, type sizes points. */
import { contrast, e, on, readable, WHITE } from './colour';
import { picture, type TextBox } from './context';
import type { DirectedContext } from './directed-context';

/**
 * The style holds the page's own background and text colour, the content is finished HTML. Blocks
 * inherit that text colour unless they set another, so the two strings belong together.
 */
export type Cover = (context: DirectedContext) => [style: string, content: string];

const page = (background: string, text: string) => `background:${background};color:${text}`;
/**
 * The place stands inside a double-quoted attribute, so any quotes in it must be single ones.
 */
const block = (place: string, content = '') => `<div style="${place}">${content}</div>`;
const kicker = ({ kick }: DirectedContext, style = '') => `<p class="kicker"${style && ` style="${style}"`}>${kick}</p>`;
/**
 * Without a tagline there is no paragraph at all, so no empty line keeps its margins.
 */
const tagline = ({ tag }: DirectedContext, style = '') => (tag ? `<p class="lead"${style && ` style="${style}"`}>${tag}</p>` : '');
const centred = 'display:flex;flex-direction:column;align-items:center;justify-content:center;text-align:center';

/** White behind each line of text. */
const ON_BOXES =
  'display:inline;padding:0 3mm;line-height:1.15;background:linear-gradient(#fff,#fff) center/100% 1lh no-repeat;box-decoration-break:clone;-webkit-box-decoration-break:clone';

/**
 * The keys also pick the family in context.families that title measures with. Drawn and measured
 * typeface must stay the same, or the fitted size no longer suits the box.
 */
const FACES = { disp: 'var(--disp)', serif: 'var(--serif),var(--disp)', mono: 'var(--mono)', arabic: 'var(--ardisp),var(--disp)' };

interface Title extends TextBox {
  /**
   * The upper limit in points: a name too long for its box is set smaller, down to 10.
   */
  size?: number;
  face?: keyof typeof FACES;
  /**
   * Comes after the title's own declarations and can override them, except the line height of a
   * name in Arabic letters.
   */
  style?: string;
  /** The name in Arabic script, where the brand has one. */
  arabic?: boolean;
  /** The line height of Arabic letters. */
  tall?: number;
}

/** The brand's name as large as asked, or as large as it fits. */
function title(context: DirectedContext, { size = 64, face = 'disp', style = '', arabic = false, tall = 1.5, lines = 2, spacing = 0, ...box }: Title): string {
  // The plain name is measured and escaped only on output, so that entities don't count as
  // letters. Whether the letters join is read from the text itself, not from the flag.
  const text = arabic ? context.plain.arname : context.plain.name;
  // Arabic letters join, so space between them would tear words apart, and they reach further up and down.
  const joined = /\p{Script=Arabic}/u.test(text);
  const apart = joined ? 0 : spacing;
  // The box still carries the width and the capitals, so a name shown in capitals is also measured
  // in capitals, which are wider. At 82 pt an em is about 28.9 mm, so a width of 215 mm holds
  // about 7.4 ems in a line.
  const points = context.fitted(context.families[face], text, size, { ...box, lines, spacing: apart });
  const capitals = box.capitals ? ';text-transform:uppercase' : '';
  // The Arabic line height stands last so that it beats one given in the style. The masthead asks
  // for 1, which holds for Latin letters, while Arabic ones get its 1.1.
  return `<h1 style="font-family:${FACES[face]};font-size:${points}pt;letter-spacing:${apart}pt${capitals};${style}${joined ? `;line-height:${tall}` : ''}">${e(text)}</h1>`;
}

/** An eight-pointed star whose points are alternately strong and pale, in a tile of 100 units. */
function star(colour: string, radius: number, turn: number): string {
  // Angles run clockwise from the top, which is why x takes the sine and y the negative cosine.
  // With radius 50 and no turn, eighth 0 is "50.00 0.00" and eighth 2 is "100.00 50.00".
  const at = (eighth: number, reach: number) => {
    const angle = ((eighth * 45 + turn) * Math.PI) / 180;
    return `${(50 + reach * Math.sin(angle)).toFixed(2)} ${(50 - reach * Math.cos(angle)).toFixed(2)}`;
  };
  // A kite from the centre over a notch, the tip and the next notch. At a share of 0.765 the
  // notches lie where two squares turned by 45 degrees cross, so the outline is straight-edged.
  // With radius 50 the first kite runs through "35.36 14.66", "50.00 0.00" and "64.64 14.66".
  const point = (eighth: number) => `M50 50L${at(eighth - 0.5, radius * 0.765)}L${at(eighth, radius)}L${at(eighth + 0.5, radius * 0.765)}Z`;
  // Takes every second eighth, so a start of 0 gives the upright and level points and a start of 1
  // the slanting ones between them.
  const points = (first: number) => [0, 2, 4, 6].map((eighth) => point(first + eighth)).join('');
  return `<path d="${points(0)}" fill="${colour}"/><path d="${points(1)}" fill="${colour}" fill-opacity=".62"/>`;
}

/** Two fields of stars, one in the gaps of the other. */
export function stars({ prim, acc }: DirectedContext, tile: number): string {
  // The address is wrapped in single quotes, which encodeURIComponent leaves alone, so they are
  // encoded by hand. The double quotes and the "#" of the colours are encoded by the function
  // itself; otherwise they would end the style attribute or cut the drawing off.
  const layer = (drawing: string, shift: number) =>
    `url('data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">${drawing}</svg>`).replaceAll("'", '%27')}') ${shift}mm ${shift}mm/${tile}mm ${tile}mm`;
  // Half a tile of shift puts the small stars on the corners of the large stars' tiles. A corner
  // is 70.7 units from the centre and the large star reaches 50, which leaves 20.7 for a radius of
  // 20. The turn of 22.5 degrees makes the notches, not the tips, face the large stars.
  return `${layer(star(prim, 50, 0), 0)},${layer(star(acc, 20, 22.5), tile / 2)}`;
}

/**
 * One background layer without a ground colour, so the caller adds the colour after it: CSS
 * accepts a colour only in the last layer, and ui-grid therefore puts the dark one at the end.
 */
export const dots = (share: number, tile: number) => `radial-gradient(circle,rgb(255 255 255/${share}%) .35mm,transparent .4mm) 0 0/${tile}mm ${tile}mm`;

/**
 * In this family each text box is a few millimetres wider than the width its title is fitted to,
 * such as 219 against 215, which leaves some slack before a line breaks anew.
 */
const swiss: Record<string, Cover> = {
  'grid-name': (c) => [
    page(WHITE, c.dark),
    block('inset:0;background:repeating-linear-gradient(90deg,rgb(0 0 0/7%) 0 .3mm,transparent .3mm calc(100%/12))') +
      block('left:18mm;top:18mm', c.logoOn(WHITE, 16)) +
      block(`left:18mm;right:18mm;top:44mm;height:3pt;background:${c.dark}`) +
      block('left:18mm;max-width:219mm;bottom:24mm', kicker(c) + title(c, { size: 82, spacing: -3, width: 215 }) + tagline(c)) +
      block('right:18mm;top:52mm;font:9pt/2 var(--mono);text-align:right', c.index),
  ],
  'symbol-crop': (c) => {
    const text = on(c.prim);
    // The symbol's box runs from 152 to 347 mm, 195 mm wide. A symbol 120 mm broad is pushed to
    // its right end and shows 70 mm; one of 250 mm starts at 152 instead, because "safe" keeps it
    // from spilling over to the left, where the text ends at 148.
    return [
      page(c.prim, text),
      // A broad symbol starts beside the text and bleeds further off the page.
      block('left:152mm;right:-50mm;top:-20mm;display:flex;justify-content:safe flex-end', c.symbolOn(c.prim, 'height:250mm;max-width:none;opacity:.92')) +
        block(
          'left:18mm;bottom:22mm;max-width:130mm',
          kicker(c, `color:${text};opacity:.8`) + title(c, { width: 128, lines: 3 }) + tagline(c, `color:${text}`),
        ),
    ];
  },
  index: (c) => [
    page(c.dark, WHITE),
    block('left:18mm;top:18mm', c.logoOn(c.dark, 14)) +
      block('left:18mm;top:50mm;font:800 22pt/1.35 var(--disp);opacity:.92', c.index) +
      block('right:18mm;bottom:22mm;max-width:140mm;text-align:right', title(c, { width: 138, lines: 3 }) + tagline(c, 'color:#cfd6d6')),
  ],
};

const geometric: Record<string, Cover> = {
  'symbol-giant': (c) => {
    const text = on(c.prim);
    // The symbol lies on the accent's circle, so its tone is chosen for the accent and not for the
    // page. The title is fitted to end at 146 mm, just before the circle begins at 150.
    return [
      page(c.prim, text),
      block(`left:150mm;top:-30mm;width:200mm;height:200mm;border-radius:50%;background:${c.acc}`) +
        block('left:175mm;top:30mm', c.symbolOn(c.acc, 'height:110mm;max-width:none')) +
        block(`left:0;bottom:0;width:120mm;height:40mm;background:${c.dark}`) +
        block('left:18mm;top:30mm;max-width:140mm', title(c, { size: 76, spacing: -3, width: 128, lines: 3 }) + tagline(c, `color:${text};max-width:124mm`)),
    ];
  },
  'shape-field': (c) => {
    const copies = Array.from({ length: 8 }, (_, i) => {
      const [column, row] = [i % 4, Math.floor(i / 4)];
      // Remainders make the copies look scattered, yet the same in each run. Copy 5 is in column 1
      // and row 1: left 164, top 12 + 92 + 20 = 124, height 30 + 65 % 50 = 45 mm, turned by 235 %
      // 90 = 55 degrees.
      const place = `left:${120 + 44 * column}mm;top:${12 + 92 * row + 20 * (i % 2)}mm;height:${30 + ((13 * i) % 50)}mm;max-width:36mm;object-fit:contain;transform:rotate(${(47 * i) % 90}deg)`;
      // Drawn by picture directly, since symbolOn would give the copies one tone chosen from the
      // background; here three are black and the others keep their own colours.
      return [0, 3, 6].includes(i) ? picture(c.sym, 'black', `${place};opacity:.85`) : picture(c.sym, '', place);
    });
    return [
      page(c.light, c.dark),
      copies.join('') + block('left:18mm;bottom:24mm;max-width:110mm', kicker(c) + title(c, { width: 100, lines: 3 }) + tagline(c)),
    ];
  },
  'colour-blocks': (c) => {
    // This cover needs at least three swatches, which the cast takes for granted.
    const [first, second, third] = c.swatches as [string, string, string];
    // The text is coloured for the first band alone. That band has 2 of 4 shares, 148.5 mm of the
    // page, and the text box ends at 142, so the words don't run into the second colour.
    const text = on(first);
    const band = (colour: string, share: number) => `<i style="flex:${share};background:${colour}"></i>`;
    return [
      page(c.light, c.dark),
      block('inset:0;display:flex', band(first, 2) + band(second, 1) + band(third, 1)) +
        block(
          `left:18mm;bottom:24mm;max-width:124mm;color:${text}`,
          c.symbolOn(first, 'height:22mm;margin-bottom:8mm') + title(c, { width: 122, lines: 3 }) + tagline(c, `color:${text}`),
        ),
    ];
  },
};

/**
 * Letter spacing also follows the last letter and would push a centred line to the left. In
 * centered-mark the negative right margins, 12 and 5 pt, take up just that space.
 */
const luxury: Record<string, Cover> = {
  'centered-mark': (c) => [
    page(c.light, c.dark),
    block(
      `inset:0;${centred}`,
      c.markOn(c.light, 30).replace('style="', 'style="margin-bottom:12mm;') +
        title(c, { size: 26, spacing: 12, capitals: true, width: 230, lines: 1, style: 'margin-right:-12pt' }) +
        block('width:24mm;height:.4mm;margin:8mm 0;background:currentColor') +
        kicker(c, 'color:inherit;letter-spacing:5pt;margin-right:-5pt'),
    ),
  ],
  'monogram-frame': (c) => {
    // A contrast of 3 instead of the usual 4.5 keeps the colour nearer to the accent, which is
    // enough for the frames and the very large initial.
    const gold = readable(c.acc, c.dark, 3);
    return [
      page(c.dark, c.light),
      block(`inset:14mm;border:.4mm solid ${gold}`) +
        block(`inset:17.4mm;border:.4mm solid ${gold}`) +
        block(`inset:0;${centred};padding-bottom:14mm;font:260pt/1 ${FACES.serif};color:${gold};opacity:.9`, c.initial) +
        block('left:25mm;right:25mm;bottom:26mm;text-align:center', title(c, { size: 14, spacing: 8, capitals: true, width: 230, lines: 1 })),
    ];
  },
  // The symbol's block reaches from 88 to 122 mm, so its middle is on the line at 105. It must
  // follow the line in the markup, because its dark ground covers the line and opens the gap. The
  // line height of 0 removes the space under the picture that would shift the middle.
  hairline: (c) => [
    page(c.dark, WHITE),
    block(`left:0;right:0;top:105mm;height:.25mm;background:${readable(c.acc, c.dark, 3)}`) +
      block(`left:50%;top:88mm;transform:translateX(-50%);padding:0 6mm;background:${c.dark};line-height:0`, c.symbolOn(c.dark, 'height:34mm')) +
      block('left:20mm;right:20mm;top:130mm;text-align:center', title(c, { size: 12, spacing: 7, capitals: true, width: 240, lines: 1 })) +
      block('left:40mm;right:40mm;top:142mm;text-align:center;font-size:10pt;opacity:.7', c.tag),
  ],
};

const tech: Record<string, Cover> = {
  'ui-grid': (c) => [
    page(`${dots(12, 6)},${c.dark}`, WHITE),
    block(`right:-30mm;top:-40mm;width:220mm;height:220mm;background:radial-gradient(closest-side,${c.prim},transparent 65%);opacity:.75`) +
      block('left:18mm;top:18mm', c.logoOn(c.dark, 14)) +
      block('left:18mm;bottom:26mm;max-width:160mm', kicker(c, `color:${readable(c.acc, c.dark)}`) + title(c, { width: 158 }) + tagline(c, 'color:#cfd6d6')) +
      block('right:18mm;bottom:26mm;font:8pt/1.9 var(--mono);color:#9fb0b0;text-align:right', c.specs),
  ],
  'glow-mark': (c) => [
    page(c.dark, WHITE),
    block(`left:73.5mm;top:15mm;width:150mm;height:150mm;background:radial-gradient(closest-side,${c.prim},transparent 70%)`) +
      block('left:0;right:0;top:57mm', c.symbolOn(c.dark, 'height:64mm;max-width:180mm;margin:0 auto;object-fit:contain')) +
      block('left:30mm;right:30mm;bottom:30mm;text-align:center', title(c, { size: 46, width: 236, lines: 1 }) + tagline(c, 'color:#cfd6d6')),
  ],
  'spec-sheet': (c) => {
    const line = '.3mm solid rgb(255 255 255/25%)';
    // The thin pale ring keeps a swatch visible when its colour is close to the dark page.
    const swatches = c.swatches.map(
      (hex) =>
        `<i style="display:inline-block;width:5mm;height:5mm;margin-right:4mm;vertical-align:-1mm;box-shadow:0 0 0 .2mm rgb(255 255 255/35%);background:${hex}"></i>${hex}<br>`,
    );
    // The left column is about 147 mm wide, 123 inside its padding, so a title of 120 fits. The
    // logo needs align-self because a flex column would stretch it across. The last part of specs
    // is found by its "<br>", so specs must stay joined by that tag.
    return [
      page(c.dark, WHITE),
      block(
        `inset:18mm;display:grid;grid-template-columns:1.3fr 1fr;border:${line}`,
        block(
          'display:flex;flex-direction:column;justify-content:space-between;padding:12mm',
          c.logoOn(c.dark, 16).replace('style="', 'style="align-self:start;') + block('', title(c, { width: 120, lines: 3 }) + tagline(c, 'color:#cfd6d6')),
        ) + block(`padding:12mm;border-left:${line};font:9pt/2.2 var(--mono)`, `${swatches.join('')}<br>${c.specs.split('<br>').at(-1)}`),
      ),
    ];
  },
};

/**
 * In symbol-pattern the turned field is enlarged so that no corner of the page stays bare: 8
 * degrees need a scale of about 1.19, and 1.3 leaves a margin.
 */
const playful: Record<string, Cover> = {
  'sticker-burst': (c) => {
    // Only the tagline stands on the accent itself. The symbol takes its tone from the disc, and
    // the title is dark because its lines have white behind them. The symbol's limits of 60 by 86
    // mm have a diagonal of 105, so even a full rectangle stays inside the 110 mm disc.
    const text = on(c.acc);
    return [
      page(c.acc, text),
      block(
        `left:160mm;top:22mm;width:110mm;height:110mm;transform:rotate(-12deg);border-radius:50%;background:${c.prim};box-shadow:0 4mm 0 ${c.dark};${centred}`,
        c.symbolOn(c.prim, 'height:60mm;max-width:86mm;object-fit:contain'),
      ) +
        block(`left:18mm;top:40mm;max-width:150mm;transform:rotate(-3deg);color:${c.dark}`, title(c, { size: 72, width: 128, lines: 3, style: ON_BOXES })) +
        block('left:18mm;bottom:24mm;max-width:150mm', tagline(c, `font-size:15pt;color:${text}`)),
    ];
  },
  'symbol-pattern': (c) => [
    page(c.prim, on(c.prim)),
    `<div class="${on(c.prim) === WHITE ? 'white' : 'black'}" style="inset:0;background:url('${c.sym}') 0 0/30mm 30mm;opacity:${on(c.prim) === WHITE ? 0.35 : 0.12};transform:rotate(-8deg) scale(1.3)"></div>` +
      block(
        `left:50mm;right:50mm;top:55mm;bottom:55mm;border-radius:14mm;padding:0 12mm;background:#fff;color:${c.dark};${centred}`,
        c.markOn(WHITE, 22).replace('style="', 'style="margin-bottom:5mm;') + title(c, { size: 46, width: 180, lines: 2 }) + tagline(c),
      ),
  ],
  // The accent's curve comes second and so covers part of the first; they rise 60 and 90 mm above
  // the page's edge. The mark has a fixed height and a greatest width, so object-fit keeps a broad
  // one from being squeezed.
  wave: (c) => [
    page(c.light, c.dark),
    block(`left:-20mm;right:-20mm;bottom:-60mm;height:150mm;border-radius:50% 50% 0 0;background:${c.prim}`) +
      block(`left:120mm;right:-40mm;bottom:-90mm;height:150mm;border-radius:50%;background:${c.acc}`) +
      block('right:20mm;top:20mm;max-width:84mm;transform:rotate(14deg)', c.markOn(c.light, 46).replace('style="', 'style="object-fit:contain;')) +
      block('left:18mm;top:26mm;max-width:170mm', title(c, { size: 70, width: 166 }) + tagline(c)),
  ],
};

const heritage: Record<string, Cover> = {
  // The radius of 55 mm is half the width, which makes the top a semicircle; change both together.
  // The arch begins at 163 mm and the text box ends at 160.
  arch: (c) => [
    page(c.light, c.dark),
    block(
      `right:24mm;top:16mm;bottom:16mm;width:110mm;box-sizing:border-box;border:1.4mm solid ${c.prim};border-radius:55mm 55mm 0 0;background-size:cover;background-position:center;${c.cell(c.prim)}`,
    ) +
      block(
        'left:20mm;bottom:28mm;max-width:140mm',
        c.markOn(c.light, 18).replace('style="', 'style="margin-bottom:8mm;') + title(c, { face: 'arabic', arabic: true, width: 128, lines: 2 }) + tagline(c),
      ),
  ],
  'girih-field': (c) => [
    page(c.dark, WHITE),
    block(`inset:0;background:${stars(c, 28)};opacity:.35`) +
      block(
        `left:60mm;right:60mm;top:40mm;bottom:40mm;padding:0 8mm;border:1mm solid ${readable(c.acc, c.dark, 3)};background:${c.dark};${centred}`,
        c.symbolOn(c.dark, 'height:26mm;margin-bottom:6mm') + title(c, { size: 50, face: 'arabic', arabic: true, width: 160 }) + tagline(c, 'color:#d9dede'),
      ),
  ],
  calligraphic: (c) => {
    const text = on(c.prim);
    // The line height of 1 in the title's style serves names in other scripts; an Arabic one gets
    // the default of 1.5 after it. The lower row is set to ltr so that the symbol stays on the
    // left in a right-to-left book as well.
    return [
      page(c.prim, text),
      block(
        `inset:0 14mm 20mm;${centred}`,
        title(c, { size: 150, face: 'arabic', arabic: true, width: 262, lines: 2, style: 'direction:rtl;line-height:1;opacity:.95' }),
      ) +
        block(
          'left:18mm;right:18mm;bottom:20mm;display:flex;align-items:center;justify-content:space-between;direction:ltr',
          c.symbolOn(c.prim, 'height:16mm') + tagline(c, `color:${text}`),
        ),
    ];
  },
};

const magazine: Record<string, Cover> = {
  // The picture starts at 52 mm, so the name must stay low. An Arabic name at 84 pt and a line
  // height of 1.1 ends with its padding near 46 mm; the default of 1.5 would take it to about 57,
  // into the picture.
  masthead: (c) => [
    page(WHITE, c.dark),
    block(
      `left:14mm;right:14mm;top:10mm;padding-bottom:3mm;text-align:center;border-bottom:2.2pt double ${c.dark}`,
      title(c, { size: 84, face: 'serif', width: 262, lines: 1, tall: 1.1, style: 'font-weight:400;line-height:1' }),
    ) +
      block(`left:14mm;right:14mm;top:52mm;bottom:14mm;background-size:cover;background-position:center;${c.cell(c.prim)}`) +
      block('left:22mm;bottom:22mm;width:120mm;padding:6mm;background:#fff;box-sizing:border-box', kicker(c) + block(`font:20pt/1.15 ${FACES.serif}`, c.tag)),
  ],
  'story-quote': (c) => {
    // The quotation marks are part of the measured text, and escaping waits until the output.
    const quote = `“${c.plain.mission}”`;
    // With plaintext the quote takes its direction from its own first letters, not from the book,
    // and "start" aligns it to match.
    return [
      page(c.light, c.dark),
      block(
        `left:30mm;right:30mm;top:36mm;unicode-bidi:plaintext;text-align:start;font:${c.fitted(c.families.serif, quote, 38, { width: 232, lines: 7 })}pt/1.15 ${FACES.serif}`,
        e(quote),
      ) +
        block(
          `left:30mm;right:30mm;bottom:24mm;padding-top:4mm;border-top:1pt solid ${c.dark};display:flex;align-items:center;justify-content:space-between`,
          c.logoOn(c.light, 12) + kicker(c),
        ),
    ];
  },
  'full-bleed': (c) => [
    page(c.dark, WHITE),
    block(`inset:0;background-size:cover;background-position:center;${c.cell(c.prim)}`) +
      block('inset:0;background:linear-gradient(90deg,rgb(0 0 0/72%),transparent 70%),linear-gradient(0deg,rgb(0 0 0/45%),transparent 60%)') +
      block(
        'left:20mm;bottom:24mm;max-width:150mm',
        kicker(c, 'color:#fff') + title(c, { face: 'serif', width: 148, lines: 3, style: 'font-weight:400' }) + tagline(c, 'color:#e6eaea'),
      ),
  ],
};

const brutalist: Record<string, Cover> = {
  'type-wall': (c) => {
    // A short name is repeated until the page is full.
    const times = Math.max(14, Math.ceil(420 / (c.plain.name.length + 1)));
    // Hard spaces join the copies into one run that may break at any letter, so the lines fill up
    // to the edge. The count comes from the plain name: five letters give 420 / 6 = 70 copies, and
    // a name of 29 letters or more gets the least, 14.
    return [
      page(WHITE, '#000'),
      block(
        'inset:8mm;overflow:hidden;font:46pt/.98 var(--mono);text-transform:uppercase;line-break:anywhere',
        `${c.name} `.replaceAll(' ', '&nbsp;').repeat(times),
      ) +
        block(
          `left:14mm;bottom:14mm;padding:5mm 7mm;border:1.2mm solid #000;background:${c.prim};color:${on(c.prim)};font:11pt var(--mono);text-transform:uppercase`,
          kicker(c, 'margin:0;font:inherit;color:inherit;letter-spacing:0'),
        ),
    ];
  },
  'raw-grid': (c) => {
    // Cells count from 0 along rows of four, so 5 is the second cell of the second row and 10 the
    // third of the third.
    const fills: Record<number, string> = { 5: c.prim, 10: c.acc };
    const cells = Array.from({ length: 12 }, (_, i) => `<i style="border:.3mm solid #000${fills[i] ? `;background:${fills[i]}` : ''}"></i>`);
    // The logo and title come after the grid so that their white grounds cover its lines. The
    // kicker's left margin of 3 mm equals the padding of ON_BOXES, which brings it under the
    // title's letters.
    return [
      page(WHITE, '#000'),
      block('inset:10mm;display:grid;grid-template:repeat(3,1fr)/repeat(4,1fr);border:1.2mm solid #000', cells.join('')) +
        block('left:16mm;top:16mm;padding-right:3mm;background:#fff', c.logoOn(WHITE, 20)) +
        block(
          'left:16mm;bottom:16mm;max-width:128mm;font-family:var(--mono);text-transform:uppercase',
          title(c, { size: 56, face: 'mono', capitals: true, width: 116, lines: 2, style: ON_BOXES }) +
            kicker(c, 'margin:4mm 0 0 3mm;font:10pt var(--mono);color:inherit'),
        ),
    ];
  },
  stamp: (c) => {
    // A pale colour can't be stamped on pale paper: it becomes the stamp's ground.
    const ink = contrast(c.prim, c.light) < 2 ? `#000;background:${c.prim}` : `${c.prim};color:${readable(c.prim, c.light, 3)}`;
    // The ink is more than a colour: it completes the border and carries a further declaration
    // after a semicolon, so it has to stand right where the border's colour goes. For a pale
    // colour the border is black and the letters inherit the page's black.
    return [
      page(c.light, '#000'),
      block(
        `left:48.5mm;top:60mm;width:200mm;box-sizing:border-box;padding:8mm;transform:rotate(-9deg);border:2mm solid ${ink};text-align:center;text-transform:uppercase`,
        title(c, { size: 58, face: 'mono', capitals: true, width: 176 }) + kicker(c, 'margin:3mm 0 0;font:12pt var(--mono);color:inherit'),
      ) + block('left:14mm;top:14mm;padding:2mm;border:1mm solid #000;background:#fff;line-height:0', c.logoOn(WHITE, 16)),
    ];
  },
};

/**
 * Names must be unique across the families, because a later spread silently replaces an earlier
 * cover of the same name.
 */
export const COVERS: Record<string, Cover> = { ...swiss, ...geometric, ...luxury, ...tech, ...playful, ...heritage, ...magazine, ...brutalist };
