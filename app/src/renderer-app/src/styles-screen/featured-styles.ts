/** The design styles of our own, each with a whole page to start from. */
import { CATALOG } from './catalog';
import type { DesignStyle } from './design-styles';

export const FEATURED_STYLES: readonly DesignStyle[] = CATALOG.filter(({ category }) => category === 'Top features');
