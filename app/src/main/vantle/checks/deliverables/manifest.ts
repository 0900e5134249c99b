/** Measures a produced file from its bytes: what it is, how large, and what it holds. */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Entry } from 'yauzl';
import { LONGEST_TEXT, visibleText } from '../../../../base/words';
import { type Archive, isFolder, openArchive } from './archive';
import { imageSizeOf } from './image-size';
import { docxSections, type Section, type Sheet, xlsxSheets } from './office';
import { htmlOffline, type PageAssets } from './page';

export type FileKind = 'image' | 'zip' | 'document' | 'spreadsheet' | 'website' | 'other';

/**
 * A measure that is absent was not taken or failed, which differs from an empty list that was
 * measured. `entries` is the exception: it is empty for an unreadable zip too.
 */
export interface ManifestEntry extends Partial<PageAssets> {
  id: string;
  name: string;
  bytes: number;
  kind: FileKind;
  /** Pixels, as "1080x1350". */
  size?: string;
  sections?: Section[];
  words?: number;
  /** What a reader of the document or page sees. */
  text?: string;
  sheets?: Sheet[];
  weekdayErrors?: string[];
  entries?: { path: string; bytes: number; size?: string }[];
}

/**
 * PDF and CSV get a kind from their ending, but nothing inside them is measured.
 */
const KINDS: [RegExp, FileKind][] = [
  [/\.(?:png|jpe?g|webp|gif)$/i, 'image'],
  [/\.zip$/i, 'zip'],
  [/\.(?:docx|pdf)$/i, 'document'],
  [/\.(?:xlsx|csv)$/i, 'spreadsheet'],
  [/\.html?$/i, 'website'],
];
export const kindOf = (name: string): FileKind => KINDS.find(([ending]) => ending.test(name))?.[1] ?? 'other';

const MOST_ENTRIES = 200;
/** Room for the profile and preview that cameras write before the size. */
const HEADER_BYTES = 256 * 1024;
const INDEX = /(?:^|\/)index\.html?$/i;

/** Pages with their pictures inside can be very long. */
const LONGEST_PAGE = 8_000_000;

/**
 * `exists` gets paths as the page writes them, relative to its own folder; the caller knows
 * whether that lies on the disk or in an archive.
 */
function measuredPage(page: Buffer, exists: (path: string) => boolean): Partial<ManifestEntry> {
  const html = page.toString('utf8', 0, LONGEST_PAGE);
  return { ...htmlOffline(html, exists), text: visibleText(html).slice(0, LONGEST_TEXT) };
}

/**
 * Of files that are no images only the directory's data is used, so they need not be unpacked.
 */
async function archiveEntry(archive: Archive, entry: Entry): Promise<{ path: string; bytes: number; size?: string }> {
  const size = kindOf(entry.fileName) === 'image' ? imageSizeOf(await archive.read(entry, HEADER_BYTES)) : null;
  return { path: entry.fileName, bytes: entry.uncompressedSize, ...(size && { size }) };
}

async function packed(bytes: Buffer): Promise<Partial<ManifestEntry>> {
  const archive = await openArchive(bytes);
  // Taken from all entries, before the limit of 200, or an asset further down would seem to be
  // missing. Folders lose their final slash so that they compare like files.
  const paths = new Set(archive.entries.map(({ fileName }) => fileName.replace(/\/$/, '')));
  const files = archive.entries.filter((entry) => !isFolder(entry)).slice(0, MOST_ENTRIES);
  const entries = [];
  let page: Partial<ManifestEntry> = {};
  for (const file of files) {
    entries.push(await archiveEntry(archive, file));
    if (!INDEX.test(file.fileName)) continue;
    // "site/index.html" gives "site/"; at the top level `lastIndexOf` is -1 and the folder becomes
    // an empty string.
    const folder = file.fileName.slice(0, file.fileName.lastIndexOf('/') + 1);
    // Each index page replaces the fields of the one before, so the last in the archive's order
    // counts.
    page = measuredPage(await archive.read(file), (path) => paths.has(folder + path));
  }
  return { entries, ...page };
}

/**
 * Goes by the name for Word and Excel, because their kinds also cover PDF and CSV, which would
 * fail to open as packages.
 */
async function contentOf(kind: FileKind, path: string, name: string, bytes: Buffer): Promise<Partial<ManifestEntry>> {
  if (kind === 'image') {
    const size = imageSizeOf(bytes);
    return size ? { size } : {};
  }
  if (/\.docx$/i.test(name)) return docxSections(bytes);
  if (/\.xlsx$/i.test(name)) return xlsxSheets(bytes);
  if (kind === 'website') return measuredPage(bytes, (asset) => existsSync(join(dirname(path), asset)));
  return kind === 'zip' ? packed(bytes) : {};
}

/** `id` is its path. Content that can't be read leaves its fields out. */
export async function describeFile(id: string, name: string, bytes: Buffer): Promise<ManifestEntry> {
  const kind = kindOf(name);
  // Whatever goes wrong while reading ends here, so a damaged file still gets its name, size in
  // bytes and kind.
  const content = await contentOf(kind, id, name, bytes).catch(() => (kind === 'zip' ? { entries: [] } : {}));
  return { id, name, bytes: bytes.length, kind, ...content };
}
