/** The numbers by which the agent names a page's elements, and the words that people know them by. */
import { withoutSecrets } from './private';

const numbers = new WeakMap<Element, number>();
const elements = new Map<number, WeakRef<Element>>();

/** An element keeps its number for as long as the page stands. */
export function numberOf(element: Element): number {
  const known = numbers.get(element);
  if (known) return known;
  const number = elements.size + 1;
  numbers.set(element, number);
  elements.set(number, new WeakRef(element));
  return number;
}

export function elementOf(ref: string): HTMLElement {
  const element = elements.get(Number(ref))?.deref();
  if (!element?.isConnected) throw new Error(`There is no [${ref}] on the page any more. Read the page again.`);
  return element as HTMLElement;
}

export const tidy = (text: string | null | undefined, most = 200): string => {
  const plain = withoutSecrets((text ?? '').replace(/\s+/g, ' ').trim());
  return plain.length > most ? `${plain.slice(0, most - 1)}…` : plain;
};

// biome-ignore lint/performance/useDomNodeTextContent: only what can be seen counts.
export const shownText = (element: Element): string => (element as HTMLElement).innerText ?? '';

/** What stands in it, also where the page keeps that to itself. */
export const childrenOf = (element: Element): Iterable<Node> => {
  // Drawings have none, and can't be asked.
  const shadow = element instanceof HTMLElement ? chrome.dom.openOrClosedShadowRoot(element) : null;
  if (shadow) return shadow.childNodes;
  const assigned = element instanceof HTMLSlotElement ? element.assignedNodes() : [];
  return assigned.length > 0 ? assigned : element.childNodes;
};

/** What it stands in, in the order in which a press is handed up. */
export const parentOf = (element: Element): Element | null => {
  const root = element.getRootNode();
  return element.assignedSlot ?? element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
};

export const isSeen = (element: Element) => element.checkVisibility({ opacityProperty: true, visibilityProperty: true });

const pictureIn = (element: Element) => element.querySelector('img[alt]:not([alt=""])')?.getAttribute('alt') ?? element.querySelector('svg title')?.textContent;

/** What a person would call it. */
export function nameOf(element: Element): string {
  const labelled = element.getAttribute('aria-labelledby');
  const root = element.getRootNode() as Document | ShadowRoot;
  const byIds = labelled
    ?.split(/\s+/)
    .map((id) => root.getElementById?.(id)?.textContent)
    .join(' ');
  const field = element instanceof HTMLInputElement || element instanceof HTMLSelectElement || element instanceof HTMLTextAreaElement;
  const button = element instanceof HTMLInputElement && ['submit', 'button', 'reset', 'image'].includes(element.type);
  const candidates = [
    byIds,
    element.getAttribute('aria-label'),
    ...(field ? [...(element.labels ?? [])].map(labelText) : []),
    ...(button ? [element.value, element.alt, element.type === 'submit' ? 'Submit' : ''] : []),
    ...(field ? [] : [shownText(element), pictureIn(element)]),
    element.getAttribute('title'),
    element.getAttribute('placeholder'),
    ...(field ? [element.name] : []),
  ];
  return candidates.map((text) => tidy(text)).find(Boolean) ?? '';
}

/** Without the texts of the field itself, which may stand inside its label. */
function labelText(label: HTMLLabelElement): string {
  const copy = label.cloneNode(true) as HTMLElement;
  for (const part of copy.querySelectorAll('select, textarea, script, style')) part.remove();
  return copy.textContent ?? '';
}

const BARELY = 2;
const isDrawn = (style: CSSStyleDeclaration) =>
  style.opacity !== '0' && style.visibility === 'visible' && style.fontSize !== '0px' && !/^rgba\(.*, 0\)$/.test(style.color);
const ownWords = (style: CSSStyleDeclaration) => /^"(.*)"$/.exec(style.content)?.[1] ?? '';

/** The words that can be seen in the element: pages hide others there, for those who listen or for nobody. */
function seenWords(element: Element, frame: DOMRect): string {
  const style = getComputedStyle(element);
  const box = element.getBoundingClientRect();
  if (style.display === 'none' || style.opacity === '0') return '';
  if (style.display !== 'contents' && /hidden|clip/.test(style.overflow) && (box.width < BARELY || box.height < BARELY)) return '';
  let words = ownWords(getComputedStyle(element, '::before'));
  for (const child of childrenOf(element)) {
    if (child instanceof Element) words += seenWords(child, frame);
    else if (child instanceof Text && child.data.trim() && isDrawn(style)) {
      const range = document.createRange();
      range.selectNodeContents(child);
      const { left, right, top, bottom, width } = range.getBoundingClientRect();
      if (width >= BARELY && left < frame.right && right > frame.left && top < frame.bottom && bottom > frame.top) words += child.data;
    }
  }
  words += ownWords(getComputedStyle(element, '::after'));
  return style.display.startsWith('inline') ? words : ` ${words} `;
}

/** What the person would call it who looks at it. Only what shows no words goes by the name that it has for others. */
export function seenName(element: Element): string {
  if (element instanceof HTMLInputElement && ['submit', 'button', 'reset'].includes(element.type) && element.value.trim()) return tidy(element.value);
  const isField = element instanceof HTMLInputElement || element instanceof HTMLSelectElement || element instanceof HTMLTextAreaElement;
  return (!isField && tidy(seenWords(element, element.getBoundingClientRect()))) || nameOf(element);
}
