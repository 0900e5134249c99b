// Runs in the page's own world before any of its scripts: holds the objects that the bridge script exposes, and puts
// the window's rules (new windows, microphone and screen, dropped files) in front of the browser's own.
import { reachesBrowser } from './browser-keys';
import { createCrossing } from './crossing';
import { addLastListener } from './last-word';
import type { CaptureWish } from './notes';

/** What the bridge's side offers to this script; see bridge-world.ts. */
interface Layer {
  openWindow(url: string, name: string, features: string): void;
  refuseCapture(wish: CaptureWish): Promise<string>;
  filePaths(files: File[]): Promise<string[]>;
}

function freeze<T>(value: T): T {
  if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)) {
    for (const item of Object.values(value)) freeze(item);
    Object.freeze(value);
  }
  return value;
}

/** How Electron's pages name a screen that `desktopCapturer` found. */
interface DesktopSource {
  mandatory?: { chromeMediaSource?: string; chromeMediaSourceId?: string; maxWidth?: number; maxHeight?: number; maxFrameRate?: number };
}

function guardCapture(layer: () => Layer | undefined) {
  if (typeof MediaDevices === 'undefined') return;
  const { getUserMedia, getDisplayMedia } = MediaDevices.prototype;

  async function ask(wish: CaptureWish) {
    const refusal = (await layer()?.refuseCapture(wish)) ?? 'NotAllowedError';
    if (refusal) throw new DOMException(refusal === 'NotSupportedError' ? 'Not supported' : 'Permission denied', refusal);
  }

  /** An installed Chromium knows no such sources, but gives its first screen to whoever asks for one. */
  async function captureSource(devices: MediaDevices, { mandatory = {} }: DesktopSource): Promise<MediaStream> {
    await ask({ source: String(mandatory.chromeMediaSourceId) });
    const limit = (max: number | undefined) => (max ? { max } : undefined);
    const video = { width: limit(mandatory.maxWidth), height: limit(mandatory.maxHeight), frameRate: limit(mandatory.maxFrameRate) };
    return getDisplayMedia.call(devices, { video });
  }

  const guarded = {
    async getUserMedia(this: MediaDevices, constraints: MediaStreamConstraints = {}) {
      const { audio, video } = constraints;
      const source = video as DesktopSource | undefined;
      if (source?.mandatory?.chromeMediaSource === 'desktop') return captureSource(this, source);
      const devices = [audio && 'audio', video && 'video'].filter((kind) => kind === 'audio' || kind === 'video');
      await ask({ devices });
      return getUserMedia.call(this, constraints);
    },
    async getDisplayMedia(this: MediaDevices, constraints: DisplayMediaStreamOptions = {}) {
      await ask({ display: true, audio: Boolean(constraints.audio) });
      return getDisplayMedia.call(this, constraints);
    },
  };
  for (const [name, value] of Object.entries(guarded)) Object.defineProperty(MediaDevices.prototype, name, { value, enumerable: true });
}

/** A key that a page keeps to itself is kept from the browser too: this layer hears no more of it, and could not hold back what it does there. */
function keepStoppedKeys() {
  for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
    const stop = Event.prototype[name];
    Event.prototype[name] = function (this: Event) {
      if (this.type === 'keydown' && this instanceof KeyboardEvent && reachesBrowser(this)) this.preventDefault();
      stop.call(this);
    };
  }
}

/** A file's path is known to the browser only, which answers later; the event waits for it, so that the bridge can answer at once. */
function holdFileEvents(paths: WeakMap<File, string>, layer: () => Layer | undefined) {
  const released = new WeakSet<Event>();

  async function learn(files: File[]) {
    const found = (await layer()?.filePaths(files)) ?? [];
    files.forEach((file, index) => {
      paths.set(file, found[index] ?? '');
    });
  }
  const release = (target: EventTarget, event: Event) => {
    released.add(event);
    target.dispatchEvent(event);
  };

  window.addEventListener(
    'drop',
    (event) => {
      const files = [...(event.dataTransfer?.files ?? [])];
      if (released.has(event) || files.length === 0) return;
      event.stopImmediatePropagation();
      event.preventDefault();
      const target = event.composedPath()[0];
      const dataTransfer = new DataTransfer();
      for (const file of files) dataTransfer.items.add(file);
      const copies = [...dataTransfer.files];
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event;
      const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey };
      void learn(copies).finally(() => release(target, new DragEvent('drop', { bubbles: true, cancelable: true, composed: true, dataTransfer, ...place })));
    },
    true,
  );

  window.addEventListener(
    'change',
    (event) => {
      const target = event.composedPath()[0];
      if (released.has(event) || !(target instanceof HTMLInputElement) || target.type !== 'file' || !target.files?.length) return;
      event.stopImmediatePropagation();
      void learn([...target.files]).finally(() => release(target, new Event('change', { bubbles: true })));
    },
    true,
  );

  // A file let go where the page takes none would otherwise replace the page.
  addLastListener('dragover', (event) => {
    if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'none';
  });
}

export function start(mine: string, theirs: string): void {
  let layer: Layer | undefined;
  guardCapture(() => layer);
  keepStoppedKeys();
  if (window.top !== window) return;

  const paths = new WeakMap<File, string>();
  const crossing = createCrossing(mine, theirs, { of: (file) => paths.get(file), learn: (file, path) => paths.set(file, path) });
  crossing.open((name, value) => {
    if (name === null) layer = value as Layer;
    else Object.defineProperty(window, name as string, { value: freeze(value), enumerable: true });
  });
  holdFileEvents(paths, () => layer);

  const open = window.open.bind(window);
  window.open = (url = 'about:blank', name = '', features = '') => {
    if (['_self', '_top', '_parent'].includes(name)) return open(url, name, features);
    layer?.openWindow(new URL(url, document.baseURI).href, name, features);
    return null;
  };
}
