/** Takes out of a picture what isn't for the agent: what stands in secret fields, keys, card numbers, and frames that aren't open to it. */
import { childrenOf, isSeen, shownText } from './elements';
import { hideMark, showMark } from './mark';
import { isSecret, showsKeptCard, withoutSecrets } from './private';

const FRAMES = 'iframe, frame, object, embed, fencedframe';

/** Also those in parts of the page that keep their insides to themselves. */
function allIn(root: Element): HTMLElement[] {
  return [root as HTMLElement, ...[...childrenOf(root)].flatMap((child) => (child instanceof Element ? allIn(child) : []))];
}

/** Whoever takes payments for others does it in a frame, and names its fields as they like. */
export const hasSecrets = (): boolean =>
  showsKeptCard(shownText(document.documentElement)) ||
  allIn(document.documentElement).some((element) => isSecret(element) || (self !== top && element.matches('input:not([type=hidden])')));

const holdsSecret = (element: Element) =>
  (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) && withoutSecrets(element.value) !== element.value;

/** Their texts can't be dotted out. */
const WHOLE = 'select, svg';

/** The innermost elements in which a key or a card's number stands: that may be written in pieces, and these side by side. */
function withSecret(element: Element): Element[] {
  if (!isSeen(element) && !element.querySelector('*')) return [];
  // biome-ignore lint/performance/useDomNodeTextContent: the gaps between elements count.
  const text = ((element as HTMLElement).innerText ?? element.textContent ?? '').replace(/\n/g, ' ');
  if (withoutSecrets(text) === text) return [];
  if (element.matches(WHOLE)) return [element];
  const inner = [...childrenOf(element)].flatMap((child) => (child instanceof Element ? withSecret(child) : []));
  return inner.length > 0 ? inner : [element];
}

type Hiding = 'visibility' | '-webkit-text-security';
const hidden = new Map<HTMLElement, { property: Hiding; before: [string, string] }>();
/** Frames that have covered what is secret in them, and the picture for which they did. */
const covered = new WeakMap<object, string>();
let current = '';

function hide(element: Element, property: Hiding, value: string): boolean {
  const { style } = element as HTMLElement;
  const isNew = style.getPropertyValue(property) !== value || style.getPropertyPriority(property) !== 'important';
  if (!hidden.has(element as HTMLElement)) {
    hidden.set(element as HTMLElement, { property, before: [style.getPropertyValue(property), style.getPropertyPriority(property)] });
  }
  if (isNew) style.setProperty(property, value, 'important');
  return isNew;
}

const dotOut = (element: Element) => (element.matches(WHOLE) ? hide(element, 'visibility', 'hidden') : hide(element, '-webkit-text-security', 'disc'));

function show(element: HTMLElement): void {
  const found = hidden.get(element);
  hidden.delete(element);
  if (!found) return;
  const { property, before } = found;
  element.style.removeProperty(property);
  if (before[0]) element.style.setProperty(property, ...before);
}

const windowOf = (frame: Element): object | null => (frame as HTMLIFrameElement).contentWindow ?? null;
const isCovered = (frame: Element) => covered.get(windowOf(frame) ?? {}) === current;

addEventListener('message', ({ data, source }) => {
  const key = /^agent-vantle-covered (\S+)$/.exec(typeof data === 'string' ? data : '')?.[1];
  if (!key || !source) return;
  covered.set(source, key);
  for (const frame of [...hidden.keys()]) if (frame.matches(FRAMES) && isCovered(frame)) show(frame);
});

/** Asked again with the same key once the picture is taken: by then there must be nothing new to cover. */
export function cover(key: string): void {
  const isAgain = current === key;
  current = key;
  hideMark();
  const elements = allIn(document.documentElement);
  const secrets = elements.filter((element) => isSecret(element) || holdsSecret(element));
  const frames = elements.filter((element) => element.matches(FRAMES) && !isCovered(element));
  let isLate = [...frames.map((frame) => hide(frame, 'visibility', 'hidden')), ...secrets.map(dotOut)].includes(true);
  // What is dotted out no longer reads as a number, and others beside it come to light.
  while (
    withSecret(document.body ?? document.documentElement)
      .map(dotOut)
      .includes(true)
  )
    isLate = true;
  if (isAgain && isLate) throw new Error('The page changed while its picture was taken. Try again.');
  if (self !== top) parent.postMessage(`agent-vantle-covered ${key}`, '*');
}

export function uncover(): void {
  current = '';
  for (const element of [...hidden.keys()]) show(element);
  if (self === top) showMark();
}
