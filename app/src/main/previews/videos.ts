/** Finds a file that the window's player can stream: the video itself, or a copy that is made once and kept. */

import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, open, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { putInPlace } from '@agent-vantle/system/files';
import { sha256 } from '../../base/digest';
import type { Orphans } from '../orphans';

const PROBE_MS = 30_000;
const CONVERT_MS = 20 * 60_000;
const MAX_OUTPUT = 8 * 1024 * 1024;
const KEPT = 20;

/** Said before a file is opened: a list of files that is called a video would have others opened, also those of another computer. */
export const THIS_FILE_ONLY = ['-protocol_whitelist', 'file,pipe', '-format_whitelist', 'mov,matroska,ogg,avi,asf,flv,mpeg,mpegts'];

/** Fits into full HD, upright or lying, never enlarged, with even sides. */
const SCALE =
  "scale=w='if(gte(iw,ih),min(1920,iw),min(1080,iw))':h='if(gte(iw,ih),min(1080,ih),min(1920,ih))':force_original_aspect_ratio=decrease:force_divisible_by=2";

interface Stream {
  codec_type?: string;
  codec_name?: string;
  pix_fmt?: string;
  width?: number;
  height?: number;
}

/** Whether an MP4 file's index comes before its data, so that it plays while it is still being read. */
async function faststart(path: string): Promise<boolean> {
  const file = await open(path, 'r').catch(() => null);
  if (!file) return false;
  try {
    const head = Buffer.alloc(16);
    for (let at = 0; ; ) {
      const { bytesRead } = await file.read(head, 0, 16, at);
      // Fewer than eight bytes hold no full header: the file ended with neither box found.
      if (bytesRead < 8) return false;
      const type = head.toString('latin1', 4, 8);
      if (type === 'moov' || type === 'mdat') return type === 'moov';
      const short = head.readUInt32BE(0);
      // A length of 1 means that the real one follows as 64 bits, which is why 16 bytes are read.
      // Lengths count the header too, so one below 8 can't be stepped over; a 0, meaning "up to
      // the end of the file", also stops here.
      const size = short === 1 ? Number(head.readBigUInt64BE(8)) : short;
      if (size < 8) return false;
      at += size;
    }
  } catch {
    // A damaged file is converted like one of another kind.
    return false;
  } finally {
    await file.close();
  }
}

async function browserReady(path: string, { streams = [] }: { streams?: Stream[] }): Promise<boolean> {
  const video = streams.find(({ codec_type }) => codec_type === 'video');
  const audio = streams.find(({ codec_type }) => codec_type === 'audio');
  if (!video || !/\.(?:mp4|m4v)$/i.test(path)) return false;
  const { width = 0, height = 0 } = video;
  // Comparing the longer and the shorter side treats both directions alike: 1080 by 1920 fits,
  // 1440 by 1440 does not.
  const fits = Math.max(width, height) <= 1920 && Math.min(width, height) <= 1080;
  const plain = video.codec_name === 'h264' && /^yuvj?420p$/.test(video.pix_fmt ?? '') && (!audio || audio.codec_name === 'aac');
  // The file is opened last, only when what ffprobe told has already passed.
  return fits && plain && faststart(path);
}

/**
 * The question mark after 0:a:0 lets a video without sound through, and -y overwrites a draft left
 * by an interrupted run. An upright 2160 by 3840 video is scaled to 1080 by 1920; yuv420p needs
 * the even sides that SCALE ensures.
 */
const transcodeArgs = (input: string, output: string): string[] => [
  ...['-nostdin', '-hide_banner', '-loglevel', 'error', '-y', ...THIS_FILE_ONLY, '-i', input],
  ...['-map', '0:v:0', '-map', '0:a:0?', '-vf', SCALE],
  ...['-c:v', 'libx264', '-profile:v', 'high', '-preset', 'veryfast', '-crf', '23', '-pix_fmt', 'yuv420p'],
  ...['-c:a', 'aac', '-b:a', '128k', '-ac', '2', '-movflags', '+faststart', output],
];

/**
 * Errors end here because convert would otherwise take a failed cleanup for a failed conversion
 * and return the source despite a finished copy.
 */
async function prune(folder: string): Promise<void> {
  try {
    // Matches the 32 hex digits that playable gives its copies. Drafts end in .part.mp4 and don't
    // match, so a conversion that is still running keeps its file.
    const names = (await readdir(folder)).filter((name) => /^[0-9a-f]{32}\.mp4$/.test(name));
    const copies = await Promise.all(names.map(async (name) => ({ path: join(folder, name), at: (await stat(join(folder, name))).mtimeMs })));
    copies.sort((one, other) => other.at - one.at);
    for (const { path } of copies.slice(KEPT)) await rm(path);
  } catch {
    // The next copy tries again.
  }
}

export interface VideoParts {
  programs: () => { ffmpeg: string | null; ffprobe: string | null };
  cacheDir: string;
  orphans: Pick<Orphans, 'adopt'>;
}

export function createVideos({ programs, cacheDir, orphans }: VideoParts) {
  // Conversions under way, by target path.
  const converting = new Map<string, Promise<string>>();

  const run = (program: string, args: string[], timeout: number) =>
    new Promise<string>((resolve, reject) => {
      const child = execFile(program, args, { windowsHide: true, timeout, maxBuffer: MAX_OUTPUT }, (error, output) =>
        error ? reject(error) : resolve(output),
      );
      orphans.adopt(child, 'video-preview');
    });

  async function convert(source: string, target: string, ffmpeg: string, ffprobe: string): Promise<string> {
    // The draft still ends in .mp4 because ffmpeg chooses the container by the output's name.
    const draft = target.replace(/\.mp4$/, '.part.mp4');
    try {
      const about = JSON.parse(await run(ffprobe, ['-v', 'error', ...THIS_FILE_ONLY, '-print_format', 'json', '-show_streams', source], PROBE_MS)) as {
        streams?: Stream[];
      };
      // No copy is made in these cases, so the next call for this source probes it again.
      if (!about.streams?.some(({ codec_type }) => codec_type === 'video') || (await browserReady(source, about))) return source;
      await mkdir(cacheDir, { recursive: true });
      await run(ffmpeg, transcodeArgs(source, draft), CONVERT_MS);
      // The target's name may only appear on a finished file, since playable takes its existence
      // as proof that the copy is complete.
      await putInPlace(draft, target);
      await prune(cacheDir);
      return target;
    } catch {
      // The player may still manage the video as it is.
      await rm(draft, { force: true });
      return source;
    }
  }

  return async function playable(source: string): Promise<string> {
    const { ffmpeg, ffprobe } = programs();
    if (!ffmpeg || !ffprobe || !existsSync(ffmpeg) || !existsSync(ffprobe)) return source;
    // A source that doesn't exist makes playable reject here, unlike a failed conversion, which
    // gives back the source.
    const { size, mtimeMs } = await stat(source);
    // A video that changes in size or time gets another name and so a new copy; the old one stays
    // until prune removes it.
    const name = sha256([source, size, mtimeMs].join(':')).slice(0, 32);
    const target = join(cacheDir, `${name}.mp4`);
    if (existsSync(target)) return target;
    // Nothing is awaited between the lookup and the set, so callers who ask for the same target
    // share one conversion. The entry goes when it settles, and from then on the file on disk
    // answers.
    const pending = converting.get(target) ?? convert(source, target, ffmpeg, ffprobe).finally(() => converting.delete(target));
    converting.set(target, pending);
    return pending;
  };
}
