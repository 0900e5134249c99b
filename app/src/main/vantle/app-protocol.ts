/** Serves the window's page and streams local videos on the application's own scheme. */

import { randomBytes } from 'node:crypto';
import { createReadStream, existsSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname, join, resolve } from 'node:path';
import { Readable } from 'node:stream';
import { APP_ORIGIN, APP_SCHEME, CHOICES, type TextSize } from '@agent-vantle/contract';
import { mediaTypeOf, servedTypeOf } from '@agent-vantle/contract/file-kinds';
import type { Protocol } from 'electron';
import { insideFolder } from '../../base/inside';
import { versionOf } from './files/preview';

/**
 * The flags have the form that Electron's `registerSchemesAsPrivileged` takes, which has to be
 * called before the app is ready. `standard` makes relative addresses resolve, and `stream` lets
 * video and audio elements play from the scheme.
 */
export const PRIVILEGES = { standard: true, secure: true, supportFetchAPI: true, codeCache: true, stream: true } as const;

/** Whom the page itself speaks to in a voice call: the rooms' service and the live voice. */
const VOICES = "connect-src 'self' https://*.daily.co wss://*.daily.co wss://generativelanguage.googleapis.com";

/**
 * What has no entry here falls back to 'none', so a new kind of resource needs a line of its own.
 * `createAppProtocol` replaces the `VOICES` text within the joined string, so that entry must stay
 * in it word for word.
 */
export const CSP = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "font-src 'self'",
  "img-src 'self' data: blob:",
  "media-src 'self' blob:",
  VOICES,
  "worker-src 'self' blob:",
  'frame-src http://127.0.0.1:* http://localhost:*',
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');

const MEDIA_PREFIX = `${APP_ORIGIN}/__media/`;
/**
 * Beyond this number the address made first stops working and answers 404. Asking for a known file
 * again doesn't move it back in the queue.
 */
const MAX_MEDIA = 200;

export type ByteRange = { start: number; end: number };

/** Null: serve the whole file. False: a range that the file can't satisfy. */
export function parseRange(header: unknown, size: number): ByteRange | null | false {
  // Only a single range matches. A list such as `bytes=0-1,5-6` gives null, and the whole file is
  // served.
  const found = typeof header === 'string' ? /^bytes=(\d*)-(\d*)$/.exec(header.trim()) : null;
  if (!found || (!found[1] && !found[2])) return null;
  const [first, last] = [Number(found[1]), Number(found[2])];
  // Without a first number the last one is a length counted from the end: `bytes=-200` of 1,000
  // bytes gives 800 to 999, and `bytes=-5000` gives the whole file as 0 to 999.
  if (!found[1]) return last === 0 || size === 0 ? false : { start: Math.max(0, size - last), end: size - 1 };
  const end = found[2] ? Math.min(last, size - 1) : size - 1;
  // An empty file ends here too for `bytes=0-`, since a start of 0 is not below a size of 0.
  return !Number.isSafeInteger(first) || first >= size || end < first ? false : { start: first, end };
}

/**
 * Turns an address into a path below the root without looking whether the file exists; `respond`
 * learns that by reading it.
 */
export function resolveFile(root: string, address: string): string | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  if (url.protocol !== `${APP_SCHEME}:` || url.hostname !== 'app') return null;
  let path: string;
  try {
    // Decoding comes before the folder check, so that an encoded `..%2f` is judged as the path it
    // becomes. Leading slashes must go, because `resolve` would take `/x` as absolute and drop the
    // root. Broken percent encoding throws and ends as null.
    path = decodeURIComponent(url.pathname).replace(/^\/+/, '');
  } catch {
    return null;
  }
  if (path.includes('\0')) return null;
  const file = resolve(root, path || 'index.html');
  return insideFolder(file, root) ? file : null;
}

const notFound = () => new Response('Not found', { status: 404, headers: { 'content-type': 'text/plain; charset=utf-8' } });

export interface AppProtocolOptions {
  root: string;
  textSize: () => unknown;
  /** The web site that the page's links lead to. */
  site: string;
}

/**
 * The policy is settled once, here, while the text size is asked for with each HTML answer. The
 * tokens live in memory, so video addresses end with this object.
 */
export function createAppProtocol({ root, textSize, site }: AppProtocolOptions) {
  /** Token to file: an address is worth only what stands here. */
  const media = new Map<string, string>();
  /** The development service speaks from this computer. */
  const policy = new URL(site).hostname === '127.0.0.1' ? CSP.replace(VOICES, `${VOICES} ws://127.0.0.1:*`) : CSP;

  function mediaUrl(file: string): string {
    // A known file keeps its token, so that repeated calls give the same address while its version
    // is unchanged.
    let token = [...media].find(([, known]) => known === file)?.[0];
    if (!token) {
      token = randomBytes(16).toString('hex');
      media.set(token, file);
      if (media.size > MAX_MEDIA) media.delete(media.keys().next().value as string);
    }
    // A film that was made anew has an address of its own: the browser keeps what it has read of the old one.
    return `${MEDIA_PREFIX}${token}/${encodeURIComponent(basename(file))}?v=${existsSync(file) ? versionOf(file) : ''}`;
  }

  async function mediaResponse(address: string, range: string | null): Promise<Response> {
    // Only the part up to the next slash counts: `ab12/movie.mp4?v=3` looks up `ab12`. The name
    // and the version play no part in finding the file.
    const file = media.get(address.slice(MEDIA_PREFIX.length).split('/')[0]);
    const stats = file ? await stat(file).catch(() => null) : null;
    if (!file || !stats?.isFile()) return notFound();
    const headers: Record<string, string> = {
      'content-type': mediaTypeOf(file) ?? 'application/octet-stream',
      'accept-ranges': 'bytes',
      'cache-control': 'no-cache',
      'x-content-type-options': 'nosniff',
    };
    // False becomes 416 with the real size, null becomes 200 with the whole file, and a range
    // becomes 206. For 7 to 9 of 10 bytes the length is 3 and the range header reads `bytes
    // 7-9/10`.
    const part = parseRange(range, stats.size);
    if (part === false) return new Response(null, { status: 416, headers: { ...headers, 'content-range': `bytes */${stats.size}` } });
    const { start, end } = part ?? { start: 0, end: stats.size - 1 };
    headers['content-length'] = String(Math.max(0, end - start + 1));
    if (part) headers['content-range'] = `bytes ${start}-${end}/${stats.size}`;
    // For an empty file `end` is -1, which `createReadStream` refuses with an error, so there is
    // no stream then.
    const body = stats.size === 0 ? null : (Readable.toWeb(createReadStream(file, { start, end })) as ReadableStream);
    return new Response(body, { status: part ? 206 : 200, headers });
  }

  // The result is written into the page's HTML, so only a listed choice gets through. An unknown
  // value or a throwing `textSize` gives 'small'.
  function pageTextSize(): TextSize {
    try {
      return CHOICES.textSize.of.find((size) => size === textSize()) ?? 'small';
    } catch {
      return 'small';
    }
  }

  async function respond(request: Request): Promise<Response> {
    if (request.url.startsWith(MEDIA_PREFIX)) return mediaResponse(request.url, request.headers.get('range'));
    let file = resolveFile(root, request.url);
    if (!file) return notFound();
    let bytes = await readFile(file).catch(() => null);
    // An extension marks a real file: `/settings/account` gets the page, while a missing
    // `/missing.css` stays a 404 instead of coming back as HTML.
    if (!bytes && !extname(file)) {
      // A route of the page: the page itself finds its way.
      file = join(root, 'index.html');
      bytes = await readFile(file).catch(() => null);
    }
    if (!bytes) return notFound();
    const type = (extname(file) ? servedTypeOf(file) : 'text/html; charset=utf-8') ?? 'application/octet-stream';
    // The lookahead leaves the rest of the tag as it is and passes over longer tag names. A
    // function supplies the replacement, so a `$` in the site's address isn't read as a
    // replacement pattern.
    const body = type.startsWith('text/html')
      ? bytes.toString('utf8').replace(/<html(?=[\s>])/i, (tag) => `${tag} data-text-size="${pageTextSize()}" data-site="${site}"`)
      : new Uint8Array(bytes);
    return new Response(body, {
      headers: { 'content-type': type, 'content-security-policy': policy, 'x-content-type-options': 'nosniff', 'cache-control': 'no-cache' },
    });
  }

  return { mediaUrl, respond, register: (protocol: Pick<Protocol, 'handle'>) => protocol.handle(APP_SCHEME, respond) };
}
