/** The page that a featured style offers as a start. */
import type { StyleSource } from './source';
import { tokensCss } from './tokens';

/** Stands in the hand-made page where its tokens go. */
const PLACE = '/* tokens */';

export const templatePage = (style: StyleSource) => (style.template ?? '').replace(PLACE, () => tokensCss(style).trim());
