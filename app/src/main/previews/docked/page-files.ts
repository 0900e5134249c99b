/** Answers the requests of an HTML file in the docked preview: its neighbours, if they are what pages are made of, and nothing hidden or outside. */
import { constants } from 'node:fs';
import { open, realpath, stat } from 'node:fs/promises';
import { dirname, extname, resolve } from 'node:path';
import { insideFolder, isHidden } from '../../../base/inside';

const MAX_BYTES = 16 * 1024 * 1024;

const MIME: Record<string, string> = {
  '.html': 'text/html',
  '.htm': 'text/html',
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.json': 'application/json',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
};

export type AssetScope = 'file' | 'directory';

export interface PageFiles {
  /** The page's own real path; what it may load lies in its folder, or is only itself. */
  entry: string;
  scope: AssetScope;
  /** Whether the page is still the one on show, and the address one of its own. */
  belongs: (address: string) => boolean;
  current: () => boolean;
}

class Refused extends Error {
  constructor(readonly status: number) {
    super(String(status));
  }
}

async function read({ entry, scope, belongs, current }: PageFiles, { url, method }: Request): Promise<{ bytes: Buffer; type: string }> {
  if (!current() || !belongs(url) || (method !== 'GET' && method !== 'HEAD')) throw new Refused(403);
  const root = dirname(entry);
  const path = decodeURIComponent(new URL(url).pathname);
  if (/[\\\0]/.test(path)) throw new Refused(403);
  const wanted = resolve(root, `.${path}`);
  if (wanted === root || !insideFolder(wanted, root) || (scope === 'file' && wanted !== entry)) throw new Refused(403);
  const real = await realpath(wanted);
  const type = MIME[extname(real).toLowerCase()];
  if (!type || !insideFolder(real, root) || isHidden(real, root) || (scope === 'file' && real !== entry)) throw new Refused(403);

  const file = await open(real, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const stats = await file.stat();
    if (!stats.isFile() || stats.size > MAX_BYTES) throw new Refused(413);
    // Somebody may have put something else in its place meanwhile.
    const now = await stat(real);
    if (now.dev !== stats.dev || now.ino !== stats.ino || (await realpath(wanted)) !== real) throw new Refused(403);
    const bytes = Buffer.alloc(stats.size + 1);
    let size = 0;
    for (let got = -1; got !== 0 && size < bytes.length; size += got) got = (await file.read(bytes, size, bytes.length - size)).bytesRead;
    if (size > stats.size) throw new Refused(413);
    if (!current()) throw new Refused(410);
    return { bytes: bytes.subarray(0, size), type };
  } finally {
    await file.close();
  }
}

export async function answerPage(files: PageFiles, request: Request): Promise<Response> {
  try {
    const { bytes, type } = await read(files, request);
    return new Response(request.method === 'HEAD' ? null : new Uint8Array(bytes), {
      headers: {
        'content-type': type,
        'cache-control': 'no-store',
        'x-content-type-options': 'nosniff',
        'content-security-policy': "object-src 'none'; frame-src 'none'; base-uri 'self'; form-action 'none'",
      },
    });
  } catch (error) {
    return new Response(null, { status: error instanceof Refused ? error.status : 404 });
  }
}
