// The application's menu over its page, for as long as it is open. It lives in a script world and a shadow tree of its
// own; the page's styles and scripts don't reach it, and nothing of it stays behind.
import type { MenuEntry } from '../control/requests';
import colors from './colors.css';
import { element } from './elements';
import styles from './menu.css';

const NAMES: Record<string, string> = { CmdOrCtrl: 'Ctrl', CommandOrControl: 'Ctrl', Plus: '+' };
const keys = (accelerator: string) =>
  accelerator
    .split('+')
    .map((word) => NAMES[word] ?? word)
    .join(' ');

/** Resolves with the labels that lead to the pressed item; null when the menu was closed. */
export function choose(menu: MenuEntry[], theme: string | undefined): Promise<string[] | null> {
  return new Promise((resolve) => {
    const host = element('div');
    host.dataset.theme = theme ?? 'light';
    const tree = host.attachShadow({ mode: 'closed' });
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(colors + styles);
    tree.adoptedStyleSheets = [sheet];

    let chosen: string[] | null = null;
    const dialog = element('dialog', { attributes: { 'aria-label': 'Menu' } });
    const rows = (entries: MenuEntry[], way: string[]): HTMLElement[] =>
      entries.map((entry) => {
        const path = [...way, entry.label];
        if (entry.type === 'separator') return element('hr');
        if (entry.submenu)
          return element(
            'div',
            { attributes: { role: 'group', 'aria-label': entry.label } },
            element('h2', { textContent: entry.label }),
            ...rows(entry.submenu, path),
          );
        return element(
          'button',
          {
            type: 'button',
            disabled: !entry.enabled,
            attributes: { role: entry.type === 'checkbox' ? 'menuitemcheckbox' : 'menuitem', ...(entry.checked && { 'aria-checked': 'true' }) },
            onclick: () => {
              chosen = path;
              dialog.close();
            },
          },
          element('span', { textContent: entry.label }),
          entry.accelerator !== undefined && element('kbd', { textContent: keys(entry.accelerator) }),
        );
      });
    dialog.append(element('div', { attributes: { role: 'menu' } }, ...rows(menu, [])));
    tree.append(dialog);

    dialog.addEventListener('keydown', (event) => {
      event.stopPropagation();
      const items = [...dialog.querySelectorAll<HTMLButtonElement>('button:enabled')];
      const at = items.indexOf(tree.activeElement as HTMLButtonElement);
      const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: -1 }[event.key];
      if (event.key === 'F10' || event.key === 'Escape') dialog.close();
      else if (next !== undefined) items.at(next % items.length)?.focus();
      // Any other key could be a command of the browser, such as the one that closes the window.
      else if (['Enter', 'Tab', ' '].includes(event.key)) return;
      event.preventDefault();
    });
    dialog.addEventListener('click', (event) => event.target === dialog && dialog.close());
    // Closing gives the focus back first, so that "Copy" copies what was marked before.
    dialog.addEventListener('close', () => {
      host.remove();
      resolve(chosen);
    });
    document.documentElement.append(host);
    dialog.showModal();
  });
}
