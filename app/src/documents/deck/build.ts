/** From an outline as the agent wrote it to the finished files and a summary of what was made. */
import { missingGlyphs } from '../fonts';
import { DocError } from '../paths';
import { unplaced } from './account';
import type { DeckPicture } from './elements';
import { type DeckOutline, type ImageWish, type Look, normalizeOutline } from './outline';
import { renderPdf } from './pdf/render';
import { groundFor } from './pictures';
import { type DeckPlan, planDeck } from './plan';
import { renderPptx } from './pptx/render';
import { digest, type KnownPicture, storeOutline, wishKey } from './pptx/stored-outline';
import { themeOf } from './themes';

/**
 * The alt text is left out because the wish or the slide's title supplies it once the picture is
 * loaded.
 */
export type LoadedPicture = Omit<DeckPicture, 'alt'>;
/** Gives the picture that an outline slide wishes for, or nothing. It may fail. */
export type LoadImage = (wish: ImageWish, slide: number) => Promise<LoadedPicture | undefined>;

export interface DeckSummary {
  slides: number;
  theme: string;
  direction: 'rtl' | 'ltr';
  layouts: string[];
  fixed: string[];
  problems: string[];
  note?: string;
}

export interface DeckBuild {
  pptx: Buffer;
  pdf: Buffer;
  plan: DeckPlan;
  outline: DeckOutline;
  summary: DeckSummary;
}

const PICTURES = new Set(['image/png', 'image/jpeg', 'image/jpg']);

/**
 * Each layout line joins the slide's number, its layout and up to 70 characters of its title, as
 * in "2. two column: Costs" for a layout "two_column". Without a title in text form nothing
 * follows the colon.
 */
export function summarize(plan: DeckPlan, missing: string[] = []): DeckSummary {
  const layouts = plan.slides.map(({ layout, els }, index) => {
    const title = els.find((el) => el.role === 'title');
    const text = title?.t === 'text' ? title.paras[0].runs.map((run) => run.text).join('') : '';
    return `${index + 1}. ${layout.replace('_', ' ')}: ${text.slice(0, 70)}`;
  });
  const texts = plan.slides.flatMap(({ els }) => els.flatMap((el) => (el.t === 'text' ? el.paras.flatMap(({ runs }) => runs.map(({ text }) => text)) : [])));
  const unseen = missingGlyphs(texts.join(''));
  // A condition that doesn't hold leaves false in the list; the filter takes it out, so that the
  // note is absent when there is nothing to tell.
  const notes = [
    missing.length > 0 && `${missing.join('. ')}.`,
    unseen.length > 0 && `The PDF has no font for these characters and shows boxes: ${unseen.slice(0, 20).join(' ')}`,
  ].filter(Boolean);
  return {
    slides: plan.slides.length,
    theme: plan.theme,
    direction: plan.rtl ? 'rtl' : 'ltr',
    layouts,
    fixed: plan.fixes,
    problems: plan.issues.map(({ slide, kind }) => `slide ${slide}: ${kind}`),
    ...(notes.length ? { note: notes.join(' ') } : {}),
  };
}

export interface Pictures {
  /**
   * Keyed by the slide's place in the outline, from 0, which is what a planned slide calls its
   * source.
   */
  images: Map<number, DeckPicture>;
  logo?: DeckPicture;
  /** What could not be had, in words for the agent. */
  missing: string[];
}

export const logoAlt = ({ name }: Look): string => `Logo: ${name}`;

const MISSING = 'could not be found';

/** Loads what the slides and the look wish for. A picture that can't be had is a reason for another layout, not for no deck. */
export async function loadPictures(outline: DeckOutline, loadImage: LoadImage): Promise<Pictures> {
  const { slides, look } = outline;
  const { t } = themeOf(outline);
  const missing: string[] = [];
  // Turns a failure of loadImage into one line in the missing list and gives undefined, so one bad
  // picture can't stop the others.
  async function load(wish: ImageWish, index: number, what: string): Promise<LoadedPicture | undefined> {
    try {
      const picture = await loadImage(wish, index);
      // Data, both sizes and a listed type are all needed; a picture of zero width or of another
      // format counts as not found.
      if (picture?.data.length && picture.width && picture.height && PICTURES.has(picture.mime)) return picture;
      missing.push(`${what} ${MISSING}`);
    } catch (error) {
      // Only a DocError's own words are passed on. Its final full stop goes because summarize
      // joins the messages with full stops: "No access." gives "The logo could not be used: No
      // access".
      missing.push(`${what} ${error instanceof DocError ? `could not be used: ${error.message.replace(/\.$/, '')}` : MISSING}`);
    }
    return undefined;
  }
  const images = new Map<number, DeckPicture>();
  for (const [index, slide] of slides.entries()) {
    const wish = slide.image;
    const picture = wish && (await load(wish, index, `The picture for "${slide.title || `slide ${index + 1}`}"`));
    if (!picture) continue;
    const ground = groundFor(picture, t.surface);
    images.set(index, { ...picture, alt: wish.alt || slide.title, ...(wish.whole && { whole: true }), ground });
    // Puts the picture's ref and credit into the outline's own wish. knownPictures makes its keys
    // from these changed wishes, so it must run after this.
    if (picture.ref) slide.image = { ...wish, ...picture.ref, ...(picture.credit ? { credit: picture.credit } : {}) };
  }
  const logo = look?.logo && (await load(look.logo, 0, 'The logo'));
  if (logo?.lettered)
    missing.push(
      'The words in the logo are text, so they may stand in another typeface than in the original: compare them, or ask for a PNG or an SVG with outlines',
    );
  const ground = logo && groundFor(logo, t.bg);
  return { images, missing, ...(logo && { logo: { ...logo, credit: '', alt: logoAlt(look), ground } }) };
}

/** Not every layout has a place for a picture. */
export const unshown = ({ slides }: DeckPlan, { images }: Pictures): string[] =>
  [...images].flatMap(([index, picture]) => {
    // One outline slide may have been planned as several, and one of them showing the picture is
    // enough. Buffers are compared by identity, so the plan must carry the loaded buffer itself
    // and not a copy.
    const own = slides.filter(({ source }) => source === index);
    if (own.some(({ els }) => els.some((el) => el.t === 'image' && el.img.data === picture.data))) return [];
    return [`The picture for "${picture.alt}" is not shown: a ${own[0]?.layout.replace('_', ' ')} slide has no place for one`];
  });

/** By what the deck's file knows its pictures again. */
export function knownPictures({ slides, look }: DeckOutline, { images, logo }: Pictures): Record<string, KnownPicture> {
  const found = [...slides.map(({ image }, index) => [image, images.get(index)] as const), [look?.logo, logo] as const];
  return Object.fromEntries(
    found.flatMap(([wish, picture]) => {
      if (!wish || !picture) return [];
      // The digest takes the place of the bytes. If two wishes give the same key, the later entry
      // stays, with the logo last of all.
      const { data, ...about } = picture;
      return [[wishKey(wish), { ...about, digest: digest(data) }]];
    }),
  );
}

/**
 * The order matters: loading changes the wishes in the outline, which planning and knownPictures
 * then read. The summary compares the plan with the outline as given, not as normalized, so that
 * what normalizing dropped can be reported too.
 */
export async function buildDeck(given: unknown, { loadImage }: { loadImage: LoadImage }): Promise<DeckBuild> {
  const outline = normalizeOutline(given);
  const pictures = await loadPictures(outline, loadImage);
  const plan = planDeck(outline, pictures);
  const known = knownPictures(outline, pictures);
  // The deck knows itself as it is shown, slide by slide.
  const shown = { ...outline, slides: plan.slides.map(({ content }) => content) };
  const pptx = await renderPptx(plan, shown, (deck) => storeOutline(deck, shown, known));
  const pdf = await renderPdf(plan, shown);
  return { pptx, pdf, plan, outline: shown, summary: summarize(plan, [...unplaced(given, plan), ...pictures.missing, ...unshown(plan, pictures)]) };
}
