/** Names of received files: whatever the other side calls them, they stay in their folder and replace nothing. */

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { freeName } from '../../base/free-name';

const LONGEST = 120;
/** What no name may hold on Windows, and marks that turn the direction of writing, which make one ending look like another. */
const UNFIT = /[\x00-\x1f<>:"|?*\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
/** Names that mean devices on Windows, with any ending. */
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(\..*)?$/i;

export function safeName(given: unknown): string {
  const last = String(given ?? '')
    .split(/[/\\]/)
    .at(-1)!;
  const name = last
    .replace(UNFIT, '_')
    .replace(/^[.\s]+|[.\s]+$/g, '')
    .slice(0, LONGEST)
    // The cut may have laid bare another dot or blank, which Windows drops.
    .replace(/[.\s]+$/, '');
  return !name || DEVICE.test(name) ? 'file' : name;
}

export const freePath = (folder: string, name: string, exists: (path: string) => boolean = existsSync): string =>
  join(
    folder,
    freeName(name, (candidate) => exists(join(folder, candidate))),
  );
