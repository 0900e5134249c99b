/** The brand book with one fixed order of pages, for a record that asks for no direction of its own. */

import type { BrandRecord } from '../base/brand/record';
import { bookParts, CLASSIC_PAGES } from './chapters';
import { joined, twoDigits } from './chapters/page';
import { e, on } from './colour';
import { type BookContext, type BookOptions, bookContext } from './context';
import { isArabic } from './direction';

export interface ContentsEntry {
  /**
   * Raw text: contentsBody escapes it, so a label escaped beforehand would show its entities.
   */
  label: string;
  page: number;
}

/** The two halves of the contents page. */
export function contentsBody(entries: ContentsEntry[], { prim, symbolOn }: BookContext): string {
  const lines = entries.map(({ label, page }) => `<li><span>${e(label)}</span><i></i><b>${twoDigits(page)}</b></li>`);
  return `<div class="split"><ol class="contents">${lines.join('')}</ol><div class="stage" style="background:${prim}">${symbolOn(prim, 'width:45%')}</div></div>`;
}

/**
 * The context's name is already escaped, the record's version is not. An empty version counts as
 * missing too and prints as 1.0.
 */
export const footer = ({ version }: BrandRecord, { name }: BookContext, page: number) =>
  `<footer class="foot"><span>${name} · <bdi>Brand guidelines</bdi> ${e(version || '1.0')}</span><span>${twoDigits(page)}</span></footer>`;

/** The last page's words: where to ask, or a farewell when nobody is given. */
export function closing({ name, tagline, contact, website }: BrandRecord, style: string): string {
  // An empty result leads to the farewell, which takes the tagline, or the name where the tagline
  // is empty.
  const places = joined(contact, website);
  return places ? `<h2>Questions about the brand?</h2><p class="lead" style="${style}">${places}</p>` : `<h2>${e(tagline || name)}</h2>`;
}

/**
 * Puts its parts in as they are, so kicker, title and body must arrive as finished HTML.
 */
export const pageInner = ({ kicker, title, body }: { kicker: string; title: string; body: string }, foot: string) =>
  `<header class="ph"><p class="kicker">${kicker}</p><h2>${title}</h2></header><div class="pb">${body}</div>${foot}`;

export function buildClassicHtml(brand: BrandRecord, options: BookOptions): string {
  // One context serves the whole book: the counter behind nextPhoto has to run on from page to
  // page, or pages would start again with the first picture.
  const context = bookContext(brand, options);
  const { prim, dark, disp, name, ff, style, logoOn, pattern, fitted } = context;
  const parts = bookParts(brand, context);
  const section = (page: { kicker: string; title: string; body: string }, number: number) =>
    `<section class="page">${pageInner(page, footer(brand, context, number))}</section>`;

  // Filled while the pages below are built, so the contents page can only be made after them,
  // although it stands before them in the book.
  const entries: ContentsEntry[] = [];
  const pages = CLASSIC_PAGES.map((id, index) => {
    // The page is built at this call, so pictures are handed out in the order of CLASSIC_PAGES.
    const page = parts[id]();
    // The cover is page 1 and the contents page 2, so index 0 becomes page 3 and index 4 page 7. A
    // page without a label is numbered but not listed.
    if (page.label) entries.push({ label: page.label, page: index + 3 });
    return section(page, index + 3);
  });
  // Measured from the raw name, since an escaped "&" would count as five signs and make the type
  // smaller than it needs to be.
  const size = fitted(disp, String(brand.name ?? ''), 64, { width: 240, lines: 2 });
  const cover = `<section class="page cover" style="background:${prim};color:${on(prim)}">${pattern(prim)}<div class="cover-logo">${logoOn(prim)}</div>
<div class="cover-text"><p class="kicker" style="opacity:.75"><bdi>Brand identity guidelines</bdi> · v${e(brand.version || '1.0')}</p><h1 style="font-size:${size}pt">${name}</h1><p class="lead" style="opacity:.9">${e(brand.tagline)}</p></div>
<footer class="foot" style="opacity:.7"><span>${e(brand.website)}</span><span>${e(brand.date)}</span></footer></section>`;
  const contents = section({ kicker: 'Contents', title: 'Inside this guide', body: contentsBody(entries, context) }, 2);
  const back = `<section class="page cover back" style="background:${dark};color:#fff">${pattern(dark)}
<div class="cover-text">${logoOn(dark)}${closing(brand, 'color:#cfd6d6')}</div></section>`;

  return `<!doctype html>
<html lang="${e(brand.language || 'en')}"${isArabic(brand) ? ' dir="rtl"' : ''}><head><meta charset="utf-8"><title>${name} Brand Guidelines</title><style>
${ff}
${style}
</style></head><body>
${[cover, contents, ...pages, back].join('\n')}
</body></html>`;
}
