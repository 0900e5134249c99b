/** Reads parts of ZIP archives within limits: a small archive must not be able to fill the memory. */
import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl';

/** What one archive may unpack to, all parts together. */
const MOST_BYTES = 100 * 1024 * 1024;
const MOST_ENTRIES = 10_000;

export interface Archive {
  entries: Entry[];
  /** The whole part, or its beginning. */
  read(entry: Entry, first?: number): Promise<Buffer>;
}

export const isFolder = ({ fileName }: Entry): boolean => fileName.endsWith('/');

async function entriesOf(zip: ZipFile): Promise<Entry[]> {
  const entries: Entry[] = [];
  for await (const entry of zip.eachEntry()) {
    entries.push(entry);
    if (entries.length >= MOST_ENTRIES) break;
  }
  return entries;
}

export async function openArchive(bytes: Buffer): Promise<Archive> {
  const zip = await fromBufferPromise(bytes, { lazyEntries: true, autoClose: false });
  let unpacked = 0;
  return {
    entries: await entriesOf(zip),
    async read(entry, first = Number.POSITIVE_INFINITY) {
      const pieces: Buffer[] = [];
      let length = 0;
      for await (const piece of await zip.openReadStreamPromise(entry)) {
        pieces.push(piece as Buffer);
        length += (piece as Buffer).length;
        unpacked += (piece as Buffer).length;
        if (unpacked > MOST_BYTES) throw new Error('The archive holds too much to be measured.');
        if (length >= first) break;
      }
      return Buffer.concat(pieces);
    },
  };
}

/** A part as text, empty when it is missing. */
export async function textOf(archive: Archive, path: string): Promise<string> {
  const entry = archive.entries.find(({ fileName }) => fileName === path);
  return entry ? (await archive.read(entry)).toString('utf8') : '';
}
