// A small window of the layer's own, for dialogs where the desktop offers none. It loads nothing: its page is put into
// an empty document, and it can ask for exactly what it was given.
import { readFileSync } from 'node:fs';
import { app } from '../../app';
import { drawsNoWindows } from '../../browsers';
import { findNative } from '../../pages';
import type { Answer, PanelSettings } from '../../panel/notes';
import type { BrowserWindow } from '../../window';
import { themeOf } from '../theme';

/**
 * The function through which the page sends its notes. The same name goes to Runtime.addBinding
 * and to panel.start, and notes under another name are ignored.
 */
const BINDING = 'avPanelPost';

/**
 * The title loses "<" and "&", so it can't end its element or start an entity: "A<B" becomes "AB".
 * Without a theme, "light dark" leaves the choice to the browser.
 */
const blankPage = (title: string, theme = 'light dark') =>
  `data:text/html;charset=utf-8,${encodeURIComponent(
    `<!doctype html><html lang="en"><title>${title.replace(/[<&]/g, '')}</title><style>:root{color-scheme:${theme};background:light-dark(#fbfaf7,#171614)}</style>`,
  )}`;

export interface PanelOptions {
  settings: PanelSettings;
  width: number;
  height: number;
  owner: BrowserWindow | undefined;
  signal: AbortSignal;
  /**
   * Functions that the page may call by name. Their arguments and results travel as JSON.
   */
  requests?: object;
}

/** Over the upper middle of the window that asks. */
async function cornerFor(width: number, height: number, owner: BrowserWindow | undefined): Promise<{ x?: number; y?: number }> {
  if (!owner || drawsNoWindows(process.env)) return {};
  const { bounds } = await (await owner.webContents.target).send('Browser.getWindowForTarget');
  // An 800 wide panel over a window that starts at 100 and is 1200 wide begins at 100 + 400 / 2 =
  // 300. A panel larger than its owner would start before the owner's edge, and a negative result
  // is raised to 0.
  const within = (start: number, room: number, size: number, share: number) => Math.max(0, Math.round(start + (room - size) * share));
  return { x: within(bounds.left, bounds.width, width, 1 / 2), y: within(bounds.top, bounds.height, height, 1 / 3) };
}

/**
 * Read from disk for the first panel and kept for the later ones.
 */
let script: string | undefined;

/** Resolves with what the page answered; undefined when the window was closed. */
export async function openPanel<T>({ settings, width, height, owner, signal, requests = {} }: PanelOptions): Promise<T | undefined> {
  if (drawsNoWindows(process.env) && process.env.AV_CONTROL !== '1') throw new Error('There is no display to show a dialog on.');
  script ??= readFileSync(new URL('./panel.js', import.meta.url), 'utf8');
  const theme = await themeOf(owner);
  const corner = await cornerFor(width, height, owner);
  const page = await app.browsers.main().openPage({ width, height, ...corner, blank: blankPage(settings.title, theme) });
  const { session, targetId } = page;
  // The panel works without its native window too; then it is merely not tied to the owner and
  // can't be brought forward.
  const native = findNative(page).catch(() => undefined);
  void Promise.all([native, owner?.native]).then(([dialog, below]) => below && dialog?.setOwner(below));

  const close = () => session.post('Target.closeTarget', { targetId });
  const bringForward = () => void native.then((dialog) => dialog?.activate());
  const resize = async (contentHeight: number) => {
    const { windowId } = await session.send('Browser.getWindowForTarget');
    await session.send('Browser.setContentsSize', { windowId, width, height: Math.round(contentHeight) });
  };
  // A Map holds just the entries that were given, so a name like "toString" doesn't reach what
  // plain objects inherit.
  const handlers = new Map(Object.entries(requests as Record<string, (...args: unknown[]) => Promise<unknown>>));

  // Sends the result back under the id of the request, which lets the page match answers that
  // arrive out of order. Of a failure just the message crosses over, which is why folder errors
  // are written as sentences.
  async function answer(id: number, name: string, args: unknown[]) {
    const reply: Answer<unknown> = await Promise.resolve(handlers.get(name)?.(...args)).then(
      (value) => ({ value }),
      (error: Error) => ({ error: error.message }),
    );
    session.post('Runtime.evaluate', { expression: `panel.answer(${id}, ${JSON.stringify(reply)})` });
  }

  // The first resolve counts. Closing the panel after a result therefore changes nothing, while
  // closing it before one gives undefined.
  return new Promise<T | undefined>((resolve) => {
    session.onClosed(() => resolve(undefined));
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      // A note is one of three things: a result, which ends the dialog; a height, to which the
      // window is fitted; or a request with id, name and arguments.
      const note = JSON.parse(payload);
      if ('result' in note) resolve(note.result as T);
      else if ('height' in note) resize(note.height).catch(close);
      else void answer(note.id, note.name, note.args);
    });
    // Both the load event and the check below can lead to begin; the flag keeps the script from
    // being started twice.
    let begun = false;
    const begin = () => {
      if (begun) return;
      begun = true;
      session.post('Runtime.evaluate', { expression: `${script}\npanel.start(${JSON.stringify({ ...settings, theme })}, ${JSON.stringify(BINDING)});` });
    };
    session.on('Page.loadEventFired', begin);
    // The listeners above are attached before the events are switched on, and the binding is
    // requested before a page that was held at its start may run on.
    for (const method of ['Page.enable', 'Runtime.enable']) session.post(method);
    session.post('Runtime.addBinding', { name: BINDING });
    session.post('Runtime.runIfWaitingForDebugger');
    // On a busy machine the empty page may have stood before anyone listened.
    session.send('Runtime.evaluate', { expression: `location.protocol === 'data:' && document.readyState === 'complete'` }).then(
      ({ result }) => result.value === true && begin(),
      () => undefined,
    );

    // The owner waits for the answer; someone who turns to it sees the question again.
    owner?.on('focus', bringForward);
    // When the owner closes, the panel goes with it, and the dialog ends as if it had been
    // dismissed.
    owner?.once('closed', close);
    // A signal that was aborted earlier fires no further event, so its state has to be checked
    // first.
    if (signal.aborted) close();
    else signal.addEventListener('abort', close);
  }).finally(() => {
    // The owner usually outlives the panel and would otherwise gather listeners with each dialog.
    // The close that follows is needed after a result, when the panel is still open.
    owner?.off('focus', bringForward);
    owner?.off('closed', close);
    close();
  });
}
