// Where one is: each step of the way can be pressed, and the whole can be typed over.
import { element, icon } from './elements';

export interface PathBarOptions {
  home: string;
  onGo(path: string): void;
  /** Answers whether the text led somewhere. */
  onType(text: string): Promise<boolean>;
  complete(text: string): Promise<string>;
}

export interface Step {
  name: string;
  path: string;
}

/**
 * With home `/home/me`, the path `/home/me/a/b` gives Home, `a` and `b`, and the last one leads to
 * `/home/me/a/b`. The slash in the test keeps `/home/me2` out of Home: its way starts at Computer.
 */
function stepsOf(path: string, home: string): Step[] {
  const inHome = path === home || path.startsWith(`${home}/`);
  const start = inHome && home !== '/' ? { name: 'Home', path: home } : { name: 'Computer', path: '/' };
  const names = path.slice(start.path.length).split('/').filter(Boolean);
  // The root counts as nothing here, or the first step below it would lead to `//usr`.
  const base = start.path === '/' ? '' : start.path;
  return [start, ...names.map((name, index) => ({ name, path: `${base}/${names.slice(0, index + 1).join('/')}` }))];
}

export function createPathBar({ home, onGo, onType, complete }: PathBarOptions) {
  const steps = element('div', { className: 'steps' });
  const field = element('input', {
    className: 'input',
    type: 'text',
    hidden: true,
    spellcheck: false,
    autocomplete: 'off',
    attributes: { 'aria-label': 'Path of a folder' },
  });
  const bar = element('nav', { className: 'path', attributes: { 'aria-label': 'Folder' } }, steps, field);
  let path = '';
  let before: Element | null = null;

  function stopTyping() {
    if (field.hidden) return;
    field.hidden = true;
    steps.hidden = false;
    // The field is already marked hidden when the focus moves, so the blur that this causes comes
    // back here and returns at the first line.
    if (before instanceof HTMLElement && document.activeElement === field) before.focus();
  }

  // Without a text, the current folder stands selected, to be typed over or extended. A given
  // text, such as the `/` that was just pressed, stays unselected so that typing goes on after it.
  function type(text?: string) {
    before = document.activeElement;
    field.value = text ?? (path === '/' ? path : `${path}/`);
    field.removeAttribute('aria-invalid');
    field.hidden = false;
    steps.hidden = true;
    field.focus();
    if (text === undefined) field.select();
  }

  field.addEventListener('keydown', async (event) => {
    if (event.key === 'Escape') stopTyping();
    else if (event.key === 'Enter') {
      if (await onType(field.value)) stopTyping();
      else field.setAttribute('aria-invalid', 'true');
    } else if (event.key === 'Tab' && !event.shiftKey && field.selectionStart === field.value.length && field.value !== '') {
      // This has to happen before the wait, or the focus would have left the field by the time the
      // answer comes.
      event.preventDefault();
      const asked = field.value;
      const text = await complete(asked);
      // Whoever typed on during the wait keeps their own text; the late answer is dropped.
      if (field.value === asked) field.value = text;
      field.scrollLeft = field.scrollWidth;
    } else return;
    // Escape gets here without a wait, so it ends the typing and never reaches a listener on the
    // document, where the picker would take it for a cancel.
    event.stopPropagation();
  });
  field.addEventListener('input', () => field.removeAttribute('aria-invalid'));
  field.addEventListener('blur', stopTyping);
  steps.addEventListener('click', (event) => {
    // Only the bare part of the row starts the typing; a press on a step has the button as its
    // target.
    if (event.target === steps) type();
  });

  return {
    element: bar,
    type,
    show(next: string): void {
      path = next;
      const list = stepsOf(path, home);
      steps.replaceChildren(
        ...list.map(({ name, path: target }, index) =>
          element(
            'button',
            { type: 'button', onclick: () => onGo(target), attributes: index === list.length - 1 ? { 'aria-current': 'page' } : {} },
            index === 0 && icon(name === 'Home' ? 'home' : 'drive'),
            element('span', { textContent: name }),
          ),
        ),
      );
      steps.scrollLeft = steps.scrollWidth;
      stopTyping();
    },
  };
}
