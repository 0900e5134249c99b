/** Which models direct and judge a film. */
import type { ModelMap } from '@agent-vantle/engine-host/configuration';

const DIRECTORS = ['vantle-ultra', 'vantle-boost', 'vantle-pro', 'vantle-flash'];
const CRITICS = ['vantle-pro', 'vantle-flash'];

const isPremium = (id: string) => /boost|premium|ultra/.test(id);

function familyOf(id: string): string {
  if (/pro|coding/.test(id)) return 'pro';
  return /flash|plus|everyday/.test(id) ? 'flash' : id;
}

/** The best that costs the person no more than their own choice, and that sees the pictures if theirs does. */
export function directorModel(models: ModelMap | undefined, maker: string): string {
  const known = new Map(Object.entries(models ?? {}));
  const sees = (id: string) => known.has(id) && known.get(id)?.attachment !== false;
  return DIRECTORS.find((id) => known.has(id) && (!isPremium(id) || isPremium(maker)) && (sees(id) || !sees(maker))) ?? maker;
}

/** One that sees pictures and is of another family than the film's maker. */
export function criticModel(models: ModelMap | undefined, maker: string): string | null {
  const able = Object.entries(models ?? {}).flatMap(([id, { attachment }]) => (attachment !== false && !isPremium(id) ? [id] : []));
  return [...CRITICS.filter((id) => able.includes(id)), ...able].find((id) => familyOf(id) !== familyOf(maker)) ?? null;
}
