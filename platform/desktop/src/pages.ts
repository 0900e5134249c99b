// Opens the page behind a window or an embedded view in the right Chromium, and finds its window on the screen.
import { setTimeout as sleep } from 'node:timers/promises';
import { app } from './app';
import { blankPage } from './blank-page';
import { drawsNoWindows } from './browsers';
import type { Page, PageOptions } from './chromium/browser';
import { claimNativeWindow, findNativeWindow, type NativeWindow } from './chromium/x11-window';
import type { Session } from './session';

export interface PageWish {
  width: number;
  height: number;
  x?: number;
  y?: number;
  title: string;
  backgroundColor: string;
  session: Session;
  /** It only draws for the program itself and will never be shown. */
  forProgram?: boolean;
  /** Nobody may see its window before `release` or `embed`. */
  held?: boolean;
}

export interface OpenedPage {
  page: Promise<Page>;
  /** Absent without a display, and where windows can't be reached from outside. */
  native: Promise<NativeWindow | undefined>;
}

/** A window that has not shown itself by then came in another way, and is looked for. */
const CLAIMING_MS = 2000;

const onX11 = () => !drawsNoWindows(process.env) && process.platform === 'linux' && Boolean(process.env.DISPLAY);

export async function findNative({ windowClass }: Page): Promise<NativeWindow | undefined> {
  return onX11() ? findNativeWindow(windowClass, process.env.DISPLAY) : undefined;
}

async function browserFor({ session, forProgram }: PageWish) {
  const { partition } = session;
  if (partition === '') return { browser: forProgram ? app.browsers.hidden() : app.browsers.main() };
  if (!forProgram && !drawsNoWindows(process.env)) {
    for (;;) {
      const gate = session.gate();
      const proxy = await gate.address;
      // The partition's last browser may just have ended, and its gate with it.
      if (!gate.closed) return { browser: app.browsers.partition(partition, { proxy, onEnded: gate.close }) };
    }
  }
  // One invisible browser has room for any number of partitions.
  const browser = app.browsers.hidden();
  return { browser, contextId: await session.context(browser) };
}

export function openPage(wish: PageWish): OpenedPage {
  const { width, height, x, y } = wish;
  const options: PageOptions = { width, height, x, y, blank: blankPage(wish.title, wish.backgroundColor) };
  if (!wish.held || wish.forProgram || !onX11()) {
    const page = browserFor(wish).then(({ browser, contextId }) => browser.openPage({ ...options, contextId }));
    return { page, native: wish.forProgram ? Promise.resolve(undefined) : page.then(findNative).catch(() => undefined) };
  }
  let claimed: Awaited<ReturnType<typeof claimNativeWindow>> | undefined;
  const claim = async (mark: string) => {
    claimed = await claimNativeWindow(mark, process.env.DISPLAY);
  };
  const page = browserFor(wish).then(({ browser }) => browser.openPage({ ...options, claim }));
  const native = page
    .then((opened) => Promise.race([claimed?.window, sleep(CLAIMING_MS, undefined, { ref: false }).then(() => findNative(opened))]))
    .catch(() => undefined)
    .finally(() => claimed?.stop());
  return { page, native };
}
