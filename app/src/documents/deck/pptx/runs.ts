/** Slides that show together what was given as one say so in their titles: "Prices (2/3)". */
import { fillText } from '../../edit/slide-words';
import type { Parts } from '../../office/parts';
import type { Presentation } from '../../office/presentation';
import { els, textOf } from '../../office/xml';
import type { Given, Run } from '../outline';
import { outlineOf, rememberSlides, type StoredDeck } from './stored-outline';

const NUMBERED = /^(.+) \(\d+\/(\d+)\)$/s;

function numberedTitle(parts: Parts, slide: string) {
  const shape = els(parts.xml(slide), 'p', 'sp').find((one) => els(one, 'p', 'ph')[0]?.getAttribute('type') === 'title');
  const [, title, of] = NUMBERED.exec(shape ? textOf(shape, 'a') : '') ?? [];
  return shape && title ? { shape, title, of: Number(of) } : undefined;
}

/** Before a slide is taken out or gets another title: numbers the others anew, which stay known as they were. Answers what the agent should tell. */
export async function leaveRun({ parts, slides }: Presentation, stored: StoredDeck, leaving: string, drawn = new Map<string, Given>()): Promise<string> {
  const own = numberedTitle(parts, leaving);
  if (!own) return '';
  const others = slides().flatMap(({ part }) => {
    const other = part === leaving ? undefined : numberedTitle(parts, part);
    return other?.title === own.title && other.of === own.of ? [{ part, shape: other.shape }] : [];
  });
  if (others.length !== own.of - 1) return '';
  const isAlone = others.length === 1;
  // What was changed a moment ago is not as it was drawn.
  parts.settle();
  for (const [index, { part, shape }] of others.entries()) {
    const known = drawn.get(part) ?? (await outlineOf(parts, part, stored));
    fillText(shape, isAlone ? own.title : `${own.title} (${index + 1}/${others.length})`);
    if (!known) continue;
    const { run, ...slide } = known as Given & { run?: Run };
    const next = run && !isAlone ? { ...slide, run: { ...run, part: index + 1, of: others.length } } : slide;
    if (drawn.has(part)) drawn.set(part, next);
    else await rememberSlides(parts, stored, new Map([[part, next]]), {});
  }
  return ` and numbered the rest of "${own.title}" anew`;
}
