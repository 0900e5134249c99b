/** Files that come with a prompt: what the model gets to see of each. */
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { forModel, pictureType } from './pictures';
import { Refusal } from './refusal';
import type { KeptFile } from './store/records';

const IMAGES: Record<string, string> = { '.png': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.gif': 'image/gif', '.webp': 'image/webp' };
const VIDEOS: Record<string, string> = { '.mp4': 'video/mp4', '.mov': 'video/quicktime', '.webm': 'video/webm' };
const OTHERS: Record<string, string> = {
  '.pdf': 'application/pdf',
  '.md': 'text/markdown',
  '.csv': 'text/csv',
  '.json': 'application/json',
  '.html': 'text/html',
  '.svg': 'image/svg+xml',
  '.zip': 'application/zip',
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  '.pptx': 'application/vnd.openxmlformats-officedocument.presentationml.presentation',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
};

const IMAGE_LIMIT = 30 * 1024 * 1024;
/** Longer texts are opened by path, piece by piece, instead of filling the conversation. */
const INLINE_TEXT = 100_000;

/** The word "attachment" is what the application recognises a refused file by. */
const refuse = (name: string, why: string) => new Refusal(422, `The attachment "${name}" ${why}.`, 'attachment');

function isText(bytes: Buffer): boolean {
  if (bytes.subarray(0, 8192).includes(0)) return false;
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    return true;
  } catch {
    return false;
  }
}

async function load(uri: string, name: string): Promise<{ bytes: Buffer | null; path?: string; mime?: string }> {
  const data = /^data:([^;,]*)[^,]*?(;base64)?,/.exec(uri);
  if (data) {
    const rest = uri.slice(data[0].length);
    try {
      return { bytes: data[2] ? Buffer.from(rest, 'base64') : Buffer.from(decodeURIComponent(rest)), mime: data[1] || undefined };
    } catch {
      throw refuse(name, 'could not be read');
    }
  }
  if (!uri.startsWith('file://')) throw refuse(name, 'has an address that cannot be opened');
  // The path stands there as it is, not percent-encoded: "a#b 50%.png" is a name like any other.
  const raw = uri.slice('file://'.length);
  const path = /^\/[A-Za-z]:\//.test(raw) ? raw.slice(1) : raw;
  try {
    const info = await stat(path);
    if (!info.isFile()) throw new Error('not a file');
    return { bytes: info.size <= IMAGE_LIMIT ? await readFile(path) : null, path };
  } catch {
    throw refuse(name, 'could not be read');
  }
}

/** Reads a prompt's file once, when it is accepted: the person may change or delete it later. */
export async function readAttachment(file: { uri: string; name?: string }, keep: (bytes: Buffer) => string): Promise<KeptFile> {
  const name = file.name || (file.uri.startsWith('data:') ? 'file' : basename(file.uri)) || 'file';
  const { bytes, path, mime } = await load(file.uri, name);
  const extension = extname(path ?? name).toLowerCase();
  if (IMAGES[extension] || (mime && Object.values(IMAGES).includes(mime))) {
    if (!bytes) throw refuse(name, 'is too large for a picture');
    const type = pictureType(bytes);
    if (!type) throw refuse(name, 'is not a picture that can be read');
    const picture = await forModel(bytes, type);
    return { name, mime: picture.mime, path, copy: keep(picture.bytes) };
  }
  const known = VIDEOS[extension] ?? OTHERS[extension] ?? mime;
  if (bytes && VIDEOS[extension]) return { name, mime: VIDEOS[extension]!, path, copy: keep(bytes) };
  if (bytes && bytes.length <= INLINE_TEXT && isText(bytes)) return { name, mime: known ?? 'text/plain', path, copy: keep(bytes) };
  if (!path) throw refuse(name, 'has a form that cannot be read');
  return { name, mime: known ?? 'application/octet-stream', path };
}
