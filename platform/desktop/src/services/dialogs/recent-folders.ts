// The folders that were chosen last, for the next time a person looks for one.
import { readFileSync, renameSync, writeFileSync } from 'node:fs';

const KEPT = 6;

export function createRecentFolders(file: () => string) {
  function read(): string[] {
    try {
      const list = JSON.parse(readFileSync(file(), 'utf8'));
      return Array.isArray(list) ? list.filter((path) => typeof path === 'string') : [];
    } catch {
      // Nothing was chosen yet, or the list is damaged; either way a new one begins.
      return [];
    }
  }

  return {
    read,
    add(folder: string): void {
      const list = [folder, ...read().filter((path) => path !== folder)].slice(0, KEPT);
      try {
        writeFileSync(`${file()}.new`, JSON.stringify(list), { mode: 0o600 });
        renameSync(`${file()}.new`, file());
      } catch (error) {
        console.error(`[desktop] the recent folders were not kept: ${(error as Error).message}`);
      }
    },
  };
}
