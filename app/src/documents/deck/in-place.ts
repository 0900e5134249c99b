/** Changes single slides of a designed deck that others have worked on since: everything else in the file stays as it is. */
import type { Element } from '@xmldom/xmldom';
import { createSlideOrder, freePart } from '../edit/slide-order';
import { fillText } from '../edit/slide-words';
import { named, type Parts } from '../office/parts';
import { PRESENTATION, type Presentation, type SlideReference } from '../office/presentation';
import { children, els, textOf } from '../office/xml';
import { DocError } from '../paths';
import { unplaced } from './account';
import { knownPictures, type LoadImage, loadPictures, unshown } from './build';
import { type Edit, merged } from './edits';
import { languageOf } from './language';
import { type DeckOutline, type Given, normalizeOutline } from './outline';
import { type DeckPlan, planDeck } from './plan';
import { painter } from './pptx/colors';
import { runsRtl } from './pptx/recolour';
import { addNotes, drawSlide, mediaOf } from './pptx/render';
import { leaveRun } from './pptx/runs';
import { type KnownPicture, outlineOf, type StoredDeck } from './pptx/stored-outline';
import { themeOf } from './themes';

export interface Changes {
  /** What was done, for each edit. */
  phrases: string[];
  /**
   * What the plan had no place for, and pictures that couldn't be loaded or aren't shown.
   */
  missing: string[];
  /** What the parts of drawn slides show. */
  drawn: Map<string, Given>;
  pictures: Record<string, KnownPicture>;
  /** The slides that were drawn, as one deck. */
  plan?: DeckPlan;
}

/** These stay with a slide that is drawn anew. */
const STAYS = /\/(?:slideLayout|notesSlide|comments?)$/;

/**
 * Newer transitions stand inside an AlternateContent element, so both forms have to be recognised.
 */
const isTransition = (node: Element) => node.localName === 'transition' || (node.localName === 'AlternateContent' && named(node, 'transition').length > 0);

/**
 * The first shape whose placeholder is of one of these types. A shape that is no placeholder has
 * the type '' here and so doesn't match.
 */
const shapeFor = (parts: Parts, part: string, types: string[]) =>
  els(parts.xml(part), 'p', 'sp').find((shape) => types.includes(els(shape, 'p', 'ph')[0]?.getAttribute('type') ?? ''));

/** Writes the deck's new title where the old one stands at the foot of slides, and into the file's own data; answers on how many slides. */
export function changeTitle({ parts, slides }: Presentation, old: string, title: string): number {
  const names = parts.has('docProps/core.xml') ? named(parts.xml('docProps/core.xml'), 'title') : [];
  for (const name of names) name.textContent = title;
  // Only a foot that reads exactly like the old title is changed; one that somebody has reworded
  // stays.
  const feet = slides()
    .flatMap(({ part }) => shapeFor(parts, part, ['ftr']) ?? [])
    .filter((foot) => textOf(foot, 'a') === old);
  for (const foot of feet) fillText(foot, title);
  return feet.length;
}

/** `drawn` are slides that are known although their parts have changed, as after another theme. */
export async function changeInPlace(deck: Presentation, stored: StoredDeck, edits: Edit[], loadImage: LoadImage, drawn: Changes['drawn']): Promise<Changes> {
  const { parts, slides } = deck;
  const { slideAt, add, remove, move } = createSlideOrder(deck);
  const rtl = runsRtl(deck);
  // The direction comes from the file as it is now, not from the stored outline.
  const outline: DeckOutline = { ...stored.outline, direction: rtl ? 'rtl' : 'ltr' };
  const { t } = themeOf(outline);
  const look = { t, rtl, paint: painter(t) };
  // The caller's map of drawn slides is used itself, not a copy, so entries made or removed below
  // are seen there too.
  const result: Changes = { phrases: [], missing: [], drawn, pictures: {} };
  const media = await mediaOf(parts);
  // Taken once from the text of all slides, before the edits, so that a drawn slide writes its
  // chart numbers like the rest of the deck.
  const language = languageOf(
    slides()
      .map(({ part }) => textOf(parts.xml(part), 'a'))
      .join('\n'),
  );

  function setNotes(slide: string, notes: string): void {
    const [page] = parts.linked(slide, 'notesSlide');
    if (!notes) {
      // Empty notes take away the link to the notes page, not just its words.
      for (const { id, type } of parts.links(slide)) if (type.endsWith('/notesSlide')) parts.unlink(slide, id);
      return;
    }
    // A notes page without a body placeholder is treated like none at all, and addNotes has to
    // make one.
    const body = page && shapeFor(parts, page, ['body']);
    if (body) fillText(body, notes);
    else if (!addNotes(parts, slide, notes, rtl)) throw new DocError('This deck has no place for notes. Nothing was changed.');
  }

  /** That of the designer's own slides; a neighbour may have one for dividers. */
  function designedLayout(): string {
    const all = parts.linked(PRESENTATION, 'slideMaster').flatMap((master) => parts.linked(master, 'slideLayout'));
    const isPlain = (layout: string) => parts.xml(layout).documentElement!.getAttribute('type') === 'titleOnly';
    // A layout with only a title is preferred, then the first one of the masters, and the fixed
    // path is the last resort.
    return all.find(isPlain) ?? all[0] ?? 'ppt/slideLayouts/slideLayout1.xml';
  }

  /** Draws a slide into the part of the one it replaces, or into a new one; what doesn't fit goes on behind it. */
  async function design(content: Given, position: number, old?: SlideReference): Promise<string> {
    // The slide is planned as a deck of its own; `before` and `count` tell the planner where it
    // really stands. Replacing slide 3 of 5 gives 2 and 5, adding one there gives 2 and 6.
    const own = normalizeOutline({ ...outline, slides: [content] });
    const pictures = await loadPictures(own, loadImage);
    const count = slides().length + (old ? 0 : 1);
    const plan = planDeck(own, { ...pictures, before: position, count: Math.max(2, count), language });
    result.missing.push(...unplaced({ slides: [content] }, plan, position), ...pictures.missing, ...unshown(plan, pictures));
    Object.assign(result.pictures, knownPictures(own, pictures));
    const layout = designedLayout();
    for (const [index, slide] of plan.slides.entries()) {
      // The first planned slide goes into the old part, which keeps its links to layout, notes and
      // comments. Further ones get new parts behind it.
      if (old && index === 0) {
        // Held before the drawing and put back after it. They are imported because a node belongs
        // to one document.
        const transitions = children(parts.xml(old.part).documentElement!).filter(isTransition);
        for (const { id, type } of parts.links(old.part)) if (!STAYS.test(type)) parts.unlink(old.part, id);
        // The notes are held back from the drawing, as the old notes page is still linked:
        // setNotes fills that page, or unlinks it when there are no notes.
        await drawSlide(parts, old.part, { ...slide, notes: '' }, look, media);
        setNotes(old.part, slide.notes);
        const drawn = parts.xml(old.part);
        for (const node of transitions) drawn.documentElement!.appendChild(drawn.importNode(node, true));
        result.drawn.set(old.part, { ...slide.content });
        continue;
      }
      const part = freePart(parts, 'ppt/slides/slide');
      result.drawn.set(part, { ...slide.content });
      // The part has to be in the deck before its layout is linked and it is drawn. For position
      // 2, the second planned slide goes to 3.
      add(part, '', position + index);
      parts.link(part, layout, 'slideLayout');
      await drawSlide(parts, part, slide, look, media);
    }
    // Slides, fixes and issues of later edits are appended; all other fields stay those of the
    // first plan.
    result.plan = result.plan
      ? {
          ...result.plan,
          slides: [...result.plan.slides, ...plan.slides],
          fixes: [...result.plan.fixes, ...plan.fixes],
          issues: [...result.plan.issues, ...plan.issues],
        }
      : plan;
    return plan.slides.length > 1 ? `, on ${plan.slides.length} slides` : '';
  }

  async function update(slide: SlideReference, number: unknown, content: Given): Promise<string> {
    // What was drawn in this call comes first, so a second edit of the same slide builds on the
    // first one.
    const known = result.drawn.get(slide.part) ?? (await outlineOf(parts, slide.part, stored));
    if (known) return `drew slide ${number} anew${await design(merged(known, content), Number(number) - 1, slide)}`;
    const { title, notes, ...others } = content;
    if (Object.keys(content).length === 0) throw new DocError(`Say in content what is to change on slide ${number}.`);
    const place = shapeFor(parts, slide.part, ['title', 'ctrTitle']);
    // A slide that isn't known can't be drawn from its content, so only texts with a place in the
    // file can be set: the title, if there is a placeholder for it, and the notes.
    if (Object.keys(others).length > 0 || (title !== undefined && !place))
      throw new DocError(
        `Slide ${number} was changed since it was designed, or is one of several that belong together: drawing it anew would lose something. Nothing was changed. Use presentation_edit for its texts, table cells and chart data; "update" can set its title and notes; or give the whole slide with action "replace" when it is to be made anew.`,
      );
    const done: string[] = [];
    if (title !== undefined) {
      fillText(place!, String(title));
      done.push('title (its place and size stay)');
    }
    if (notes !== undefined) {
      setNotes(slide.part, String(notes));
      done.push('notes');
    }
    return `changed the ${done.join(' and the ')} of slide ${number}`;
  }

  async function apply({ action, slide: number, to, content }: Edit, index: number): Promise<string> {
    if (action === 'insert_after' || action === 'add') {
      const count = slides().length;
      // The position counts from 0 and the phrase from 1: after slide 2 means position 2, reported
      // as slide 3. A missing number, or one past the end, appends.
      const position = Number.isInteger(Number(number ?? Number.NaN)) && Number(number) <= count ? Math.max(0, Number(number)) : count;
      return `added slide ${position + 1}${await design(content, position)}`;
    }
    const slide = slideAt(number, index + 1);
    if (action === 'move') return move(number, to, index + 1);
    // An update that leaves the title alone keeps the slide in its run. So does one giving the
    // title without its count, as "Results" for a slide headed "Results (1/2)".
    const keepsTitle = action === 'update' && (content.title === undefined || textOf(parts.xml(slide.part), 'a').includes(`${content.title} (`));
    // This comes before the slide is drawn or removed, while its part still shows what it belonged
    // to.
    const others = keepsTitle ? '' : await leaveRun(deck, stored, slide.part, result.drawn);
    if (action === 'replace') return `drew slide ${number} anew${await design(content, Number(number) - 1, slide)}${others}`;
    if (action !== 'delete') return (await update(slide, number, content)) + others;
    // Otherwise the map would go on naming a part that is no longer in the deck.
    result.drawn.delete(slide.part);
    remove(slide);
    return `deleted slide ${number}${others}`;
  }

  // One after the other, since each edit changes the slide numbers and parts that the next one
  // reads.
  for (const [index, edit] of edits.entries()) result.phrases.push(await apply(edit, index));
  return result;
}
