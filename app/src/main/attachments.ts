/** Keeps a private copy of a file that has no path the agent could read, such as a pasted picture. */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { messageOf } from './requests';

const MAX_BYTES = 20 * 1024 * 1024;
const MAX_RUNNING = 4;
/** Kept as they are, also when they are empty. */
const COPY_ONLY = new Set('.xlsx .xlsm .xls .ods .csv .tsv .pptx .zip .png .jpg .jpeg .gif .webp'.split(' '));
const DOCUMENTS = new Set('.md .markdown .txt .json .html .htm .pdf .docx .doc'.split(' '));

/** A long name is shortened before its extension, to what a file system takes: it counts bytes, and most scripts need two or three for a letter. */
function fitting(name: string): string {
  const extension = extname(name).slice(0, 20);
  const stem = [...name.slice(0, name.length - extension.length)].slice(0, 160 - extension.length);
  while (Buffer.byteLength(stem.join('') + extension) > 240) stem.pop();
  return stem.join('') + extension;
}

interface Attachment {
  name: string;
  bytes: Uint8Array;
}

export function createAttachments({ home }: { home: string }) {
  let running = 0;

  async function store({ name: given, bytes }: Attachment): Promise<{ name: string; path: string; original: string; bytes: number }> {
    if (bytes.length > MAX_BYTES) throw new Error('Attach a document no larger than 20 MiB.');
    const name = fitting((given.split(/[\\/]/).pop() ?? '').replace(/[\u0000-\u001f\u007f"\\/]/g, '_'));
    const extension = extname(name).toLowerCase();
    if (!COPY_ONLY.has(extension) && !DOCUMENTS.has(extension)) throw new Error('Use PDF, DOC, DOCX, Markdown, text, CSV, JSON or HTML.');
    if (!COPY_ONLY.has(extension) && bytes.length === 0) throw new Error('Documents must be nonempty and no larger than 20 MiB.');
    const folder = join(home, 'attachments', randomUUID());
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const path = join(folder, name);
    await writeFile(path, bytes, { mode: 0o600 });
    return { name, path, original: path, bytes: bytes.length };
  }

  return async function prepare(value: Attachment): Promise<{ path?: string; error?: string }> {
    if (running >= MAX_RUNNING) return { error: 'Wait for the current attachments to finish.' };
    running += 1;
    try {
      return await store(value);
    } catch (error) {
      return { error: messageOf(error) || 'The document could not be attached.' };
    } finally {
      running -= 1;
    }
  };
}
