/*
 * Checks how token counts become a warning level and two rounded percentages.
 */
import { expect, it } from 'vitest';
import { contextUse } from './context-meter';

// Level and percent differ on purpose: 160,000 tokens are 80% of working memory, but 15% of the
// window.
it.each([
  [{ cached: 100_000, fresh: 59_999, used: 159_999 }, 'ok', 15, 63],
  [{ cached: 0, fresh: 160_000, used: 160_000 }, 'high', 15, 0],
  [{ cached: 190_000, fresh: 0, used: 190_000 }, 'full', 18, 100],
  [{ cached: 0, fresh: 2_000_000, used: 2_000_000 }, 'full', 100, 0],
  [{ cached: 0, fresh: 27_000, used: 27_000 }, 'high', 82, 0, 32_768],
])('judges %j', (tokens, level, percent, remembered, whole?: number) => {
  expect(contextUse({ output: 0, ...tokens }, whole)).toMatchObject({ level, percent, remembered });
});
