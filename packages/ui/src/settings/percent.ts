/** A share of the allowance on a scale of 0 to 100; what is no number counts as nothing. */
export const clampPercent = (value: unknown): number => (Number.isFinite(value) ? Math.min(100, Math.max(0, value as number)) : 0);

/** With one decimal at most: 12.3%, 7%. */
export const formatPercent = (value: unknown): string => `${Math.round(clampPercent(value) * 10) / 10}%`;
