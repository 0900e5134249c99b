/** Lays pictures and texts over each other as a page, which the application draws: it sets texts of every script well. */
import { readFileSync, statSync } from 'node:fs';
import { download } from '../../documents/deck/pictures';
import { imageInfo } from '../../documents/images';
import { resolveRead } from '../../documents/paths';

const MAX_BYTES = 30 * 1024 * 1024;
const MAX_SIDE = 4096;
const FALLBACK = { width: 1200, height: 800 };

interface Text {
  text: string;
  x: number;
  y: number;
  width?: number;
  size: number;
  color?: string;
  weight?: number;
  align?: 'left' | 'center' | 'right';
  font?: string;
}

interface Placed {
  source: string;
  x: number;
  y: number;
  width: number;
  height: number;
  fit?: 'cover' | 'contain';
  corner?: number;
}

export interface Composition {
  picture?: string;
  width?: number;
  height?: number;
  background?: string;
  pictures?: Placed[];
  texts?: Text[];
}

const plain = (text: string) => text.replace(/[&<>"]/g, (letter) => `&#${letter.charCodeAt(0)};`);
/** Keeps a value inside its declaration. */
const css = (value: string) => value.replace(/[;{}<>\\]/g, '');

interface Loaded {
  url: string;
  width?: number;
  height?: number;
}

async function load(source: string): Promise<Loaded> {
  let bytes: Buffer;
  if (/^https:/i.test(source)) bytes = await download(source);
  else {
    const file = resolveRead(source);
    if (statSync(file).size > MAX_BYTES) throw new Error(`${source} is larger than 30 MB.`);
    bytes = readFileSync(file);
    if (/\.svg$/i.test(file)) return { url: `data:image/svg+xml;base64,${bytes.toString('base64')}` };
  }
  const info = imageInfo(bytes);
  const type = info?.mime ?? (bytes.toString('latin1', 8, 12) === 'WEBP' ? 'image/webp' : null);
  if (!type) throw new Error(`${source} is not a picture that can be used here. Give a PNG, JPEG, GIF, WebP or SVG file.`);
  return { url: `data:${type};base64,${bytes.toString('base64')}`, width: info?.width, height: info?.height };
}

export async function pageOf({ picture, width, height, background = '#ffffff', pictures = [], texts = [] }: Composition) {
  const base = picture ? await load(picture) : null;
  const own = { width: base?.width ?? FALLBACK.width, height: base?.height ?? FALLBACK.height };
  const size = {
    width: Math.round(width ?? (height ? (height * own.width) / own.height : own.width)),
    height: Math.round(height ?? (width ? (width * own.height) / own.width : own.height)),
  };
  if (Math.max(size.width, size.height) > MAX_SIDE) {
    const scale = MAX_SIDE / Math.max(size.width, size.height);
    if (width || height) throw new Error(`A picture can be at most ${MAX_SIDE} pixels wide and high.`);
    size.width = Math.round(size.width * scale);
    size.height = Math.round(size.height * scale);
  }
  const box = (x: number, y: number, more: string) => `position:absolute;left:${x}px;top:${y}px;${more}`;
  const placed = await Promise.all(
    pictures.map(async ({ source, x, y, fit = 'cover', corner = 0, ...area }) => {
      const { url } = await load(source);
      return `<img src="${url}" style="${box(x, y, `width:${area.width}px;height:${area.height}px;object-fit:${fit};border-radius:${corner}px`)}">`;
    }),
  );
  const written = texts.map(
    ({ text, x, y, width: room = size.width - x, size: letters, color = '#000000', weight = 400, align = 'left', font = 'sans-serif' }) => {
      const look = `width:${room}px;font:${weight} ${letters}px/1.2 ${css(font)};color:${css(color)};text-align:${align};white-space:pre-wrap;overflow-wrap:anywhere`;
      return `<div dir="auto" style="${plain(box(x, y, look))}">${plain(text)}</div>`;
    },
  );
  const ground = base ? `<img src="${base.url}" style="${box(0, 0, 'width:100%;height:100%;object-fit:cover')}">` : '';
  const html = `<!doctype html><meta charset="utf-8"><body style="margin:0;overflow:hidden;position:relative;width:${size.width}px;height:${size.height}px;background:${plain(css(background))}">${ground}${placed.join('')}${written.join('')}</body>`;
  return { html, ...size };
}
