/** What the docked preview shows of a file of this computer. */

import { readFile, stat } from 'node:fs/promises';
import { basename, dirname, extname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { RenderPayload } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import { escapeUTF8 } from 'entities';
import { marked } from 'marked';
import type { Documents } from '../../../documents/documents';
import { localReference } from '../chat-references';
import { classify } from './kinds';

/**
 * Applies to what is read into memory here and also to HTML pages, but not to the streamed kinds.
 * A file of exactly this size still passes.
 */
const MAX_BYTES = 12 * 1024 * 1024;
/** The page loads these by itself, piece by piece. */
const STREAMED = new Set(['image', 'video', 'audio', 'pdf']);

/** `html` is still to be handed to the web preview. */
export type Built = Omit<RenderPayload, 'kind'> & { kind: RenderPayload['kind'] | 'html' };

function paragraphs(text: string): string {
  const notice = '<p><em>Extracted text preview. Open in Word for the original layout.</em></p>';
  return (
    notice +
    text
      .split(/\n\s*\n/)
      .map((part) => `<p>${escapeUTF8(part).replace(/\r?\n/g, '<br>')}</p>`)
      .join('')
  );
}

/**
 * Each kind fills only the fields it needs. Whatever is left at the end goes to the documents' own
 * preview; a failure is thrown and becomes a message in `buildPayload`.
 */
async function contentOf(kind: string, path: string, documents: Documents): Promise<Partial<Built>> {
  if (kind === 'html' || STREAMED.has(kind)) return { url: pathToFileURL(path).href };
  if (kind === 'text') return { text: await readFile(path, 'utf8') };
  if (kind === 'markdown') {
    const html = await marked.parse(await readFile(path, 'utf8'), { gfm: true, breaks: false });
    // Without the slash at the end, relative links and pictures would resolve against the parent
    // folder.
    return { html, baseUrl: `${pathToFileURL(dirname(path)).href}/` };
  }
  if (kind === 'presentation') return documents.slides(await readFile(path)) as Promise<Partial<Built>>;
  // `.doc` shares the kind `docx`, so only the ending tells that it has to be shown as extracted
  // text.
  if (extname(path).toLowerCase() === '.doc') return { html: paragraphs(await documents.extract(basename(path), await readFile(path))) };
  const shown = await documents.preview(path);
  if (shown?.kind !== 'html') throw new Error('The document could not be read.');
  return { html: shown.html };
}

/**
 * Doesn't reject for a missing, oversized or unreadable file, but returns an `error` payload with
 * a sentence to show. Size and kind are settled before any content is read.
 */
export async function buildPayload(target: string, documents: Documents): Promise<Built> {
  // A target that `localReference` turns down is used as it stands, and a relative one counts from
  // the process's working folder.
  const path = resolve(localReference(target) ?? target);
  const about = { file: path, name: basename(path) };
  const stats = await stat(path).catch(() => null);
  if (!stats) return { ...about, kind: 'error', message: 'That file no longer exists.' };
  if (!stats.isFile()) return { ...about, kind: 'error', message: 'That path is not a file.' };
  const kind = classify(path) as Built['kind'];
  const { size } = stats;
  if (size > MAX_BYTES && !STREAMED.has(kind)) {
    return { ...about, size, kind: 'error', message: `Too large to preview (${Math.round(size / 1024 / 1024)} MB). Open it externally instead.` };
  }
  if (kind === 'unsupported') return { ...about, size, kind };
  try {
    // The content is spread last, so fields it brings along replace those set before it.
    return { ...about, size, kind, ...(await contentOf(kind, path, documents)) };
  } catch (error) {
    return { ...about, size, kind: 'error', message: `Could not read that file: ${messageOf(error)}` };
  }
}
