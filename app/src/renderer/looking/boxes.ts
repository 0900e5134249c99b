/** Where things stand on the page and how much of them can be seen. All boxes are in document coordinates. */

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const widthOf = ({ left, right }: Box) => right - left;
export const heightOf = ({ top, bottom }: Box) => bottom - top;
export const areaOf = (box: Box) => Math.max(0, widthOf(box)) * Math.max(0, heightOf(box));

export const shared = (one: Box, other: Box): Box => ({
  left: Math.max(one.left, other.left),
  top: Math.max(one.top, other.top),
  right: Math.min(one.right, other.right),
  bottom: Math.min(one.bottom, other.bottom),
});

export const toDocument = ({ left, top, right, bottom }: Box): Box => ({
  left: left + scrollX,
  top: top + scrollY,
  right: right + scrollX,
  bottom: bottom + scrollY,
});

export const boxOf = (element: Element): Box => toDocument(element.getBoundingClientRect());

const styles = new WeakMap<Element, CSSStyleDeclaration>();
/** Live, so one is enough for each element. */
export function styleOf(element: Element): CSSStyleDeclaration {
  const known = styles.get(element) ?? getComputedStyle(element);
  styles.set(element, known);
  return known;
}

export function* upwards(element: Element | null): Generator<HTMLElement> {
  for (let node = element; node; node = node.parentElement) yield node as HTMLElement;
}

/** Fixed and sticky things lie over others on purpose. */
export const floats = (element: Element): boolean => [...upwards(element)].some((node) => ['fixed', 'sticky'].includes(styleOf(node).position));

export interface Clip {
  element: HTMLElement;
  box: Box;
  scrolls: boolean;
}

/** What cuts an element's own text off: itself, and all that cuts the element. */
export function textClipsOf(element: HTMLElement): Clip[] {
  const own = element === document.body || styleOf(element).display === 'inline' ? null : clipAt(element);
  return [...(own ? [own] : []), ...clipsOf(element)];
}

function clipAt(element: HTMLElement): Clip | null {
  const { overflowX, overflowY } = styleOf(element);
  const flow = [overflowX, overflowY];
  return flow.every((value) => value === 'visible')
    ? null
    : { element, box: boxOf(element), scrolls: flow.some((value) => ['auto', 'scroll'].includes(value)) };
}

/** The ancestors that cut this element off at their edges; positioned elements escape some of them. */
export function clipsOf(element: Element): Clip[] {
  const clips: Clip[] = [];
  let { position } = styleOf(element);
  for (const node of upwards(element.parentElement)) {
    if (node === document.body || node === document.documentElement) break;
    const style = styleOf(node);
    const holdsAll = style.transform !== 'none' || style.filter !== 'none' || style.contain.includes('paint');
    const holds = position === 'fixed' ? holdsAll : position === 'absolute' ? style.position !== 'static' || holdsAll : true;
    if (!holds) continue;
    const clip = clipAt(node);
    if (clip) clips.push(clip);
    position = style.position;
  }
  return clips;
}

export function opacityOf(element: Element): number {
  let opacity = 1;
  for (const node of upwards(element)) opacity *= Number(styleOf(node).opacity);
  return opacity;
}

/** Short enough to read, long enough to find: an id, or a few steps with their classes. */
export function selectorOf(element: Element): string {
  const steps: string[] = [];
  for (const node of upwards(element)) {
    if (node === document.body || steps.length === 3) break;
    const name = node.tagName.toLowerCase();
    if (node.id) {
      steps.unshift(`${name}#${CSS.escape(node.id)}`);
      break;
    }
    const classes = [...node.classList].filter((entry) => entry.length < 30).slice(0, 2);
    const alike = [...(node.parentElement?.children ?? [])].filter((sibling) => sibling.tagName === node.tagName);
    const place = alike.length > 1 ? `:nth-of-type(${alike.indexOf(node) + 1})` : '';
    steps.unshift(name + classes.map((entry) => `.${CSS.escape(entry)}`).join('') + place);
  }
  return steps.join(' > ') || element.tagName.toLowerCase();
}

export const quote = (text: string): string => {
  const short = text.replace(/\s+/g, ' ').trim();
  return `"${short.length > 60 ? `${short.slice(0, 57)}...` : short}"`;
};
