/** Clicks through a page's controls, as a person trying it out would, and names those that do nothing or fail. */
import { quote, selectorOf, upwards } from './boxes';
import { matches, shownOnDemand } from './content';
import { watchEffects } from './effects';
import { type Item, type Problem, problem } from './problems';
import { pause } from './settle';

const CONTROLS =
  'button,a[href^="#"],a:not([href])[onclick],a[href^="javascript:"],summary,[role="button"],[role="tab"],[role="switch"],[role="menuitem"],[onclick]';
/** The control of what is shown already has nothing left to do. */
const CURRENT = '[aria-selected="true"],[aria-current]:not([aria-current="false"]),[aria-pressed="true"],[aria-disabled="true"],:disabled';
const CURRENT_CLASS = /(?:^|[-_ ])(?:active|selected|current|disabled|is-on)(?:$|[-_ ])/i;

const TOTAL_MS = 21_000;
const IDLE_MS = 700;
const EFFECT_MS = 450;
/** How many other controls are used before one that did nothing gets its second chance. */
const WARM_UP = 4;

const nameOf = (control: Element): string => {
  const text = control.textContent || control.getAttribute('aria-label') || control.getAttribute('title') || '';
  return text.trim() ? quote(text) : `the ${control.tagName.toLowerCase()} without a name`;
};

const isCurrent = (control: Element) =>
  control.closest(CURRENT) !== null || [control, control.parentElement].some((node) => CURRENT_CLASS.test(node?.className?.toString() ?? ''));

const canBeClicked = (control: Element) =>
  control.isConnected &&
  control.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true }) &&
  control.getBoundingClientRect().width > 0 &&
  !control.closest('[inert]');

/** Many buttons wait for something to be typed first. */
function fillFields(): void {
  const samples: Record<string, string> = {
    email: 'test@example.com',
    number: '3',
    tel: '0123456789',
    url: 'https://example.com',
    date: '2030-05-14',
    time: '10:30',
    password: 'Test-1234',
  };
  for (const field of document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(
    'input:not([type=checkbox],[type=radio],[type=file],[type=range],[type=color],[type=hidden],[type=submit],[type=button]),textarea',
  )) {
    if (field.value || field.disabled || field.readOnly) continue;
    // Frameworks put their own property over the element's.
    const owner = field instanceof HTMLInputElement ? HTMLInputElement.prototype : HTMLTextAreaElement.prototype;
    Object.getOwnPropertyDescriptor(owner, 'value')!.set!.call(field, samples[field.type] ?? 'Test');
    field.dispatchEvent(new Event('input', { bubbles: true }));
    field.dispatchEvent(new Event('change', { bubbles: true }));
  }
}

function press(control: HTMLElement): void {
  const { left, top, width, height } = control.getBoundingClientRect();
  const place = { bubbles: true, cancelable: true, composed: true, clientX: left + width / 2, clientY: top + height / 2, button: 0, view: window };
  control.dispatchEvent(new PointerEvent('pointerdown', place));
  control.dispatchEvent(new MouseEvent('mousedown', place));
  control.dispatchEvent(new PointerEvent('pointerup', place));
  control.dispatchEvent(new MouseEvent('mouseup', place));
  control.click();
}

export async function clickThrough(limit: number): Promise<{ tested: number; problems: Problem[] }> {
  const end = Date.now() + TOTAL_MS;
  const effects = await watchEffects(IDLE_MS);
  const tried = new Set<Element>();
  const silent = new Set<HTMLElement>();
  const names = new Map<Element, Item>();
  const failed = new Map<string, Item>();

  const onDemand = shownOnDemand();
  /** A sign whose tip shows as soon as the pointer is there has done its work before the click. */
  const hasTip = (control: Element) =>
    [...control.querySelectorAll('*'), control.nextElementSibling].some(
      (part) =>
        part?.textContent?.trim() && !part.checkVisibility({ opacityProperty: true, visibilityProperty: true }) && onDemand.some((one) => matches(part, one)),
    );

  /** A link that only scrolls to a part of the page works by itself. */
  const next = () =>
    [...document.querySelectorAll<HTMLElement>(CONTROLS)].find((control) => {
      if (tried.has(control) || !canBeClicked(control)) return false;
      const target = control.getAttribute('href')?.replace(/^#/, '');
      return !(target && document.getElementById(target)) && ![...upwards(control.parentElement)].some((node) => node.matches('button,a[href],summary'));
    });

  async function works(control: HTMLElement): Promise<boolean> {
    control.scrollIntoView({ block: 'center', behavior: 'instant' });
    await pause(20);
    effects.begin();
    press(control);
    for (const start = Date.now(); Date.now() - start < EFFECT_MS && !effects.any() && effects.errors.length === 0; ) await pause(25);
    for (const message of effects.errors) failed.set(message, { selector: selectorOf(control), detail: `${nameOf(control)}: ${message.slice(0, 160)}` });
    return effects.any() || effects.errors.length > 0;
  }

  for (let control = next(); control && tried.size < limit && Date.now() < end; control = next()) {
    tried.add(control);
    if (isCurrent(control)) continue;
    names.set(control, { selector: selectorOf(control), detail: `${nameOf(control)} does nothing` });
    if (!(await works(control)) && !hasTip(control)) silent.add(control);
  }

  const lively = [...tried]
    .filter((control): control is HTMLElement => control instanceof HTMLElement && !silent.has(control as HTMLElement))
    .slice(0, WARM_UP);
  const dead: Item[] = [];
  for (const control of silent) {
    if (Date.now() >= end) break;
    // Clear, undo, back and equals have something to do only after others.
    fillFields();
    for (const other of lively) if (canBeClicked(other)) press(other);
    await pause(60);
    if (!canBeClicked(control) || isCurrent(control)) continue;
    if (!(await works(control))) dead.push(names.get(control)!);
  }
  return {
    tested: tried.size,
    problems: [
      ...problem('control-dead', 'Controls do nothing when they are clicked.', dead),
      ...problem('control-error', 'Controls fail when they are clicked.', [...failed.values()]),
    ],
  };
}
