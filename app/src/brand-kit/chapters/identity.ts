/** The pages on who the brand is and how its logo is used. */

import { type BrandRecord, list } from '../../base/brand/record';
import { e, on, WHITE } from '../colour';
import { type BookContext, picture } from '../context';
import { type BookPage, figure, label, lead, note, split } from './page';

/**
 * A record without a story still makes a page, because `story` defaults to an empty object and
 * `list` supplies the values.
 */
export function storyPage({ story = {} }: BrandRecord, { nextPhoto, prim, symbolOn }: BookContext): BookPage {
  const values = list(story.values).map(
    ({ name, text }, index) => `<div class="card"><b class="number">${index + 1}</b><h4>${e(name)}</h4><p>${e(text)}</p></div>`,
  );
  const vision = story.vision ? label('Vision') + lead(e(story.vision)) : '';
  // Asked for once and kept, as the result decides between the two layouts and also fills the
  // first. Without a photo the column shows the symbol on the primary colour.
  const image = nextPhoto();
  const photo = image
    ? `<div class="photo" style="background-image:url('${image}')"></div>`
    : `<div class="stage" style="background:${prim}">${symbolOn(prim, 'width:45%')}</div>`;
  return {
    title: 'Who we are',
    kicker: '01 · Brand story',
    label: 'Brand story',
    body: split(`<p class="big">${e(story.mission)}</p>${vision}<div class="cards">${values.join('')}</div>`, photo, 'wide-left'),
  };
}

export function logoPage(_brand: BrandRecord, { L, dark, light, disp, name, logoGround, logoOn, markOn, besideMark, fitted }: BookContext): BookPage {
  const ground = logoGround(light);
  const wordmark = L.wordmark ? e(L.wordmark) : name;
  // One size serves both lock-ups, so they match. It is measured on the wordmark as written,
  // before `e` escapes it for the HTML; 20 is the size asked for, and `fitted` may return a
  // smaller one to keep within the width.
  const size = fitted(disp, String(L.wordmark || name), 20, { width: 62 });
  // The two calls swap the same pair of colours: dark text on white, then white text on dark.
  // `markOn` gets the background too, so the mark is chosen for the ground it stands on.
  const lockup = (background: string, colour: string) =>
    `<div class="lockup" style="background:${background};color:${colour}">${markOn(background, 13)}${besideMark(`<span class="display" style="font-size:${size}pt">${wordmark}</span>`)}</div>`;
  return {
    title: 'The logo',
    kicker: '02 · Logo',
    label: 'Logo',
    body: split(
      `<div class="stage" style="background:${ground}">${logoOn(ground)}</div>`,
      `${lead(e(L.description))}${label('Wordmark lock-up')}<div class="lockups">${lockup(WHITE, dark)}${lockup(dark, WHITE)}</div>${label('Files')}${note(
        'SVG for screens, PDF or EPS for print. Use PNG only where nothing else is accepted.',
      )}`,
      'wide-left',
    ),
  };
}

export function clearspacePage(_brand: BrandRecord, { L, light, logoGround, logoOn }: BookContext): BookPage {
  const ground = logoGround(light);
  // Only the sentence uses this label. The four marks around the logo stay "x" whatever the brand
  // calls its margin.
  const margin = e(L.clearspace_label || 'x');
  const marks = ['top', 'right', 'bottom', 'left'].map((side) => `<i class="${side}">x</i>`).join('');
  const paper = logoGround(WHITE);
  // On white the field needs no style. On another ground the shadow, with no offset or blur,
  // spreads that colour 3 mm beyond the box without taking up layout space, and the caption gets a
  // colour that suits it. The leading space separates the attribute from `class`.
  const field = paper === WHITE ? '' : ` style="background:${paper};box-shadow:0 0 0 3mm ${paper};color:${on(paper)}"`;
  // Draws the logo at 22, 14 and 8 mm, with a caption on the last alone. These heights are fixed,
  // while the minimum size in the text comes from the record.
  const sizes = [22, 14, 8].map((height) => `<span>${logoOn(paper, height)}${height === 8 ? '<small>8 mm</small>' : ''}</span>`).join('');
  return {
    title: 'Clear space and minimum size',
    kicker: '02 · Logo',
    body: split(
      `<div class="stage" style="background:${ground}"><div class="clear">${marks}${logoOn(ground)}</div></div>`,
      `${lead(`The empty margin around the logo equals <b>${margin}</b>. No text, edge or other logo enters it.`)}${label('Minimum size')}<p>${e(
        L.min_size,
      )}</p><div class="sizes"${field}>${sizes}</div>`,
    ),
  };
}

/**
 * Both `caption` and `content` go in as HTML, so a caller has to escape text that comes from a
 * record.
 */
const tile = (caption: string, background: string, content: string) => figure(`<div class="tile" style="background:${background}">${content}</div>`, caption);

/**
 * The black and white versions need a symbol that works as a silhouette. With one the page has six
 * tiles, without it four.
 */
export function variationsPage(_brand: BrandRecord, { sym, prim, dark, soft, silhouette, logoGround, logoOn, symbolOn }: BookContext): BookPage {
  const ground = logoGround(WHITE);
  const tiles = [
    tile('Primary', ground, logoOn(ground)),
    tile('On dark', dark, logoOn(dark)),
    tile('On brand colour', prim, symbolOn(prim)),
    ...(silhouette ? [tile('Mono black', WHITE, picture(sym, 'black')), tile('Mono white', dark, picture(sym, 'white'))] : []),
    tile('On soft tint', soft, logoOn(soft)),
  ];
  return { title: 'Logo variations', kicker: '02 · Logo', body: `<div class="tiles">${tiles.join('')}</div>` };
}

/** Black takes a colour as well, and white stays white. */
const RECOLOURED = 'filter:invert(1) brightness(.6) sepia(1) saturate(6) hue-rotate(70deg) invert(1)';

export function misusePage(_brand: BrandRecord, { logo, faintLogo, logoGround }: BookContext): BookPage {
  const ground = logoGround(WHITE);
  // `faintLogo` fills the last two places of its row, a distortion and a background, and must keep
  // that order. The other rows share the ground that suits the logo on white.
  const wrong: [caption: string, distortion: string, background: string][] = [
    ['Do not stretch', 'transform:scaleX(1.45)', ground],
    ['Do not rotate', 'transform:rotate(-18deg)', ground],
    ['Do not recolour', RECOLOURED, ground],
    ['No effects or shadows', 'filter:drop-shadow(6px 8px 6px rgb(0 0 0/.6)) blur(.4px)', ground],
    ['No low-contrast backgrounds', ...faintLogo],
    ['Do not crop', 'transform:translateX(45%) scale(1.3)', ground],
  ];
  // The distortion is handed to the picture and not to the tile, so the frame, the background and
  // the cross stay straight while the logo is bent.
  const tiles = wrong.map(([caption, distortion, background]) =>
    tile(caption, background, `<div class="held">${picture(logo, '', distortion)}</div><b class="wrong">✕</b>`),
  );
  return { title: 'Logo misuse', kicker: '02 · Logo', body: `<div class="tiles">${tiles.join('')}</div>` };
}
