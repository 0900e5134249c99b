/** Changes to a stored outline, by slide number. */
import { isRecord } from '@agent-vantle/contract/reading';
import { DeckError, type DeckOutline, type Given, intentOf, type LayoutName, list, normalizeOutline, SLIDE_KEYS, str } from './outline';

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

function update(slide: Given, given: Given): Given {
  const content = ownNames(given);
  const merged = { ...slide, ...content };
  const intent = intentOf(content.intent);
  if (content.intent !== undefined && intent !== intentOf(slide.intent)) {
    for (const [field, shownBy] of Object.entries(SHOWN_BY)) {
      // Asking for a chart slide is no reason to lose the chart that is there.
      if (!(field in content) && !shownBy.some((name) => name === intent)) delete merged[field];
    }
  }
  return merged;
}

export interface DeckChanges {
  theme?: unknown;
  direction?: unknown;
  title?: unknown;
}

export function applyEdits(outline: DeckOutline, edits: unknown, { theme, direction, title }: DeckChanges = {}): DeckOutline {
  const slides: Given[] = outline.slides.map((slide) => ({ ...slide }));
  const isIndex = (index: number) => Number.isInteger(index) && index >= 0 && index < slides.length;
  for (const edit of list(edits, MAX_EDITS).filter(isRecord)) {
    const action = str(edit.action, 20) || 'update';
    const content = isRecord(edit.content) ? edit.content : {};
    const index = Number(edit.slide) - 1;
    if (action === 'insert_after' || action === 'add') {
      slides.splice(index === -1 || isIndex(index) ? index + 1 : slides.length, 0, content);
      continue;
    }
    if (!isIndex(index)) throw new DeckError(`There is no slide ${edit.slide}. The deck has ${slides.length} slides.`);
    if (action === 'delete') slides.splice(index, 1);
    else if (action === 'replace') slides[index] = content;
    else if (action === 'move') {
      const to = Number(edit.to) - 1;
      if (!isIndex(to)) throw new DeckError(`Cannot move to slide ${edit.to}.`);
      slides.splice(to, 0, ...slides.splice(index, 1));
    } else slides[index] = update(slides[index], content);
  }
  return normalizeOutline({ ...outline, slides, theme: theme || outline.theme, direction: direction || outline.direction, title: title || outline.title });
}
