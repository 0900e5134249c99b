/**
 * Which presses need the person's word. Unasked runs only what is harmless by what it is in the page, and even that while
 * the page can send nothing (see `silence.ts`): a page may call a button whatever it likes.
 */
import { actsWhenOpened } from '../addresses';
import { isSeen, nameOf, parentOf, seenName } from './elements';
import { isSecret } from './private';
import { linkSoundsFinal, soundsFinal, soundsHarmless, soundsLikeSearch } from './words';

export interface Judgement {
  /** What the person sees on it. */
  name: string;
  /** Whether they are asked: at every press, once for the site, or not at all. */
  asks: 'always' | 'once' | 'never';
  /** A link that only opens a page: its address is opened, and none of the page's own doings take part in that. */
  opens?: string;
}

/** What a page makes into a button or the like by itself. */
const OWN = [
  'button link tab option menuitem menuitemradio menuitemcheckbox checkbox radio switch slider treeitem gridcell'.split(' ').map((role) => `[role=${role}]`),
  '[onclick], [tabindex="0"]',
].join(', ');
const NATIVE = 'a[href], area[href], button, input, select, textarea, summary, label';

/** What the browser itself puts to work when the element is pressed. */
function receiverOf(element: Element): Element | null {
  for (let at: Element | null = element; at; at = parentOf(at)) {
    if (at instanceof HTMLLabelElement) {
      if (at.control) return at.control;
    } else if (at.matches(NATIVE)) return at;
  }
  return null;
}

const isSubmit = (element: Element): element is HTMLButtonElement | HTMLInputElement =>
  (element instanceof HTMLButtonElement && element.type === 'submit') || (element instanceof HTMLInputElement && ['submit', 'image'].includes(element.type));

const PERSONAL = /name|email|tel|address|street|postal|cc-|bday|username/;
const tellsOfSomebody = (field: Element) =>
  isSecret(field) ||
  field instanceof HTMLTextAreaElement ||
  (field instanceof HTMLInputElement && (['email', 'tel', 'file'].includes(field.type) || PERSONAL.test(field.autocomplete)));

const SEARCH = '[role=search], search, [role=search] *, search *';
const SEARCH_FIELD = 'input[type=search], [role=searchbox], input[name=q], input[name=query], input[name=search], input[name=s]';

const isSearchField = (field: Element) =>
  field.matches(`${SEARCH_FIELD}, ${SEARCH}`) ||
  (field instanceof HTMLInputElement && ['text', 'search'].includes(field.type) && soundsLikeSearch(nameOf(field)));

/** It says nothing of anybody, and what it says stands in the address of the page that it opens. */
function isSearch(form: HTMLFormElement, submitter?: HTMLButtonElement | HTMLInputElement): boolean {
  const method = submitter?.getAttribute('formmethod') ?? form.getAttribute('method') ?? 'get';
  const fields = [...form.elements].filter((field) => !field.matches('button, [type=hidden], [type=submit], [type=image], fieldset'));
  if (method.toLowerCase() !== 'get' || fields.length === 0 || fields.some(tellsOfSomebody)) return false;
  // A form without either is the page's own to deal with.
  return form.matches(SEARCH) || fields.some(isSearchField) || form.hasAttribute('method') || form.hasAttribute('action');
}

function isLink(element: Element | null): element is HTMLAnchorElement | HTMLAreaElement {
  return element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement;
}

const FINDING = /(?<![a-z])(?:pagination|pager|calendar|datepicker|carousel|filters?|facets?|sort|sorting|search(?![-_ ]?(?:results?|page|list)))(?![a-z])/i;
const NEAR = 4;

/** In a part of the page that is there for finding and turning, by the name that its makers gave it. The whole page is no part. */
function isForFinding(element: Element): boolean {
  for (let at: Element | null = element, steps = 0; at && steps < NEAR && !at.matches('html, body, main, article, form[method=post i]'); at = parentOf(at)) {
    const name = `${at.getAttribute('class') ?? ''} ${at.getAttribute('aria-label') ?? ''}`;
    if (FINDING.test(name.replace(/(?<=[a-z])(?=[A-Z])/g, '-'))) return true;
    steps += 1;
  }
  return false;
}

/** What only shows, chooses or folds, as pages tell those who can't see them. */
function isPartOfReading(element: Element): boolean {
  const role = element.getAttribute('role') ?? '';
  if (role === 'tab') return (element.closest('[role=tablist]')?.querySelectorAll('[role=tab]').length ?? 0) > 1;
  if (['option', 'menuitemradio', 'menuitemcheckbox', 'checkbox', 'radio', 'switch', 'slider', 'treeitem', 'gridcell'].includes(role)) return true;
  return element.matches('[aria-expanded], [aria-haspopup]:not([aria-haspopup=dialog], [aria-haspopup=false]), [aria-pressed], [aria-sort]');
}

function judgeForm(form: HTMLFormElement, button: HTMLButtonElement | HTMLInputElement | undefined, name: string, said: string): Judgement {
  return { name, asks: isSearch(form, button) && !soundsFinal(said) && !actsWhenOpened(form.action) ? 'never' : 'always' };
}

export function judgePress(element: Element): Judgement {
  const native = receiverOf(element);
  const target = native ?? element.closest(OWN) ?? element;
  const name = seenName(target) || 'a button without a name';
  // What it is called for others may differ from what can be seen on it; either may give it away.
  const said = [name, nameOf(target), target.getAttribute('title')].filter(Boolean);
  const all = said.join(' / ');

  if (isLink(native)) {
    const staysHere = /^#./.test(native.getAttribute('href')!);
    if (/^https?:/.test(native.href) && !staysHere && native.getAttribute('href') !== '#') {
      return actsWhenOpened(native.href) || said.some((one) => linkSoundsFinal(one!)) ? { name, asks: 'always' } : { name, asks: 'never', opens: native.href };
    }
    const hasFile = native.hasAttribute('download') && /^(?:blob|data):/.test(native.href);
    if ((hasFile || staysHere) && !soundsFinal(all)) return { name, asks: 'never' };
  }
  if (native && isSubmit(native) && native.form) return judgeForm(native.form, native, name, all);
  const isField =
    native instanceof HTMLSelectElement ||
    native instanceof HTMLTextAreaElement ||
    (native instanceof HTMLInputElement && !['submit', 'button', 'image', 'reset'].includes(native.type));
  if (isField || native?.tagName === 'SUMMARY') return { name, asks: 'never' };
  // The person sees something else in its place.
  if (!isSeen(target)) return { name: seenName(parentOf(target) ?? target), asks: 'always' };
  if (soundsFinal(all)) return { name, asks: 'always' };
  if (isPartOfReading(target) || soundsHarmless(name) || target.matches(SEARCH) || isForFinding(target)) return { name, asks: 'never' };
  return { name, asks: 'once' };
}

export const defaultButton = (form: HTMLFormElement): HTMLButtonElement | HTMLInputElement | undefined =>
  [...form.elements].find((field): field is HTMLButtonElement | HTMLInputElement => isSubmit(field));

/** Its own text is no name for a place to write in. */
export const fieldName = (field: HTMLElement): string => (field.isContentEditable ? field.getAttribute('aria-label') : nameOf(field)) || 'what was written';

/** The same for the Enter key: in a place for longer texts it usually sends them. */
export function judgeEnter(field: HTMLElement): Judgement {
  const name = fieldName(field);
  if (!(field instanceof HTMLInputElement)) return { name, asks: 'always' };
  const { form } = field;
  if (!form) return { name, asks: isSearchField(field) && !soundsFinal(name) ? 'never' : 'always' };
  const button = defaultButton(form);
  const shown = button && seenName(button);
  return judgeForm(form, button, shown || name, [shown, button && nameOf(button)].join(' / '));
}
