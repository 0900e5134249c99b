/** Keeps brand books apart: a new one must not look like an earlier one of another brand. Only layouts and rough page hashes are kept. */
import { readFileSync } from 'node:fs';
import { writeAtomic } from '../../base/atomic-file';
import { type BookHistoryEntry, dhash, distinctness, readLayoutMeta } from '../../brand-kit/distinct';

const KEPT = 20;

export interface DistinctParts {
  nativeImage: Pick<typeof import('electron').nativeImage, 'createFromBuffer'>;
}

function readHistory(file: string): BookHistoryEntry[] {
  try {
    const list: unknown = JSON.parse(readFileSync(file, 'utf8'));
    return Array.isArray(list) ? list : [];
  } catch {
    // None yet, or none that can be read.
    return [];
  }
}

/** A sentence for the agent when the book is too much like another, else nothing; then it joins the history. */
export function distinctCheck(html: string, pages: Buffer[], historyFile: string, { nativeImage }: DistinctParts): string | undefined {
  const meta = readLayoutMeta(html);
  if (!meta || meta.preview || pages.length === 0) return undefined;
  const hashes = pages.map((png) => {
    const pixels = nativeImage.createFromBuffer(png).resize({ width: 9, height: 8, quality: 'good' }).toBitmap();
    return dhash(Array.from({ length: 72 }, (_, index) => 0.114 * pixels[index * 4]! + 0.587 * pixels[index * 4 + 1]! + 0.299 * pixels[index * 4 + 2]!));
  });
  const book = { brandKey: meta.brandKey, layout: meta.layout, hashes };
  const history = readHistory(historyFile);
  const { tooSimilar, nearShare, sameFrame, tryFamilies } = distinctness(book, history);
  if (tooSimilar) {
    const frame = sameFrame ? ', same family, cover and page order' : '';
    return `TOO SIMILAR to an earlier brand book (${Math.round(nearShare * 100)}% of pages near-identical${frame}): rebuild with another direction.family (${tryFamilies.join(', ')}), a new cover concept and this brand's own graphic devices, then print again`;
  }
  const others = history.filter((entry) => entry?.brandKey !== book.brandKey);
  writeAtomic(historyFile, JSON.stringify([{ ...book, at: new Date().toISOString() }, ...others].slice(0, KEPT)));
  return undefined;
}
