/** Small pictures of local images and videos, made one at a time. */
import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import type { NativeImage } from 'electron';
import type { Orphans } from '../orphans';

const WIDTH = 480;
const HEIGHT = 270;
const MAX_IMAGE_BYTES = 64 * 1024 * 1024;
const MAX_FRAME_BYTES = 2 * 1024 * 1024;
const FRAME_MS = 15_000;
const KEPT = 100;

const IMAGE = /\.(?:png|jpe?g|gif|webp|bmp|ico|avif)$/i;
const VIDEO = /\.(?:mp4|webm|mov|m4v|ogv|mkv)$/i;

export interface ThumbnailParts {
  nativeImage: Pick<typeof import('electron').nativeImage, 'createFromPath' | 'createThumbnailFromPath'>;
  ffmpeg: () => string | null;
  orphans: Pick<Orphans, 'adopt'>;
}

export type Thumbnail = ReturnType<typeof createThumbnails>;

export function createThumbnails({ nativeImage, ffmpeg, orphans }: ThumbnailParts) {
  const known = new Map<string, Promise<string | null>>();
  let queue: Promise<unknown> = Promise.resolve();

  async function ofImage(path: string): Promise<string | null> {
    const picture = nativeImage.createFromPath(path);
    if (!picture.isEmpty()) {
      const { width, height } = picture.getSize();
      const scale = Math.min(1, WIDTH / width, HEIGHT / height);
      const size = { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
      return (scale < 1 ? picture.resize({ ...size, quality: 'good' }) : picture).toDataURL();
    }
    // The system may read kinds that the shell can't; not every system has such a service.
    const drawn: NativeImage | undefined = await nativeImage.createThumbnailFromPath?.(path, { width: WIDTH, height: HEIGHT });
    return drawn && !drawn.isEmpty() ? drawn.toDataURL() : null;
  }

  const frameAt = (program: string, path: string, start: string[]) =>
    new Promise<string | null>((resolve) => {
      const args = ['-nostdin', '-hide_banner', '-loglevel', 'error', '-protocol_whitelist', 'file,pipe', ...start, '-i', path, '-frames:v', '1'];
      args.push('-vf', `scale=${WIDTH}:${HEIGHT}:force_original_aspect_ratio=decrease`, '-f', 'image2pipe', '-vcodec', 'mjpeg', 'pipe:1');
      const options = { windowsHide: true, timeout: FRAME_MS, maxBuffer: MAX_FRAME_BYTES, encoding: 'buffer' } as const;
      const child = execFile(program, args, options, (error, output) =>
        resolve(error || output.length === 0 ? null : `data:image/jpeg;base64,${output.toString('base64')}`),
      );
      orphans.adopt(child, 'thumbnail');
    });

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
    const key = [path, stats.size, stats.mtimeMs].join(':');
    const made = known.get(key);
    if (made) return made;
    const picture = queue.then(() => (IMAGE.test(path) ? ofImage(path) : ofVideo(path))).catch(() => null);
    queue = picture;
    known.set(key, picture);
    if (known.size > KEPT) known.delete(known.keys().next().value as string);
    // Another look may find more than this one did.
    if ((await picture) === null) known.delete(key);
    return picture;
  }

  return thumbnail;
}
