/** Files that the viewer sends: written as they come, kept only when they are whole. */
import { randomBytes } from 'node:crypto';
import { rmSync } from 'node:fs';
import { type FileHandle, mkdir, open } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { freePath, safeName } from './file-names';

export const MAX_FILE_BYTES = 2 ** 31;
const MOST_OPEN = 4;
const FOLDER = 'Agent Vantle remote';

interface Receive {
  file: string;
  size: number;
  got: number;
  handle: FileHandle | null;
}

export function createReceivedFiles(downloadsDir: string) {
  const receives = new Map<string, Receive>();

  /** At once, as the application may be about to end. */
  function remove({ file, handle }: Receive): void {
    // Without a handle the file is not ours, or not there yet.
    if (handle) rmSync(file, { force: true });
    // A write that is under way fails or ends with it.
    void handle?.close().catch(() => {});
  }
  function drop(id: string): null {
    const receive = receives.get(id);
    receives.delete(id);
    if (receive) remove(receive);
    return null;
  }

  async function write(handle: FileHandle, data: Uint8Array, position: number): Promise<void> {
    for (let done = 0; done < data.length; ) done += (await handle.write(data, done, data.length - done, position + done)).bytesWritten;
  }

  return {
    async open(name: unknown, given: unknown): Promise<{ id: string; name: string } | null> {
      const size = Number(given);
      if (!(size >= 0 && size <= MAX_FILE_BYTES) || receives.size >= MOST_OPEN) return null;
      const id = randomBytes(6).toString('base64url');
      const folder = join(downloadsDir, FOLDER);
      const receive: Receive = { file: '', size, got: 0, handle: null };
      receives.set(id, receive);
      try {
        await mkdir(folder, { recursive: true });
        receive.file = freePath(folder, safeName(name));
        receive.handle = await open(receive.file, 'wx');
      } catch {
        return drop(id);
      }
      if (receives.has(id)) return { id, name: basename(receive.file) };
      // Everything was let go meanwhile.
      remove(receive);
      return null;
    },
    async chunk(id: string, data: unknown): Promise<true | null> {
      const receive = receives.get(id);
      if (!receive?.handle || !(data instanceof Uint8Array)) return null;
      const position = receive.got;
      if (position + data.length > receive.size) return drop(id);
      receive.got += data.length;
      try {
        await write(receive.handle, data, position);
      } catch {
        return drop(id);
      }
      return receives.has(id) ? true : null;
    },
    async close(id: string): Promise<{ saved: string } | null> {
      const receive = receives.get(id);
      if (!receive?.handle || receive.got !== receive.size) return drop(id);
      receives.delete(id);
      try {
        await receive.handle.close();
      } catch {
        remove(receive);
        return null;
      }
      return { saved: receive.file };
    },
    abort: drop,
    stop(): void {
      for (const id of [...receives.keys()]) drop(id);
    },
  };
}
