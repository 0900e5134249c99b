/** Pictures that the agent wrote as SVG, such as charts, turned into pixels that Word and PDF files can hold. */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { extname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { type FaceName, type Family, familiesOf, fontBytes } from './fonts';
import { type LoadedImage, loadImage, MAX_BYTES, pictureFile } from './images';
import { parseXml, serialize } from './office/xml';
import { DocError } from './paths';
import { readyPhoto } from './photos';

/** Drawn larger than shown, so that it stays sharp in print. */
const SHARPNESS = 3;
const MAX_SIDE = 6000;

let loading: Promise<typeof import('@resvg/resvg-wasm')> | undefined;
function load() {
  loading ??= import('@resvg/resvg-wasm').then(async (drawing) => {
    const shipped = fileURLToPath(new URL('../fonts/drawing.wasm', import.meta.url));
    await drawing.initWasm(readFileSync(existsSync(shipped) ? shipped : createRequire(import.meta.url).resolve('@resvg/resvg-wasm/index_bg.wasm')));
    return drawing;
  });
  return loading;
}

const NAMES: Partial<Record<Family, string>> = {
  arabic: 'Almarai',
  devanagari: 'Noto Sans Devanagari',
  japanese: 'Noto Sans JP',
  chinese: 'Noto Sans SC',
  korean: 'Noto Sans KR',
  symbols: 'Noto Emoji',
};

/** The drawing library takes all letters of a text from one font, so texts in other scripts name the font that has them. */
function withFonts(source: string): string {
  if (familiesOf(source).every((family) => !NAMES[family])) return source;
  try {
    const document = parseXml(source);
    for (const text of Array.from(document.getElementsByTagNameNS('*', 'text'))) {
      const family = familiesOf(text.textContent ?? '').find((name) => NAMES[name]);
      for (const node of family ? [text, ...Array.from(text.getElementsByTagNameNS('*', 'tspan'))] : [])
        node.setAttribute('style', `${node.getAttribute('style') ?? ''};font-family:'${NAMES[family!]}'`);
    }
    return serialize(document);
  } catch {
    return source; // the drawing library says whether it can be drawn
  }
}

async function draw(given: string, side: number): Promise<LoadedImage | undefined> {
  const source = withFonts(given);
  const { Resvg } = await load();
  const faces = [...new Set(familiesOf(source))].flatMap((family): FaceName[] => [`${family}-400`, `${family}-700`]);
  const font = {
    fontBuffers: faces.map((face) => new Uint8Array(fontBytes(face))),
    defaultFontFamily: 'Arimo',
    sansSerifFamily: 'Arimo',
    serifFamily: 'Arimo',
  };
  try {
    const { width, height } = new Resvg(source, { font });
    const longest = Math.max(width, height);
    const zoom = Math.min(Math.max(SHARPNESS, side / longest), MAX_SIDE / longest);
    const data = Buffer.from(new Resvg(source, { font, fitTo: { mode: 'zoom', value: zoom } }).render().asPng());
    return { type: 'png', mime: 'image/png', width: Math.round(width), height: Math.round(height), data };
  } catch {
    return undefined; // not a drawing, or one with mistakes
  }
}

/** A picture of the project for a document: pixels as they are, drawings turned into some, at least `side` of them along the longer side. */
export async function loadPicture(path: string, side = 0): Promise<LoadedImage> {
  if (extname(path).toLowerCase() !== '.svg') return readyPhoto(loadImage(path));
  const file = pictureFile(path);
  if (statSync(file).size > MAX_BYTES) throw new DocError(`${path} is larger than 20 MB.`);
  const picture = await draw(readFileSync(file, 'utf8'), side);
  if (!picture) throw new DocError(`${path} is not a valid SVG drawing.`);
  return picture;
}
