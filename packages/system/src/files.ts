/** Replacing files that others use, too. Windows lets nobody replace one that some program holds open, and virus scanners hold new ones for a moment. */
import { once } from 'node:events';
import { createWriteStream, existsSync, renameSync, statSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';

const PATIENCE = 1000;
const PAUSE = 50;

const isHeld = (error: unknown) => process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '');

const heldError = (path: string | Buffer, cause: unknown) =>
  Object.assign(
    new Error(`Another program holds "${basename(String(path))}", perhaps an editor or a virus scanner. Close it there, then try again.`, { cause }),
    {
      code: (cause as NodeJS.ErrnoException).code,
    },
  );

/** Every save of a file makes another one. */
export function versionOf(path: string): string {
  const found = statSync(path, { bigint: true, throwIfNoEntry: false });
  return found ? `${found.size} ${found.mtimeNs}` : 'gone';
}

/** Why a document that is open in an office program can't be written; null for all others. */
export function openInOffice(path: string): string | null {
  const name = basename(path);
  // Such programs lay a file beside each; the first letters of the document's name may be left out there.
  const marks = [`.~lock.${name}#`, ...[0, 1, 2].map((left) => `~$${name.slice(left)}`)];
  const mark = marks.find((each) => existsSync(join(dirname(path), each)));
  if (!mark) return null;
  return `${name} is open in an office program. It has to be closed there first; or take another name. If the person has it open nowhere, a crash left "${mark}" beside it: delete that.`;
}

/** Renames, over a file of that name if there is one. `shown`: the name that the person knows. `check` may refuse at the last moment. */
export async function putInPlace(from: string | Buffer, to: string | Buffer, shown = to, check = () => {}): Promise<void> {
  for (const until = Date.now() + PATIENCE; ; await sleep(PAUSE)) {
    check();
    try {
      return await rename(from, to);
    } catch (error) {
      if (!isHeld(error)) throw error;
      if (Date.now() > until) throw heldError(shown, error);
    }
  }
}

export function putInPlaceSync(from: string, to: string, check = () => {}): void {
  for (const until = Date.now() + PATIENCE; ; Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE)) {
    check();
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      if (!isHeld(error)) throw error;
      if (Date.now() > until) throw heldError(to, error);
    }
  }
}

/** Writes a stream into a new file. However that ends, the file is closed by then: Windows removes none that is open. */
export async function fillFile(path: string, source: NodeJS.ReadableStream, options?: { flags?: string; mode?: number }): Promise<void> {
  const file = createWriteStream(path, options);
  try {
    await pipeline(source, file);
  } finally {
    if (!file.closed) await once(file, 'close');
  }
}
