/** Reads the words and pictures of a slide deck for the window. The file is taken for hostile: anything odd in it refuses the whole preview. */
import { posix } from 'node:path';
import type { PreviewSlide } from '@agent-vantle/contract';
import { DOMParser, type Document, type Element } from '@xmldom/xmldom';
import JSZip, { type JSZipObject } from 'jszip';
import { imageInfo } from './images';
import { mathText } from './office/math';
import { runWords } from './office/presentation';
import { checkProtection, declaredSize, TooLarge, unpack } from './zip';

const MB = 1024 * 1024;
/**
 * The first five are bytes, `text` is string length and the rest are counts. `archive` is the
 * packed file, `expanded` the sum of its entries, and `xml` is a tighter limit than `entry` for
 * parts that get parsed.
 */
export const LIMITS = {
  archive: 12 * MB,
  expanded: 40 * MB,
  entry: 5 * MB,
  xml: 2 * MB,
  images: 5 * MB,
  text: 180_000,
  slides: 200,
  entries: 2500,
  nodes: 100_000,
};
const LIMITATION = 'Text and embedded images only; layout, charts, animations and themes may differ. Use PowerPoint or a PDF export for exact appearance.';
const REFUSAL = 'This presentation is invalid, unsafe, or too large for slide content preview. Export it as PDF instead.';

type SlideBlock = PreviewSlide['blocks'][number];

export interface PresentationPreview {
  kind: 'presentation';
  label: string;
  limitation: string;
  slides: PreviewSlide[];
}

/** The window draws only these two. */
export function rasterMime(bytes: Uint8Array): string | undefined {
  const mime = imageInfo(bytes)?.mime;
  return mime === 'image/png' || mime === 'image/jpeg' ? mime : undefined;
}

/**
 * Returning `never` lets this stand after `??`, in `catch` and as the parser's error handler, with
 * one message for all of them.
 */
function refuse(): never {
  throw new Error(REFUSAL);
}

/**
 * Only a whole `..` segment is turned down: `a..b` passes, `a/../b` does not.
 */
const safeName = (name: string): boolean => name.length < 512 && !/[\\\0:]|^\//.test(name) && !name.split('/').includes('..');
const all = (node: Document | Element, name: string): Element[] => Array.from(node.getElementsByTagNameNS('*', name));
/**
 * `prefixed` is needed where two attributes share a local name: a slide entry can carry both `id`
 * and `r:id`, and only the second names a relationship.
 */
const attribute = (node: Element, name: string, { prefixed = false } = {}): string | undefined =>
  Array.from(node.attributes).find((candidate) => candidate.localName === name && (!prefixed || candidate.prefix))?.value;

function parse(text: string): Document {
  // Checked on the raw text, before the parser can act on a declaration.
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) refuse();
  let document: Document | undefined;
  try {
    document = new DOMParser({ locator: false, onError: refuse }).parseFromString(text.replace(/^\ufeff/, ''), 'text/xml');
  } catch {
    refuse();
  }
  if (!document?.documentElement || document.getElementsByTagName('*').length > LIMITS.nodes) refuse();
  return document;
}

async function open(data: Uint8Array): Promise<JSZip> {
  if (!(data instanceof Uint8Array) || data.length === 0 || data.length > LIMITS.archive) refuse();
  const zip = await JSZip.loadAsync(data).catch(refuse);
  // These sizes are what the archive says of itself, so they refuse early, before anything is
  // unpacked; `part` sets limits again when it unpacks.
  const entries = Object.values(zip.files);
  let declared = 0;
  for (const entry of entries) {
    // JSZip cleans names while loading and keeps the first form apart, so both are checked.
    if (!safeName(entry.name) || (entry.unsafeOriginalName !== undefined && !safeName(entry.unsafeOriginalName))) refuse();
    if (entry.dir) continue;
    const size = declaredSize(entry);
    declared += size;
    if (!Number.isInteger(size) || size < 0 || size > LIMITS.entry) refuse();
  }
  if (entries.length > LIMITS.entries || declared > LIMITS.expanded) refuse();
  return zip;
}

/**
 * Follows the deck's own links: the presentation lists its slides, relationships turn their ids
 * into paths, and each slide is read for paragraphs and pictures. The counters run over the whole
 * deck, and going past a limit ends the preview.
 */
export async function presentationPreview(data: Uint8Array): Promise<PresentationPreview> {
  checkProtection(data, 'presentation');
  const zip = await open(data);
  const parts = new Map<string, Buffer>();
  let [expanded, texts, pictures] = [0, 0, 0];

  async function part(name: string, limit: number): Promise<Buffer> {
    const known = parts.get(name);
    // A part counts once towards `expanded`, but a kept one must still meet the limit of this
    // call: 3 MB read as a picture is refused as XML.
    if (known) return known.length > limit ? refuse() : known;
    const entry: JSZipObject = zip.file(name) ?? refuse();
    // With 38 MB already unpacked, a picture may take only the 2 MB that are left, not its usual
    // 5.
    const bytes = await unpack(entry, Math.min(limit, LIMITS.expanded - expanded)).catch((error) => {
      throw error instanceof TooLarge ? new Error('Presentation expansion limit exceeded.') : new Error(REFUSAL);
    });
    parts.set(name, bytes);
    expanded += bytes.length;
    return bytes;
  }
  const xml = async (name: string) => parse((await part(name, LIMITS.xml)).toString('utf8'));

  /** Where each relationship of a part leads inside the deck; those that lead out lead nowhere. */
  async function relationships(name: string): Promise<Map<string, string | undefined>> {
    const folder = posix.dirname(name);
    // For `ppt/slides/slide1.xml` this is `ppt/slides/_rels/slide1.xml.rels`. A part without such
    // a file has no links.
    const file = posix.join(folder, '_rels', `${posix.basename(name)}.rels`);
    const found = new Map<string, string | undefined>();
    if (!zip.file(file)) return found;
    for (const node of all(await xml(file), 'Relationship')) {
      const id = attribute(node, 'Id') ?? '';
      if (found.has(id)) refuse();
      // Noted before the target is looked at, so an id that leads outside still counts when a
      // second one like it turns up.
      found.set(id, undefined);
      if (attribute(node, 'TargetMode') === 'External') continue;
      const target = attribute(node, 'Target') ?? '';
      if (!target || /[\\\0?#%]|^[a-z][a-z\d+.-]*:/i.test(target)) refuse();
      // A target that begins with a slash counts from the package's root.
      const path = target.startsWith('/') ? posix.normalize(target).replace(/^\/+/, '') : posix.join(folder, target);
      // From `ppt/slides`, `../media/a.png` becomes `ppt/media/a.png`. A target that climbs above
      // the root keeps its `..` and is refused here.
      if (!safeName(path)) refuse();
      if (path.startsWith('ppt/')) found.set(id, path);
    }
    return found;
  }

  function textBlock(paragraph: Element): SlideBlock[] {
    // `mathText` answers for a whole formula, so the `t` elements in the math namespace are passed
    // over; otherwise their words would appear twice.
    const text = Array.from(paragraph.getElementsByTagName('*'), (node) => {
      if (node.localName === 'oMath') return mathText(node);
      if (node.localName === 'br') return '\n';
      return node.localName === 't' && !node.namespaceURI?.endsWith('/math') ? runWords(node) : '';
    }).join('');
    texts += text.length;
    if (texts > LIMITS.text) refuse();
    const rtl = all(paragraph, 'pPr').some((node) => ['1', 'true'].includes(attribute(node, 'rtl') ?? ''));
    // An empty paragraph adds no block.
    return text ? [{ type: 'text', text, dir: rtl ? 'rtl' : 'auto' }] : [];
  }

  async function imageBlock(picture: Element, links: Map<string, string | undefined>): Promise<SlideBlock[]> {
    const blip = all(picture, 'blip')[0];
    const name = blip && links.get(attribute(blip, 'embed') ?? '');
    if (!name?.startsWith('ppt/media/')) return [];
    const bytes = await part(name, LIMITS.entry);
    const mime = rasterMime(bytes);
    if (!mime) return [];
    // Counted each time a picture is shown, as each block carries its own copy in the URL: a 2 MB
    // logo on three slides makes 6 MB and is refused.
    pictures += bytes.length;
    if (pictures > LIMITS.images) refuse();
    const about = all(picture, 'cNvPr')[0];
    const alt = ((about && attribute(about, 'descr')) || 'Slide image').slice(0, 300);
    return [{ type: 'image', url: `data:${mime};base64,${bytes.toString('base64')}`, alt }];
  }

  const presentation = await xml('ppt/presentation.xml');
  const links = await relationships('ppt/presentation.xml');
  // Sections list their slides again, without the relationship.
  const listed = all(presentation, 'sldId').filter((node) => attribute(node, 'id', { prefixed: true }) !== undefined);
  if (listed.length < 1 || listed.length > LIMITS.slides) refuse();
  const slides: PreviewSlide[] = [];
  for (const [index, reference] of listed.entries()) {
    // A slide whose link is missing or leads outside refuses the deck, while such a picture is
    // merely left out.
    const name = links.get(attribute(reference, 'id', { prefixed: true }) ?? '') ?? refuse();
    if (!/^ppt\/slides\/[^/]+\.xml$/.test(name)) refuse();
    const slide = await xml(name);
    const own = await relationships(name);
    const blocks: SlideBlock[] = [];
    // Taken in the order of the XML, with each picture awaited in turn, so words and pictures keep
    // their places among each other.
    for (const node of Array.from(slide.getElementsByTagName('*'))) {
      if (node.localName === 'p') blocks.push(...textBlock(node));
      else if (node.localName === 'pic') blocks.push(...(await imageBlock(node, own)));
    }
    // The number follows the presentation's list, not the file name: `slide7.xml` listed first is
    // slide 1.
    slides.push({ number: index + 1, blocks });
  }
  return { kind: 'presentation', label: 'Slide content preview', limitation: LIMITATION, slides };
}
