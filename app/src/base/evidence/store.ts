/** The evidence of each chat on disk, where the tool servers, which are processes of their own, can read it. */

import { readdirSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { listOf, record, text } from '@agent-vantle/contract/reading';
import { writeAtomic } from '../atomic-file';
import { sha256 } from '../digest';
import type { EvidenceClaim, Opened } from './claims';

export interface Evidence {
  /** The pages that were opened in the conversation; where one led elsewhere, that address stands behind it. */
  pages: string[];
  ledger: EvidenceClaim[];
}

export const evidenceFolder = (home: string): string => join(home, 'engine', 'evidence');

const readPages = listOf((page) => text(page));

/** Servers know the folder they work in; the chat is named only by an engine that tells it. */
const folderMark = (folder: string) => sha256(realpathSync(folder)).slice(0, 16);
export const evidenceFile = (store: string, folder: string, chat: string): string => join(store, `${folderMark(folder)}.${chat}.json`);

export function readEvidence(file: string): Evidence {
  try {
    const { pages, ledger, helps } = record(JSON.parse(readFileSync(file, 'utf8')));
    if (typeof helps === 'string') return readEvidence(join(dirname(file), basename(helps)));
    return { pages: readPages(pages), ledger: Array.isArray(ledger) ? (ledger as EvidenceClaim[]) : [] };
  } catch {
    return { pages: [], ledger: [] };
  }
}

/** A helper works with the evidence of the chat that it works for; its tool servers know only its own name. */
export const shareEvidence = (helper: string, chat: string): void => writeAtomic(helper, JSON.stringify({ helps: basename(chat) }));

/** The evidence of the chat, or of the one that last gathered some in the folder. */
export function findEvidence(store: string, folder: string, chat?: string): Evidence {
  if (chat) return readEvidence(evidenceFile(store, folder, chat));
  try {
    const files = readdirSync(store).filter((name) => name.startsWith(`${folderMark(folder)}.`));
    const [latest] = files.map((name) => ({ file: join(store, name), at: statSync(join(store, name)).mtimeMs })).sort((a, b) => b.at - a.at);
    return latest ? readEvidence(latest.file) : { pages: [], ledger: [] };
  } catch {
    return { pages: [], ledger: [] };
  }
}

export function forgetEvidence(store: string, chat: string): void {
  try {
    for (const name of readdirSync(store)) if (name.endsWith(`.${chat}.json`)) rmSync(join(store, name), { force: true });
  } catch {
    // Nothing was ever kept.
  }
}

const plain = (url: string) => {
  if (!URL.canParse(url)) return url;
  const { hostname, pathname, search } = new URL(url);
  return `${hostname.replace(/^www\./, '')}${pathname.replace(/\/$/, '')}${search}`;
};

export const pageEntry = (given: string, led = given): string => [given.replace(/\s/g, '%20'), ...(plain(led) === plain(given) ? [] : [led])].join(' ');

/** An address is the same page with and without "www", a final slash or a mark within it. */
export function openedIn(pages: string[]): Opened {
  const known = new Map(pages.flatMap((page) => page.split(' ', 2).map((address) => [plain(address), page.split(' ')[1]] as const)));
  return (url) => (known.has(plain(url)) ? (known.get(plain(url)) ?? url) : null);
}
