/** What a button or a choice does often shows only by what stands around it. */
import { isSeen, nameOf, parentOf, seenName, shownText, tidy } from './elements';
import { soundsFinal, soundsLikeApplying, soundsLikeBuying, soundsLikeClosing, soundsLikeSaving } from './words';

const TITLES = 'h1, h2, h3, h4, h5, h6, [role=heading]';
const BUTTONS = 'button, [role=button], input[type=submit], input[type=button]';
export const TABLES = 'table, [role=table], [role=grid], [aria-sort]';
/** What is chosen in a row is chosen for what the row tells of. */
export const ROWS = 'td, li, [role=row], [role=listitem]';

/** What a cross closes when it stands in it, and what it removes. */
const CLOSED = 'dialog, [role=dialog], [role=alertdialog], [role=alert], [role=status], [popover]';
const ENTRIES = 'li, tr, span > *, [class*=item i], [class*=remove i]';

const rootOf = (element: Element) => element.getRootNode() as Document | ShadowRoot;

export const isSubmit = (element: Element): element is HTMLButtonElement | HTMLInputElement =>
  (element instanceof HTMLButtonElement && element.type === 'submit') || (element instanceof HTMLInputElement && ['submit', 'image'].includes(element.type));

export const defaultButton = (form: HTMLFormElement): HTMLButtonElement | HTMLInputElement | undefined =>
  [...form.elements].find((field): field is HTMLButtonElement | HTMLInputElement => isSubmit(field));

const pieceOf = (element: Element) => element.closest(`dialog, [role=dialog], article, ${ROWS}`) ?? rootOf(element);

/** The part of the page that it belongs to; the whole page is none. */
function partOf(element: Element): Element | Document | ShadowRoot {
  const piece = pieceOf(element);
  if (piece !== document) return piece;
  let at = element;
  while (at.parentElement && !at.parentElement.matches('html, body, body > *')) at = at.parentElement;
  return at;
}

/** What stands after it, up to the next title. */
function underSameTitle(element: Element, wanted: string, part: ParentNode = pieceOf(element)): Element[] {
  const found = [...part.querySelectorAll(`${TITLES}, ${wanted}`)].filter(
    (one) => element.compareDocumentPosition(one) === Node.DOCUMENT_POSITION_FOLLOWING && isSeen(one),
  );
  const end = found.findIndex((one) => one.matches(TITLES));
  return end < 0 ? found : found.slice(0, end);
}

const LISTS = 'select, [role=listbox], [role=combobox], [aria-haspopup=listbox]';
const TEXT = 'input:is(:not([type]), [type=text], [type=search])';
const BOXES = 'input[type=checkbox], [role=checkbox]';

/** What is written changes nothing yet while a button below is still to send or to keep it. */
export function textWaits(field: Element): boolean {
  if (field.closest('form') && defaultButton(field.closest('form')!)) return true;
  const takesOver = [soundsFinal, soundsLikeSaving, soundsLikeApplying, soundsLikeBuying];
  const root = rootOf(field);
  const part = field.closest('dialog, [role=dialog], article, tr') ?? root;
  if (underSameTitle(field, BUTTONS, part).some((button) => takesOver.some((sounds) => sounds(seenName(button))))) return true;
  return root instanceof ShadowRoot && textWaits(root.host);
}

/** A choice changes nothing yet while a button is still to take it over: that of its form, or one after it. A switch doesn't wait for any. */
export function waitsForButton(choice: Element): boolean {
  const form = choice.closest('form');
  if (form && defaultButton(form)) return true;
  if (choice.matches('[role=switch]')) return false;
  const isBox = choice.matches(BOXES);
  return underSameTitle(choice, BUTTONS, partOf(choice)).some((next) => {
    if (next.closest('form') !== form || next.matches('[aria-haspopup], [aria-expanded]')) return false;
    const name = seenName(next);
    // Beside a place of its own to write in, the button has nothing to do with the choice.
    const beside = next.previousElementSibling;
    if (beside?.matches(`${TEXT}, :has(${TEXT})`) && !beside.contains(choice)) return false;
    // A box beside a button to buy with may put something into the basket by itself, and what has votes can be saved as well.
    return soundsLikeApplying(name) || (isBox ? soundsLikeSaving(name) : soundsLikeBuying(name) || (choice.matches(LISTS) && soundsLikeSaving(name)));
  });
}

/** Boxes that all tell how much there is of each narrow down what is shown. */
export function isCounted(box: Element): boolean {
  let part = box.parentElement;
  while (part && part.querySelectorAll(BOXES).length < 2) part = part.parentElement;
  return box.matches(BOXES) && !!part && [...part.querySelectorAll(BOXES)].every((one) => /\p{L}.*\(\d[\d.,]*\)$/u.test(nameOf(one)));
}

/** Can be left open, or tells how many are shown. The state of an order always has one of its values. */
const mayBeAnything = (list: Element) =>
  list instanceof HTMLSelectElement &&
  ([...list.options].some(({ value }) => /^(?:|all|any|\*)$/i.test(value)) || [...list.options].every(({ text }) => /^\s*\d+\b/.test(text)));

/** A list narrows down the table below it, unless rows can be ticked there for something to be done with them. */
export const isAboveTable = (list: Element): boolean => mayBeAnything(list) && underSameTitle(list, TABLES).some((table) => !table.querySelector(BOXES));

/** What opened the list in which the option stands: pages often put the list itself elsewhere. */
export function listOf(option: Element): Element {
  const list = option.closest('[role=listbox], [role=menu]') ?? option;
  const opener = [...rootOf(list).querySelectorAll('[aria-controls], [aria-owns]')].find((one) =>
    `${one.getAttribute('aria-controls')} ${one.getAttribute('aria-owns')}`.split(' ').includes(list.id || ' '),
  );
  return opener ?? list;
}

/** One of two buttons with a small number between them. */
export function isCounter(button: Element): boolean {
  const row = [...(button.parentElement?.childNodes ?? [])].filter((one) => one instanceof Element || one.textContent?.trim());
  const at = row.indexOf(button as HTMLElement);
  const isNumber = (one: Node | undefined) => /^\s*\d{1,3}\s*$/.test(one instanceof HTMLInputElement ? one.value : (one?.textContent ?? ''));
  return [1, -1].some((side) => isNumber(row[at + side]) && (row[at + 2 * side] as Element | undefined)?.matches?.(BUTTONS));
}

/** A row or card that is pressed as a whole opens what it tells of: a command has one name, and a line below it at most. */
export const isEntry = (element: Element): boolean =>
  !element.matches(`a, ${BUTTONS}, [role]:not([role=row], [role=listitem])`) &&
  !element.closest(CLOSED) &&
  shownText(element)
    .split(/[\n\t]+/)
    .filter((line) => /^\s*\p{L}/u.test(line)).length > 2;

/** What is written in it, without its buttons. */
function textsIn(part: Element): Text[] {
  const texts = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    if (text.data.trim() && !text.parentElement?.closest(`${BUTTONS}, select, style, script`)) found.push(text);
  }
  return found;
}
const wordsIn = (part: Element): string =>
  textsIn(part)
    .filter(({ parentElement }) => parentElement && isSeen(parentElement))
    .map(({ data }) => data)
    .join(' ');

/** Beside its title. */
function hasWords(part: Element): boolean {
  const titles = part.closest('[aria-labelledby]')?.getAttribute('aria-labelledby')?.split(/\s+/) ?? [];
  return textsIn(part).some(({ parentElement: at }) => !at?.closest(TITLES) && !titles.some((id) => at?.closest(`[id="${CSS.escape(id)}"]`)));
}

const liesAbove = (part: Element) => part.matches(CLOSED) || (getComputedStyle(part).position === 'fixed' && !part.querySelector('main, nav'));

/** Whether it closes something that lies above the page. A cross beside words removes what they name, and "Close" below "Close the account?" does that. */
export function closesOnly(button: Element): boolean {
  const written = /\p{L}.*/u.exec(shownText(button).toLowerCase())?.[0].trim();
  for (let at = parentOf(button); at; at = parentOf(at)) {
    if (liesAbove(at)) {
      // Beside a cross, or below something to fill in, the word closes what the dialog tells of: a ticket, a position.
      const closers = [...at.querySelectorAll(BUTTONS)].filter((one) => soundsLikeClosing(nameOf(one)));
      const isTold = (at.querySelector(TITLES)?.textContent ?? wordsIn(at)).toLowerCase().includes(written ?? '');
      return !written || (closers.length === 1 && !at.querySelector('textarea, input') && !isTold);
    }
    if (at.matches(ENTRIES) || (at === button.parentElement && hasWords(at))) return false;
  }
  return false;
}

const TOLD_OF = 'tr, li, article, [role=row], [role=listitem]';
const LONGEST_MATTER = 100;

/** What a press is about, where its own name doesn't tell: the question above the page that it answers, or the entry that it stands in. */
export function matterOf(button: Element): { about: string; isAnswer: boolean } {
  for (let at = parentOf(button); at; at = parentOf(at)) {
    const { position, zIndex } = getComputedStyle(at);
    const isAnswer = liesAbove(at) || (position === 'absolute' && Number(zIndex) > 0);
    const about = isAnswer || at.matches(TOLD_OF) ? tidy(wordsIn(at) || at.getAttribute('aria-label'), LONGEST_MATTER) : '';
    if (about || isAnswer) return { about, isAnswer };
  }
  return { about: '', isAnswer: false };
}
