// A small window of the layer's own, for dialogs where the desktop offers none. It loads nothing: its page is put into
// an empty document, and it can ask for exactly what it was given.
import { readFileSync } from 'node:fs';
import { app } from '../../app';
import { drawsNoWindows } from '../../browsers';
import type { Session } from '../../chromium/connection';
import type { Answer, PanelSettings } from '../../panel/notes';
import type { BrowserWindow } from '../../window';

const BINDING = 'avPanelPost';
const LOOK_AT_OWNER_MS = 500;

/** A dialog looks like the window it belongs to, whatever the system prefers. */
const THEME_OF_PAGE = `(() => {
  const colors = [document.body, document.documentElement].map((node) => getComputedStyle(node).backgroundColor.match(/[\\d.]+/g).map(Number));
  const [red, green, blue] = colors.find(([, , , alpha = 1]) => alpha > 0) ?? [];
  if (red === undefined) return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  return red * 0.3 + green * 0.6 + blue * 0.1 < 128 ? 'dark' : 'light';
})()`;

async function themeOf(owner: BrowserWindow | undefined): Promise<'light' | 'dark' | undefined> {
  if (!owner) return undefined;
  const looked = owner.webContents.target
    .then((target) => target.send('Runtime.evaluate', { expression: THEME_OF_PAGE, returnByValue: true }))
    .then(({ result }) => (result.value === 'dark' || result.value === 'light' ? result.value : undefined))
    .catch(() => undefined);
  // A page that hangs can't answer, and must not keep its dialog away.
  return Promise.race([looked, new Promise<undefined>((resolve) => setTimeout(resolve, LOOK_AT_OWNER_MS))]);
}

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
  requests?: object;
}

async function setSize(session: Session, size: { width: number; height: number }): Promise<void> {
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await session.send('Browser.setContentsSize', { windowId, ...size });
}

/** Over the upper middle of the window that asks. */
async function arrange(session: Session, size: { width: number; height: number }, owner: BrowserWindow | undefined): Promise<void> {
  await setSize(session, size);
  if (!owner) return;
  const { bounds } = await (await owner.webContents.target).send('Browser.getWindowForTarget');
  const { windowId } = await session.send('Browser.getWindowForTarget');
  const left = Math.max(0, Math.round(bounds.left + (bounds.width - size.width) / 2));
  const top = Math.max(0, Math.round(bounds.top + (bounds.height - size.height) / 3));
  await session.send('Browser.setWindowBounds', { windowId, bounds: { left, top } });
}

let script: string | undefined;

/** Resolves with what the page answered; undefined when the window was closed. */
export async function openPanel<T>({ settings, width, height, owner, signal, requests = {} }: PanelOptions): Promise<T | undefined> {
  if (drawsNoWindows(process.env) && process.env.AV_CONTROL !== '1') throw new Error('There is no display to show a dialog on.');
  script ??= readFileSync(new URL('./panel.js', import.meta.url), 'utf8');
  const theme = await themeOf(owner);
  const { session, targetId } = await app.browsers.main().openPage({ width, height, blank: blankPage(settings.title, theme) });
  // Chromium gives a further window the size of the last one, wherever it likes.
  arrange(session, { width, height }, owner).catch((error) => console.error(`[desktop] the dialog could not be arranged: ${error.message}`));

  const close = () => session.post('Target.closeTarget', { targetId });
  const bringForward = () => session.post('Page.bringToFront');
  const handlers = new Map(Object.entries(requests as Record<string, (...args: unknown[]) => Promise<unknown>>));

  async function answer(id: number, name: string, args: unknown[]) {
    const reply: Answer<unknown> = await Promise.resolve(handlers.get(name)?.(...args)).then(
      (value) => ({ value }),
      (error: Error) => ({ error: error.message }),
    );
    session.post('Runtime.evaluate', { expression: `panel.answer(${id}, ${JSON.stringify(reply)})` });
  }

  return new Promise<T | undefined>((resolve) => {
    session.onClosed(() => resolve(undefined));
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== BINDING) return;
      const note = JSON.parse(payload);
      if ('result' in note) resolve(note.result as T);
      else if ('height' in note) setSize(session, { width, height: Math.round(note.height) }).catch(close);
      else void answer(note.id, note.name, note.args);
    });
    session.on('Page.loadEventFired', () => {
      session.post('Runtime.evaluate', { expression: `${script}\npanel.start(${JSON.stringify({ ...settings, theme })}, ${JSON.stringify(BINDING)});` });
    });
    for (const method of ['Page.enable', 'Runtime.enable']) session.post(method);
    session.post('Runtime.addBinding', { name: BINDING });
    session.post('Runtime.runIfWaitingForDebugger');

    // The owner waits for the answer; someone who turns to it sees the question again.
    owner?.on('focus', bringForward);
    owner?.once('closed', close);
    if (signal.aborted) close();
    else signal.addEventListener('abort', close);
  }).finally(() => {
    owner?.off('focus', bringForward);
    owner?.off('closed', close);
    close();
  });
}
