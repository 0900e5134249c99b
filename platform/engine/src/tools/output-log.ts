import { closeSync, openSync, readSync, rmSync, writeSync } from 'node:fs';

const IN_MEMORY = 64_000;
const KEPT_BYTES = 256 * 1024 * 1024;
const END = 15_000;

/** Everything a command printed, readable at any place while it grows. Positions count UTF-16 characters. */
export interface OutputLog {
  add(text: string): void;
  readonly size: number;
  /** What came after there was no more room: how much, and its end, which tells how the command did. */
  readonly lost: { size: number; end: string };
  read(cursor: number, limit: number): string;
  /** Moves the text into its file, if it isn't there yet, and names it; null when the disk refuses. */
  file(): string | null;
  close(keepFile: boolean): void;
}

export function createOutputLog(place: () => string): OutputLog {
  let memory = '';
  let size = 0;
  let bytes = 0;
  let full = false;
  let file: { path: string; handle: number } | null = null;
  // Where each piece of text begins, in characters and in bytes.
  const pieces: { at: number; byte: number }[] = [];

  const lost = { size: 0, end: '' };

  const lose = (text: string) => {
    full = true;
    lost.size += text.length;
    lost.end = (lost.end + text).slice(-END);
  };

  const append = (text: string) => {
    if (!text) return;
    const data = Buffer.from(text);
    if (full || bytes + data.length > KEPT_BYTES) return lose(text);
    try {
      for (let done = 0; done < data.length; ) done += writeSync(file!.handle, data, done, data.length - done, bytes + done);
    } catch {
      return lose(text); // no space left: what is there stays readable
    }
    pieces.push({ at: size, byte: bytes });
    size += text.length;
    bytes += data.length;
  };

  const toFile = () => {
    if (file || full) return;
    try {
      const path = place();
      file = { path, handle: openSync(path, 'w+', 0o600) };
    } catch {
      full = true;
      return;
    }
    const text = memory;
    memory = '';
    size = 0;
    append(text);
    if (full) {
      lost.size = 0;
      lost.end = '';
      closeSync(file.handle);
      rmSync(file.path, { force: true });
      file = null;
      memory = text;
      size = text.length;
    }
  };

  const pieceAt = (cursor: number) => {
    let low = 0;
    let high = pieces.length - 1;
    while (low < high) {
      const middle = Math.ceil((low + high) / 2);
      if (pieces[middle]!.at <= cursor) low = middle;
      else high = middle - 1;
    }
    return low;
  };

  return {
    add(text) {
      if (!file && memory.length + text.length > IN_MEMORY) toFile();
      if (file) append(text);
      else if (full) lose(text);
      else {
        memory += text;
        size = memory.length;
      }
    },
    lost,
    get size() {
      return size;
    },
    read(cursor, limit) {
      const from = Math.max(0, cursor);
      const to = Math.min(size, from + Math.max(0, limit));
      if (from >= to) return '';
      if (!file) return memory.slice(from, to);
      const first = pieces[pieceAt(from)]!;
      const end = pieces[pieceAt(to - 1) + 1]?.byte ?? bytes;
      const data = Buffer.alloc(end - first.byte);
      const got = readSync(file.handle, data, 0, data.length, first.byte);
      return data.toString('utf8', 0, got).slice(from - first.at, to - first.at);
    },
    file() {
      toFile();
      return file?.path ?? null;
    },
    close(keepFile) {
      if (!file) return;
      closeSync(file.handle);
      if (!keepFile) rmSync(file.path, { force: true });
      file = null;
      full = true;
      size = 0;
    },
  };
}
