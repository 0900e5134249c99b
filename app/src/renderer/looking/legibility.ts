/** Whether texts can be read on what lies behind them. Where that is a picture or a gradient, the application takes a look. */
import { type Box, opacityOf, quote, selectorOf, styleOf, upwards } from './boxes';
import { type Colour, contrast, hex, over, parse } from './colours';
import { letters, readTexts, type Text, visiblePart } from './texts';

export interface Issue {
  kind: 'contrast' | 'field' | 'focus' | 'motion' | 'digits';
  selector: string;
  detail: string;
  /** Worth a word, not a repair. */
  minor?: true;
}

export interface Uncertain {
  id: number;
  selector: string;
  text: string;
  colour: Colour;
  needs: number;
  /** Weight for the order: what most people will try to read. */
  weight: number;
}

/** Rounding and smoothing of letters; nobody sees the difference. */
const TOLERANCE = 0.1;
/** Just short of the rule is worth a word, not another round of work. */
const NEARLY = 0.85;
/** Letters this large and faint are an ornament. */
const ORNAMENT_PX = 72;

const held = new Map<number, Text>();

const needsOf = ({ size, element }: Text) => (size >= 24 || (size >= 18.66 && Number(styleOf(element).fontWeight) >= 700) ? 3 : 4.5);

/** The plain colour behind an element, or null where a picture, a gradient or something else takes part. */
function ground(text: Text, at: Box): Colour | null {
  const { element } = text;
  const middle = { x: (at.left + at.right) / 2, y: (at.top + at.bottom) / 2 };
  if (middle.y < scrollY || middle.y >= scrollY + innerHeight) scrollTo({ top: Math.max(0, middle.y - innerHeight / 2), behavior: 'instant' });
  const stack = document.elementsFromPoint(middle.x - scrollX, middle.y - scrollY);
  const from = stack.indexOf(element);
  // Out of the pointer's reach: only its own ancestors are known to lie behind.
  const behind = from < 0 ? [...upwards(element)] : stack.slice(from);
  let colour: Colour = [0, 0, 0, 0];
  for (const node of behind) {
    const style = styleOf(node);
    if (node !== element && node.matches('img,video,canvas,iframe,picture,svg,svg *')) return null;
    if (style.backgroundImage !== 'none' || style.backdropFilter !== 'none' || style.mixBlendMode !== 'normal') return null;
    for (const pseudo of ['::before', '::after']) {
      const drawn = getComputedStyle(node, pseudo);
      if (drawn.content !== 'none' && drawn.position === 'absolute' && (drawn.backgroundImage !== 'none' || parse(drawn.backgroundColor)[3] > 0)) return null;
    }
    const [red, green, blue, alpha] = parse(style.backgroundColor);
    colour = over(colour, [red, green, blue, alpha * opacityOf(node)]);
    if (colour[3] > 0.99) return colour;
  }
  // Where nothing is painted, the browser's own paper shows: dark for pages that ask for it.
  const schemes = styleOf(document.documentElement).colorScheme;
  const dark = schemes.includes('dark') && (!schemes.includes('light') || matchMedia('(prefers-color-scheme: dark)').matches);
  return over(colour, dark ? [18, 18, 18, 1] : [255, 255, 255, 1]);
}

const excused = ({ element }: Text) =>
  element.closest('[aria-hidden="true"],:disabled,[aria-disabled="true"],[inert]') !== null ||
  [...upwards(element)].some((node) => node.getAnimations().some((animation) => animation.playState === 'running'));

function issueFor({ selector, text, colour, needs }: Omit<Uncertain, 'id' | 'weight'>, behind: Colour, size = 0): Issue | null {
  const found = contrast(over(colour, behind), behind);
  if (found >= needs - TOLERANCE) return null;
  const minor = found >= needs * NEARLY || (size >= ORNAMENT_PX && found < 1.6);
  const detail = `${quote(text)}: ${hex(over(colour, behind))} on ${hex(behind)} has a contrast of ${found.toFixed(1)}, needs ${needs}`;
  return { kind: 'contrast', selector, detail, ...(minor && { minor }) };
}

export function judgeTexts(): { issues: Issue[]; uncertain: Uncertain[] } {
  const issues: Issue[] = [];
  const uncertain: Uncertain[] = [];
  held.clear();
  const seen = new Set<HTMLElement>();
  for (const text of readTexts()) {
    if (seen.has(text.element) || excused(text)) continue;
    seen.add(text.element);
    const style = styleOf(text.element);
    const [red, green, blue, alpha] = parse(text.element instanceof SVGElement ? style.fill : style.webkitTextFillColor || style.color);
    const fill: Colour = [red, green, blue, alpha * opacityOf(text.element)];
    const about = { selector: selectorOf(text.element), text: text.text, colour: fill, needs: needsOf(text) };
    // Letters filled with a gradient, or drawn as outlines, have no colour of their own.
    if (alpha === 0 || style.backgroundClip === 'text' || Number.parseFloat(style.webkitTextStrokeWidth) > 0) continue;
    const line = text.lines.map((box) => visiblePart(letters(box, text.size), text.clips)).find((box) => box.right - box.left > 2)!;
    const behind = line && ground(text, line);
    if (behind) {
      const issue = issueFor(about, behind, text.size);
      if (issue) issues.push(issue);
    } else if (line) {
      const id = held.size + 1;
      held.set(id, text);
      uncertain.push({ id, ...about, weight: text.text.trim().length * text.size });
    }
  }
  scrollTo({ top: 0, behavior: 'instant' });
  return { issues, uncertain: uncertain.sort((one, other) => other.weight - one.weight) };
}

/** The first line is enough, and small enough to take a picture of. */
export function boxFor(id: number): { x: number; y: number; width: number; height: number } | null {
  const text = held.get(id);
  const line = text?.lines[0];
  if (!text?.element.isConnected || !line) return null;
  const { left, top, right, bottom } = visiblePart(letters(line, text.size), text.clips);
  const width = Math.min(900, right - left);
  return width > 2 && bottom - top > 2 ? { x: left, y: top, width, height: bottom - top } : null;
}

let hiddenText: { element: HTMLElement; before: string } | null = null;
export function hide(id: number | null): void {
  if (hiddenText) hiddenText.element.style.cssText = hiddenText.before;
  const element = id === null ? undefined : held.get(id)?.element;
  hiddenText = element ? { element, before: element.style.cssText } : null;
  element?.style.setProperty('transition', 'none', 'important');
  element?.style.setProperty('color', 'transparent', 'important');
  element?.style.setProperty('fill', 'transparent', 'important');
  element?.style.setProperty('-webkit-text-fill-color', 'transparent', 'important');
}

/** Judges a text by the picture of what lies behind it: a fault where a fair part of it is lost. */
export async function judgeBehind(picture: string, item: Uncertain): Promise<Issue | null> {
  const image = new Image();
  image.src = picture;
  await image.decode();
  const canvas = document.createElement('canvas');
  canvas.width = Math.min(60, image.naturalWidth);
  canvas.height = Math.min(16, image.naturalHeight);
  const pen = canvas.getContext('2d')!;
  pen.drawImage(image, 0, 0, canvas.width, canvas.height);
  const { data } = pen.getImageData(0, 0, canvas.width, canvas.height);
  const faint: Colour[] = [];
  for (let at = 0; at < data.length; at += 4) {
    const behind: Colour = [data[at]!, data[at + 1]!, data[at + 2]!, 1];
    if (contrast(over(item.colour, behind), behind) < item.needs - TOLERANCE - 0.5) faint.push(behind);
  }
  if (faint.length < data.length / 4 / 3) return null;
  const worst = faint.sort((one, other) => contrast(over(item.colour, one), one) - contrast(over(item.colour, other), other))[Math.floor(faint.length / 2)]!;
  const text = held.get(item.id);
  return issueFor(item, worst, text?.size);
}

const TYPED =
  'input:not([type=hidden],[type=checkbox],[type=radio],[type=range],[type=color],[type=submit],[type=button],[type=image],[type=file]),textarea,select';

/** What is typed into fields is no text of the page, and often forgotten by a dark theme. */
export function judgeFields(): Issue[] {
  return [...document.querySelectorAll<HTMLElement>(TYPED)].flatMap((field) => {
    if (!field.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true }) || field.matches(':disabled')) return [];
    const style = styleOf(field);
    const paper = parse(style.backgroundColor);
    const typed = over(parse(style.color), paper);
    if (paper[3] < 0.99 || contrast(typed, paper) >= 4.5 - TOLERANCE) return [];
    const detail = `typed text is ${hex(typed)} on ${hex(paper)}: contrast ${contrast(typed, paper).toFixed(1)}, needs 4.5`;
    return [{ kind: 'field', selector: selectorOf(field), detail }];
  });
}
