const RTL = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufeff]/g;
const LTR = /[A-Za-z\u00c0-\u024f\u0370-\u03ff\u0400-\u04ff]/g;

/** How many more letters of a text run right to left than left to right. */
export const rtlSurplus = (text: string): number => (text.match(RTL)?.length ?? 0) - (text.match(LTR)?.length ?? 0);

/** The direction that most letters of a text are written in. */
export const textDirection = (text: string): 'rtl' | 'ltr' => (rtlSurplus(text) > 0 ? 'rtl' : 'ltr');
