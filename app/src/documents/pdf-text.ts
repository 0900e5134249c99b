/** Opens PDF files to read the words in them. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { inReadingOrder, MIRRORED, type PlacedText } from '@agent-vantle/contract/pdf-order';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { mark } from './office/marks';
import { superscript, symbolText } from './office/symbols';
import { DocError } from './paths';
import { swappedWords } from './pdf-ligatures';
import { pictureShare } from './pdf-pictures';
import { pdfRemarks } from './pdf-remarks';
import { tablesOn } from './pdf-tables';

type Extractor = typeof import('pdfjs-dist');

let loading: Promise<Extractor> | undefined;
/** The part that processes pages is loaded into the same thread, so that none is started for it. */
export function load(): Promise<Extractor> {
  loading ??= Promise.all([import('pdfjs-dist/legacy/build/pdf.mjs'), import('pdfjs-dist/legacy/build/pdf.worker.mjs')]).then(([extractor, worker]) => {
    (globalThis as { pdfjsWorker?: unknown }).pdfjsWorker = worker;
    return extractor as Extractor;
  });
  return loading;
}

/** Tables of older Asian encodings; they lie beside a built program. */
function characterMaps(): string {
  const shipped = fileURLToPath(new URL('../cmaps/', import.meta.url));
  return existsSync(shipped) ? shipped : `${join(dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json')), 'cmaps')}/`;
}

function refuse(error: Error): never {
  if (error.name === 'InvalidPDFException') throw new DocError('This PDF is damaged: it cannot be read.');
  if (error.name === 'PasswordException') throw new DocError('This PDF is protected by a password. Ask for a copy without one.');
  throw error;
}

/** Opens a document for as long as `work` takes. */
export async function withPdf<Result>(bytes: Uint8Array, work: (pdf: PDFDocumentProxy) => Promise<Result>): Promise<Result> {
  const { getDocument } = await load();
  const task = getDocument({
    data: new Uint8Array(bytes), // it takes the memory over
    isEvalSupported: false,
    useSystemFonts: false,
    disableFontFace: true,
    useWorkerFetch: false,
    cMapUrl: characterMaps(),
    cMapPacked: true,
    verbosity: 0,
  });
  try {
    return await work(await task.promise.catch(refuse));
  } finally {
    await task.destroy();
  }
}

/** The shapes that Arabic letters take in a word, which the library leaves as they are. */
const ARABIC_SHAPES = /[\ufe70-\ufefc]+/g;

/** Chinese characters as parts of others, which some fonts name in place of the characters themselves. */
const RADICALS = /[\u2f00-\u2fd5]/g;
/** A page with fewer signs, most of it a picture, was scanned. */
const [FEW_SIGNS, MOST] = [100, 0.5];

const isBlank = ({ str }: PlacedText): boolean => str.trim() === '';
/** What stands between two pieces of a page; blanks are pieces of their own, wide ones where a table has its next cell. */
function between(last: PlacedText, next: PlacedText | undefined): string {
  if (last.hasEOL) return '\n';
  if (!next || isBlank(last) || isBlank(next)) return '';
  const gap = Math.max(next.transform[4]! - last.transform[4]! - last.width, last.transform[4]! - next.transform[4]! - next.width);
  return Math.abs(gap) < 0.1 * (last.height || 12) && last.transform[5] === next.transform[5] ? '' : ' ';
}
const written = (piece: PlacedText, last?: PlacedText): string =>
  isBlank(piece) && piece.str ? (piece.width > 0.8 * (last?.height || 12) ? '   ' : ' ') : piece.str;

/** Small digits that stand raised at the end of a word are notes' marks or powers; they go onto its line. */
function withRaised(pieces: PlacedText[]): PlacedText[] {
  let word: PlacedText | undefined;
  return pieces.map((piece) => {
    if (isBlank(piece)) return piece;
    const [x, y] = piece.transform.slice(4) as [number, number];
    const { transform = [], width = 0, height = 0 } = word ?? {};
    const rise = (y - transform[5]!) / height;
    const isRaised = /^\d+\)?$/.test(piece.str.trim()) && piece.height < 0.85 * height && rise > 0.15 && rise < 0.8;
    if (!isRaised || Math.abs(x - transform[4]! - width) > 0.3 * height) {
      word = piece;
      return piece;
    }
    return { ...piece, str: superscript(piece.str), height, transform: [...transform.slice(0, 4), x, transform[5]!] };
  });
}

function wordsOf(pieces: PlacedText[]): string {
  const tables = tablesOn(pieces);
  let inside: (typeof tables)[number] | undefined;
  const told = new Set<typeof inside>();
  let text = '';
  for (const [index, piece] of pieces.entries()) {
    const table = isBlank(piece) ? inside : tables.find((each) => each.pieces.has(index));
    if (table && !told.has(table)) text += `${text && !text.endsWith('\n') ? '\n' : ''}${table.text}\n`;
    else if (!table) text += written(piece, pieces[index - 1]) + between(piece, pieces[index + 1]);
    told.add(table);
    inside = table;
  }
  return text;
}

export interface PageText {
  /** As they follow each other; none on a scanned page. */
  words: string;
  /** What was filled in, remarked and linked on it. */
  remarks: string[];
}

export async function readPage(pdf: PDFDocumentProxy, number: number): Promise<PageText> {
  const page = await pdf.getPage(number);
  const annotations = await page.getAnnotations();
  // Some fonts name a joined pair of Arabic letters by one sign, which must be turned around with its line before it is two.
  const { items } = await page.getTextContent({ disableNormalization: true });
  const { normalizeUnicode, OPS } = await load();
  const swapped = await swappedWords(
    page,
    items.flatMap((item) => ('str' in item && item.dir === 'rtl' ? [item.str] : [])),
    OPS.showText,
  );
  const texts = items.flatMap((item) => {
    if (!('str' in item)) return [];
    const own = item.dir === 'rtl' && swapped.size > 0 ? item.str.replace(/[\p{L}\p{M}]+/gu, (word: string) => swapped.get(word) ?? word) : item.str;
    const str: string = symbolText(normalizeUnicode(own))
      .replace(ARABIC_SHAPES, (shapes: string) => shapes.normalize('NFKC'))
      .replace(RADICALS, (part: string) => part.normalize('NFKC'));
    // Some files hold brackets as they look; once the library has turned a piece around, those close before they open.
    const isTurned = item.dir === 'rtl' && /^[^([{]*[)\]}].*[([{]/.test(str);
    return [{ ...item, str: isTurned ? Array.from(str, (sign) => MIRRORED[sign] ?? sign).join('') : str }];
  });
  const pieces = withRaised(inReadingOrder(texts));
  const words = wordsOf(pieces);
  const remarks = pdfRemarks(annotations, words);
  const signs = words.replace(/\s/g, '').length;
  if (signs > 0 && signs < FEW_SIGNS && (await pictureShare(page, OPS)) > MOST) remarks.push(mark('a picture covers this page; words in it need OCR'));
  page.cleanup();
  return { words, remarks };
}

/** Pages as texts; one without words says so, unless none has any. */
export function pageTexts(pages: PageText[]): string[] {
  const isSilent = ({ words }: PageText) => words.trim() === '';
  const note = pages.every(isSilent) ? [] : [mark('no selectable text: the page is empty, or a scanned image that needs OCR')];
  return pages.map((page) => [page.words.trimEnd(), ...(isSilent(page) ? note : []), ...page.remarks].filter(Boolean).join('\n'));
}
