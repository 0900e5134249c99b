/** The text of a document that the person attached, extracted once. */
import { extname } from 'node:path';
import { type PageText, pageTexts, readPage, withPdf } from './pdf-text';
import { docToText, docxToText } from './word-text';

export const MAX_BYTES = 20 * 1024 * 1024;
const MAX_CHARS = 180_000;
const MAX_PAGES = 200;
/**
 * Entries keep the dot and are lower case, so a name's extension must be lowered before the
 * lookup, as `extract` does.
 */
export const TYPES = new Set('.md .markdown .txt .csv .json .html .htm .pdf .docx .doc'.split(' '));
const TOO_LONG = 'This document is too long. Attach a smaller section.';

const pdfText = (bytes: Uint8Array): Promise<string> =>
  withPdf(bytes, async (pdf) => {
    if (pdf.numPages > MAX_PAGES) throw new Error(`Attach a PDF with ${MAX_PAGES} pages or fewer, or split it into sections.`);
    const pages: PageText[] = [];
    let length = 0;
    // Pages are read one at a time, so an overlong PDF stops at the page that passes the limit.
    for (let number = 1; number <= pdf.numPages; number++) {
      const page = await readPage(pdf, number);
      length += page.words.length;
      if (length > MAX_CHARS) throw new Error(TOO_LONG);
      pages.push(page);
    }
    // This has to come before the page labels are added: with them even a PDF of blank pages would
    // pass the empty check in `extract`.
    if (!pages.some(({ words }) => words.trim()))
      throw new Error('This PDF contains no readable text. Run OCR first, or attach page images with a vision-capable model.');
    return pageTexts(pages)
      .map((text, index) => `[Page ${index + 1}]\n${text}`)
      .join('\n\n');
  });

function utf8Text(bytes: Uint8Array): string {
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  // A NUL is valid UTF-8, so the fatal decoder lets it through.
  if (text.includes('\0')) throw new Error('This does not appear to be a UTF-8 text document.');
  return text;
}

export async function extract(name: string, bytes: Uint8Array): Promise<string> {
  const extension = extname(name).toLowerCase();
  if (!TYPES.has(extension)) throw new Error('Use PDF, DOC, DOCX, Markdown, text, CSV, JSON or HTML.');
  if (bytes.length === 0 || bytes.length > MAX_BYTES) throw new Error('Documents must be nonempty and no larger than 20 MiB.');
  // Shares memory with `bytes`; without the offset and length, a view into a larger buffer would
  // bring its neighbours along.
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const readers: Record<string, () => Promise<string>> = { '.docx': () => docxToText(buffer), '.doc': () => docToText(buffer), '.pdf': () => pdfText(bytes) };
  // Types without a reader, such as .csv and .html, are decoded as they stand, markup included.
  const text = (await (readers[extension]?.() ?? utf8Text(bytes))).trim();
  if (!text) throw new Error('No readable text was found in this document.');
  // For a PDF this also counts the page labels and blank lines, which the sum in `pdfText` leaves
  // out.
  if (text.length > MAX_CHARS) throw new Error(TOO_LONG);
  return text;
}
