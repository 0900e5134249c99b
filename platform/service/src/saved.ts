/** The service's data files: each is replaced as a whole, and only its owner may read it. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { putInPlaceSync } from '@agent-vantle/system/files';

export function saveJson(file: string, value: unknown): void {
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(`${file}.tmp`, JSON.stringify(value), { mode: 0o600 });
  putInPlaceSync(`${file}.tmp`, file);
}
