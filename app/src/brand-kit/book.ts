/** Builds a brand's guidelines as one page of HTML with a section for each printed page. */

import type { BrandRecord } from '../base/brand/record';
import { buildClassicHtml } from './classic';
import type { BookOptions } from './context';
import { buildDirectedHtml } from './directed';

/** Expects a record in which `checkBrand` finds no problem. */
export const buildGuidelinesHtml = (brand: BrandRecord, options: BookOptions): string =>
  brand.direction && options.directions ? buildDirectedHtml(brand, options) : buildClassicHtml(brand, options);
