/** Compares what a deck was given with what stands on its slides, so that nothing is lost without a word. */
import { isRecord } from '@agent-vantle/contract/reading';
import { isCircular } from './chart-values';
import type { SlideElement } from './elements';
import { chartNumber, type Given, str } from './outline';
import type { DeckPlan, PlannedSlide } from './plan';

/** Says how a slide is made, not what it shows; pictures are named elsewhere. */
const SETTINGS = new Set(['intent', 'layout', 'icon', 'image', 'type', 'kind', 'run', 'theme', 'look', 'direction', 'rtl', 'path', 'slides', 'id']);

/** Numbers of pages, steps and parts are the designer's own. */
const OWN = new Set(['page', 'deco-text']);

/** Blanks and the colon of a lead-in are set in other ways than they were written. */
const bare = (text: string) => text.replace(/[\s:：]+/g, ' ').trim();

function textsOf(el: SlideElement): string[] {
  if (el.t === 'text') return OWN.has(el.role) ? [] : el.paras.map(({ runs }) => runs.map(({ text }) => text).join(''));
  if (el.t === 'table') return [...el.columns, ...el.rows.flat()];
  if (el.t !== 'chart') return [];
  const { labels, series, unit, title } = el.chart;
  // Beside a circle there is no axis that says the unit.
  const axis = isCircular(el.chart) && unit !== '%' ? '' : unit;
  return [...labels, axis, title, ...series.flatMap(({ name, values }) => [name, ...values.map(String)])];
}

/** How often the words stand in the text, not as a part of other words or numbers. */
function countIn(text: string, words: string): number {
  const begins = /^[\p{L}\p{N}]/u.test(words) ? '(?<![\\p{L}\\p{N}]|\\p{N}[.,])' : '';
  const ends = /[\p{L}\p{N}]$/u.test(words) ? '(?![\\p{L}\\p{N}]|[.,]\\p{N})' : '';
  return text.match(new RegExp(begins + words.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&') + ends, 'gu'))?.length ?? 0;
}

/** Whether the text begins at the end of one of these and goes on at the beginning of others. */
function isDivided(text: string, shown: string[]): boolean {
  const goesOn = (rest: string): boolean =>
    shown.some((other) => other.startsWith(rest)) ||
    shown.some((other) => other !== '' && rest.startsWith(other) && goesOn(rest.slice(other.length).trimStart()));
  for (let length = text.length - 1; length > 0; length--) {
    const begin = text.slice(0, length).trimEnd();
    if (shown.some((other) => other.endsWith(begin)) && goesOn(text.slice(length).trimStart())) return true;
  }
  return false;
}

/** Every text and number of a value, as the slides would show it. */
function given(value: unknown, key = ''): string[] {
  if (SETTINGS.has(key)) return [];
  if (Array.isArray(value)) return value.flatMap((entry) => given(entry, key));
  if (isRecord(value)) return Object.entries(value).flatMap(([name, entry]) => given(entry, name));
  if (key === 'values' || key === 'data') return [chartNumber(value)].flatMap((number) => (number === null ? [] : [String(number)]));
  return str(value, Number.POSITIVE_INFINITY)
    .split('\n')
    .filter((line) => line.trim());
}

function missingOn(shown: string[], value: unknown): string[] {
  const texts = shown.map(bare).filter(Boolean);
  // The same number may be there many times: each has a place of its own.
  const whole = new Map<string, number>();
  for (const text of texts) whole.set(text, (whole.get(text) ?? 0) + 1);
  const all = texts.join('\n');
  const within = new Map<string, number>();
  return given(value).filter((text) => {
    const wanted = bare(text);
    const own = whole.get(wanted) ?? 0;
    if (!wanted || own > 0) {
      whole.set(wanted, own - 1);
      return false;
    }
    const inside = within.get(wanted) ?? countIn(all, wanted) - texts.filter((other) => other === wanted).length;
    within.set(wanted, inside - 1);
    return inside <= 0 && !isDivided(wanted, texts);
  });
}

const MOST_NAMED = 20;

/** What an outline holds and no slide shows, in words for the agent. */
export function unplaced(outline: unknown, { slides }: Pick<DeckPlan, 'slides'>, before = 0): string[] {
  if (!isRecord(outline)) return [];
  const { title, subtitle, author, date } = outline;
  const own = Array.isArray(outline.slides) ? outline.slides : [outline.slides];
  const textsOn = (some: PlannedSlide[]) => some.flatMap(({ els }) => els.flatMap(textsOf));
  const missing = [
    ...missingOn(textsOn(slides), { title, subtitle, author, date }).map((text) => `"${text}"`),
    ...own.flatMap((slide, index) => {
      const its = slides.filter(({ source }) => source === index);
      const { notes, ...content }: Given = isRecord(slide) ? slide : { title: slide };
      const lost = [...missingOn(textsOn(its), content), ...missingOn([its.map((one) => one.notes).join('\n')], notes)];
      return lost.map((text) => `"${text}" of slide ${before + slides.indexOf(its[0]!) + 1}`);
    }),
  ];
  if (missing.length === 0) return [];
  const more = missing.length > MOST_NAMED ? ` and ${missing.length - MOST_NAMED} more` : '';
  return [
    `Not on any slide: ${missing
      .slice(0, MOST_NAMED)
      .map((text) => (text.length > 200 ? `${text.slice(0, 200)}...` : text))
      .join(', ')}${more}`,
  ];
}
