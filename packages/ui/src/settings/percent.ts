/** A share of the allowance on a scale of 0 to 100; what is no number counts as nothing. */
export const clampPercent = (value: unknown): number => (Number.isFinite(value) ? Math.min(100, Math.max(0, value as number)) : 0);

/** As the page's language writes it, with one decimal at most: 12.3%, 7%. */
export const formatPercent = (value: unknown, maximumFractionDigits = 1): string =>
  (clampPercent(value) / 100).toLocaleString(document.documentElement.lang || 'en', { style: 'percent', maximumFractionDigits });
