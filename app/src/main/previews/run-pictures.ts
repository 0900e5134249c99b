/** What a running command is making: its output file, or the newest picture beside it. */

import { existsSync, readdirSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import type { RunPicture } from '@agent-vantle/contract';
import { endsIn, PICTURES, VIDEOS } from '@agent-vantle/contract/file-kinds';

const PICTURE = endsIn(PICTURES);
const MEDIA = endsIn(PICTURES, VIDEOS);
const OUTPUT_FLAGS = new Set(['-o', '--output', '--out', '--output-file', '--outfile']);
const INPUT_FLAGS = new Set(['-i', '--input', '--props']);
const MAX_NAMES = 2000;
const MAX_KEPT = 50;

/**
 * Quotes hold a word together and are then dropped: -o "my pic.png" gives the two words -o and my
 * pic.png.
 */
const words = (command: string): string[] =>
  Array.from(command.matchAll(/"((?:\\.|[^"\\])*)"|'([^']*)'|(\S+)/g), ([, double, single, bare]) => double ?? single ?? bare ?? '');

/**
 * A file after an output flag beats other media words; otherwise the last one wins. In "ffmpeg -i
 * in.mp4 out.mp4" the first name follows an input flag and is skipped, so out.mp4 is the target.
 * Null means that cwd is relative or that no media word qualified.
 */
export function outputTarget(command: string, cwd: string): string | null {
  if (!isAbsolute(cwd)) return null;
  const [, double, single, bare] = /^\s*cd\s+(?:"([^"]+)"|'([^']+)'|([^\s&;]+))\s*&&/.exec(command) ?? [];
  const folder = double ?? single ?? bare;
  const home = (path: string) => path.replace(/^~(?=[\\/])/, homedir());
  let named: string | undefined;
  let last: string | undefined;
  let before = '';
  for (const word of words(command)) {
    if (MEDIA.test(word)) {
      if (OUTPUT_FLAGS.has(before)) named = word;
      else if (!word.startsWith('-') && !INPUT_FLAGS.has(before) && !/^https?:\/\//i.test(word)) last = word;
    }
    before = word;
  }
  const target = named ?? last;
  // With cwd /work, "cd out && draw a.png" gives /work/out/a.png. An absolute target ignores both
  // folders.
  return target ? resolve(folder ? resolve(cwd, home(folder)) : cwd, home(target)) : null;
}

function newestPicture(folder: string, since: number): string | null {
  let found: { path: string; at: number } | null = null;
  try {
    for (const name of readdirSync(folder).slice(0, MAX_NAMES)) {
      if (!PICTURE.test(name)) continue;
      const path = join(folder, name);
      const stats = statSync(path, { throwIfNoEntry: false });
      // A file stamped up to one millisecond before since still counts, and on equal times the
      // later name wins.
      if (stats?.isFile() && stats.mtimeMs >= since - 1 && stats.mtimeMs >= (found?.at ?? 0)) found = { path, at: stats.mtimeMs };
    }
  } catch {
    // The command may not have made its folder yet.
  }
  return found?.path ?? null;
}

export async function commandThumbnail(
  { command, cwd, since = 0 }: { command: string; cwd: string; since?: number },
  thumbnail: (path: string) => Promise<string | null>,
): Promise<RunPicture | null> {
  const target = outputTarget(command, cwd);
  if (!target) return null;
  const picture = async (file: string | null) => {
    const dataUrl = file && (await thumbnail(file));
    return dataUrl ? { dataUrl, file } : null;
  };
  // "frame_%04d.png" names a whole row of files.
  const direct = !target.includes('%') && existsSync(target) ? await picture(target) : null;
  // The folder is searched also when the target exists but gives no thumbnail. Only this search
  // looks at since; a direct picture may be older.
  return direct ?? picture(newestPicture(dirname(target), since));
}

/** Answers the same question for a while with the same answer. */
export function throttle<T>(ms: number, now = Date.now) {
  const made = new Map<string, { at: number; answer: Promise<T | null> }>();
  return (key: string, make: () => Promise<T | null> | T | null): Promise<T | null> => {
    const last = made.get(key);
    // The promise itself is kept, so callers share work that is still running. A null after a
    // failure is repeated for ms too.
    if (last && now() - last.at < ms) return last.answer;
    // Starting from a resolved promise turns a make that throws at once into null as well.
    const answer = Promise.resolve()
      .then(make)
      .catch(() => null);
    made.set(key, { at: now(), answer });
    if (made.size > MAX_KEPT) made.delete(made.keys().next().value as string);
    return answer;
  };
}
