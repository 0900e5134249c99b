/** From an outline as the agent wrote it to the finished files and a summary of what was made. */
import { missingGlyphs } from '../fonts';
import type { DeckPicture } from './elements';
import { type DeckOutline, type ImageWish, normalizeOutline } from './outline';
import { renderPdf } from './pdf/render';
import { type DeckPlan, planDeck } from './plan';
import { renderPptx } from './pptx/render';
import type { ThemeName } from './themes';

export type LoadedPicture = Omit<DeckPicture, 'alt'>;
/** Gives the picture that an outline slide wishes for, or nothing. It may fail. */
export type LoadImage = (wish: ImageWish, slide: number) => Promise<LoadedPicture | undefined>;

export interface DeckSummary {
  slides: number;
  theme: ThemeName;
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

export function summarize(plan: DeckPlan, missing = 0): DeckSummary {
  const layouts = plan.slides.map(({ layout, els, source }, index) => {
    const title = els.find((el) => el.role === 'title');
    const text = title?.t === 'text' ? title.paras[0].runs.map((run) => run.text).join('') : '';
    return `${index + 1}. ${layout.replace('_', ' ')}: ${text.slice(0, 70)} (outline slide ${source + 1})`;
  });
  const texts = plan.slides.flatMap(({ els }) => els.flatMap((el) => (el.t === 'text' ? el.paras.flatMap(({ runs }) => runs.map(({ text }) => text)) : [])));
  const unseen = missingGlyphs(texts.join(''));
  const notes = [
    missing > 0 && `${missing} image${missing > 1 ? 's' : ''} could not be found; those slides use a layout without a picture.`,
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

export async function buildDeck(given: unknown, { loadImage }: { loadImage: LoadImage }): Promise<DeckBuild> {
  const outline = normalizeOutline(given);
  const images = new Map<number, DeckPicture>();
  let missing = 0;
  for (const [index, slide] of outline.slides.entries()) {
    const wish = slide.image;
    if (!wish) continue;
    // A picture that can't be had is a reason for another layout, not for no deck.
    const picture = await loadImage(wish, index).catch(() => undefined);
    if (!picture?.data.length || !picture.width || !picture.height || !PICTURES.has(picture.mime)) {
      missing += 1;
      continue;
    }
    images.set(index, { ...picture, alt: wish.alt || slide.title });
    if (picture.ref) slide.image = { ...wish, ...picture.ref, ...(picture.credit ? { credit: picture.credit } : {}) };
  }
  const plan = planDeck(outline, { images });
  const pptx = await renderPptx(plan, outline, outline);
  const pdf = await renderPdf(plan, outline);
  return { pptx, pdf, plan, outline, summary: summarize(plan, missing) };
}
