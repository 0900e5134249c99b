const unavailable = (): never => {
  throw new Error('The clipboard is not available in this desktop layer.');
};

export const clipboard = { readText: unavailable, writeText: unavailable };
