/** How a page treats people who use the keyboard, dislike movement, or read another script. */
import { quote, selectorOf } from './boxes';
import type { Issue } from './legibility';
import { readTexts } from './texts';

const FOCUSABLE = 'a[href],button:not(:disabled),input:not([type=hidden]):not(:disabled),select:not(:disabled),textarea:not(:disabled)';
/**
 * Limits the work on pages with long lists of links; controls after the first 30 are not judged.
 */
const MAX_FOCUSED = 30;
const LOOK = [
  'outlineStyle',
  'outlineWidth',
  'outlineColor',
  'boxShadow',
  'borderTopColor',
  'borderBottomWidth',
  'backgroundColor',
  'color',
  'textDecorationLine',
  'transform',
  'opacity',
] as const;

/** Controls that look the same with and without the keyboard on them. */
export function judgeFocus(): Issue[] {
  const issues: Issue[] = [];
  const look = (element: Element) => {
    const style = getComputedStyle(element);
    // An outline that is not drawn may still change its colour, which nobody sees, so its values
    // are left out.
    const outline = style.outlineStyle === 'none' || Number.parseFloat(style.outlineWidth) === 0;
    return LOOK.filter((name) => !(outline && name.startsWith('outline')))
      .map((name) => style[name])
      .join();
  };
  const controls = [...document.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((control) =>
    control.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true }),
  );
  for (const control of controls.slice(0, MAX_FOCUSED)) {
    const around = control.parentElement!;
    // The parent counts as well, since a field's wrapper may show the focus through :focus-within.
    // This must be read before the focus moves.
    const before = look(control) + look(around);
    control.focus({ preventScroll: true, focusVisible: true } as FocusOptions);
    // A control that did not take the focus is not judged. One with an animation or transition is
    // passed over, because its look may not have changed yet at this moment.
    if (document.activeElement === control && look(control) + look(around) === before && control.getAnimations().length === 0) {
      issues.push({ kind: 'focus', selector: selectorOf(control), detail: 'looks the same when the keyboard is on it' });
    }
    // Otherwise a parent shared with the next control could still look focused in that one's first
    // reading.
    control.blur();
  }
  return issues;
}

/** Movement that goes on although the person asked for less of it. */
export function judgeMotion(): Issue[] {
  const moving = document.getAnimations().filter((animation) => {
    // Duration is that of one iteration: a single run of 4000 ms counts, ten runs of 500 ms do
    // not.
    const { iterations, duration } = animation.effect?.getComputedTiming() ?? {};
    return animation.playState === 'running' && (iterations === Number.POSITIVE_INFINITY || Number(duration) > 3000);
  });
  // The set gives one issue for an element with several animations; invisible targets are dropped.
  const elements = new Set(moving.flatMap(({ effect }) => (effect instanceof KeyframeEffect && effect.target?.checkVisibility() ? [effect.target] : [])));
  return [...elements].map((element) => ({ kind: 'motion', selector: selectorOf(element), detail: 'keeps moving with reduced motion on' }));
}

/**
 * Finds Arabic-Indic and Persian digits, unless an ancestor or the element itself is marked as
 * native.
 */
export function judgeDigits(): Issue[] {
  return readTexts()
    .filter(({ text, element }) => /[\u0660-\u0669\u06f0-\u06f9]/.test(text) && !element.closest('[data-digits="native"]'))
    .map(({ element, text }) => ({ kind: 'digits', selector: selectorOf(element), detail: quote(text) }));
}
