/** Files that tools hand back as a web address, kept for a day so that the window can show, play and save them. */

import { randomUUID } from 'node:crypto';
import { lookup } from 'node:dns/promises';
import { createWriteStream, type Dirent } from 'node:fs';
import { lstat, mkdir, readdir, readFile, rm, stat } from 'node:fs/promises';
import type { IncomingMessage } from 'node:http';
import { type RequestOptions, request } from 'node:https';
import { extname, join, resolve } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { putInPlace } from '@agent-vantle/system/files';
import { writeAtomic } from '../../base/atomic-file';
import { sha256 } from '../../base/digest';
import { publicAddress, remoteURL } from './artifact-address';

const MIB = 1024 * 1024;
const CACHE_AGE = 24 * 60 * 60 * 1000;
/**
 * Pruning brings the whole cache down to this size; the two limits below hold for one file.
 */
const CACHE_BYTES = 1024 * MIB;
const MAX_BYTES = 512 * MIB;
const MAX_IMAGE_BYTES = 16 * MIB;
const MAX_REDIRECTS = 5;
/**
 * Counts silence on the connection, not the whole time: a slow download that keeps moving is not
 * cut off.
 */
const IDLE_MS = 30_000;
const TOO_LARGE = 'Artifact exceeds the download size limit.';

const MIME_EXT: Record<string, string> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/avif': '.avif',
  'video/mp4': '.mp4',
  'video/webm': '.webm',
  'video/quicktime': '.mov',
  'audio/mpeg': '.mp3',
  'audio/wav': '.wav',
  'application/pdf': '.pdf',
  'application/zip': '.zip',
};
/**
 * The image part of the table turned round, `.png` to `image/png`, for `imageDataUrl`.
 */
const IMAGE_MIME = Object.fromEntries(Object.entries(MIME_EXT).flatMap(([mime, extension]) => (mime.startsWith('image/') ? [[extension, mime]] : [])));

export interface CachedArtifact {
  file: string;
  name: string;
  size: number;
}

export interface ArtifactParts {
  cacheDir: string;
  /** A development build's service on this computer, whose files may be read although it is not public. */
  ownService?: string | null;
  resolveHost?: (host: string) => Promise<string[]>;
  send?: typeof request;
}

/** A file name that every platform takes. */
export function safeName(given: string, fallback = 'generated-file'): string {
  // Both kinds of slash count on every platform. From `x\y/b:c?.png. ` the last part is `b:c?.png.
  // `, then `b_c_.png. `, and without its end `b_c_.png`.
  const name = (given.split(/[\\/]/).pop() ?? '')
    .replace(/[<>:"|?*\u0000-\u001f]/g, '_')
    .replace(/[. ]+$/, '')
    .slice(0, 180);
  // Windows keeps these names for devices, even with an ending: `con.png` gives the fallback, as
  // an empty name does.
  return !name || /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(name) ? fallback : name;
}

/**
 * Asks for all the addresses, because `pinned` has to judge each of them.
 */
const addressesOf = async (host: string) => (await lookup(host, { family: 4, all: true })).map(({ address }) => address);

/**
 * Removes what is older than a day, then the oldest files until the rest fits. A folder that can't
 * be read counts as empty.
 */
export async function pruneCache(folder: string, { maxBytes = CACHE_BYTES, now = Date.now(), preserve = '' } = {}): Promise<void> {
  const entries: Dirent[] = await readdir(folder, { withFileTypes: true }).catch(() => []);
  // Takes finished files only. A draft has more dots in its name and doesn't match; the `.json`
  // notes are removed along with their files.
  const names = entries.filter((entry) => entry.isFile() && /^[0-9a-f]{64}\.[a-z0-9]{1,8}$/.test(entry.name) && !entry.name.endsWith('.json'));
  const files = (
    await Promise.all(
      names.map(async ({ name }) => {
        const path = join(folder, name);
        const stats = await stat(path).catch(() => null);
        return stats ? [{ path, size: stats.size, at: stats.mtimeMs }] : [];
      }),
    )
  ).flat();
  let total = files.reduce((sum, { size }) => sum + size, 0);
  for (const { path, size, at } of files.sort((one, other) => one.at - other.at)) {
    // Works from the oldest on. Of two fresh files of 600 MiB each, 1200 is over 1024, so the
    // older goes; the total is then 600 and the younger stays. The preserved file counts in the
    // total but is never removed.
    if (path === preserve || (now - at < CACHE_AGE && total <= maxBytes)) continue;
    try {
      await rm(path);
      await rm(path.replace(/\.[a-z0-9]+$/, '.json'), { force: true });
      total -= size;
    } catch {
      // In use: the next pruning meets it again.
    }
  }
}

export type Artifacts = ReturnType<typeof createArtifacts>;

export function createArtifacts({ cacheDir, ownService, resolveHost = addressesOf, send = request }: ArtifactParts) {
  // Downloads under way, so that callers who ask for the same address at once share one.
  const pending = new Map<string, Promise<CachedArtifact>>();

  // Every address passes through here, redirects included. The own service has to match by its
  // whole origin, with scheme and port; all others must meet the rules of `remoteURL`.
  function addressFrom(text: string): URL {
    const own = ownService && URL.canParse(text) && new URL(text).origin === ownService;
    if (!own) return remoteURL(text);
    const url = new URL(text);
    url.hash = '';
    return url;
  }

  /** The connection goes to the very address that was judged, whatever the name says a moment later. */
  async function pinned(url: URL): Promise<RequestOptions> {
    if (url.origin === ownService) return {};
    const found = await resolveHost(url.hostname);
    // One address that is not public refuses the host, even if the others are.
    if (found.length === 0 || !found.every(publicAddress)) throw new Error('Artifact address is not public.');
    const address = found[0]!;
    return {
      // Node asks either for a list or for a single address, and each has its own form of answer.
      lookup: (_host, options, done) => (options.all ? done(null, [{ address, family: 4 }]) : done(null, address, 4)),
    };
  }

  async function responseFor(url: URL, redirects = 0): Promise<{ response: IncomingMessage; url: URL }> {
    // Counts from 0, so five redirects are followed and the sixth is refused.
    if (redirects > MAX_REDIRECTS) throw new Error('Too many artifact redirects.');
    const options = await pinned(url);
    const response = await new Promise<IncomingMessage>((done, reject) => {
      // Without a shared agent each request opens its own connection, so the pinned lookup can't
      // be passed over for a connection that is already open.
      const asked = send(url, { ...options, agent: false, headers: { accept: '*/*' } }, done);
      asked.setTimeout(IDLE_MS, () => asked.destroy(new Error('Artifact download timed out.')));
      asked.on('error', reject).end();
    });
    const { statusCode = 0, headers } = response;
    if ([301, 302, 303, 307, 308].includes(statusCode)) {
      response.destroy();
      if (!headers.location) throw new Error('Artifact redirect is invalid.');
      // The target may be relative, so it is resolved against the present address. It is then
      // judged and pinned anew, as a public host may redirect to a private one.
      return responseFor(addressFrom(new URL(headers.location, url).href), redirects + 1);
    }
    if (statusCode !== 200) {
      response.destroy();
      throw new Error('Artifact download failed. The link may have expired.');
    }
    // The last address after all redirects, from which the file gets its name.
    return { response, url };
  }

  async function reuse(hash: string, maxBytes: number): Promise<CachedArtifact | null> {
    try {
      const { extension, name } = JSON.parse(await readFile(join(cacheDir, `${hash}.json`), 'utf8'));
      // The ending comes from a file on disk and becomes part of a path, so it may hold no slash
      // or second dot.
      if (!/^\.[a-z0-9]{1,8}$/.test(extension)) return null;
      const file = join(cacheDir, hash + extension);
      // Doesn't follow links: a link in the cache is no file here and is not reused.
      const stats = await lstat(file);
      // A file fetched under the large limit may be too big for a caller with a smaller one, and
      // is then not reused for it.
      const good = stats.isFile() && stats.size <= maxBytes && Date.now() - stats.mtimeMs < CACHE_AGE;
      return good ? { file, name: safeName(String(name)), size: stats.size } : null;
    } catch {
      // Not there, or damaged: fetched anew.
      return null;
    }
  }

  function nameOf({ pathname }: URL, contentType = ''): { name: string; extension: string } {
    let name = 'generated-file';
    try {
      name = safeName(decodeURIComponent(pathname.split('/').pop() ?? ''));
    } catch {
      // No text in any alphabet.
    }
    const own = extname(name);
    // The ending in the cache follows the content type first, then the name. `photo.jpeg` sent as
    // `image/jpeg` is stored as `.jpg` but keeps its name; `clip` sent as `video/mp4` is named
    // `clip.mp4`.
    const extension = MIME_EXT[contentType.split(';')[0]!.trim().toLowerCase()] ?? (/^\.[a-z0-9]{1,8}$/i.test(own) ? own.toLowerCase() : '.bin');
    return { name: own ? name : name + extension, extension };
  }

  async function download(start: URL, hash: string, maxBytes: number): Promise<CachedArtifact> {
    const { response, url } = await responseFor(start);
    const { name, extension } = nameOf(url, response.headers['content-type']);
    const file = join(cacheDir, hash + extension);
    // Written under a name of its own and moved when complete, so a broken download never stands
    // where `reuse` looks.
    const draft = `${file}.${randomUUID()}.part`;
    let size = 0;
    // The length in the header may be missing or wrong, so the bytes are counted as they come.
    const count = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        size += chunk.length;
        done(size > maxBytes ? new Error(TOO_LARGE) : null, chunk);
      },
    });
    try {
      // Saves a download that is announced as too large. A missing header gives NaN, which is not
      // greater, and leaves it to the count.
      if (Number(response.headers['content-length']) > maxBytes) throw new Error(TOO_LARGE);
      await pipeline(response, count, createWriteStream(draft, { flags: 'wx', mode: 0o600 }));
      await putInPlace(draft, file);
      // Comes last, because `reuse` starts from this note: it should not name a file that is not
      // in place yet.
      writeAtomic(join(cacheDir, `${hash}.json`), JSON.stringify({ extension, name }));
      return { file, name, size };
    } catch (error) {
      // An error before the pipeline began would otherwise leave the connection open.
      response.destroy();
      await rm(draft, { force: true, maxRetries: 3 });
      throw error;
    }
  }

  async function fetchOnce(url: URL, hash: string, maxBytes: number): Promise<CachedArtifact> {
    await mkdir(cacheDir, { recursive: true });
    const found = (await reuse(hash, maxBytes)) ?? (await download(url, hash, maxBytes));
    // Runs after a reuse too, and spares the file that the caller is about to read.
    await pruneCache(cacheDir, { preserve: found.file });
    return found;
  }

  async function fetchToCache(address: string, maxBytes = MAX_BYTES): Promise<CachedArtifact> {
    const url = addressFrom(address);
    const hash = sha256(url.href);
    // The limit is part of the key: a caller who allows 512 MiB must not share the failure of one
    // who allows 16.
    const key = `${hash}|${maxBytes}`;
    // Nothing is awaited between looking and storing, so two calls can't both start. A failed
    // download is forgotten as well, and the next call tries again.
    const work = pending.get(key) ?? fetchOnce(url, hash, maxBytes).finally(() => pending.delete(key));
    pending.set(key, work);
    return work;
  }

  return {
    cacheDir: resolve(cacheDir),
    fetchToCache,
    async imageDataUrl(address: string): Promise<string | null> {
      const { file } = await fetchToCache(address, MAX_IMAGE_BYTES);
      // Judged by the stored ending. Anything but a listed image gives null, while a failed
      // download still throws.
      const type = IMAGE_MIME[extname(file)];
      return type ? `data:${type};base64,${(await readFile(file)).toString('base64')}` : null;
    },
  };
}
