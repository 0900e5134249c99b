/** Where the edited copy of a document goes: what the tools do and what the person is asked about is one thing. */
import { basename, dirname, extname, join } from 'node:path';

const ATTACHED = /^.*[\\/]attachments[\\/][\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}[\\/](?:original-)?(?=[^\\/]+$)/;

/** With the names that attached files had on the person's side, in place of where the application keeps them. */
export const withoutStore = (path: string): string => path.replace(ATTACHED, '');

/** Beside the original, or under its own name in the folder that an attached one is edited for. */
export function editedCopy(original: string, folder: string | undefined, exists: (path: string) => boolean): string {
  const extension = extname(original);
  const name = basename(original, extension);
  const stem = folder === undefined ? join(dirname(original), `${name}-edited`) : join(folder, name.replace(/^original-/, ''));
  let free = `${stem}${extension}`;
  for (let count = 2; exists(free); count++) free = `${stem}-${count}${extension}`;
  return free;
}
