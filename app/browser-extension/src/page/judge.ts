/** Which presses need the person's word. Unasked runs only what is harmless by what it is in the page: all else may send, buy or delete. */
import { actsWhenOpened } from '../addresses';
import { closesOnly, defaultButton, isAboveTable, isCounted, isCounter, isEntry, isSubmit, listOf, matterOf, ROWS, textWaits, waitsForButton } from './around';
import { isSeen, nameOf, parentOf, seenName, shownText } from './elements';
import { isSecret } from './private';
import {
  isCross,
  isLanguage,
  linkSoundsFinal,
  refuses,
  soundsFinal,
  soundsHarmless,
  soundsLikeBuying,
  soundsLikeClosing,
  soundsLikeFinding,
  soundsOnward,
} from './words';

/** A yes to it tells of no other. */
export const NAMELESS = 'a button without a name';

export interface Judgement {
  /** What the person sees on it. */
  name: string;
  /** What it concerns, where that doesn't tell. */
  about?: string;
  /** Whether they are asked: at every press, once for the site, or not at all. */
  asks: 'always' | 'once' | 'never';
  /** A link or form that only opens a page: its address is opened, and none of the page's own doings take part in that. */
  opens?: string;
  /** What has to be filled in as it demands before that. */
  form?: HTMLFormElement;
}

/** What a page makes into a button or the like by itself. */
const OWN = '[role], [onclick], [tabindex="0"]';
const NATIVE = 'a[href], area[href], button, input, select, textarea, details > summary, label';

/** What the browser itself puts to work when the element is pressed. */
function receiverOf(element: Element): Element | null {
  for (let at: Element | null = element; at; at = parentOf(at)) {
    if (at instanceof HTMLLabelElement) {
      if (at.control) return at.control;
    } else if (at.matches(NATIVE)) return at;
    else if (at.matches(OWN) && at.closest('summary')) return null;
  }
  return null;
}

const PERSONAL = /name|email|tel|address|street|postal|cc-|bday|username/;
const tellsOfSomebody = (field: Element) =>
  isSecret(field) ||
  field instanceof HTMLTextAreaElement ||
  (field instanceof HTMLInputElement && (['email', 'tel', 'file'].includes(field.type) || PERSONAL.test(field.autocomplete)));

const SEARCH = '[role=search], search, [role=search] *, search *';
/** Neither `type=search` nor "q" is enough: in some of them people are found and added, or a question is asked. */
const SEARCH_FIELD = 'input:is([name=query], [name=search], [enterkeyhint=search], [inputmode=search]), input[type=search]:is([name=q], [name=s])';

/** In a dialog, people are looked for to be added. */
const isSearchField = (field: Element) =>
  field.matches(`${SEARCH}, ${SEARCH_FIELD}`) ||
  (field instanceof HTMLInputElement && ['text', 'search'].includes(field.type) && !field.closest('dialog, [role=dialog]') && soundsLikeFinding(nameOf(field)));

const addressOf = (element: Element, name: string) => element.getAttribute(name)?.replace(/^#(?![!/]?\/).*/, '') ?? '';

function isLink(element: Element | null): element is HTMLAnchorElement | HTMLAreaElement {
  return element instanceof HTMLAnchorElement || element instanceof HTMLAreaElement;
}

const FINDING = /(?<![a-z])(?:filters?|facets?|sort|sorting)(?![a-z])/i;
const DATES = '[role=grid], [class*=calendar i], [class*=datepicker i]';
/** Elsewhere a number may be a gift or a mark that is given at once. */
const PAGED = `nav, [role=navigation], [class*=pagina i], [class*=paging i], [class*=pager i], ${DATES}`;
const WRITTEN = 'textarea, [contenteditable], input:not([type=hidden], [type=number])';
/** What is found stands in these, with buttons of its own. */
const RESULTS = 'article, table, [class*=card i], [class*=product i], [class*=result i]';
const FOUND = `${RESULTS}, img`;
const NEAR = 4;
/** A longer one is no name for a part of the page, but a sentence. */
const LONGEST_TITLE = 25;

/** Ticks that narrow down a list look like those that change something; only the part that they stand in tells. It vouches for nothing else in it. */
function isAmongFilters(field: Element): boolean {
  // A "filter" with switches or whole sentences, or where nothing is found, sorts the person's mail or blocks their calls.
  if (field.matches('[role=switch]') || nameOf(field).length > LONGEST_TITLE || !document.querySelector(RESULTS)) return false;
  for (let at: Element | null = field, steps = 0; at && steps <= NEAR && !at.matches('html, body, main, article, form[method=post i]'); at = parentOf(at)) {
    const heading = at.querySelector(':scope > :is(h1, h2, h3, h4, h5, h6, legend, :is(b, strong):first-child)')?.textContent ?? '';
    const names = `${at.getAttribute('class') ?? ''} ${at.id}`.replace(/(?<=[a-z])(?=[A-Z])/g, '-');
    const isNamed =
      FINDING.test(names) || [at.getAttribute('aria-label') ?? '', heading].some((title) => title.trim().length <= LONGEST_TITLE && soundsLikeFinding(title));
    if (at.matches(SEARCH) || (isNamed && !at.querySelector(FOUND))) return true;
    steps += 1;
  }
  return false;
}

/** Elsewhere "Next" is a step on the way to what the page is for, and may be the last. */
const TURNED = `${PAGED}, [class*=carousel i], [class*=swiper i], [class*=slick i], :has(> :is(video, audio))`;

/** Pages are turned by signs and numbers, which stand for other things elsewhere: a heart with "12" beside it, a cross that deletes. */
function isHarmlessSign(element: Element, name: string, said: string[]): boolean {
  const labels = said.filter((one) => one !== name);
  const beside = element.parentElement === document.body ? null : element.parentElement;
  // Where they don't count, they vote, add or remove: "more" of something.
  if (/^[+−–-]$/.test(name)) return labels.length > 0 && labels.every((one) => /\s/.test(one) && soundsHarmless(one));
  // Alone beside a place to write in, it does what that place is for: an arrow sends, a lens searches.
  const field = name === NAMELESS || !/\p{L}/u.test(name) ? beside?.querySelector(WRITTEN) : null;
  if (field) return isSearchField(field) && beside!.querySelectorAll('button, a, [role=button]').length === 1;
  if (!soundsHarmless(name) || (!/\p{L}/u.test(name) && element.querySelector('svg, img, i'))) return false;
  if (/^\d+$/.test(name) && element.closest(PAGED)) return true;
  return labels.every(soundsHarmless) && (labels.length > 0 || !/^\d+$/.test(name));
}

/** What it is called counts only where nothing around it speaks against that. */
function isHarmlessByName(button: Element, name: string, said: string[]): boolean {
  if (soundsOnward(name) && !button.closest(TURNED)) return false;
  if (soundsLikeClosing(name)) return closesOnly(button);
  const isSign = !/\p{L}/u.test(shownText(button));
  return isSign ? isHarmlessSign(button, name, said) : soundsHarmless(name);
}

const SIZE = /^(?:\d{1,3}|\d?X{0,3}[SL]|M)$/;

/** Browsers only close the dialog that such a form stands in. */
const UNSENT = '[formmethod=dialog i], form[method=dialog i] :not([formmethod])';

/** The page would ask whether they are sure. */
const DOUBTED = '[data-confirm], [data-turbo-confirm], [onclick*="confirm("]';

/** Menus that always stand on the page, and mark where the person is, lead to its parts. */
const PLACES = ':is(nav, header, aside, aside > div) > [role^=menu]:has(> :is([class*=active], [class*=selected], [aria-current])) > [role=menuitem]';

/** What only shows, chooses or folds, as pages tell those who can't see them. */
const READING = `${PLACES}, [role=tablist] [role=tab], [role=tree] [role=treeitem]:not([aria-checked]), [role=grid] :is([role=row], [role=gridcell]), [aria-expanded], [popovertarget], [data-bs-target], [data-bs-dismiss], [data-bs-toggle=dropdown], [aria-haspopup]:not([aria-haspopup=false]), thead th, [aria-sort], [aria-sort] :first-child`;

const TICKS = 'input[type=checkbox], [role=checkbox], [role=switch], [role=menuitemcheckbox], input[type=radio], [role=radio]';
const OPTIONS = '[role=listbox] [role=option], [role=menu] [role=menuitemradio]';

/** Unasked, a choice waits for a button, or only narrows down what is shown. Others take effect at once. */
function judgeChoice(choice: Element, name: string, option: string, all: string): Judgement {
  if (isLanguage(option || name)) return { name, asks: 'never' };
  const field = choice.matches(OPTIONS) ? listOf(choice) : choice;
  const isTick = choice.matches(TICKS);
  // What is chosen in a menu takes effect when it closes.
  if ((!choice.closest('[role=menu]') && waitsForButton(field)) || isAmongFilters(field) || isCounted(field)) return { name, asks: 'never' };
  if (soundsFinal(all)) return { name, asks: 'always' };
  const finds = !isTick && !field.closest(ROWS) && (soundsLikeFinding(nameOf(field)) || field.closest('[class*=datepicker i]') || isAboveTable(field));
  return { name, asks: finds ? 'never' : 'once' };
}

/** On buttons beside a place to search in, also mere signs. */
const GO = /^(?:go|ok|los|\P{L}+)$/iu;

/** Unasked, a form says nothing of anybody, and either searches by its name or only opens the address that it makes. */
function judgeForm(form: HTMLFormElement, button: HTMLButtonElement | HTMLInputElement | undefined, name: string, said: string): Judgement {
  const method = button?.getAttribute('formmethod') ?? form.getAttribute('method') ?? 'get';
  const fields = [...form.elements].filter((field) => !field.matches('button, [type=hidden], [type=submit], [type=image], fieldset'));
  // Not "form.action", which may be a field of that name.
  const action = button?.getAttribute('formaction') ?? addressOf(form, 'action');
  const address = URL.canParse(action, document.baseURI) ? new URL(action, document.baseURI) : undefined;
  const reads = method.toLowerCase() === 'get' && fields.length > 0 && !fields.some(tellsOfSomebody) && !soundsFinal(said);
  if (!reads || !address || !/^https?:$/.test(address.protocol)) return { name, asks: 'always' };
  address.search = new URLSearchParams([...new FormData(form, button)].map(([key, value]) => [key, String(value)])).toString();
  if (actsWhenOpened(address.href)) return { name, asks: 'always' };
  // People are found in the same way by whoever adds or invites them: there the button tells.
  const mayFind = !button || form.matches(SEARCH) || name === NAMELESS || GO.test(name) || soundsLikeFinding(name) || soundsHarmless(name);
  if (mayFind && fields.some(isSearchField)) return { name, asks: 'never' };
  if (soundsLikeFinding(name) && soundsHarmless(name)) return { name, asks: 'never' };
  // A form that leads nowhere is the page's own to deal with.
  return action === '' ? { name, asks: 'always' } : { name, asks: 'never', opens: address.href, form };
}

function judgeByPage(element: Element, option: string): Judgement {
  const native = receiverOf(element);
  const target = native ?? element;
  const hint = target.getAttribute('title') || target.parentElement?.getAttribute('title') || '';
  const name = seenName(target) || hint || NAMELESS;
  // What it is called for others may differ from what can be seen on it; either may give it away.
  const said = [name, nameOf(target), hint].filter(Boolean);
  const all = [...said, option].join(' / ');

  if (isLink(native)) {
    if (/^https?:/.test(native.href) && addressOf(native, 'href') !== '') {
      return native.matches(DOUBTED) || isCross(name) || actsWhenOpened(native.href) || said.some(linkSoundsFinal)
        ? { name, asks: 'always' }
        : { name, asks: 'never', opens: native.href };
    }
    const hasFile = native.hasAttribute('download') && /^(?:blob|data):/.test(native.href);
    const place = document.getElementById(native.getAttribute('href')!.slice(1));
    if ((hasFile || place) && !soundsFinal(all) && !soundsLikeBuying(all)) return { name, asks: 'never' };
  }
  if (native && isSubmit(native) && native.form && !native.matches(UNSENT)) return judgeForm(native.form, native, name, all);
  if (target.matches(`select, ${TICKS}, ${OPTIONS}`)) return judgeChoice(target, name, option, all);
  const isField =
    native instanceof HTMLTextAreaElement || (native instanceof HTMLInputElement && !['submit', 'button', 'image', 'reset'].includes(native.type));
  if (isField) return { name, asks: 'never' };
  if (native?.tagName === 'SUMMARY') return { name, asks: said.some(linkSoundsFinal) ? 'always' : 'never' };
  // The person sees something else in its place.
  if (!isSeen(target)) return { name: seenName(parentOf(target) ?? target), asks: 'always' };
  if (isCounter(target) && waitsForButton(target)) return { name, asks: 'never' };
  if (soundsFinal(all)) return { name, asks: 'always' };
  const isHarmless =
    target.matches(READING) ||
    isEntry(target) ||
    (target.matches('[aria-pressed]') && isAmongFilters(target)) ||
    (SIZE.test(name) && waitsForButton(target)) ||
    isHarmlessByName(target, name, said);
  return { name, asks: isHarmless ? 'never' : 'once' };
}

/** `option` is what would be chosen in it. */
export function judgePress(element: Element, option = ''): Judgement {
  const judged = judgeByPage(element, option);
  if (judged.asks === 'never') return judged;
  const { about, isAnswer } = matterOf(element);
  if (isAnswer && refuses(judged.name, about)) return { name: judged.name, asks: 'never' };
  // "OK" means something else below the next question.
  return { ...judged, about, asks: isAnswer ? 'always' : judged.asks };
}

/** Its own text is no name for a place to write in. */
const fieldName = (field: HTMLElement): string => (field.isContentEditable ? field.getAttribute('aria-label') : nameOf(field)) || 'what was written';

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

export const textIn = (field: HTMLElement): string => (field as HTMLInputElement).value ?? field.textContent;

/** Documents and the cells of tables keep new words at once, in place of what stood there, unless those were the agent's `own`. */
export function judgeText(field: HTMLElement, own = ''): Judgement {
  const isKept = (field.isContentEditable || field.closest('td, [role=gridcell]')) && !['', own].includes(textIn(field).trim());
  return { name: fieldName(field), asks: isKept && !textWaits(field) ? 'once' : 'never' };
}
