/** Brings what people changed in a designed deck's file back into its outline, so that a new design keeps it. */

import type { LoadedPicture } from './build';
import type { DeckPicture, SlideElement } from './elements';
import { type DeckOutline, type ImageWish, normalizeOutline, type OutlineSlide, point, written } from './outline';
import { planDeck } from './plan';
import type { CurrentSlide } from './pptx/current';
import { FIRST_SLIDE_ID } from './pptx/frame';

const NOT_WRITTEN = new Set(['footer', 'deco-text', 'credit']);

interface Words {
  text: string;
  /** Page numbers, marks and credits are the designer's own. */
  own: boolean;
}

const wordsOf = (els: SlideElement[], rtl: boolean): Words[] =>
  els.flatMap((el) => {
    // One entry for each paragraph or table cell, in an order that changesBetween relies on;
    // right-to-left rows are taken from the last column to the first. Charts give none, as
    // keepChanges compares their values apart.
    const texts =
      el.t === 'text'
        ? el.paras.map(({ runs }) => runs.map(({ text }) => text).join(''))
        : el.t === 'table'
          ? [el.columns, ...el.rows].flatMap((row) => (rtl ? row.toReversed() : row))
          : [];
    return texts.filter((text) => text.trim()).map((text) => ({ text, own: NOT_WRITTEN.has(el.role) }));
  });

/**
 * With only "from" a text was removed, with only "to" one was added, with both one was replaced.
 */
interface Change {
  from?: Words;
  to?: string;
  /** The text before it on the slide. */
  after?: string;
}

/** The shortest way from the planned texts to those in the file; what changed at one place is taken in pairs. */
function changesBetween(planned: Words[], found: string[]): Change[] {
  // Each cell holds how many texts can still be matched in order from planned[i] and found[j] on.
  // The extra row and column of zeros stand for a list that has ended, and filling runs backwards
  // because a cell needs those after it.
  const common = Array.from({ length: planned.length + 1 }, () => new Array<number>(found.length + 1).fill(0));
  for (let i = planned.length - 1; i >= 0; i--) {
    for (let j = found.length - 1; j >= 0; j--) {
      common[i][j] = planned[i].text === found[j] ? common[i + 1][j + 1] + 1 : Math.max(common[i + 1][j], common[i][j + 1]);
    }
  }
  const changes: Change[] = [];
  let removed: Words[] = [];
  let added: string[] = [];
  let last: string | undefined;
  const flush = () => {
    for (let index = 0; index < Math.max(removed.length, added.length); index++) {
      changes.push({ from: removed[index], to: added[index], after: last });
      last = removed[index]?.text ?? last;
    }
    removed = [];
    added = [];
  };
  let [i, j] = [0, 0];
  while (i < planned.length || j < found.length) {
    // Planned A, B, C against found A, X, C: A matches, B goes to the removed and X to the added,
    // and the match of C flushes them as one change from B to X after A. On a tie the planned text
    // is taken first.
    if (i < planned.length && j < found.length && planned[i].text === found[j]) {
      flush();
      last = found[j];
      i++;
      j++;
    } else if (j >= found.length || (i < planned.length && common[i + 1][j] >= common[i][j + 1])) removed.push(planned[i++]);
    else added.push(found[j++]);
  }
  flush();
  return changes;
}

/**
 * These are the outline's own arrays, so a splice on one of them changes the slide.
 */
const pointLists = ({ points, columns = [] }: OutlineSlide) => [points, ...columns.map((column) => column.points)];

/** These fields steer the design, find pictures or are read elsewhere. */
const NOT_SHOWN = new Set(['intent', 'icon', 'type', 'image', 'notes']);

/** Puts a new text in the place of an old one where the outline holds it, whole or as a part of the old one. */
function rewrite(value: unknown, from: string, to: string): boolean {
  if (typeof value !== 'object' || value === null) return false;
  const fields = value as Record<string, unknown>;
  const shown = Object.entries(fields).filter(([key]) => !NOT_SHOWN.has(key));
  const texts = shown.filter((entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '');
  // Case is ignored, so a text shown in capitals still finds its field. Fields of this level are
  // tried before nested ones.
  const whole = texts.find(([, text]) => text.toLowerCase() === from.toLowerCase());
  if (whole) {
    fields[whole[0]] = to;
    return true;
  }
  for (const [key, text] of texts) {
    // The field may stand in the slide's text with other words around it, which must be unchanged.
    // If "Annual report" was shown as "Source: Annual report" and now reads "Source: Yearly
    // report", the field becomes "Yearly report". A field shorter than a third of the old text is
    // passed over.
    const at = from.indexOf(text);
    const [before, after] = [from.slice(0, at), from.slice(at + text.length)];
    if (at < 0 || text.length * 3 < from.length || !to.startsWith(before) || !to.endsWith(after)) continue;
    fields[key] = to.slice(before.length, to.length - after.length);
    return true;
  }
  return shown.some(([, inner]) => rewrite(inner, from, to));
}

/**
 * True means done or nothing to do; on false the caller lists a new text as lost.
 */
function apply(slide: OutlineSlide, { from, to, after }: Change): boolean {
  if (from?.own) return true;
  for (const points of pointLists(slide)) {
    // A change or removal looks for the old point, an addition for the point it follows: X added
    // after A in the list A, B is spliced in at 1, giving A, X, B.
    const at = points.findIndex((entry) => written(entry) === (from?.text ?? after));
    if (at < 0) continue;
    points.splice(from ? at : at + 1, from ? 1 : 0, ...(to === undefined ? [] : [point(to)]));
    return true;
  }
  // An addition that follows no known point has no field to go to, so it fails here. A removed
  // text leaves an empty string in its field.
  return from !== undefined && rewrite(slide, from.text, to ?? '');
}

/** Which planned slide each slide of the file was: by its words first, then by its id and place. */
function origins(planned: Words[][], current: CurrentSlide[]): (number | undefined)[] {
  const words = planned.map((list) => list.filter(({ own }) => !own));
  const pairs = current.flatMap(({ id, texts }, index) => {
    const found = new Set(texts);
    return words.map((own, plan) => {
      const shared = own.filter(({ text }) => found.has(text)).length / Math.max(1, own.length);
      // All words shared give 4, which outweighs id and place together at 1.5. The id alone
      // reaches the 1 needed below; the place alone, 0.5, does not.
      return { index, plan, score: shared * 4 + (id === FIRST_SLIDE_ID + plan ? 1 : 0) + (index === plan ? 0.5 : 0) };
    });
  });
  const result: (number | undefined)[] = current.map(() => undefined);
  const taken = new Set<number>();
  // The best pairs are settled first and a planned slide is given away once, so a copied slide
  // can't claim the same origin again.
  for (const { index, plan, score } of pairs.sort((one, other) => other.score - one.score)) {
    if (score < 1 || result[index] !== undefined || taken.has(plan)) continue;
    result[index] = plan;
    taken.add(plan);
  }
  return result;
}

export interface Kept {
  outline: DeckOutline;
  /** The picture that the file shows for a wish. */
  pictureOf(wish: ImageWish): LoadedPicture | undefined;
  changed: boolean;
  /** Texts that have no place in the outline. */
  lost: string[];
}

const keyOf = ({ path, url, query }: ImageWish) => JSON.stringify([path, url, query]);
const STAND_IN = { data: Buffer.alloc(0), mime: 'image/png', width: 16, height: 9, credit: '', alt: '' };

export function keepChanges(stored: DeckOutline, current: CurrentSlide[]): Kept {
  // Only this copy is edited; the stored outline stays as it was, since the plan and the picture
  // wishes are read from it.
  const outline = structuredClone(stored);
  const images = new Map<number, DeckPicture>();
  for (const [index, { image }] of stored.slides.entries()) {
    if (image?.path || image?.url) images.set(index, { ...STAND_IN, credit: image.credit ?? '' });
  }
  const plan = planDeck(stored, { images });
  const planned = plan.slides.map(({ els }) => wordsOf(els, plan.rtl));
  const origin = origins(planned, current);

  const pictures = new Map<string, LoadedPicture>();
  const lost: string[] = [];
  let changed = false;
  const order: unknown[] = [];
  for (const [index, slide] of current.entries()) {
    const from = origin[index];
    if (from === undefined) {
      changed = true;
      order.push({ title: slide.title, points: slide.body, notes: slide.notes });
      continue;
    }
    const { source, part, notes } = plan.slides[from];
    const own = outline.slides[source];
    for (const change of changesBetween(planned[from], slide.texts)) {
      // The number of a moved slide says nothing new.
      if (!change.from?.own) changed = true;
      if (!apply(own, change) && change.to) lost.push(change.to);
    }
    // Several planned slides may share one source. Its notes are taken from the first part, or a
    // later part would overwrite them.
    if (part <= 1 && slide.notes.trim() !== notes.trim()) {
      changed = true;
      own.notes = slide.notes.replace(/(?:^|\n+)Image: .*$/, '');
    }
    const { chart } = slide;
    // The strings are equal only if the keys come in the same order too, labels before series.
    if (own.chart && chart?.series.length && JSON.stringify(chart) !== JSON.stringify({ labels: own.chart.labels, series: own.chart.series })) {
      changed = true;
      own.chart = { ...own.chart, ...chart };
    }
    const wish = stored.slides[source].image;
    if (wish && slide.picture) pictures.set(keyOf(wish), { ...slide.picture, credit: wish.credit ?? '' });
    // The parts of one source add it once, at the place of the first in the file; a source with no
    // slide left there drops out.
    if (!order.includes(own)) order.push(own);
  }
  // Slides are compared by identity with the edited copy, so removed, new and reordered ones all
  // show here. A file without slides gives back the stored outline below.
  const moved = order.length !== outline.slides.length || order.some((slide, index) => slide !== outline.slides[index]);
  return {
    outline: order.length ? normalizeOutline({ ...outline, slides: order }) : stored,
    pictureOf: (wish) => pictures.get(keyOf(wish)),
    changed: changed || moved,
    lost,
  };
}
