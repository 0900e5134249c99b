/** Changes to a stored outline, by slide number. */
import { isRecord } from '@agent-vantle/contract/reading';
import { DeckError, type DeckOutline, type Given, intentOf, type LayoutName, type Look, list, normalizeOutline, SLIDE_KEYS, str } from './outline';

const MAX_EDITS = 100;

/** What belongs to one kind of slide, and the kinds that show it. */
const SHOWN_BY: Record<string, LayoutName[]> = {
  chart: ['chart'],
  table: ['table'],
  stats: ['kpi'],
  steps: ['timeline', 'process'],
  quote: ['quote'],
  columns: ['two_column', 'comparison'],
};

/** The content under the fields' own names, so that "bullets" replaces a slide's points. */
function ownNames(content: Given): Given {
  const named = { ...content };
  for (const [field, keys] of Object.entries(SLIDE_KEYS)) {
    const given = keys.find((key) => content[key] !== undefined && content[key] !== null);
    for (const key of keys) delete named[key];
    if (given) named[field] = content[given];
  }
  if (named.text && !named.points) named.points = [];
  return named;
}

export function merged(slide: Given, given: Given): Given {
  const content = ownNames(given);
  const result = { ...slide, ...content };
  const intent = intentOf(content.intent);
  if (content.intent !== undefined && intent !== intentOf(slide.intent)) {
    for (const [field, shownBy] of Object.entries(SHOWN_BY)) {
      // Asking for a chart slide is no reason to lose the chart that is there.
      if (!(field in content) && !shownBy.some((name) => name === intent)) delete result[field];
    }
  }
  return result;
}

export interface Edit {
  action: string;
  slide: unknown;
  to: unknown;
  content: Given;
}

export const editsOf = (given: unknown): Edit[] =>
  list(given, MAX_EDITS)
    .filter(isRecord)
    .map(({ action, slide, to, content }) => ({ action: str(action, 20) || 'update', slide, to, content: isRecord(content) ? content : {} }));

export interface DeckChanges {
  theme?: unknown;
  look?: Look;
  direction?: unknown;
  title?: unknown;
}

/** `lengths` says how many slides each of the outline's takes: edits count the slides as they are shown. */
export function applyEdits(outline: DeckOutline, edits: unknown, changes: DeckChanges = {}, lengths: number[] = []): DeckOutline {
  const entries = outline.slides.map((slide, index) => ({ slide: { ...slide } as Given, length: lengths[index] || 1 }));
  const at = (shown: unknown): number => {
    let left = Number.isInteger(Number(shown)) && Number(shown) > 0 ? Number(shown) : Number.POSITIVE_INFINITY;
    return entries.findIndex(({ length }) => {
      left -= length;
      return left <= 0;
    });
  };
  const count = () => entries.reduce((sum, { length }) => sum + length, 0);
  for (const { action, slide, to, content } of editsOf(edits)) {
    const index = at(slide);
    if (action === 'insert_after' || action === 'add') {
      entries.splice(Number(slide) === 0 || index >= 0 ? index + 1 : entries.length, 0, { slide: content, length: 1 });
      continue;
    }
    const entry = entries[index];
    if (!entry) throw new DeckError(`There is no slide ${slide}. The deck has ${count()} slides.`);
    if (action === 'delete') entries.splice(index, 1);
    else if (action === 'replace') entries[index] = { slide: content, length: 1 };
    else if (action === 'move') {
      const target = at(to);
      if (target < 0) throw new DeckError(`Cannot move to slide ${to}.`);
      entries.splice(target, 0, ...entries.splice(index, 1));
    } else entry.slide = merged(entry.slide, content);
  }
  const { theme, look, direction, title } = changes;
  return normalizeOutline({
    ...outline,
    slides: entries.map((entry) => entry.slide),
    ...(theme ? { theme, look } : {}),
    direction: direction || outline.direction,
    title: title || outline.title,
  });
}
