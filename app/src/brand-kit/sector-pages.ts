/** The pages that show a brand where its business uses it: drawn mock-ups with the brand's own words. */

import { type BrandRecord, list } from '../base/brand/record';
import { type BookPage, bullets, figure } from './chapters/page';
import { e, on, WHITE } from './colour';
import type { DirectedContext } from './directed-context';

/**
 * Gives the HTML for the body of one page. All drawings take the same two arguments, so that
 * sectorPart can call whichever it finds; title and kicker are added there.
 */
type Drawing = (brand: BrandRecord, context: DirectedContext) => string;

const display = (text: unknown, style: string) => `<b class="display" style="${style}">${e(text)}</b>`;

/**
 * In packaging, cup, box and bag are only captions under the drawings; line is the sentence below
 * them, for which the tagline steps in.
 */
const packaging: Drawing = ({ tagline }, { A, prim, dark, acc, disp, plain, sector, symbolOn, fitted }) => {
  // Without a packaging entry all four names are undefined, and the defaults further down apply.
  // The other drawings read their entries in the same way.
  const { cup, box, bag, line } = A.packaging ?? {};
  // Only who serves drinks has cups; other goods carry a label.
  const small = cup || sector === 'cafe' ? ['cup', cup || 'Cup'] : ['tag', 'Label'];
  const name = display(plain.name, `font-size:${fitted(disp, plain.name, 14, { width: 50, lines: 2 })}pt`);
  // The first of the pair is the CSS class, the second the caption. A cup named "Mug" gives the
  // class cup with "Mug", a cafe that names none gives "Cup", and any other sector gives the class
  // tag with "Label".
  return `<div class="mocks">${figure(`<div class="${small[0]}" style="background:${prim}">${symbolOn(prim)}</div>`, e(small[1]))}${figure(
    `<div class="box" style="background:${dark}">${symbolOn(dark)}</div>`,
    e(box || 'Box'),
  )}${figure(`<div class="bag" style="background:${acc};color:${on(acc)}">${name}</div>`, e(bag || 'Bag'))}</div><p class="lead under">${e(line || tagline)}</p>`;
};

/**
 * Here too front, blade and wayfinding are captions. Only line is written on a sign, the
 * wayfinding board, and the tagline takes its place when it is empty.
 */
const signage: Drawing = ({ tagline }, { A, prim, dark, light, disp, plain, besideMark, symbolOn, fitted }) => {
  const { front, blade, wayfinding, line } = A.signage ?? {};
  const name = display(plain.name, `font-size:${fitted(disp, plain.name, 22, { width: 120 })}pt`);
  const shop = `<div class="fascia" style="background:${dark};color:#fff">${symbolOn(dark)}${besideMark(name)}</div><div class="shopfront"><i></i><i style="background:${prim}"></i><i></i></div>`;
  return `<div class="mocks signs"><div class="main">${figure(shop, e(front || 'Shop front'))}</div><div>${figure(
    `<div class="blade" style="background:${prim}">${symbolOn(prim)}</div>`,
    e(blade || 'Blade sign'),
  )}${figure(
    `<div class="wayfinding" style="background:${light};color:${on(light)};border-color:${prim}">${display(line || tagline, '')}</div>`,
    e(wayfinding || 'Wayfinding'),
  )}</div></div>`;
};

const ui: Drawing = (_brand, { A, prim, acc, dark, light, plain, logoOn }) => {
  const { title, items, headline, cta } = A.ui ?? {};
  // Used twice: as the side menu of the dashboard, and as the rows of the phone when the record
  // lists no items.
  const links = list(A.web_nav);
  // Five rows at most: seven items lose the last two, while no items and three links give three
  // rows. With neither, the phone shows its header alone.
  const rows = (list(items).length > 0 ? list(items) : links).slice(0, 5).map((item) => `<p>${e(item)}</p>`);
  const phone = `<div class="phone"><header style="background:${prim};color:${on(prim)}">${e(title || plain.name)}</header>${rows.join('')}</div>`;
  const side = `<aside style="background:${dark}">${logoOn(dark, 8)}${links
    .slice(0, 5)
    .map((item) => `<span>${e(item)}</span>`)
    .join('')}</aside>`;
  const figures = [prim, acc, light].map((colour) => `<i style="background:${colour}"></i>`).join('');
  // The interface's own headline wins over the one written for the website.
  const main = `<div class="work">${display(headline || A.web_headline, 'font-size:15pt;font-weight:800')}<div class="figures">${figures}</div><span class="pill" style="background:${acc};color:${on(acc)}">${e(cta || 'Get started')}</span></div>`;
  return `<div class="mocks">${figure(phone, 'Mobile app')}${figure(`<div class="dashboard">${side}${main}</div>`, 'Dashboard', 'double')}</div>`;
};

const uniforms: Drawing = (_brand, { A, prim, dark, light, symbolOn, logoOn }) => {
  const { shirt, polo, cap, role } = A.uniform ?? {};
  // Shirt and polo are the same drawing and differ in background and caption only.
  const top = (background: string, caption: string) => figure(`<div class="shirt" style="background:${background}">${symbolOn(background)}</div>`, e(caption));
  const badge = `<div class="badge">${logoOn(WHITE, 12)}<i style="background:${light}"></i><b>${e(role || 'Team')}</b></div>`;
  return `<div class="mocks wear">${top(dark, shirt || 'Crew shirt')}${top(prim, polo || 'Driver polo')}<div>${figure(
    `<div class="cap" style="background:${dark}">${symbolOn(dark)}</div>`,
    e(cap || 'Cap'),
  )}${figure(badge, 'ID badge')}</div></div>`;
};

/**
 * The name may take two lines beside the mark. As elsewhere, side and rear are captions; line is
 * painted on the van, or the website address when there is none.
 */
const vehicles: Drawing = ({ website }, { A, prim, dark, disp, plain, besideMark, symbolOn, logoOn, fitted }) => {
  const { line, side, rear } = A.vehicle ?? {};
  const name = display(plain.name, `font-size:${fitted(disp, plain.name, 18, { width: 62, lines: 2 })}pt`);
  const van = `<div class="van">${logoOn(WHITE, 18)}${besideMark(name)}<span>${e(line || website)}</span><i class="stripe" style="background:${prim}"></i><i class="wheel"></i><i class="wheel"></i></div>`;
  const doors = `<div class="doors"><i style="background:${dark}">${symbolOn(dark)}</i><i style="background:${prim}"></i></div>`;
  return `<div class="mocks vans"><div class="main">${figure(van, e(side || 'Van, side'))}</div>${figure(doors, e(rear || 'Rear doors'))}</div>`;
};

/**
 * The plate gets its style from cell. The symbol is drawn on it only when there are no images, so
 * that it doesn't lie over a picture.
 */
const photography: Drawing = ({ story, imagery }, { A, imgs, cell, symbolOn, acc }) => {
  const { statement, direction } = A.photography ?? {};
  // An empty list counts as none, so the general rules for pictures fill the page instead.
  const directions = list(direction).length > 0 ? list(direction) : list(imagery?.do);
  return `<div class="spread photography"><div class="plate" style="${cell(acc)}">${imgs.length > 0 ? '' : symbolOn(acc)}</div><div><p class="big">${e(
    statement || story?.mission,
  )}</p>${bullets(directions, 'ticks')}</div></div>`;
};

/**
 * The key is the id that sectorPart looks up. The photography entry has to stay, because it is the
 * fallback for every id that is not found.
 */
const PAGES: Record<string, [title: string, draw: Drawing]> = {
  packaging: ['Packaging', packaging],
  signage: ['Signage', signage],
  ui: ['Product interface', ui],
  uniforms: ['Uniforms', uniforms],
  vehicles: ['Vehicles', vehicles],
  photography: ['Photography', photography],
};

/**
 * The ids in the order in which they are written above, from packaging to photography.
 */
export const SECTOR_PAGES = Object.keys(PAGES);

/**
 * Puts the drawing for an id into the frame that these pages share. An unknown id is not an error:
 * it gives the photography page, title included.
 */
export function sectorPart(id: string, brand: BrandRecord, context: DirectedContext): BookPage {
  const [title, draw] = PAGES[id] ?? PAGES.photography!;
  return { title, kicker: 'Applications', label: 'Applications', body: draw(brand, context) };
}
