/** Does in the page what a person would do with mouse and keyboard. */
import { siteOf } from '../addresses';
import type { Leave, Step } from '../protocol';
import { defaultButton } from './around';
import { elementOf, nameOf, shownText, tidy } from './elements';
import { type Judgement, judgeEnter, judgePress, judgeText, NAMELESS, textIn } from './judge';
import { MARK } from './mark';
import { isSecret, withoutSecrets } from './private';
import { PRESS } from './sign';
import { soundsFinal, soundsLikeClosing } from './words';

/** Thrown before anything was done: the person has to be asked about pressing this. */
export class Final extends Error {
  constructor(
    name: string,
    readonly about: string,
    /** Their yes may hold for as long as the chat does. */
    readonly mayHold: boolean,
  ) {
    super(name);
  }
}

/** Thrown before another site was opened, which the person has to allow first. */
export class Elsewhere extends Error {}

const NOT_TYPED = 'Passwords and card numbers are for the person alone. Ask them to fill in this field, and go on afterwards.';

/** A clock may run beside the button. */
const letters = (text: string) => text.replace(/\P{L}+/gu, ' ');

/** A yes holds for exactly the words that the person was asked about. */
export function unlessAllowed({ name, about = '', asks }: Judgement, final: boolean | undefined, leave: Leave): void {
  const isAgreed = leave.agreed === name && letters(leave.about ?? '') === letters(about);
  const isAllowed = leave.agreed === undefined ? !final && asks === 'never' : isAgreed;
  if (!isAllowed) throw new Final(name, about, asks === 'once' && !final && name !== NAMELESS);
}

/** The middle of the element, where a mouse would press it; refused when something else lies above it. */
function reach(element: HTMLElement): { clientX: number; clientY: number } {
  if (element.matches(':disabled, [aria-disabled=true]')) throw new Error('It is disabled. Something on the page may have to be filled in first.');
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  const box = [...element.getClientRects()].find(({ width, height }) => width > 0 && height > 0) ?? element.getBoundingClientRect();
  const at = { clientX: box.left + box.width / 2, clientY: box.top + box.height / 2 };
  const root = element.getRootNode() as Document | ShadowRoot;
  const above = root.elementsFromPoint(at.clientX, at.clientY).find((one) => !one.matches(MARK));
  const label = (element as HTMLInputElement).labels?.[0];
  if (above && !element.contains(above) && !above.contains(element) && !label?.contains(above)) {
    throw new Error(`It is covered by something else on the page: "${tidy(shownText(above), 80) || above.tagName.toLowerCase()}". Deal with that first.`);
  }
  return at;
}

/** What the browser says of fields that keep their form from being sent; it shows that only to people. */
function withComplaints(work: () => unknown): string | undefined {
  const wrong: string[] = [];
  const note = ({ target: field }: Event) => void wrong.push(`${nameOf(field as Element)}: ${(field as HTMLInputElement).validationMessage}`);
  document.addEventListener('invalid', note, true);
  work();
  document.removeEventListener('invalid', note, true);
  return wrong.length > 0 ? `The form was not accepted. ${wrong.join(' ')}` : undefined;
}

/** `look` judges the element once more when the page has had its chance to put something else in its place. */
function press(element: HTMLElement, look: () => void): string | undefined {
  const at = reach(element);
  const how = { bubbles: true, cancelable: true, composed: true, view: window, ...at };
  const pointer = { ...how, pointerId: 1, pointerType: 'mouse', isPrimary: true };
  for (const type of ['pointerover', 'pointermove']) element.dispatchEvent(new PointerEvent(type, pointer));
  for (const type of ['mouseover', 'mousemove']) element.dispatchEvent(new MouseEvent(type, how));
  look();
  element.dispatchEvent(new PointerEvent('pointerdown', { ...pointer, buttons: 1 }));
  if (element.dispatchEvent(new MouseEvent('mousedown', { ...how, buttons: 1, detail: 1 }))) element.focus({ preventScroll: true });
  element.dispatchEvent(new PointerEvent('pointerup', pointer));
  element.dispatchEvent(new MouseEvent('mouseup', { ...how, detail: 1 }));
  look();

  // Browsers open no new tab for a press without a hand behind it.
  const link = element.closest('a');
  const target = link?.getAttribute('target');
  if (target) link!.target = '_self';
  const runsScript = link?.protocol === 'javascript:';
  const note = withComplaints(() => (runsScript ? element.dispatchEvent(new CustomEvent(PRESS, { bubbles: true, composed: true })) : element.click()));
  if (target) link!.target = target;
  return note;
}

/** Browsers send what a script hands in a little later. */
const sent = () => new Promise((resolve) => setTimeout(resolve, 100));
/** What a person's yes needs as it was: many pages disable a button while its form is sent. */
const STATE = ['checked', 'disabled', 'value'] as const;

/** Some pages send a form at a tick, or from a list, by themselves. Unasked, none is sent that may change something. */
async function withoutSending(judged: Judgement, work: () => string | undefined): Promise<string | undefined> {
  let isHeld = false;
  const hold = (event: Event) => {
    if (!(event instanceof SubmitEvent ? (event.target as Element).matches('[method=post i]') : (event as NavigateEvent).formData)) return;
    isHeld = true;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const fields = [...document.querySelectorAll<HTMLInputElement>('button, input, select')].map((field) => ({ field, was: STATE.map((key) => field[key]) }));
  addEventListener('submit', hold, true);
  navigation.addEventListener('navigate', hold);
  try {
    const note = work();
    await sent();
    if (!isHeld) return note;
    // Pressed once more, as pages may remember for themselves what is ticked.
    for (const { field, was } of fields) if (field.checked !== was[0]) field.click();
    await sent();
  } finally {
    removeEventListener('submit', hold, true);
    navigation.removeEventListener('navigate', hold);
  }
  for (const { field, was } of fields) STATE.forEach((key, at) => void (field[key] !== was[at] && Object.assign(field, { [key]: was[at] })));
  const { name, about = '' } = judged;
  throw new Final(name, about, !about && !soundsFinal(name) && !soundsLikeClosing(name));
}

function setValue(field: HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement, value: string): void {
  // Past the page's own property, by which some libraries notice only what a person types.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')!.set!.call(field, value);
  field.dispatchEvent(new InputEvent('input', { bubbles: true, composed: true, inputType: 'insertReplacementText', data: value }));
  field.dispatchEvent(new Event('change', { bubbles: true }));
}

const FORMS: Record<string, string> = {
  date: 'a date such as 2025-03-31',
  time: 'a time such as 14:30',
  'datetime-local': 'date and time such as 2025-03-31T14:30',
  month: 'a month such as 2025-03',
  week: 'a week such as 2025-W14',
  number: 'a number',
  color: 'a colour such as #2b6b5c',
  range: 'a number within its range',
};

function write(field: HTMLElement, text: string): void {
  if (isSecret(field) || withoutSecrets(text) !== text) throw new Error(NOT_TYPED);
  if (field.matches(':disabled, :read-only:not([contenteditable], [type=range], [type=color])') && !field.isContentEditable) {
    throw new Error('Nothing can be typed here. A press on it may open something to choose from.');
  }
  field.scrollIntoView({ block: 'center', behavior: 'instant' });
  field.focus({ preventScroll: true });
  if (field instanceof HTMLInputElement && Object.hasOwn(FORMS, field.type)) {
    setValue(field, text);
    if (field.value !== text && Number(field.value) !== Number(text)) throw new Error(`This field takes ${FORMS[field.type]}.`);
    return;
  }
  const plain = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  if (plain) field.select();
  else getSelection()?.selectAllChildren(field);
  const key = { key: text.slice(-1) || 'Backspace', bubbles: true, composed: true };
  field.dispatchEvent(new KeyboardEvent('keydown', key));
  // Old, but the one way in that editors of every kind take for typing.
  const typed = text ? document.execCommand('insertText', false, text) : document.execCommand('delete');
  if (plain && field.value !== text && (!typed || field.value === '')) setValue(field, text);
  field.dispatchEvent(new KeyboardEvent('keyup', key));
}

/** What the agent has written itself. */
const written = new WeakMap<Element, string>();

function enter(field: HTMLElement): void {
  const key = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true, composed: true };
  const goesOn = field.dispatchEvent(new KeyboardEvent('keydown', key)) && field.dispatchEvent(new KeyboardEvent('keypress', key));
  const form = field instanceof HTMLInputElement ? field.form : null;
  if (goesOn && form) {
    const button = defaultButton(form);
    if (button) button.click();
    else form.requestSubmit();
  }
  field.dispatchEvent(new KeyboardEvent('keyup', key));
}

/** What would be chosen, in the page's own words, and how it is done. */
function choiceIn(element: HTMLElement, option: string): { says: string; take(look: () => void): void } {
  const field = element instanceof HTMLLabelElement && element.control ? element.control : element;
  const wanted = option.trim().toLowerCase();
  if (field instanceof HTMLSelectElement) {
    const options = [...field.options].filter(({ disabled }) => !disabled);
    const text = (one: HTMLOptionElement) => one.text.replace(/\s+/g, ' ').trim().toLowerCase();
    const found =
      options.find((one) => text(one) === wanted) ??
      options.find((one) => one.value.toLowerCase() === wanted) ??
      options.find((one) => text(one).includes(wanted));
    if (!found)
      throw new Error(
        `There is no "${option}". It offers: ${options
          .map((one) => tidy(one.text, 60))
          .join(' / ')
          .slice(0, 2000)}`,
      );
    return {
      says: tidy(found.text, 60),
      take() {
        field.focus({ preventScroll: true });
        setValue(field, found.value);
      },
    };
  }
  const isOn = field instanceof HTMLInputElement ? field.checked : field.getAttribute('aria-checked') === 'true';
  if (!['on', 'off'].includes(wanted) || !field.matches('input[type=checkbox], input[type=radio], [aria-checked]')) {
    throw new Error('Only lists, boxes and switches can be chosen from: an option of a list, or "on" or "off". Press other things.');
  }
  return { says: wanted, take: (look) => void (isOn !== (wanted === 'on') && press(element, look)) };
}

function scroll(to: Extract<Step, { kind: 'scroll' }>['to'], ref: string | undefined): string | undefined {
  const scrolls = (element: Element) => element.scrollHeight > element.clientHeight + 8 && /auto|scroll/.test(getComputedStyle(element).overflowY);
  let place: Element | null = ref ? elementOf(ref) : document.scrollingElement;
  while (ref && place && !scrolls(place)) place = place.parentElement;
  place ??= document.scrollingElement;
  if (!ref && place && place.scrollHeight <= place.clientHeight + 8) {
    // Some pages scroll in a part of their own.
    const parts = [...document.querySelectorAll('main, div, section, ul')].filter(scrolls);
    place = parts.sort((a, b) => b.clientHeight * b.clientWidth - a.clientHeight * a.clientWidth)[0] ?? place;
  }
  if (!place) return undefined;
  const before = place.scrollTop;
  const top = { down: before + place.clientHeight * 0.9, up: before - place.clientHeight * 0.9, end: place.scrollHeight, top: 0 }[to];
  place.scrollTo({ top, behavior: 'instant' });
  return place.scrollTop === before ? `It does not scroll any further ${to === 'up' || to === 'top' ? 'up' : 'down'}.` : undefined;
}

function open(address: string, form: HTMLFormElement | undefined, sites: string[]): string | undefined {
  const site = siteOf(address);
  if (site && !sites.includes(site)) throw new Elsewhere(site);
  return withComplaints(() => (!form || form.noValidate || form.checkValidity()) && location.assign(address));
}

/** Gives a word about it where the page's outline doesn't tell. */
export async function act(step: Step, leave: Leave): Promise<string | undefined> {
  const { agreed, sites } = leave;
  const run = (judged: Judgement, work: () => string | undefined) => (agreed === undefined ? withoutSending(judged, work) : work());
  switch (step.kind) {
    case 'click': {
      const element = elementOf(step.ref);
      reach(element); // nobody is asked about what can't be pressed
      const look = () => unlessAllowed(judgePress(element), step.final, leave);
      look();
      const judged = judgePress(element);
      return judged.opens && agreed === undefined ? open(judged.opens, judged.form, sites) : run(judged, () => press(element, look));
    }
    case 'type': {
      const field = elementOf(step.ref);
      // The page doesn't show yet what would be sent or kept.
      const judge = () => ({ ...(step.enter ? judgeEnter(field) : judgeText(field, written.get(field))), about: tidy(step.text) });
      unlessAllowed(judge(), step.final, leave);
      await run(judge(), () => void write(field, step.text));
      written.set(field, textIn(field).trim());
      if (!step.enter) return undefined;
      const judged = judge();
      unlessAllowed(judged, step.final, leave);
      return judged.opens && agreed === undefined ? open(judged.opens, judged.form, sites) : run(judged, () => withComplaints(() => enter(field)));
    }
    case 'choose': {
      const element = elementOf(step.ref);
      const { says, take } = choiceIn(element, step.option);
      const judge = () => {
        const judged = judgePress(element, says);
        return { ...judged, name: `${judged.name}: ${says}` };
      };
      const look = () => unlessAllowed(judge(), step.final, leave);
      look();
      return run(judge(), () => void take(look));
    }
    case 'scroll':
      return scroll(step.to, step.ref);
  }
}
