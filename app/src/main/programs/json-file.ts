/** Small JSON documents that are read anew at each use and written whole. */
import { existsSync, readFileSync } from 'node:fs';
import { writeAtomic } from '../../base/atomic-file';

/** Nothing for a file that is missing or damaged: the caller has a value for both. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    return undefined;
  }
}

export const writeJson = (file: string, value: unknown): void =>
  writeAtomic(file, JSON.stringify(value, null, 2), { keepDamaged: existsSync(file) && readJson(file) === undefined });
