/** The two files in which the account's tools are remembered. Each is read and written as a whole. */
import { lstatSync, readFileSync, type Stats } from 'node:fs';
import { join } from 'node:path';
import { writeAtomic } from '../../base/atomic-file';
import { decodeText } from './bundle';

const MAX_BYTES = 16 * 1024 * 1024;

export interface CatalogState {
  /** Undefined while there is no file. */
  readState(): unknown;
  writeState(document: unknown): void;
}

export function createCatalogState(home: string, name: 'catalog-sync.json' | 'catalog-owned.json' = 'catalog-sync.json'): CatalogState {
  const file = join(home, name);
  let written = '';

  return {
    readState() {
      let status: Stats;
      try {
        status = lstatSync(file);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
        throw error;
      }
      try {
        if (status.isFile() && status.nlink === 1 && status.size <= MAX_BYTES) return JSON.parse(decodeText(readFileSync(file)));
      } catch {
        // Said below.
      }
      throw new Error('Catalog state requires recovery');
    },

    writeState(document) {
      const text = JSON.stringify(document);
      // Most rounds change nothing.
      if (text === written) return;
      if (Buffer.byteLength(text) > MAX_BYTES) throw new Error('Catalog state too large');
      writeAtomic(file, text);
      written = text;
    },
  };
}
