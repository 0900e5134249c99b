/** What the window shows of a chat's file without opening another program. */

import { closeSync, openSync, readFileSync, readSync, statSync } from 'node:fs';
import type { PreviewPayload } from '@agent-vantle/contract';
import { endsIn, kindOfFile, VIDEOS } from '@agent-vantle/contract/file-kinds';

const MAX_PREVIEW_BYTES = 2 * 1024 * 1024;
const MAX_IMAGE_BYTES = 12 * 1024 * 1024;

export const VIDEO = endsIn(VIDEOS);

/**
 * Reads at most the preview limit, however large the file is. The result is cut to the bytes
 * really read, or a short file would end in zeros and pass for binary.
 */
function head(path: string): Buffer {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(MAX_PREVIEW_BYTES);
    return bytes.subarray(0, readSync(file, bytes, 0, bytes.length, 0));
  } finally {
    closeSync(file);
  }
}

/** What a file shows by itself when it has been written, also under the same name. */
export function versionOf(path: string): string {
  // The inode number tells a replaced file from the old one even if time and size agree.
  const { mtimeMs, size, ino } = statSync(path);
  return [mtimeMs, size, ino].map((part) => part.toString(36)).join('-');
}

export function previewFile(path: string, mediaUrl: (file: string) => string): PreviewPayload {
  const stats = statSync(path);
  if (!stats.isFile()) throw new Error('That is not a file.');
  const about = { path, size: stats.size };
  const { view, type: mime = '' } = kindOfFile(path);
  if (view === 'video') return { ...about, kind: 'video', url: mediaUrl(path) };
  if (view === 'sound') return { ...about, kind: 'sound', url: mediaUrl(path) };
  if (view === 'picture' || view === 'drawing') {
    // Checked before reading, since a picture is loaded whole and grows by a third as base64.
    if (stats.size > MAX_IMAGE_BYTES) return { ...about, kind: 'too-large' };
    return { ...about, kind: 'image', mime, dataUrl: `data:${mime};base64,${readFileSync(path).toString('base64')}` };
  }
  const bytes = head(path);
  const truncated = stats.size > MAX_PREVIEW_BYTES;
  // Pages are returned before the test for zero bytes, so a page counts as web whatever it holds.
  // For other files one zero byte in the part read means binary.
  if (view === 'page') return { ...about, kind: 'web', text: bytes.toString('utf8'), truncated };
  if (bytes.includes(0)) return { ...about, kind: 'binary' };
  return { ...about, kind: 'text', text: bytes.toString('utf8'), truncated };
}
