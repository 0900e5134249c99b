/** The two kinds of remote-access windows. Neither ever shows anything but its own page. */
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Appearance, SignalMessage } from '@agent-vantle/contract';
import type { BrowserWindow, BrowserWindowConstructorOptions, WebContents, WebFrameMain } from 'electron';
import { denyNewWindows } from '../window';
import type { Desktop } from './desktop';

/** The bar's pages keep to themselves: no other page may capture the screen. */
export const BAR_PARTITION = 'remote-host';
const BAR = { width: 420, height: 52 };
const BAR_GAP = 8;
const HANG_UP_MS = 150;

export type RemoteWindows = ReturnType<typeof createRemoteWindows>;

export interface RemoteWindowsOptions {
  desktop: Pick<Desktop, 'BrowserWindow' | 'screen'>;
  appRoot: string;
  appearance: () => Appearance;
}

/** Whoever is watched sees so: the bar stays on the screen as long as it lasts, whatever is done to it. */
function keepInSight(bar: BrowserWindow, { screen }: Pick<Desktop, 'screen'>): void {
  const still = (act: () => void) => () => {
    if (!bar.isDestroyed()) act();
  };
  bar.on(
    'minimize',
    still(() => bar.restore()),
  );
  bar.on(
    'hide',
    still(() => bar.showInactive()),
  );
  bar.on(
    'move',
    still(() => {
      const { x, y, width, height } = bar.getBounds();
      const { workArea: area } = screen.getDisplayMatching({ x, y, width, height });
      const within = (value: number, start: number, room: number) => Math.max(start, Math.min(value, start + room));
      const [inX, inY] = [within(x, area.x, area.width - width), within(y, area.y, area.height - height)];
      if (inX !== x || inY !== y) bar.setPosition(inX, inY);
    }),
  );
}

export function createRemoteWindows({ desktop, appRoot, appearance }: RemoteWindowsOptions) {
  const page = (name: string) => join(appRoot, 'build', 'pages', `${name}.html`);
  const pages = [page('remote-host'), page('remote-view')];

  function open(name: string, options: BrowserWindowConstructorOptions, query: Record<string, string>): BrowserWindow {
    const window = new desktop.BrowserWindow({
      show: false,
      icon: join(appRoot, 'assets', 'icon.png'),
      ...options,
      webPreferences: {
        preload: join(appRoot, 'build', 'preload', 'remote.cjs'),
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        ...options.webPreferences,
      },
    });
    window.removeMenu();
    const { webContents } = window;
    denyNewWindows(webContents, () => {});
    const giveUp = () => {
      if (!window.isDestroyed()) window.destroy();
    };
    // Without its page a window could neither show the connection nor end it.
    webContents.on('render-process-gone', giveUp);
    window.loadFile(page(name), { query: { ...query, theme: appearance() } }).catch(giveUp);
    return window;
  }

  return {
    /** Whether the frame still shows the page that a window was opened with. */
    shows({ url }: Pick<WebFrameMain, 'url'>): boolean {
      try {
        // Windows tells no letter cases apart, not even in its drives' names.
        return pages.some((page) => relative(page, fileURLToPath(url)) === '');
      } catch {
        return false; // no file's address
      }
    },

    /** Shown without taking the focus from what the person does. */
    openBar(query: { sid: string; peer: string }): BrowserWindow {
      const { workArea } = desktop.screen.getPrimaryDisplay();
      const bar = open(
        'remote-host',
        {
          ...BAR,
          x: workArea.x + Math.round((workArea.width - BAR.width) / 2),
          y: workArea.y + BAR_GAP,
          title: 'Agent Vantle remote',
          frame: false,
          resizable: false,
          minimizable: false,
          maximizable: false,
          fullscreenable: false,
          alwaysOnTop: true,
          webPreferences: { partition: BAR_PARTITION, backgroundThrottling: false },
        },
        query,
      );
      bar.setAlwaysOnTop(true, 'screen-saver');
      bar.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
      bar.once('ready-to-show', () => bar.showInactive());
      keepInSight(bar, desktop);
      return bar;
    },

    openViewer(query: { sid: string; to: string; name: string; self: string }): BrowserWindow {
      const options = { width: 1280, height: 800, minWidth: 640, minHeight: 400, title: `${query.name} - Agent Vantle remote`, backgroundColor: '#121110' };
      return open('remote-view', { ...options, show: true }, query);
    },
  };
}

export const isPageOf = (window: BrowserWindow, page: WebContents | null): boolean => !window.isDestroyed() && window.webContents === page;

/** Its page hangs up, so that the other computer knows at once, also where the account no longer passes messages on. Whether it does or not, it is gone in a moment. */
export function hangUp(window: BrowserWindow, push: (message: SignalMessage, page: WebContents) => void): void {
  if (window.isDestroyed()) return;
  push({ kind: 'bye', reason: 'Disconnected.' }, window.webContents);
  setTimeout(() => !window.isDestroyed() && window.destroy(), HANG_UP_MS);
}
