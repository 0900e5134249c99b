/** The pictures and documents of a folder, newest first. */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

/**
 * Walks a folder and its subfolders for files with known endings, and writes what it finds as a
 * list. Pictures and documents are gathered together, sorted once by time of change, and only then
 * split and cut to their limits. The limits on entries and depth keep a huge folder from holding
 * up the answer.
 */
const PICTURE = /\.(png|jpe?g|gif|webp|avif|svg|bmp)$/i;
const DOCUMENT = /\.(pdf|docx?|pptx?|xlsx?|md)$/i;
const SKIPPED = new Set(['node_modules', 'build', 'dist']);
const MAX_ENTRIES = 20_000;
const MAX_DEPTH = 8;

export interface Findings {
  pictures: string[];
  documents: string[];
}

export async function findPictures(folder: string, limits = { pictures: 120, documents: 30 }): Promise<Findings> {
  const found: { path: string; at: number; picture: boolean }[] = [];
  // One count for the whole walk: once it passes the limit, every open visit stops at its next
  // entry.
  let read = 0;
  async function visit(path: string, depth: number): Promise<void> {
    // A folder that can't be read counts as empty, so the rest is still searched.
    const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      read += 1;
      if (read > MAX_ENTRIES) return;
      const child = join(path, entry.name);
      // A symbolic link is not a directory here, so links are not followed and can't lead in
      // circles.
      if (entry.isDirectory() && depth < MAX_DEPTH && !entry.name.startsWith('.') && !SKIPPED.has(entry.name)) await visit(child, depth + 1);
      if (!entry.isFile() || !(PICTURE.test(entry.name) || DOCUMENT.test(entry.name))) continue;
      // A file that vanishes before this gets time 0 and sorts last.
      const at = await stat(child).then(
        ({ mtimeMs }) => mtimeMs,
        () => 0,
      );
      found.push({ path: child, at, picture: PICTURE.test(entry.name) });
    }
  }
  await visit(folder, 0);
  found.sort((a, b) => b.at - a.at);
  const paths = (picture: boolean, limit: number) =>
    found
      .filter((entry) => entry.picture === picture)
      .map(({ path }) => path)
      .slice(0, limit);
  return { pictures: paths(true, limits.pictures), documents: paths(false, limits.documents) };
}

/** The form that the window turns into a gallery: numbered pictures, then documents. */
export function galleryText({ pictures, documents }: Findings): string {
  // Documents alone don't make a gallery.
  if (pictures.length === 0) return 'There are no pictures in this folder.';
  return [...pictures.map((path, index) => `${index + 1}. ${path}`), ...documents.map((path) => `- ${path}`)].join('\n');
}
