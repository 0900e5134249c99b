/** An empty project folder for a test file, which the document tools take for theirs. */
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

export function testProject() {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'av-documents-')));
  process.env.AV_DOC_PROJECT = folder;
  const at = (...parts: string[]) => join(folder, ...parts);
  function put(path: string, data: string | Uint8Array = ''): string {
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), data);
    return at(path);
  }
  return { folder, at, put };
}
