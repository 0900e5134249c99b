/** Builds a brand's guidelines as one page of HTML with a section for each printed page. */
import { buildClassicHtml } from './classic';
import type { BookOptions } from './context';
import { buildDirectedHtml } from './directed';
import type { BrandRecord } from './record';

/** Expects a record in which `checkBrand` finds no problem. */
export const buildGuidelinesHtml = (brand: BrandRecord, options: BookOptions): string =>
  brand.direction && options.directions ? buildDirectedHtml(brand, options) : buildClassicHtml(brand, options);
