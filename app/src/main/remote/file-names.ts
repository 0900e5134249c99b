/** Names of received files: whatever the other side calls them, they stay in their folder and replace nothing. */
import { existsSync } from 'node:fs';
import { join, parse } from 'node:path';

const LONGEST = 120;
const MOST_COPIES = 999;
/** Names that mean devices on Windows, with any ending. */
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(\..*)?$/i;

export function safeName(given: unknown): string {
  const last = String(given ?? '')
    .split(/[/\\]/)
    .at(-1)!;
  const name = last
    .replace(/[\x00-\x1f<>:"|?*]/g, '_')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .slice(0, LONGEST)
    // The cut may have laid bare another dot or blank, which Windows drops.
    .replace(/[.\s]+$/, '');
  return !name || DEVICE.test(name) ? 'file' : name;
}

export function freePath(folder: string, name: string, exists: (path: string) => boolean = existsSync): string {
  const { name: stem, ext } = parse(name);
  const numbered = (number: number) => join(folder, `${stem} (${number})${ext}`);
  if (!exists(join(folder, name))) return join(folder, name);
  for (let number = 2; number <= MOST_COPIES; number += 1) if (!exists(numbered(number))) return numbered(number);
  return join(folder, `${stem} ${Date.now()}${ext}`);
}
