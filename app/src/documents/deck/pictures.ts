/** Finds the pictures an outline wishes for: in the project, at an address, or through a licensed photo search. */

import { readFileSync, statSync } from 'node:fs';
import { contrastOf, type Rgb, rgbOf } from '@agent-vantle/contract/contrast';
import { isRecord } from '@agent-vantle/contract/reading';
import { PNG } from 'pngjs';
import { request } from 'undici';
import { loadPicture } from '../drawings';
import { imageInfo, pictureFile } from '../images';
import type { Parts } from '../office/parts';
import { DocError } from '../paths';
import type { LoadedPicture, LoadImage } from './build';
import { turnOf } from './orientation';
import type { ImageWish } from './outline';
import { lighter } from './photo-size';
import { mediaOf } from './pptx/render';
import { type KnownPicture, wishKey } from './pptx/stored-outline';

const MAX_BYTES = 15 * 1024 * 1024;
const MAX_REDIRECTS = 3;
const IDLE_MS = 20_000;
const RELAY_MS = 30_000;
const TRIES = 3;
const LEAST_SEEN = 1.7;
const MAX_UNSEEN = 0.15;
/** As many pixels along its longer side as a drawing needs on a slide. */
const DRAWN_SIDE = 1600;

/** A colour type with transparency says that there may be some; the pixels say whether there is. */
function isCutOut(data: Buffer): boolean {
  if (![4, 6].includes(data[25]!) && !data.subarray(0, 2000).includes('tRNS')) return false;
  try {
    const { data: pixels } = PNG.sync.read(data);
    for (let at = 3; at < pixels.length; at += 4) if (pixels[at]! < 128) return true;
  } catch {
    // whoever draws it says whether it can be drawn
  }
  return false;
}

/** Only PNG and JPEG can be shown in both files. */
export function pictureOf(data: Buffer, ref: LoadedPicture['ref'], credit = ''): LoadedPicture | undefined {
  const info = imageInfo(data);
  if (!info || !(info.width > 0 && info.height > 0) || (info.type !== 'png' && info.type !== 'jpg')) return undefined;
  const { data: upright, turn } = info.type === 'jpg' ? turnOf(data) : { data, turn: 0 as const };
  const small = lighter(upright, info);
  const shown = (small && imageInfo(small)) ?? info;
  const [width, height] = turn % 180 ? [shown.height, shown.width] : [shown.width, shown.height];
  return { data: small ?? upright, mime: shown.mime, width, height, turn, credit, ref, ...(info.type === 'png' && isCutOut(data) && { whole: true }) };
}

/** The colours at the rim of a cut-out picture: what lies inside it is seen against itself, not against the slide. */
function rimOf(data: Buffer): Rgb[] {
  const { data: pixels, width, height } = PNG.sync.read(data);
  const isSolid = (x: number, y: number) => x >= 0 && y >= 0 && x < width && y < height && pixels[(y * width + x) * 4 + 3]! >= 128;
  const rim: Rgb[] = [];
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++) {
      if (!isSolid(x, y) || (isSolid(x - 1, y) && isSolid(x + 1, y) && isSolid(x, y - 1) && isSolid(x, y + 1))) continue;
      const at = (y * width + x) * 4;
      rim.push([pixels[at]!, pixels[at + 1]!, pixels[at + 2]!]);
    }
  return rim;
}

/** What a logo or drawing must stand on where a part of it would vanish on the background. */
export function groundFor({ data, whole, mime }: LoadedPicture, bg: string): string | undefined {
  if (!whole || mime !== 'image/png') return undefined;
  const rim = rimOf(data);
  const unseen = (ground: string) => rim.filter((colour) => contrastOf(colour, rgbOf(ground)) < LEAST_SEEN).length;
  if (unseen(bg) <= rim.length * MAX_UNSEEN) return undefined;
  const best = ['FFFFFF', '111111'].reduce((one, other) => (unseen(other) < unseen(one) ? other : one));
  return unseen(best) < unseen(bg) ? best : undefined;
}

export async function download(address: string, redirects = MAX_REDIRECTS): Promise<Buffer> {
  const url = new URL(address);
  if (url.protocol !== 'https:') throw new Error('Pictures come from https addresses only.');
  const { statusCode, headers, body } = await request(url, {
    headers: { accept: 'image/png,image/jpeg,image/*;q=0.8' },
    headersTimeout: IDLE_MS,
    bodyTimeout: IDLE_MS,
  });
  // Leaving a body unread ends it with an error that nobody waits for.
  body.on('error', () => {});
  const location = headers.location;
  if (statusCode >= 300 && statusCode < 400 && typeof location === 'string' && redirects > 0) {
    body.destroy();
    return download(new URL(location, url).href, redirects - 1);
  }
  if (statusCode !== 200) {
    body.destroy();
    throw new Error(`The picture's server answered with status ${statusCode}.`);
  }
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_BYTES) throw new Error('The picture is larger than 15 MB.');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

/** Where the photo search is reached: the runtime writes it down once the engine is up. */
function relayOrigin(): string | undefined {
  const file = process.env.AV_MEDIA_STATE;
  const state: unknown = file ? JSON.parse(readFileSync(file, 'utf8')) : undefined;
  return isRecord(state) && typeof state.proxy === 'string' ? state.proxy : undefined;
}

async function relay(method: 'GET' | 'POST', path: string, content?: object): Promise<unknown> {
  try {
    const origin = relayOrigin();
    if (!origin) return undefined;
    const { statusCode, body } = await request(new URL(path, origin), {
      method,
      headers: { accept: 'application/json', ...(content ? { 'content-type': 'application/json' } : {}) },
      body: content && JSON.stringify(content),
      signal: AbortSignal.timeout(RELAY_MS),
    });
    const text = await body.text();
    return statusCode === 200 ? JSON.parse(text) : undefined;
  } catch {
    return undefined; // without the search, slides do without a photo
  }
}

function creditOf({ requiresAttribution, attribution, title, creator, license }: Record<string, unknown>): string {
  if (requiresAttribution !== true) return '';
  const given = isRecord(attribution) ? attribution.text : attribution;
  return (typeof given === 'string' && given ? given : [title, creator && `by ${creator}`, license].filter(Boolean).join(' ')).slice(0, 200);
}

export async function searchPhoto(query: string, slide: number, get = download): Promise<LoadedPicture | undefined> {
  const wish = new URLSearchParams({ q: query, size: '8', aspect: 'landscape', min_width: '1200', license: 'commercial' });
  const answer = await relay('GET', `/av/media/search?${wish}`);
  const items = isRecord(answer) && Array.isArray(answer.items) ? answer.items.filter(isRecord) : [];
  const candidates = items
    .filter(({ imageUrl, width, height }) => typeof imageUrl === 'string' && imageUrl && Number(width) >= Number(height))
    .sort((one, other) => Number(other.width) - Number(one.width))
    .slice(0, TRIES);
  for (const item of candidates) {
    const url = item.imageUrl as string;
    const data = await get(url).catch(() => undefined);
    const picture = data && pictureOf(data, { url }, creditOf(item));
    if (!picture) continue;
    void relay('POST', '/av/media/select', { id: item.id, provider: item.provider, context: `slide ${slide}` });
    return picture;
  }
  return undefined;
}

function isFile(wish?: string): boolean {
  try {
    return wish !== undefined && pictureFile(wish) !== '';
  } catch {
    return false; // no file of the project
  }
}

/** A file may also stand where an address or a search should: "our shop.jpg". */
const fileOf = ({ path, url, query }: ImageWish) =>
  path ?? [url, query].find((wish) => /\.(?:png|jpe?g|svg)$/i.test(wish ?? '') && !/^https?:/i.test(wish!) && isFile(wish));

export const loadImage: LoadImage = async (wish, slide) => {
  const { url, query, credit } = wish;
  const path = fileOf(wish);
  if (path) {
    const file = pictureFile(path);
    if (/\.svg$/i.test(file)) {
      const picture = pictureOf((await loadPicture(file, DRAWN_SIDE)).data, { path }, credit)!;
      return { ...picture, whole: true, ...(readFileSync(file).includes('</text>') && { lettered: true }) };
    }
    if (statSync(file).size > MAX_BYTES) throw new DocError('it is larger than 15 MB');
    const picture = pictureOf(readFileSync(file), { path }, credit);
    if (!picture) throw new DocError('it is no PNG, JPEG or SVG picture');
    return picture;
  }
  if (url) {
    const data = await download(url).catch(() => undefined);
    return data && pictureOf(data, { url }, credit);
  }
  return query ? searchPhoto(query, slide + 1) : undefined;
};

/** For a deck that was designed before: its pictures are taken from its file, unless the project has a newer one. */
export async function picturesOf(parts: Parts, known: Record<string, KnownPicture> = {}, saved: number): Promise<LoadImage> {
  const media = await mediaOf(parts);
  const isNewer = ({ path }: ImageWish) => path !== undefined && isFile(path) && statSync(pictureFile(path)).mtimeMs > saved;
  return async (wish, slide) => {
    const found = known[wishKey(wish)];
    const part = found && media.get(found.digest);
    if (!part) return loadImage(wish, slide);
    const { digest, ...about } = found;
    // Another slide may show the same picture with its maker's name.
    const kept = { ...about, credit: wish.credit ?? '', data: Buffer.from(await parts.bytes(part)) };
    return isNewer(wish) ? ((await loadImage(wish, slide).catch(() => undefined)) ?? kept) : kept;
  };
}
