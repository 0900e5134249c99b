/** The thirteen pages that every kind of brand book can draw on. */

import type { BrandRecord } from '../../base/brand/record';
import type { BookContext } from '../context';
import { clearspacePage, logoPage, misusePage, storyPage, variationsPage } from './identity';
import { accessPage, colourPage, devicesPage, imageryPage, typePage } from './look';
import type { BookPage } from './page';
import { socialPage, stationeryPage, voicePage } from './uses';

/**
 * The order of the keys matters: `Object.keys` returns them as written here, and `CLASSIC_PAGES`
 * takes its order from that. A page added here also joins the `ClassicPage` type.
 */
const PAGES = {
  story: storyPage,
  logo: logoPage,
  clearspace: clearspacePage,
  variations: variationsPage,
  misuse: misusePage,
  colour: colourPage,
  access: accessPage,
  type: typePage,
  imagery: imageryPage,
  devices: devicesPage,
  stationery: stationeryPage,
  social: socialPage,
  voice: voicePage,
};

export type ClassicPage = keyof typeof PAGES;

/** In the order of the classic book. */
export const CLASSIC_PAGES = Object.keys(PAGES) as ClassicPage[];

export function bookParts(brand: BrandRecord, context: BookContext): Record<ClassicPage, () => BookPage> {
  // Each entry is a function, so a page is built when a book calls for it and one left out costs
  // nothing. A second call builds the page again, from the same brand and context.
  return Object.fromEntries(CLASSIC_PAGES.map((id) => [id, () => PAGES[id](brand, context)])) as Record<ClassicPage, () => BookPage>;
}
