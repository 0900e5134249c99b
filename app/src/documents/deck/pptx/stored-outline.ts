/** Every designed deck carries its outline, and by what it can tell whether a slide is still as it was drawn. */
import { createHash } from 'node:crypto';
import { isRecord } from '@agent-vantle/contract/reading';
import { relsName } from '../../office/package';
import type { Parts } from '../../office/parts';
import { PRESENTATION, type Presentation } from '../../office/presentation';
import { els, textOf } from '../../office/xml';
import type { LoadedPicture } from '../build';
import { type DeckOutline, type Given, type ImageWish, normalizeOutline, type OutlineSlide } from '../outline';
import { pickTheme } from '../themes';
import { XML } from './frame';

export const OUTLINE_NS = 'urn:agentvantle:deck:1';
const ITEM = 'customXml/item1.xml';
const ITEM_ID = '{6F1D3B2A-8C4E-4B7A-9E21-5A0C2D7E9B13}';
const CUSTOM = 'http://schemas.openxmlformats.org/officeDocument/2006/customXml';
const PROPERTIES = 'application/vnd.openxmlformats-officedocument.customXmlProperties+xml';
const MAX_ITEM = 2 * 1024 * 1024;

/** A picture in the deck's file, which the digest finds there. */
export type KnownPicture = Omit<LoadedPicture, 'data'> & { digest: string };

/** What the file was when its slides were drawn. */
interface Drawn {
  /** Of everything but the outline. */
  digest: string;
  /** In their order: the outline's slide that each shows, from 0, and its digest with all that belongs to it. */
  slides: { source: number; digest: string }[];
  /** Those that were drawn singly later. */
  later?: { slide: Given; digest: string }[];
  /** What was found for the outline's wishes. */
  pictures: Record<string, KnownPicture>;
}
export interface StoredDeck {
  outline: DeckOutline;
  /** Older decks have none. */
  drawn?: Drawn;
  /** The part that holds it. */
  item: string;
}

export const digest = (data: Uint8Array): string => createHash('sha256').update(data).digest('base64');

async function digestOf(parts: Parts, names: string[]): Promise<string> {
  const hash = createHash('sha256');
  for (const name of names.toSorted()) hash.update(`${name}\n`).update(await parts.bytes(name));
  return hash.digest('base64');
}

/** A slide's part and those that only it has: charts with their data, pictures, notes. */
const SHARED = /\/(?:slideLayout|slideMaster|notesMaster|slide|theme)$/;
function belongings(parts: Parts, slide: string): string[] {
  const found = new Set([slide]);
  for (const name of found) for (const { type, target } of parts.links(name)) if (target && parts.has(target) && !SHARED.test(type)) found.add(target);
  return [...found].flatMap((name) => (parts.has(relsName(name)) ? [name, relsName(name)] : [name]));
}

const slideDigest = (parts: Parts, slide: string): Promise<string> => digestOf(parts, belongings(parts, slide));
const fileDigest = (parts: Parts): Promise<string> =>
  digestOf(
    parts,
    parts.names().filter((name) => name !== ITEM),
  );

/** Whether nobody and nothing has changed the file since it was drawn. */
export const isAsDrawn = async (parts: Parts, { drawn }: StoredDeck): Promise<boolean> => drawn !== undefined && drawn.digest === (await fileDigest(parts));

export const wishKey = ({ path, url, query }: ImageWish): string => JSON.stringify([path, url, query]);

export const writeOutline = (parts: Parts, { outline, drawn, item }: StoredDeck) =>
  parts.put(item, `${XML}<deck xmlns="${OUTLINE_NS}">${Buffer.from(JSON.stringify({ ...outline, drawn })).toString('base64')}</deck>`);

export async function storeOutline({ parts, slides }: Presentation, outline: DeckOutline, pictures: Drawn['pictures']): Promise<void> {
  parts.add(PRESENTATION, ITEM, '', 'customXml', 'application/xml');
  const properties = `${XML}<ds:datastoreItem xmlns:ds="${CUSTOM}" ds:itemID="${ITEM_ID}"><ds:schemaRefs><ds:schemaRef ds:uri="${OUTLINE_NS}"/></ds:schemaRefs></ds:datastoreItem>`;
  parts.add(ITEM, 'customXml/itemProps1.xml', properties, 'customXmlProps', PROPERTIES);
  parts.settle();
  const digests = await Promise.all(slides().map(({ part }) => slideDigest(parts, part)));
  const drawn = { digest: await fileDigest(parts), slides: digests.map((digest, source) => ({ source, digest })), pictures };
  writeOutline(parts, { outline, drawn, item: ITEM });
}

/** The outline of a slide that nobody has touched since it was drawn; none where it goes on over several. */
export async function outlineOf(parts: Parts, part: string, { outline, drawn }: StoredDeck): Promise<Given | undefined> {
  const digest = await slideDigest(parts, part);
  const later = drawn?.later?.find((slide) => slide.digest === digest);
  if (later) return later.slide;
  const source = drawn?.slides.find((slide) => slide.digest === digest)?.source;
  if (source === undefined || drawn!.slides.filter((slide) => slide.source === source).length > 1) return undefined;
  return { ...outline.slides[source] };
}

/** Notes down slides that were drawn singly, and their pictures. */
export async function rememberSlides(parts: Parts, stored: StoredDeck, slides: Map<string, Given>, pictures: Drawn['pictures']): Promise<void> {
  parts.settle();
  const later = await Promise.all([...slides].map(async ([part, slide]) => ({ slide, digest: await slideDigest(parts, part) })));
  if (!stored.drawn) return;
  stored.drawn.later = [...(stored.drawn.later ?? []), ...later];
  Object.assign(stored.drawn.pictures, pictures);
}

function footOf({ parts, slides }: Pick<Presentation, 'parts' | 'slides'>): string {
  const shapes = slides().flatMap(({ part }) => els(parts.xml(part), 'p', 'sp'));
  const foot = shapes.find((shape) => els(shape, 'p', 'ph')[0]?.getAttribute('type') === 'ftr');
  return foot ? textOf(foot, 'a') : '';
}

/** A file that is passed on must not tell what was taken out of it: the outline keeps only what the slides still show. */
export async function forgetGone({ parts, slides }: Presentation, stored: StoredDeck): Promise<void> {
  parts.settle();
  const { outline, drawn } = stored;
  const found = new Set(await Promise.all(slides().map(({ part }) => slideDigest(parts, part))));
  const bare = (text: string) => text.replace(/\s+/g, '');
  const words = bare(
    slides()
      .map(({ part }) => textOf(parts.xml(part), 'a'))
      .join(''),
  );
  const still = (text: string) => (words.includes(bare(text)) ? text : '');
  const kept = (drawn?.slides ?? []).filter(({ digest }) => found.has(digest));
  const sources = [...new Set(kept.map(({ source }) => source))];
  const left = sources.map((source) => outline.slides[source]!);
  const next: DeckOutline = {
    ...outline,
    // It may have been chosen by words that are gone.
    theme: pickTheme(outline),
    // Slides that come later have the same foot as the others.
    title: still(outline.title) || footOf({ parts, slides }),
    subtitle: still(outline.subtitle),
    author: still(outline.author),
    date: still(outline.date),
    slides: left.length > 0 ? left : normalizeOutline({ slides: [''] }).slides,
  };
  if (drawn) {
    const later = (drawn.later ?? []).filter(({ digest }) => found.has(digest));
    const wishes = [...left, ...later.map(({ slide }) => slide as Partial<OutlineSlide>)].flatMap(({ image }) => image ?? []);
    const keys = new Set([...wishes, ...(outline.look?.logo ? [outline.look.logo] : [])].map(wishKey));
    stored.drawn = {
      ...drawn,
      slides: kept.map((slide) => ({ ...slide, source: sources.indexOf(slide.source) })),
      ...(later.length > 0 ? { later } : { later: undefined }),
      pictures: Object.fromEntries(Object.entries(drawn.pictures).filter(([key]) => keys.has(key))),
    };
  }
  stored.outline = next;
  writeOutline(parts, stored);
}

export function readOutline(parts: Parts): StoredDeck | null {
  for (const name of parts.names().filter((part) => /^customXml\/item\d+\.xml$/.test(part))) {
    const text = parts.text(name);
    if (text.length > MAX_ITEM) continue;
    const [, encoded] = new RegExp(`<deck xmlns="${OUTLINE_NS}">([A-Za-z0-9+/=]+)</deck>`).exec(text) ?? [];
    if (!encoded) continue;
    try {
      const stored: unknown = JSON.parse(Buffer.from(encoded, 'base64').toString());
      const given = isRecord(stored) && isRecord(stored.drawn) ? stored.drawn : {};
      const drawn = Array.isArray(given.slides) && isRecord(given.pictures) ? (given as unknown as Drawn) : undefined;
      return { outline: normalizeOutline(stored), item: name, ...(drawn && { drawn }) };
    } catch {
      return null; // damaged, or not an outline: the deck can't be designed again
    }
  }
  return null;
}
