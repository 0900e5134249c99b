/** Makes pictures small in a page that nobody sees: decoding a photo takes long, and the application has other things to do. */
import type { BrowserWindow, Session } from 'electron';
import { type HiddenPage, inTime, openHiddenPage } from '../page-check/hidden-page';

export const WIDTH = 480;
export const HEIGHT = 270;
const DECODE_MS = 20_000;
/** The page costs memory, and the next gallery can wait for a new one. */
const IDLE_MS = 10_000;

/** Runs in the page, which turns a photo as its camera was held. */
const SHRINK = `async (source) => {
  const image = new Image();
  image.src = source;
  await image.decode();
  const scale = Math.min(1, ${WIDTH} / image.naturalWidth, ${HEIGHT} / image.naturalHeight);
  const side = (length) => Math.max(1, Math.round(length * scale));
  const canvas = Object.assign(document.createElement('canvas'), { width: side(image.naturalWidth), height: side(image.naturalHeight) });
  const surface = canvas.getContext('2d');
  surface.imageSmoothingQuality = 'high';
  surface.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/webp', 0.85);
}`;

/** Takes and gives a picture as a data address; null for one that can't be read. */
export type Shrink = (source: string) => Promise<string | null>;

export function createPicturePage({ BrowserWindow: Window, session }: { BrowserWindow: typeof BrowserWindow; session: () => Session }) {
  let page: HiddenPage | null = null;
  let idle: NodeJS.Timeout | undefined;

  async function close(): Promise<void> {
    clearTimeout(idle);
    const open = page;
    page = null;
    await open?.close();
  }

  async function open(): Promise<HiddenPage> {
    const store = session();
    store.webRequest.onBeforeRequest(({ url }, done) => done({ cancel: !/^(?:data|about):/.test(url) }));
    const opened = openHiddenPage({ BrowserWindow: Window, session: store, width: WIDTH, height: HEIGHT });
    page = opened;
    await opened.load('about:blank', 5000);
    return opened;
  }

  /** One at a time: whoever calls waits for the answer. */
  const shrink: Shrink = async (source) => {
    clearTimeout(idle);
    try {
      const { webContents } = page ?? (await open());
      const work = webContents.executeJavaScript(`(${SHRINK})(${JSON.stringify(source)}).catch(() => '')`) as Promise<string>;
      const small = await inTime(DECODE_MS, work);
      // It hangs or has crashed: the next picture gets a new page.
      if (small === null) await close();
      return small || null;
    } catch {
      await close();
      return null;
    } finally {
      idle = setTimeout(() => void close(), IDLE_MS);
      idle.unref();
    }
  };

  return { shrink, close };
}
