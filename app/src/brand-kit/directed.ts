/** The brand book that follows the brand's own design direction: its cover, its pages and their look. */

import { type BrandRecord, list } from '../base/brand/record';
import { FAMILY_BACKGROUNDS } from './backgrounds';
import { bookParts, type ClassicPage } from './chapters';
import { components } from './chapters/look';
import { type BookPage, doAndAvoid, figure, twoDigits } from './chapters/page';
import { type ContentsEntry, closing, contentsBody, footer, pageInner } from './classic';
import { e, on, readable, WHITE } from './colour';
import { type BookOptions, bookContext } from './context';
import { COVERS } from './covers';
import { type DirectedContext, directedContext } from './directed-context';
import { directionPlan, FAMILIES, type FamilyId, hashStr, isArabic, SELF_CHECK } from './direction';
import { type BrandLayoutMeta, layoutFingerprint } from './distinct';
import { FAMILY_CSS } from './family-css';
import { SECTOR_PAGES, sectorPart } from './sector-pages';

/** How many pictures a family shows, and how it names them. */
const PLATES: Record<FamilyId, { count: number; caption?: string }> = {
  swiss: { count: 6, caption: 'Fig. ' },
  geometric: { count: 3 },
  luxury: { count: 3 },
  tech: { count: 4 },
  playful: { count: 5 },
  heritage: { count: 3 },
  magazine: { count: 1 },
  brutalist: { count: 6, caption: 'IMG_' },
};

/**
 * Builds the plates first, then the advice. The magazine family sets both side by side with a
 * large statement, while the others put the advice below the plates.
 */
function imageryInner(family: FamilyId, { imgs, cell, prim, acc, dark, symbolOn }: DirectedContext, imagery: NonNullable<BrandRecord['imagery']>): string {
  const { caption, ...usual } = PLATES[family];
  // A magazine book shows one plate, or three once the brand has five pictures or more.
  const count = family === 'magazine' && imgs.length > 4 ? 3 : usual.count;
  const plates = Array.from({ length: count }, (_, index) => {
    // A brand with fewer pictures shows its colours and symbol beside them.
    const colour = [prim, acc, dark][index % 3]!;
    // `cell` is called only while the index is below the number of pictures, because each call
    // takes one. With two pictures in a swiss book, plates 0 and 1 are pictures, and plates 2 to 5
    // are dark, primary, accent and dark, each with the symbol.
    const [look, symbol] = index < imgs.length ? [cell(colour), ''] : [`background-color:${colour}`, symbolOn(colour)];
    return `<div class="plate" style="${look}">${symbol}${caption ? `<small>${caption}${twoDigits(index + 1)}</small>` : ''}</div>`;
  }).join('');
  const [good, bad] = [list(imagery.do), list(imagery.dont)];
  const advice = doAndAvoid(good, bad);
  if (family === 'magazine')
    return `<div class="spread"><div class="plates">${plates}</div><div><p class="big">${e(imagery.statement || good[0])}</p>${advice}</div></div>`;
  return `<div class="plates">${plates}</div>${advice}`;
}

/**
 * The middle tile needs a symbol that works as a flat shape. Without one its place is an empty
 * string, which vanishes in the join, so the page has two tiles instead of three.
 */
function devicesInner(family: FamilyId, context: DirectedContext): string {
  const { devices, grid } = FAMILIES[family];
  const tiles = [
    figure(
      `<div class="tile" style="${FAMILY_BACKGROUNDS[family](context)}"></div>`,
      `<b>Signature device.</b> ${e(devices)}: used on covers, section openers and one element per page at most.`,
    ),
    context.silhouette
      ? figure(
          `<div class="tile" style="background:${context.prim}">${context.pattern(context.prim, 'soft')}</div>`,
          '<b>Pattern.</b> Built from the symbol itself, on the brand colour, for backgrounds and packaging.',
        )
      : '',
    figure(components(context), `<b>Components.</b> ${e(grid)}; one accent colour per page.`),
  ];
  return `<div class="tiles tall">${tiles.join('')}</div>`;
}

function backPage(family: FamilyId, brand: BrandRecord, context: DirectedContext): string {
  const { prim, acc, dark, light, logoOn } = context;
  const grounds: Partial<Record<FamilyId, string>> = { swiss: WHITE, luxury: light, brutalist: light, playful: acc, geometric: prim, heritage: light };
  // Tech and magazine have no entry above and so close on the dark colour.
  const ground = grounds[family] ?? dark;
  const panel = family === 'heritage' || family === 'brutalist';
  // Heritage and brutalist put the text on a light panel, so the text colour, and the logo below,
  // are worked out against the panel and not against the ground behind it.
  const text = on(panel ? light : ground);
  const place = ['luxury', 'heritage', 'playful'].includes(family)
    ? 'left:70mm;right:70mm;top:55mm;bottom:55mm;align-items:center;text-align:center'
    : 'left:18mm;bottom:24mm;width:150mm;align-items:flex-start';
  const frame = panel ? `;padding:8mm;background:${light};border:1mm solid ${family === 'heritage' ? prim : '#000'}` : '';
  const background = family === 'heritage' ? FAMILY_BACKGROUNDS.heritage(context) : `background:${ground}`;
  return `<section class="page cover back fam-${family}" style="${background};color:${text}"><div style="display:flex;flex-direction:column;justify-content:center;gap:6mm;box-sizing:border-box;${place}${frame}">${logoOn(
    panel ? light : ground,
    16,
  )}${closing(brand, `color:${text};opacity:.85`)}</div></section>`;
}

/**
 * The steps depend on each other: the plan picks family, cover and page order, the context adds
 * what directed pages draw from, and the page parts read that context. The pages are then made in
 * plan order, and the contents page last.
 */
export function buildDirectedHtml(brand: BrandRecord, options: BookOptions): string {
  const preview = options.preview === true;
  // Where the symbol's look is not known, `silhouette` is undefined and the plan's default of true
  // applies, so covers drawn from the symbol stay available.
  const plan = directionPlan(brand, { preview, silhouette: options.symbolLook?.silhouette });
  const { family, cover, seq } = plan;
  const context = directedContext(brand, bookContext(brand, options), plan);
  const classic = bookParts(brand, context);
  const { families, ff, style, mono, disp, dark, fitted } = context;
  const layout = layoutFingerprint(plan);

  // Sector pages are looked up first, then the two pages that differ by family, then the classic
  // parts. Cover, contents and back never get here, because the loop over `seq` handles them
  // before.
  function partOf(id: string): BookPage {
    // On dark pages a thing of the same dark colour would not be seen.
    if (SECTOR_PAGES.includes(id)) return sectorPart(id, brand, family === 'tech' ? { ...context, dark: readable(dark, dark, 1.7) } : context);
    if (id === 'imagery') return { title: 'Imagery', kicker: 'Imagery', label: 'Imagery', body: imageryInner(family, context, brand.imagery ?? {}) };
    if (id === 'devices') {
      const title = 'Graphic elements';
      return { title, kicker: title, label: title, body: devicesInner(family, context) };
    }
    // The cast hides a missing part from the type checker. A new id in a family's order needs a
    // branch above or a classic part, or this call throws.
    return classic[id as ClassicPage]();
  }

  const section = (id: string, page: { kicker: string; title: string; body: string }, number: number) =>
    `<section class="page fam-${family} t-${id}">${pageInner(page, footer(brand, context, number))}</section>`;

  // Filled while the pages are made, so it is complete only after the whole of `seq` has been
  // walked.
  const entries: ContentsEntry[] = [];
  let chapter = 0;
  const sections = seq.map((id, index): string | null => {
    // The cover counts as page 1, and so does every later place in `seq`, contents included. The
    // footers and the contents entries share this number.
    const number = index + 1;
    if (id === 'cover') {
      const [style, content] = COVERS[cover]!(context);
      return `<section class="page cover fam-${family} cv-${cover}" style="${style}">${content}</section>`;
    }
    if (id === 'back') return backPage(family, brand, context);
    // The contents page stands before the pages it lists, so it leaves a null here that is filled
    // when the document is put together.
    if (id === 'contents') return null;
    const page = partOf(id);
    // Only a page with a label opens a chapter and gets a contents entry. A page without one keeps
    // the number of the chapter before it.
    if (page.label) {
      chapter += 1;
      entries.push({ label: page.label, page: number });
    }
    // A number that the part brought along is replaced by the chapter of this book: "05 · Logo" in
    // the second chapter becomes "02 · Logo". The lower bound of 1 serves a page without a label
    // that comes before the first chapter.
    const kicker = `${twoDigits(Math.max(chapter, 1))} · ${e(page.kicker.replace(/^\d+ · /, ''))}`;
    return section(id, { ...page, kicker }, number);
  });
  const contents = { kicker: 'Contents', title: 'Inside this guide', body: contentsBody(entries, context) };

  // The key comes from the unescaped name, trimmed and in lower case, so " Acme" and "acme" count
  // as the same brand. Changing this would part a brand from keys already stored in its earlier
  // books.
  const meta: BrandLayoutMeta = { layout, brandKey: hashStr(context.plain.name.trim().toLowerCase()).toString(16), preview };
  // The plan can run right to left through its family or the brand's `rtl` setting alone. The
  // document's direction also needs Arabic as the language or in the mission, so a heritage book
  // in English keeps the default direction.
  const arabic = plan.rtl && isArabic(brand);
  // The font names go into the family styles through functions, since `replaceAll` would read a
  // `$` in a plain replacement string as a pattern. In the body, `??` puts the finished contents
  // page where `sections` holds null, with the same number as its place in `seq`.
  return `<!doctype html>
<html lang="${e(brand.language || 'en')}"${arabic ? ' dir="rtl"' : ''}><head><meta charset="utf-8"><title>${context.name} Brand Guidelines</title>
<meta name="brand-layout" content="${e(JSON.stringify(meta))}">
<meta name="brand-self-check" content="${e(`${SELF_CHECK} ${brand.direction?.self_check ?? ''}`)}">
<style>
${ff}
${style}
:root{--serif:'${families.serif}';--ardisp:'${families.arabic}';--rail-title:${fitted(disp, 'accessibility Typography', 21, { width: 47, lines: 2 })}pt}
${FAMILY_CSS.replaceAll('__MONO__', () => mono).replaceAll('__DISP__', () => disp)}
</style></head><body>
${sections.map((text, index) => text ?? section('contents', contents, index + 1)).join('\n')}
</body></html>`;
}
