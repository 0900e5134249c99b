/** Small pictures of local images, drawings and videos, made one at a time. */

import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { DRAWINGS, endsIn, mediaTypeOf, PICTURES, VIDEOS } from '@agent-vantle/contract/file-kinds';
import type { Orphans } from '../orphans';
import { HEIGHT, type Shrink, WIDTH } from './picture-page';
import { THIS_FILE_ONLY } from './videos';

const MAX_IMAGE_BYTES = 64 * 1024 * 1024;
const MAX_FRAME_BYTES = 2 * 1024 * 1024;
const FRAME_MS = 15_000;
const KEPT = 100;

const IMAGE = endsIn(PICTURES, DRAWINGS);
const VIDEO = endsIn(VIDEOS);

export interface ThumbnailParts {
  shrink: Shrink;
  ffmpeg: () => string | null;
  orphans: Pick<Orphans, 'adopt'>;
}

export type Thumbnail = ReturnType<typeof createThumbnails>;

export function createThumbnails({ shrink, ffmpeg, orphans }: ThumbnailParts) {
  const known = new Map<string, Promise<string | null>>();
  // The tail of the line of work: each new picture is chained to the one before, so large files
  // are not read and decoded side by side.
  let queue: Promise<unknown> = Promise.resolve();

  const ofImage = async (path: string) => shrink(`data:${mediaTypeOf(path)};base64,${await readFile(path, 'base64')}`);

  const frameAt = (program: string, path: string, start: string[]) =>
    new Promise<string | null>((resolve) => {
      // ffmpeg applies options to the file that follows them, so the limits and the start time
      // must stand before -i.
      const args = ['-nostdin', '-hide_banner', '-loglevel', 'error', ...THIS_FILE_ONLY, ...start, '-i', path, '-frames:v', '1'];
      args.push('-vf', `scale=${WIDTH}:${HEIGHT}:force_original_aspect_ratio=decrease`, '-f', 'image2pipe', '-vcodec', 'mjpeg', 'pipe:1');
      const options = { windowsHide: true, timeout: FRAME_MS, maxBuffer: MAX_FRAME_BYTES, encoding: 'buffer' } as const;
      // A timeout or too much output arrives here as an error. Empty output without an error is
      // what a start beyond the video's end gives.
      const child = execFile(program, args, options, (error, output) =>
        resolve(error || output.length === 0 ? null : `data:image/jpeg;base64,${output.toString('base64')}`),
      );
      orphans.adopt(child, 'thumbnail');
    });

  // A clip shorter than a second has no frame at the first start time, so null leads to a second
  // try from the beginning. Each try has its own 15 seconds, so one video can hold up the queue
  // for about 30.
  async function ofVideo(path: string): Promise<string | null> {
    const program = ffmpeg();
    if (!program || !existsSync(program)) return null;
    // A second in, most videos show more than a black frame.
    return (await frameAt(program, path, ['-ss', '1'])) ?? frameAt(program, path, []);
  }

  async function thumbnail(path: string): Promise<string | null> {
    // Asking for a network path would tell its host who is signed in here.
    if (!isAbsolute(path) || /^(?:\\\\|\/\/)/.test(path) || !(IMAGE.test(path) || VIDEO.test(path))) return null;
    const stats = await stat(path).catch(() => null);
    if (!stats?.isFile() || (IMAGE.test(path) && stats.size > MAX_IMAGE_BYTES)) return null;
    // Size and time are part of the key, so a changed file gets a new picture.
    const key = [path, stats.size, stats.mtimeMs].join(':');
    // There is no await from here to known.set, so two callers with the same key can't both start
    // the work; the second gets the first one's promise.
    const made = known.get(key);
    if (made) return made;
    // The catch must come before this becomes the queue: after a rejected promise, the work
    // chained to it would not run.
    const picture = queue.then(() => (IMAGE.test(path) ? ofImage(path) : ofVideo(path))).catch(() => null);
    queue = picture;
    known.set(key, picture);
    // A Map lists keys in the order they were added, so the oldest entry goes, however often it
    // was asked for.
    if (known.size > KEPT) known.delete(known.keys().next().value as string);
    // Another look may find more than this one did.
    if ((await picture) === null) known.delete(key);
    return picture;
  }

  return thumbnail;
}
