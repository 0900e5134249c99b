import { closeSync, existsSync, fstatSync, fsyncSync, mkdirSync, openSync, readFileSync, readSync, rmSync, writeFileSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord } from '@agent-vantle/contract/reading';
import { putInPlaceSync } from '@agent-vantle/system/files';

/** A file of JSON lines that only grows. A process may be killed at any byte: only the line being written is lost. */
export interface Journal<T> {
  read(): T[];
  append(entries: readonly T[]): void;
  /** Puts a shorter history in the place of the present one, all or nothing. */
  rewrite(entries: T[]): void;
  /** The same, when there is room for it: the long one serves as well. */
  tidy(entries: T[]): void;
  remove(): void;
}

const lines = (entries: readonly unknown[]) => entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');

/** Every entry is a record, and what it puts in has a name: "null" and the like are damage. */
function isEntry(value: unknown): boolean {
  return isRecord(value) && (!('put' in value) || (isRecord(value.put) && typeof value.put.id === 'string'));
}

export function createJournal<T>(file: string): Journal<T> {
  /** The file may end in half a line, left by a kill or a full disk: the next entry must start on a new one. */
  let torn: boolean | null = null;

  function open(): number {
    try {
      return openSync(file, 'a+', 0o600);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
      mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
      return openSync(file, 'a+', 0o600);
    }
  }

  function endsInHalfLine(target: number): boolean {
    const { size } = fstatSync(target);
    const last = Buffer.alloc(1);
    return size > 0 && readSync(target, last, 0, 1, size - 1) === 1 && last[0] !== 0x0a;
  }

  function rewrite(entries: T[]): void {
    const next = `${file}.next`;
    try {
      const target = openSync(next, 'w', 0o600);
      try {
        writeFileSync(target, lines(entries));
        // Else a power cut may leave the new name without its contents.
        fsyncSync(target);
      } finally {
        closeSync(target);
      }
      putInPlaceSync(next, file);
    } catch (error) {
      // What was written of it takes the room that is missing.
      writeFileSync(next, '');
      throw error;
    }
    torn = false;
  }

  return {
    rewrite,
    tidy(entries) {
      try {
        rewrite(entries);
      } catch {
        // A full disk: reading goes on from what there is.
      }
    },
    read() {
      if (!existsSync(file)) return [];
      const entries: T[] = [];
      // Line by line: a long chat with many pictures is more than one text can hold.
      const bytes = readFileSync(file);
      for (let from = 0, end = 0; from < bytes.length; from = end + 1) {
        end = bytes.indexOf(0x0a, from);
        if (end < 0) end = bytes.length;
        const line = bytes.toString('utf8', from, end);
        if (!line) continue;
        try {
          const entry = JSON.parse(line);
          if (isEntry(entry)) entries.push(entry);
        } catch {
          // Half a line, or one damaged on disk: it must not take the rest of the chat with it.
        }
      }
      return entries;
    },
    append(entries) {
      const target = open();
      try {
        torn ??= endsInHalfLine(target);
        const bytes = Buffer.from((torn ? '\n' : '') + lines(entries));
        torn = true;
        for (let written = 0; written < bytes.length; ) written += writeSync(target, bytes, written);
        torn = false;
      } finally {
        closeSync(target);
      }
    },
    remove() {
      for (const each of [file, `${file}.next`]) rmSync(each, { force: true });
      torn = null;
    },
  };
}
