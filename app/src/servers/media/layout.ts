/** Lays pictures and texts over each other as a page, which the application draws: it sets texts of every script well. */
import { readFileSync, statSync } from 'node:fs';
import { download } from '../../documents/deck/pictures';
import { imageInfo } from '../../documents/images';
import { resolveRead } from '../../documents/paths';

const MAX_BYTES = 30 * 1024 * 1024;
const MAX_SIDE = 4096;
/**
 * Stands in for each side that the base picture can't tell, and for both when there is no base
 * picture.
 */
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

/** Pixels for each unit that a drawing may be measured in. */
const UNITS: Record<string, number> = { '': 1, px: 1, pt: 4 / 3, pc: 16, in: 96, cm: 96 / 2.54, mm: 96 / 25.4 };

/** The size that a drawing gives itself; its view alone says how wide it is to its height. */
export function drawingSize(svg: string): { width: number; height: number } | undefined {
  // Comments go first, so that an svg tag inside one is not taken for the root. Quoted values are
  // matched as a whole, so a closing bracket inside them does not end the tag.
  const root = /<(?:\w+:)?svg\b(?:"[^"]*"|'[^']*'|[^>"'])*>/i.exec(svg.replace(/<!--[\s\S]*?-->/g, ''))?.[0] ?? '';
  const attribute = (name: string) => new RegExp(`\\s${name}\\s*=\\s*["']\\s*([^"']*?)\\s*["']`).exec(root)?.[1] ?? '';
  const [width, height] = ['width', 'height'].map((name) => {
    const [, size, unit = ''] = /^([\d.]+(?:e[+-]?\d+)?)(\D*)$/i.exec(attribute(name)) ?? [];
    // A missing number or an unknown unit such as % gives NaN, and the last step turns NaN and 0
    // into undefined: that side counts as not given.
    return Number(size) * (UNITS[unit.toLowerCase()] ?? Number.NaN) || undefined;
  });
  // The first two numbers of a view are its origin and are skipped.
  const [, , across = 0, down = 0] = attribute('viewBox')
    .split(/[\s,]+/)
    .map(Number);
  if (width && height) return { width, height };
  // Asked as a negation so that NaN from an unreadable view fails here too.
  if (!(across > 0 && down > 0)) return undefined;
  if (width) return { width, height: (width * down) / across };
  return height ? { width: (height * across) / down, height } : { width: across, height: down };
}

/**
 * Turns a source into a data URL, so that the page carries its pictures within itself. Whatever
 * does not start with https: is taken as a path and goes through resolveRead.
 */
async function load(source: string): Promise<Loaded> {
  let bytes: Buffer;
  if (/^https:/i.test(source)) bytes = await download(source);
  else {
    const file = resolveRead(source);
    // Asked of the file system before reading, so that a larger file is never held in memory.
    if (statSync(file).size > MAX_BYTES) throw new Error(`${source} is larger than 30 MB.`);
    bytes = readFileSync(file);
    if (/\.svg$/i.test(file)) return { url: `data:image/svg+xml;base64,${bytes.toString('base64')}`, ...drawingSize(bytes.toString()) };
  }
  const info = imageInfo(bytes);
  const type = info?.mime ?? (bytes.toString('latin1', 8, 12) === 'WEBP' ? 'image/webp' : null);
  if (!type) throw new Error(`${source} is not a picture that can be used here. Give a PNG, JPEG, GIF, WebP or SVG file.`);
  return { url: `data:${type};base64,${bytes.toString('base64')}`, width: info?.width, height: info?.height };
}

export async function pageOf({ picture, width, height, background = '#ffffff', pictures = [], texts = [] }: Composition) {
  const base = picture ? await load(picture) : null;
  const own = { width: base?.width ?? FALLBACK.width, height: base?.height ?? FALLBACK.height };
  // One given side sets the other by the picture's proportions. Two given sides are taken as they
  // are, and the base picture is then cut to cover them.
  const size = {
    width: Math.round(width ?? (height ? (height * own.width) / own.height : own.width)),
    height: Math.round(height ?? (width ? (width * own.height) / own.width : own.height)),
  };
  // Only a size that nobody asked for is scaled down: 8192 x 4096 becomes 4096 x 2048. With a side
  // given it is an error, even when the derived side is the long one: 4000 wide from an 800 x 1000
  // picture would be 5000 high.
  if (Math.max(size.width, size.height) > MAX_SIDE) {
    const scale = MAX_SIDE / Math.max(size.width, size.height);
    if (width || height) throw new Error(`A picture can be at most ${MAX_SIDE} pixels wide and high.`);
    size.width = Math.round(size.width * scale);
    size.height = Math.round(size.height * scale);
  }
  const box = (x: number, y: number, more: string) => `position:absolute;left:${x}px;top:${y}px;${more}`;
  // Promise.all keeps the order of the list whichever source loads first, and a later picture lies
  // over an earlier one.
  const placed = await Promise.all(
    pictures.map(async ({ source, x, y, fit = 'cover', corner = 0, ...area }) => {
      const { url } = await load(source);
      return `<img src="${url}" style="${box(x, y, `width:${area.width}px;height:${area.height}px;object-fit:${fit};border-radius:${corner}px`)}">`;
    }),
  );
  const written = texts.map(
    ({ text, x, y, width: room = size.width - x, size: letters, color = '#000000', weight = 400, align = 'left', font = 'sans-serif' }) => {
      // css drops what could end a declaration, and plain then escapes the quotes for the style
      // attribute, so a quoted font name still works.
      const look = `width:${room}px;font:${weight} ${letters}px/1.2 ${css(font)};color:${css(color)};text-align:${align};white-space:pre-wrap;overflow-wrap:anywhere`;
      return `<div dir="auto" style="${plain(box(x, y, look))}">${plain(text)}</div>`;
    },
  );
  const ground = base ? `<img src="${base.url}" style="${box(0, 0, 'width:100%;height:100%;object-fit:cover')}">` : '';
  const html = `<!doctype html><meta charset="utf-8"><body style="margin:0;overflow:hidden;position:relative;width:${size.width}px;height:${size.height}px;background:${plain(css(background))}">${ground}${placed.join('')}${written.join('')}</body>`;
  return { html, ...size };
}
