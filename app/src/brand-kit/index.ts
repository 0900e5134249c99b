/** The brand kit: a brand's colours, its guidelines book, and whether two books look alike. Texts and records in, texts and records out. */

export { checkBrand } from '../base/brand/record';
export { buildGuidelinesHtml } from './book';
export { cmyk, contrast, lum, on, rgb } from './colour';
export { buildDirectedHtml } from './directed';
export { checkDirection, directionPlan, FAMILIES, rankFamilies, SECTOR_APPS, SELF_CHECK, sectorOf } from './direction';
export { dhash, distinctness, hamming, layoutFingerprint, NEAR_BITS, readLayoutMeta, TOO_SIMILAR } from './distinct';
export { analyzePalettes, kmeans, paletteFromRgba, paletteFromSvg, palettePreviewHtml } from './palette';
