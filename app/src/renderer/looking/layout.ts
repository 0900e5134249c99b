/** Faults of a page's layout: what sticks out, is cut off, or lies over something else. */
import { areaOf, type Box, boxOf, clipsOf, heightOf, quote, selectorOf, shared, styleOf, upwards, widthOf } from './boxes';
import { type Item, type Problem, problem } from './problems';
import { letters, type Text, visiblePart } from './texts';

/** Subpixels and the slant of letters. */
const SLACK = 2;

/** A poster, slide or printed page keeps its size on every screen. */
export function isFixedDesign(): boolean {
  // Boards are found by marker or class name. A lone child of body, leaving out scripts, styles
  // and the like, is a candidate as well.
  const boards = document.querySelectorAll<HTMLElement>('[data-artboard],.artboard,.canvas,.design,.post,.story,.poster,.page,.slide,.sheet');
  const alone = [...document.body.children].filter((child) => !child.matches('script,style,link,template,noscript'));
  const candidates = [...boards, ...(alone.length === 1 ? [alone[0]!] : [])];
  return candidates.some((board) => {
    // The style map gives computed values, not laid-out sizes, so a width of auto or a percentage
    // fails even when the element is 1000 px wide on screen. Both sides must be px lengths of at
    // least 300: 1080px by 1350px passes, 1080px by auto does not.
    const wide = board.computedStyleMap().get('width');
    const high = board.computedStyleMap().get('height');
    return [wide, high].every((value) => value instanceof CSSUnitValue && value.unit === 'px' && value.value >= 300);
  });
}

/** What makes the page scroll sideways: the innermost elements that reach too far. */
export function sideways(): Problem[] {
  const root = document.documentElement;
  const hides = (element: Element) => ['hidden', 'clip'].includes(styleOf(element).overflowX);
  // One pixel is allowed for rounding. With hidden or clipped overflow on the root or body,
  // nothing can be reached by scrolling sideways.
  if (root.scrollWidth <= root.clientWidth + 1 || hides(root) || hides(document.body)) return [];
  const edge = root.clientWidth;
  const far = [...document.body.querySelectorAll<HTMLElement>('*')].filter((element) => {
    const box = boxOf(element);
    // A part clipped by an ancestor that itself ends within the screen does not widen the page, so
    // a wide table in a scrolling box is left out.
    return box.right > edge + 1 && areaOf(box) > 0 && !clipsOf(element).some((clip) => clip.box.right <= edge + 1);
  });
  // Anything that contains another far element is dropped: if a section and the table in it both
  // reach 500 px on a 390 px screen, only the table is named.
  const innermost = far.filter((element) => !far.some((other) => other !== element && element.contains(other)));
  const detail = (element: Element) => `reaches ${Math.round(boxOf(element).right - edge)} px past the right edge`;
  const items = innermost.map((element) => ({ selector: selectorOf(element), detail: detail(element) }));
  return problem('sideways-scroll', `The page is wider than the screen (${root.scrollWidth} px on ${edge} px), so it scrolls sideways.`, items);
}

/**
 * Looks at the nodes strictly inside the clipping element, since a transform on the clipping
 * element itself moves its edge along with the text.
 */
const moves = (from: Element, to: Element) =>
  [...upwards(from)].some((node) => to.contains(node) && node !== to && (styleOf(node).transform !== 'none' || node.getAnimations().length > 0));

/**
 * Only the first three nodes on the way up are asked, so an ellipsis set far above does not excuse
 * the text.
 */
const shortened = (element: Element) =>
  [...upwards(element)].slice(0, 3).some((node) => styleOf(node).textOverflow === 'ellipsis' || styleOf(node).webkitLineClamp !== 'none');

/** Texts of which only a part can be seen and which nobody can scroll to. */
export function cutTexts(texts: Text[]): Problem[] {
  const items: Item[] = [];
  for (const { element, text, lines, clips, size } of texts) {
    // Beyond a moving part, as in a slider, the rest comes by itself.
    const hard = clips.filter((clip) => !clip.scrolls && !moves(element, clip.element));
    // One scrolling ancestor is enough to skip the text, even if another one clips hard.
    if (hard.length === 0 || clips.some((clip) => clip.scrolls) || shortened(element)) continue;
    // Counts lines that are partly hidden; wholly hidden ones are left to the next check. For 20
    // px text the letters are taken as 14.4 px high, and a line is cut when more than 6 px of its
    // width or 4 px of its height is lost.
    const cut = lines.some((line) => {
      const whole = letters(line, size);
      const seen = visiblePart(whole, hard);
      if (areaOf(seen) === 0) return false;
      return widthOf(whole) - widthOf(seen) > Math.max(SLACK, size * 0.3) || heightOf(whole) - heightOf(seen) > size * 0.2;
    });
    // Whole lines missing from a text of several lines are a fault too. A single line that is
    // wholly hidden is not reported.
    const gone = !cut && lines.length > 1 && lines.some((line) => areaOf(visiblePart(letters(line, size), hard)) === 0);
    if (cut || gone) items.push({ selector: selectorOf(element), detail: `${quote(text)} is cut off` });
  }
  return problem('text-cut', 'Texts are cut off.', items);
}

/**
 * Matches an alpha of exactly zero, so rgba(0, 0, 0, 0) is transparent and rgba(0, 0, 0, 0.5) is
 * not.
 */
const TRANSPARENT = /^rgba\(.*, 0\)$|^transparent$/;

function drawsBox(element: Element): boolean {
  const style = styleOf(element);
  // All four sides must be drawn; a lone bottom border is a rule, not a box.
  const bordered = ['Top', 'Right', 'Bottom', 'Left'].every(
    (side) =>
      Number.parseFloat(style.getPropertyValue(`border-${side.toLowerCase()}-width`)) > 0 &&
      !TRANSPARENT.test(style.getPropertyValue(`border-${side.toLowerCase()}-color`)),
  );
  return bordered || !TRANSPARENT.test(style.backgroundColor) || style.backgroundImage !== 'none';
}

/** Texts that stick out of the button, card or badge they belong to. */
export function escapedTexts(texts: Text[]): Problem[] {
  const items: Item[] = [];
  for (const { element, text, lines, size, clips } of texts) {
    // The nearest drawn box wins. The page itself and inline elements cannot be holders.
    const holder = [...upwards(element)].find(
      (node) => node !== document.body && node !== document.documentElement && styleOf(node).display !== 'inline' && drawsBox(node),
    );
    if (!holder) continue;
    // What is placed by hand, such as a label on a picture's edge, is meant to stand there.
    const placed = [...upwards(element)].some(
      (node) => holder.contains(node) && node !== holder && (styleOf(node).position === 'absolute' || styleOf(node).transform !== 'none'),
    );
    // Where the holder or something inside it clips the text, the overhang is not drawn, and this
    // check has nothing to report.
    if (placed || clips.some((clip) => holder.contains(clip.element))) continue;
    const box = boxOf(holder);
    // The largest overhang on any side, negative while all letters are inside. A 16 px text ending
    // at 210 in a box ending at 200 gives 10, above its limit of 4.
    const past = Math.max(
      ...lines
        .map((line) => letters(line, size))
        .map((line) => Math.max(line.right - box.right, box.left - line.left, line.bottom - box.bottom, box.top - line.top)),
    );
    if (past > Math.max(SLACK, size * 0.25))
      items.push({ selector: selectorOf(element), detail: `${quote(text)} sticks ${Math.round(past)} px out of ${selectorOf(holder)}` });
  }
  return problem('text-outside', 'Texts stick out of their boxes.', items);
}

/** Whether both of these can be seen at a point, the upper one through nothing opaque. */
function bothShow(one: Text, other: Text, x: number, y: number): boolean {
  // The point is given in document coordinates, but elementsFromPoint wants viewport ones and
  // finds nothing outside the viewport. A point out of view is therefore scrolled to about the
  // middle first, and scrollY is read afresh afterwards.
  const rises = y - scrollY;
  if (rises < 0 || rises >= innerHeight) scrollTo({ top: Math.max(0, y - innerHeight / 2), behavior: 'instant' });
  const stack = document.elementsFromPoint(x - scrollX, y - scrollY);
  const at = (text: Text) => stack.findIndex((element) => element === text.element || text.element.contains(element));
  const [first, second] = [at(one), at(other)].sort((a, b) => a - b) as [number, number];
  if (first < 0) return false;
  // An element that lets the pointer through is not in the stack, and may still be seen.
  const between = stack.slice(first, second < 0 ? first + 1 : second);
  // Pictures and painted backgrounds from the upper text down to the lower one hide the lower. A
  // background that contains the lower text does not count, as it lies behind it.
  return !between.some(
    (element) =>
      element.matches('img,video,canvas') ||
      (!element.contains(one.element.contains(stack[first]!) ? other.element : one.element) && !TRANSPARENT.test(styleOf(element).backgroundColor)),
  );
}

export function overlaps(texts: Text[]): Problem[] {
  // Sorting by top edge lets the inner loop stop at the first piece that begins below the current
  // one.
  const pieces = texts
    .filter((text) => !text.floats)
    .flatMap((text) => text.lines.map((line) => ({ text, box: visiblePart(letters(line, text.size), text.clips) })))
    .filter(({ box }) => areaOf(box) > 0)
    .sort((one, other) => one.box.top - other.box.top);
  const items = new Map<HTMLElement, Item>();
  pieces.forEach(({ text, box }, index) => {
    for (let next = index + 1; next < pieces.length && pieces[next]!.box.top < box.bottom; next += 1) {
      const { text: other, box: their } = pieces[next]!;
      // Each element is reported at most once as the later text, however many lines of it collide.
      if (other.element === text.element || items.has(other.element)) continue;
      const common: Box = shared(box, their);
      // The common area must grow with the smaller text: sizes 40 and 20 need 5 px in both
      // directions, while tiny texts still need 3 px across and 2 px down.
      const least = Math.min(text.size, other.size) * 0.25;
      if (widthOf(common) < Math.max(3, least) || heightOf(common) < Math.max(2, least)) continue;
      // Asked last, because it may scroll the page and forces hit testing.
      if (!bothShow(text, other, (common.left + common.right) / 2, (common.top + common.bottom) / 2)) continue;
      items.set(other.element, { selector: selectorOf(other.element), detail: `${quote(other.text)} lies over ${quote(text.text)}` });
    }
  });
  // Undoes the scrolling of bothShow, so later checks start from the top.
  scrollTo({ top: 0, behavior: 'instant' });
  return problem('overlap', 'Texts lie over each other.', [...items.values()]);
}
