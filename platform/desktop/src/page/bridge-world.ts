// Runs in the window's isolated world: the bridge script's `require('electron')`, its channel to the main process, and
// the ears of this layer in the page. Page scripts can't reach anything here.
import { createJoiner, cut } from '../pieces';
import { decode, encode } from '../values';
import { isBlank } from './blank';
import { isTaskManager, reachesBrowser } from './browser-keys';
import { createCrossing } from './crossing';
import { addLastListener } from './last-word';
import type { CaptureWish, FromPage, KeyPress, ToPage } from './notes';

type Listener = (event: unknown, ...args: unknown[]) => void;
type Preload = (require: (name: string) => unknown, module: { exports: object }, exports: object, process: object) => void;

interface Options {
  mine: string;
  theirs: string;
  binding: string;
  /** The one word that a page inside the application's can say. */
  keys: string;
  process: object;
  /** The window asks before it closes, so that the application can keep it. */
  holdClose: boolean;
}

const CALL_MS = 50;

/** An answer may come when its page has been loaded anew; it must not fit a question of the next one. */
const firstId = () => Math.floor(Math.random() * 2 ** 48);

function createChannels(post: (note: FromPage) => void) {
  const listeners = new Map<string, Listener[]>();
  const requests = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let nextId = firstId();

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++nextId;
        post({ kind: 'invoke', id, channel, args });
        requests.set(id, { resolve, reject });
      }),
    send: (channel: string, ...args: unknown[]) => post({ kind: 'send', channel, args }),
    sendSync() {
      throw new Error('sendSync is not available in this desktop layer; use invoke.');
    },
    on(channel: string, listener: Listener) {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    once(channel: string, listener: Listener) {
      const once: Listener = (...args) => {
        ipcRenderer.removeListener(channel, once);
        listener(...args);
      };
      return ipcRenderer.on(channel, once);
    },
    removeListener(channel: string, listener: Listener) {
      const list = [...(listeners.get(channel) ?? [])];
      const index = list.lastIndexOf(listener);
      if (index >= 0) list.splice(index, 1);
      listeners.set(channel, list);
      return ipcRenderer;
    },
    removeAllListeners(channel?: string) {
      if (channel === undefined) listeners.clear();
      else listeners.delete(channel);
      return ipcRenderer;
    },
    listenerCount: (channel: string) => listeners.get(channel)?.length ?? 0,
  };

  function receive(note: Extract<ToPage, { kind: 'answer' | 'push' }>) {
    if (note.kind === 'answer') {
      const request = requests.get(note.id);
      requests.delete(note.id);
      if (note.error !== undefined) request?.reject(new Error(note.error));
      else request?.resolve(note.value);
      return;
    }
    for (const listener of listeners.get(note.channel) ?? []) {
      try {
        listener({ sender: ipcRenderer, ports: [] }, ...note.args);
      } catch (error) {
        // One broken listener must not keep the push from the others.
        console.error(error);
      }
    }
  }
  return { ipcRenderer: Object.assign(ipcRenderer, { addListener: ipcRenderer.on, off: ipcRenderer.removeListener }), receive };
}

function watchTitle(post: (note: FromPage) => void) {
  let known = '';
  const tell = () => {
    if (document.title === known) return;
    known = document.title;
    post({ kind: 'title', title: known });
  };
  document.addEventListener('DOMContentLoaded', () => {
    tell();
    new MutationObserver(tell).observe(document.head, { childList: true, characterData: true, subtree: true });
  });
}

/** Links that ask for a window of their own. Page handlers come first, as in a browser. */
function watchLinks(post: (note: FromPage) => void) {
  const follow = (event: MouseEvent) => {
    const link = event.composedPath().find((node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement && node.href !== '');
    if (!link || event.defaultPrevented || event.button > 1 || link.hasAttribute('download')) return;
    const named = link.target !== '' && !['_self', '_top', '_parent'].includes(link.target);
    if (!named && !event.ctrlKey && !event.metaKey && !event.shiftKey && event.button !== 1) return;
    event.preventDefault();
    post({ kind: 'open', url: link.href, name: link.target, features: '' });
  };
  addLastListener('click', follow);
  addLastListener('auxclick', follow);
}

const isCommand = (event: KeyboardEvent) => event.ctrlKey || event.metaKey || event.altKey || /^F\d+$/.test(event.key) || isTaskManager(event);

/** Keys that the page left alone go to the application's menu instead of the browser's own commands. */
function watchKeys(press: (keys: KeyPress) => void) {
  addLastListener('keydown', (event) => {
    if (event.defaultPrevented || event.isComposing || !isCommand(event)) return;
    const { key, code, ctrlKey: control, altKey: alt, shiftKey: shift, metaKey: meta } = event;
    // A page inside the application's can make events, but never a key press.
    if (event.isTrusted) press({ key, code, control, alt, shift, meta });
    if (reachesBrowser(event)) event.preventDefault();
  });
}

/** A page inside the application's own: it is loaded anew by itself, and no key of it opens or closes a window. */
function watchFrameKeys(press: (keys: KeyPress) => void) {
  // In a browser these never reach a page either, so none can miss them.
  const windows = (event: KeyboardEvent) => {
    if (((event.ctrlKey || event.metaKey) && /^(Key[NTW]|F4)$/.test(event.code)) || isTaskManager(event)) event.preventDefault();
  };
  window.addEventListener('keydown', windows, true);
  watchKeys((keys) => {
    if (keys.key === 'F5' || (keys.control && keys.code === 'KeyR')) location.reload();
    else press(keys);
  });
}

/** A window without a frame is moved by the parts of its page that say so in their style. */
function watchDragging(post: (note: FromPage) => void) {
  window.addEventListener('pointerdown', ({ target, button, pointerId, clientX, clientY }) => {
    if (button !== 0 || !(target instanceof Element) || getComputedStyle(target).getPropertyValue('-webkit-app-region') !== 'drag') return;
    target.setPointerCapture(pointerId);
    const move = ({ screenX, screenY }: PointerEvent) => post({ kind: 'drag', x: screenX - clientX, y: screenY - clientY });
    window.addEventListener('pointermove', move);
    window.addEventListener('lostpointercapture', () => window.removeEventListener('pointermove', move), { once: true });
  });
}

/** Closing asks the page first. A navigation asks too, but says so beforehand. */
function holdClosing() {
  let leaving = false;
  const events = (window as unknown as { navigation?: EventTarget }).navigation;
  events?.addEventListener('navigate', (event) => {
    const { hashChange, destination } = event as Event & { hashChange: boolean; destination: { sameDocument: boolean } };
    if (hashChange || destination.sameDocument) return;
    leaving = true;
    setTimeout(() => {
      leaving = false;
    }, 1000);
  });
  window.addEventListener('beforeunload', (event) => {
    if (!leaving) event.preventDefault();
  });
}

export function start(options: Options, preload?: Preload): void {
  const bindings = globalThis as unknown as Record<string, (text: string) => void>;
  if (window.top !== window) {
    watchFrameKeys((keys) => bindings[options.keys](JSON.stringify(keys)));
    return;
  }
  const binding = bindings[options.binding];
  const blank = isBlank(location.href);
  // On a busy machine Chromium may lose what a new document says first. So it calls until it is answered, and only then
  // says the rest.
  let heard = blank;
  const unsaid: string[] = [];
  const post = (note: FromPage) => {
    for (const piece of cut(encode(note))) {
      if (heard) binding(piece);
      else unsaid.push(piece);
    }
  };
  const call = () => {
    if (heard) return;
    for (const piece of cut(encode({ kind: 'ready', url: location.href, born: performance.timeOrigin } satisfies FromPage))) binding(piece);
    setTimeout(call, CALL_MS);
  };
  const speak = () => {
    heard = true;
    for (const piece of unsaid.splice(0)) binding(piece);
  };
  const paths = new WeakMap<File, string>();
  const crossing = createCrossing(options.mine, options.theirs, { of: (file) => paths.get(file), learn: (file, path) => paths.set(file, path) });
  const { ipcRenderer, receive } = createChannels(post);

  const held = new Map<number, File[]>();
  const questions = new Map<number, (value: unknown) => void>();
  let nextId = firstId();
  const ask = <T>(note: (id: number) => FromPage) =>
    new Promise<T>((resolve) => {
      const id = ++nextId;
      questions.set(id, resolve as (value: unknown) => void);
      post(note(id));
    });

  Object.assign(globalThis, {
    avReceive: createJoiner((text) => {
      const note = decode(text) as ToPage;
      if (note.kind === 'hello') return speak();
      if (note.kind !== 'reply') return receive(note);
      held.delete(note.id);
      questions.get(note.id)?.(note.value);
      questions.delete(note.id);
    }).add,
    avHeldFile: (id: number, index: number) => held.get(id)?.[index],
  });

  crossing.enter(null, {
    openWindow: (url: string, name: string, features: string) => post({ kind: 'open', url, name, features }),
    refuseCapture: (wish: CaptureWish) => ask<string>((id) => ({ kind: 'capture', id, wish })),
    filePaths: (files: File[]) =>
      ask<string[]>((id) => {
        held.set(id, files);
        return { kind: 'files', id, count: files.length };
      }),
  });
  for (const change of ['focus', 'blur', 'resize'] as const) {
    window.addEventListener(change, (event) => event.target === window && post({ kind: 'window', change }));
  }
  // A minimised window is one whose page can't be seen.
  document.addEventListener('visibilitychange', () => post({ kind: 'window', change: 'resize' }));
  // The browser's own menu offers things that an application window has no place for.
  addLastListener('contextmenu', (event) => event.preventDefault());
  watchTitle(post);
  watchLinks(post);
  watchKeys((keys) => post({ kind: 'key', ...keys }));
  watchDragging(post);
  if (options.holdClose) holdClosing();
  if (document.hasFocus()) post({ kind: 'window', change: 'focus' });
  // What is sent to a new window is for the page that the application loads into it.
  if (blank) return;
  call();

  if (!preload) return;
  const electron = {
    ipcRenderer,
    contextBridge: {
      exposeInMainWorld(name: string, value: unknown) {
        crossing.enter(name, value);
      },
    },
    webUtils: { getPathForFile: (file: File) => paths.get(file) ?? '' },
  };
  const module = { exports: {} };
  const require = (name: string) => {
    if (name === 'electron' || name === 'electron/renderer') return electron;
    throw new Error(`A bridge script can't load "${name}" here; bundle it.`);
  };
  preload(require, module, module.exports, options.process);
}
