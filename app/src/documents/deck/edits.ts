/** Changes to a stored outline, by slide number. */
import { isRecord } from '@agent-vantle/contract/reading';
import { DocError } from '../paths';
import { type DeckOutline, type Given, intentOf, type LayoutName, type Look, list, normalizeOutline, SLIDE_KEYS, str } from './outline';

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
  // A field may come under several names; the first one in SLIDE_KEYS order with a value wins and
  // the rest are dropped. A null under such a name is dropped too, so the stored value survives
  // the merge.
  const named = { ...content };
  for (const [field, keys] of Object.entries(SLIDE_KEYS)) {
    const given = keys.find((key) => content[key] !== undefined && content[key] !== null);
    for (const key of keys) delete named[key];
    if (given) named[field] = content[given];
  }
  // Without the empty list, the stored points would stay on the slide beside the new text.
  if (named.text && !named.points) named.points = [];
  return named;
}

export function merged(slide: Given, given: Given): Given {
  const content = ownNames(given);
  const result = { ...slide, ...content };
  // Under a headline of its own, a slide is no part of others.
  if (content.title !== undefined && content.title !== slide.title) delete result.run;
  // On a new intent, content that it doesn't show goes unless the same edit gives it: going from
  // chart to kpi drops the chart but keeps stats.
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

const ACTIONS = ['update', 'replace', 'insert_after', 'add', 'delete', 'move'];

/**
 * Entries that are no objects are left out before the count. One wrong action rejects the whole
 * list before a slide is touched.
 */
export function editsOf(given: unknown): Edit[] {
  const edits = list(given).filter(isRecord);
  if (edits.length > MAX_EDITS) throw new DocError(`Give at most ${MAX_EDITS} edits at once. Nothing was changed.`);
  return edits.map(({ action: wanted, slide, to, content }) => {
    const action = str(wanted) || 'update';
    if (!ACTIONS.includes(action))
      throw new DocError(`There is no action "${action}": use update, replace, insert_after, delete or move. Nothing was changed.`);
    return { action, slide, to, content: isRecord(content) ? content : {} };
  });
}

export interface DeckChanges {
  theme?: unknown;
  look?: Look;
  direction?: unknown;
  title?: unknown;
}

/** The outline with its changes, as they were written. */
export function edited(outline: DeckOutline, edits: unknown, changes: DeckChanges = {}): Given {
  const slides = outline.slides.map((slide): Given => ({ ...slide }));
  // From slide numbers to indexes: "3" gives 2, while 0, a missing number or one past the end
  // gives -1.
  const at = (shown: unknown): number => (Number.isInteger(Number(shown)) && Number(shown) <= slides.length ? Math.max(0, Number(shown)) - 1 : -1);
  // Numbers mean the deck as the edits before left it: after slide 2 is deleted, 3 is the former
  // slide 4.
  for (const { action, slide, to, content } of editsOf(edits)) {
    const index = at(slide);
    if (action === 'insert_after' || action === 'add') {
      // After 0 means at the front; a missing number or one past the end appends. Without the NaN,
      // null would count as 0.
      slides.splice(index >= 0 || Number(slide ?? Number.NaN) === 0 ? index + 1 : slides.length, 0, content);
      continue;
    }
    const old = slides[index];
    if (!old) throw new DocError(`There is no slide ${slide}. The deck has ${slides.length} slides.`);
    if (action === 'delete') slides.splice(index, 1);
    else if (action === 'replace') slides[index] = content;
    else if (action === 'move') {
      const target = at(to);
      if (target < 0) throw new DocError(`Cannot move to slide ${to}.`);
      // The inner splice takes the slide out first, so it ends at the wanted number: moving 2 to 4
      // in a deck of five gives 1, 3, 4, 2, 5.
      slides.splice(target, 0, ...slides.splice(index, 1));
    } else slides[index] = merged(old, content);
  }
  const { theme, look, direction, title } = changes;
  // A look counts only together with a theme, and a theme without one clears the stored look.
  return { ...outline, slides, ...(theme ? { theme, look } : {}), direction: direction || outline.direction, title: title || outline.title };
}

export const applyEdits = (...given: Parameters<typeof edited>): DeckOutline => normalizeOutline(edited(...given));
