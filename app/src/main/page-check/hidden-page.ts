/** A window that nobody sees, with one page of a project in it. */

import type { BrowserWindow as DesktopWindow, Session } from 'electron';
import { within } from '../../base/time-limit';

const CLOSE_MS = 3000;
const LONGEST_MS = 3 * 60_000;

export interface HiddenPageOptions {
  BrowserWindow: typeof DesktopWindow;
  session: Session;
  width: number;
  height: number;
  offscreen?: boolean;
}

export interface Shot {
  width: number;
  height: number;
  x?: number;
  y?: number;
  type?: 'png' | 'jpeg';
  scale?: number;
  /** Of a JPEG. */
  quality?: number;
}

/** Null for an answer that comes too late. */
export const inTime = <T>(ms: number, work: Promise<T>): Promise<T | null> => within(ms, work, () => null);

export type HiddenPage = ReturnType<typeof openHiddenPage>;

export function openHiddenPage({ BrowserWindow, session, width, height, offscreen = false }: HiddenPageOptions) {
  const window = new BrowserWindow({
    show: false,
    width,
    height,
    useContentSize: true,
    enableLargerThanScreen: true,
    paintWhenInitiallyHidden: true,
    webPreferences: { session, sandbox: true, contextIsolation: true, nodeIntegration: false, backgroundThrottling: false, offscreen },
  });
  const { webContents } = window;
  let closing = false;
  webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
  webContents.on('will-navigate', (event) => event.preventDefault());
  // A page may hold on to itself while it is tried out, not afterwards.
  webContents.on('will-prevent-unload', (event) => closing && event.preventDefault());

  async function command(method: string, params?: object) {
    if (!webContents.debugger.isAttached()) webContents.debugger.attach('1.3');
    return webContents.debugger.sendCommand(method, params);
  }

  return {
    window,
    webContents,
    command,
    /** Runs in the page, with the rights that a person's click gives. */
    run: <T>(code: string, ms: number): Promise<T | null> => inTime(ms, webContents.executeJavaScript(code, true) as Promise<T>),
    load: (address: string, ms: number) =>
      inTime(
        ms,
        webContents.loadURL(address).catch(() => {}),
      ), // a page that loads in part is looked at as far as it came
    /** Shows a page that the application put together: it brings along all that it shows. */
    async show(html: string): Promise<void> {
      await this.load('about:blank', 5000);
      await this.run(`document.open(); document.write(${JSON.stringify(html)}); document.close();`, 10_000);
      await this.run(
        'Promise.all([...document.images].map((image) => image.decode().catch(() => {}))).then(() => document.fonts.ready).then(() => true)',
        20_000,
      );
    },
    /** A picture of a part of the page, also below the window's edge, in Base64. The page isn't laid out anew for it. */
    async capture({ x = 0, y = 0, width: w, height: h, type = 'png', scale = 1, quality = 70 }: Shot): Promise<string> {
      const clip = { x, y, width: w, height: h, scale };
      const { data } = await command('Page.captureScreenshot', { format: type, ...(type === 'jpeg' && { quality }), clip, captureBeyondViewport: true });
      return data;
    },
    async close(): Promise<void> {
      if (window.isDestroyed()) return;
      closing = true;
      const gone = new Promise<void>((done) => window.once('closed', () => done()));
      window.close();
      await inTime(CLOSE_MS, gone);
      if (!window.isDestroyed()) window.destroy();
    },
  };
}

/** Gives a job its page and closes it in the end. A page may keep itself busy for ever: then the job fails, as others wait for their turn. */
export async function withHiddenPage<T>(options: HiddenPageOptions, work: (page: HiddenPage) => Promise<T>, longest = LONGEST_MS): Promise<T> {
  const page = openHiddenPage(options);
  const late = () => {
    throw new Error('The page did not answer in time.');
  };
  try {
    return await within(longest, work(page), late);
  } finally {
    await page.close();
  }
}
