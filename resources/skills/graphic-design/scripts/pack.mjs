#!/usr/bin/env node
// Puts the pictures and typefaces that an SVG refers to into the file itself, so that it looks the same everywhere:
//   node pack.mjs DESIGN.svg OUT.svg
// Files are looked up beside the SVG; typefaces may also come from Google Fonts by an @import.
import { randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, readFileSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, extname, join, resolve } from 'node:path';

const TYPES = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
  '.woff': 'font/woff',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
};
const FONT_HOSTS = new Set(['fonts.googleapis.com', 'fonts.gstatic.com']);
/** The server sends small modern files only to a browser that says so. */
const BROWSER = { 'user-agent': 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/130.0 Safari/537.36' };

/** One file can have several names: by links, and in other case. */
const placeOf = (file) => (existsSync(file) ? realpathSync.native(file) : resolve(file));

const missing = [];
const sources = new Set();
const dataUrl = (bytes, type) => `data:${type};base64,${bytes.toString('base64')}`;

async function download(address) {
  const url = new URL(address.replaceAll('&amp;', '&'));
  if (url.protocol !== 'https:' || !FONT_HOSTS.has(url.host)) throw new Error('not a place for typefaces');
  const answer = await fetch(url, { headers: BROWSER, signal: AbortSignal.timeout(20_000) });
  if (!answer.ok) throw new Error(`answer ${answer.status}`);
  return Buffer.from(await answer.arrayBuffer());
}

async function replaceAll(text, pattern, make) {
  const made = await Promise.all([...text.matchAll(pattern)].map((found) => make(...found)));
  return text.replace(pattern, () => made.shift());
}

/** The letters that the design uses, as the style sheet's ranges name them. */
function uses(range, letters) {
  return range.split(',').some((part) => {
    const [first, last = first] = part
      .trim()
      .replace(/^U\+/i, '')
      .split('-')
      .map((code) => Number.parseInt(code, 16));
    return letters.some((letter) => letter >= first && letter <= last);
  });
}

async function typefaces(address, letters) {
  try {
    const css = (await download(address)).toString('utf8');
    const rules = (css.match(/@font-face\s*\{[^}]*\}/g) ?? []).filter((rule) => uses(/unicode-range:\s*([^;}]+)/.exec(rule)?.[1] ?? 'U+0-10FFFF', letters));
    const packed = rules.map((rule) => replaceAll(rule, /url\((https:[^)]+)\)/g, async (_all, file) => `url(${dataUrl(await download(file), 'font/woff2')})`));
    return (await Promise.all(packed)).join('\n');
  } catch (error) {
    missing.push(`${address} (${error.cause?.code ?? error.message})`);
    return '';
  }
}

function local(folder, address) {
  const type = TYPES[extname(address).toLowerCase()];
  if (!type || /^(data|https?):/i.test(address)) {
    if (!address.startsWith('data:')) missing.push(`${address} (save it in the project first)`);
    return address;
  }
  try {
    const file = resolve(folder, decodeURIComponent(address.replaceAll('&amp;', '&')));
    sources.add(placeOf(file));
    return dataUrl(readFileSync(file), type);
  } catch (error) {
    missing.push(`${address} (${error.code ?? error.message})`);
    return address;
  }
}

/** Beside its place first, then renamed: a failure leaves what was there before as it was. */
function put(file, text) {
  if (existsSync(file)) accessSync(file, constants.W_OK);
  const draft = join(dirname(file), `.${randomUUID()}`);
  try {
    writeFileSync(draft, text, { flag: 'wx' });
    renameSync(draft, file);
  } finally {
    rmSync(draft, { force: true });
  }
}

async function pack(from, to) {
  const folder = dirname(resolve(from));
  const svg = readFileSync(from, 'utf8');
  const letters = [...new Set(svg)].map((letter) => letter.codePointAt(0));
  const IMPORT = /@import\s+(?:url\()?["']?(https:[^"')]+)["']?\)?[^;]*;/g;
  const withFonts = await replaceAll(svg, IMPORT, (_all, address) => typefaces(address, letters));
  const packed = withFonts
    .replace(
      /(<(?:image|img)\b[^>]*?\s(?:xlink:href|href|src)=)(["'])([^"']+)\2/g,
      (_all, start, quote, address) => start + quote + local(folder, address) + quote,
    )
    .replace(/url\((["']?)(?!#|data:)([^"')]+)\1\)/g, (_all, quote, address) => `url(${quote}${local(folder, address)}${quote})`);
  if (sources.has(placeOf(to))) throw Object.assign(new Error(`${to} is a part of the design: choose another name.`), { code: 'EEXIST' });
  put(to, packed);
  console.log(`${to}: ${Math.ceil(packed.length / 1000)} KB`);
  for (const each of missing) console.log(`! not packed: ${each}`);
}

const [from, to] = process.argv.slice(2);
if (!from || !to || placeOf(from) === placeOf(to)) {
  console.error('Usage: pack.mjs DESIGN.svg OUT.svg');
  process.exitCode = 1;
} else {
  await pack(from, to).catch((error) => {
    if (!error.code) throw error;
    console.error(error.message);
    process.exitCode = 1;
  });
}
