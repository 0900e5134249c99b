// The page of the layer's own dialog windows. It has no address and no network, only the binding to the main process.
import font from '@fontsource-variable/inter/files/inter-latin-wght-normal.woff2';
import { reachesBrowser } from '../page/browser-keys';
import colors from './colors.css';
import { showMessage } from './message-box';
import type { Answer, PanelHost, PanelSettings } from './notes';
import styles from './panel.css';
import { showPicker } from './picker';

/**
 * Requests sent to the main process and not yet answered, by id. `start` fills it and `answer`
 * empties it.
 */
const waiting = new Map<number, { resolve(value: never): void; reject(error: Error): void }>();

/** Called by the main process. */
export function answer(id: number, reply: Answer<never>): void {
  // An id that is unknown or already answered finds no request, and the reply is dropped.
  const request = waiting.get(id);
  waiting.delete(id);
  if ('error' in reply) request?.reject(new Error(reply.error));
  else request?.resolve(reply.value);
}

/** A browser's own commands have no place in a dialog; editing keys stay. */
function quietBrowser() {
  // The context menu stays for input fields only.
  const editable = (event: Event) => event.target instanceof HTMLInputElement;
  window.addEventListener('keydown', (event) => reachesBrowser(event) && event.preventDefault());
  window.addEventListener('contextmenu', (event) => !editable(event) && event.preventDefault());
  // Without this, a file dropped on the dialog could be opened in its place.
  for (const name of ['dragover', 'drop']) window.addEventListener(name, (event) => event.preventDefault());
}

export function start(settings: PanelSettings, bindingName: string): void {
  // The binding is a global function under a name chosen by the caller, and takes a single string.
  // So every message is JSON, told apart by its fields: `id` with `name` and `args`, `result`, or
  // `height`.
  const post = (globalThis as unknown as Record<string, (text: string) => void>)[bindingName];
  let nextId = 0;
  const host: PanelHost = {
    request: ((name: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++nextId;
        // Stored before posting, so that the reply finds its request however soon it comes.
        waiting.set(id, { resolve, reject });
        post(JSON.stringify({ id, name, args }));
      })) as PanelHost['request'],
    finish: (result) => post(JSON.stringify({ result })),
    resize: (height) => post(JSON.stringify({ height })),
  };
  const sheet = document.createElement('style');
  sheet.textContent = `@font-face{font-family:"Inter Variable";font-weight:100 900;src:url(${font}) format("woff2")}\n${colors}\n${styles}`;
  document.head.append(sheet);
  // The system's preference counts only when the settings name no theme, and is read once: a later
  // change doesn't reach an open dialog.
  document.documentElement.dataset.theme = settings.theme ?? (matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light');
  quietBrowser();
  // `view` tells the two kinds of settings apart, for the compiler too.
  if (settings.view === 'picker') showPicker(settings, host);
  else showMessage(settings, host);
}
