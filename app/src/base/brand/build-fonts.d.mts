/**
 * Gives TypeScript callers the signature of the plain JavaScript font build.
 */
export function buildBrandFonts(target: string): Promise<void>;
