/** Files that come with a message: a copy in the chat's folder, and whether the agent gets them inline. */
import { constants } from 'node:fs';
import { copyFile, stat } from 'node:fs/promises';
import { basename, extname, isAbsolute, join } from 'node:path';
import { sha256OfFile } from '../../../base/digest';
import { insideFolder } from '../../../base/inside';
import { fillInto } from '../../../base/write-into';
import type { PromptInput } from './options';

const INLINE_LIMIT = 4 * 1024 * 1024;
const IMAGE = /\.(?:png|jpe?g|gif|webp)$/i;
const MOST_FILES = 20;
const MOST_NAMES = 1000;

export interface Attachment {
  uri: string;
  name: string;
  path: string;
  /** Where the person has it. */
  original: string;
}

const sizeOf = async (file: string): Promise<number | null> =>
  stat(file).then(
    ({ size }) => size,
    () => null,
  );

/** Puts the file where the agent may work with it; one placed before, or one that can't be copied, stays where it is. */
export async function placeAttachment(folder: string | null, file: string): Promise<string> {
  if (!folder || insideFolder(file, folder)) return file;
  const extension = extname(file);
  const stem = basename(file, extension);
  try {
    const size = await sizeOf(file);
    for (let count = 1; count < MOST_NAMES; count += 1) {
      const candidate = join(folder, count === 1 ? basename(file) : `${stem} (${count})${extension}`);
      const taken = await sizeOf(candidate);
      if (taken === null) {
        // Takes no time and no space where the disk can share what two files hold.
        await fillInto(folder, candidate, (draft) => copyFile(file, draft, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE), { fresh: true });
        return candidate;
      }
      if (taken === size && (await sha256OfFile(candidate)) === (await sha256OfFile(file))) return candidate;
    }
  } catch {
    // The agent can still read the original.
  }
  return file;
}

/** The engine takes everything after the scheme literally, so nothing is escaped. */
const fileUri = (path: string) => (process.platform === 'win32' ? `file:///${path.replaceAll('\\', '/')}` : `file://${path}`);

export async function prepareAttachments(files: PromptInput['files'], folder: string | null): Promise<Attachment[]> {
  const prepared: Attachment[] = [];
  for (const entry of (files ?? []).slice(0, MOST_FILES)) {
    const { path, name } = typeof entry === 'string' ? { path: entry, name: undefined } : entry;
    if (typeof path !== 'string' || !isAbsolute(path)) continue;
    // A text taken from a document stands for it under the document's name; the folder is no place for it.
    const isExtract = name !== undefined && extname(String(name)) !== extname(path);
    const placed = isExtract ? path : await placeAttachment(folder, path);
    prepared.push({ uri: fileUri(placed), name: name ? String(name).slice(0, 200) : basename(placed), path: placed, original: path });
  }
  return prepared;
}

/** A folder counts as large: the agent opens it by its path. */
export async function splitBySize(attachments: Attachment[]): Promise<{ inline: Attachment[]; large: Attachment[] }> {
  const split = { inline: [] as Attachment[], large: [] as Attachment[] };
  for (const entry of attachments) {
    const found = await stat(entry.path).catch(() => null);
    const large = found?.isDirectory() || (!IMAGE.test(entry.path) && (found?.size ?? 0) > INLINE_LIMIT);
    split[large ? 'large' : 'inline'].push(entry);
  }
  return split;
}

export function tooLargeNote(large: Attachment[]): string {
  if (!large.length) return '';
  const paths = large.map(({ path }) => path).join(', ');
  return `\n\n(Attached, too large to send inline, saved at: ${paths}. Open ${large.length > 1 ? 'them' : 'it'} with your tools.)`;
}
