/** Which kinds of document a long answer would make. */

export type ExportFormat = 'docx' | 'xlsx' | 'pptx' | 'pdf';

/**
 * Must be exceeded: 250 words are not yet long, 251 are.
 */
const MANY_WORDS = 250;

export function suggestedFormats(text: string): ExportFormat[] {
  const prose = text.replace(/```[\s\S]*?```/g, '');
  const lines = prose.split('\n');
  // Pieces without a letter or digit, such as # or |, are no words.
  const words = prose.split(/\s+/).filter((piece) => /[\p{L}\p{N}]/u.test(piece)).length;
  const headings = lines.filter((line) => /^#{1,6}\s+\S/.test(line)).length;
  const items = lines.filter((line) => /^\s*(?:[-*+]|\d+[.)])\s+\S/.test(line)).length;
  const table = lines.some((line, index) => /^\|.*\|\s*$/.test(line) && /^\|?\s*:?-{3,}/.test(lines[index + 1] ?? ''));
  const isLong = words > MANY_WORDS;
  const fits: [ExportFormat, boolean][] = [
    ['docx', (headings >= 1 && isLong) || items >= 5 || table],
    ['xlsx', table],
    ['pptx', headings >= 3 && isLong],
    ['pdf', headings >= 1 && isLong],
  ];
  // The order of the pairs decides what is kept: a long text with three headings fits docx, pptx
  // and pdf, and loses the pdf.
  return fits
    .filter(([, fit]) => fit)
    .map(([format]) => format)
    .slice(0, 2);
}
