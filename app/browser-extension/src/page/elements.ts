/** The numbers by which the agent names a page's elements, and the words that people know them by. */
import { withoutCards } from './private';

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
  const plain = withoutCards((text ?? '').replace(/\s+/g, ' ').trim());
  return plain.length > most ? `${plain.slice(0, most - 1)}…` : plain;
};

// biome-ignore lint/performance/useDomNodeTextContent: only what can be seen counts.
export const shownText = (element: Element): string => (element as HTMLElement).innerText ?? '';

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
