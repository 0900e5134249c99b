/** Draws a page that a tool put together, with nothing in it but what it brings along. */
import type { BrowserWindow as DesktopWindow, Session } from 'electron';
import { withHiddenPage } from './hidden-page';

/**
 * Turns HTML into a Base64 picture of the wanted size, using a hidden page whose store cancels
 * requests for anything but data, blob and about addresses. That rule is set before the page
 * opens.
 */
const MAX_SIDE = 4096;

export interface DrawRequest {
  html: string;
  width: number;
  height: number;
  type: 'png' | 'jpeg';
}

export function createDrawer({ BrowserWindow, session }: { BrowserWindow: typeof DesktopWindow; session: () => Session }) {
  return async function draw({ html, width, height, type }: DrawRequest): Promise<string> {
    // Sizes of 0, 4097 or 10.5 are refused before a window is opened, and so is a number given as
    // text.
    if (![width, height].every((side) => Number.isInteger(side) && side > 0 && side <= MAX_SIDE)) throw new Error('The picture has no possible size.');
    const store = session();
    store.webRequest.onBeforeRequest(({ url }, done) => done({ cancel: !/^(?:data|blob|about):/.test(url) }));
    return withHiddenPage({ BrowserWindow, session: store, width, height }, async (page) => {
      await page.show(html);
      return await page.capture({ width, height, type, quality: 90 });
    });
  };
}
