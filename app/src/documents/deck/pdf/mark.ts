/** By this keyword the presentation tools know a PDF of their own. */
export const PDF_MARK = 'agentvantle-deck';
