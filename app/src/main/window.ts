/** The one main window: it hides instead of closing, and its page never leaves the application. */
import { join } from 'node:path';
import { APP_ORIGIN, PRODUCT_NAME } from '@agent-vantle/contract';
import type { App, BrowserWindow as DesktopWindow, WebContents } from 'electron';
import { shouldHideOnClose, windowOpenDecision } from './policies/addresses';

const REVIVE_GAP_MS = 10_000;

export interface MainWindowOptions {
  app: Pick<App, 'dock'>;
  BrowserWindow: typeof DesktopWindow;
  openOutside: (address: string) => void;
  appRoot: string;
  smoke: boolean;
  devtools: boolean;
  isQuitting: () => boolean;
}

export type MainWindow = ReturnType<typeof createMainWindow>;

/** Every new window and every navigation is refused; web links open in the system browser. */
export function denyNewWindows(page: WebContents, openOutside: (address: string) => void): void {
  const follow = (address: string) => {
    if (windowOpenDecision(address) === 'external') openOutside(address);
  };
  page.setWindowOpenHandler(({ url }) => {
    follow(url);
    return { action: 'deny' };
  });
  const stay = (event: { preventDefault: () => void; isMainFrame: boolean }, url: string) => {
    // A frame inside the page may be led on.
    if (!event.isMainFrame) return;
    event.preventDefault();
    follow(url);
  };
  page.on('will-navigate', stay);
  page.on('will-redirect', stay);
}

export function createMainWindow({ app, BrowserWindow, openOutside, appRoot, smoke, devtools, isQuitting }: MainWindowOptions) {
  let window: DesktopWindow | null = new BrowserWindow({
    width: 1440,
    height: 940,
    minWidth: 900,
    minHeight: 600,
    show: !smoke,
    backgroundColor: '#ffffff',
    title: PRODUCT_NAME,
    icon: join(appRoot, 'assets', 'icon.png'),
    autoHideMenuBar: false,
    webPreferences: {
      preload: join(appRoot, 'build', 'preload', 'app.cjs'),
      contextIsolation: true,
      nodeIntegration: false,
      sandbox: false,
      devTools: devtools,
    },
  });
  window.on('page-title-updated', (event) => event.preventDefault());
  denyNewWindows(window.webContents, openOutside);
  window.on('close', (event) => {
    if (!shouldHideOnClose(isQuitting())) return;
    event.preventDefault();
    window?.hide();
  });
  window.on('closed', () => {
    window = null;
  });
  // A page that fails to load shows in the smoke run and the log; the window itself stays usable through the menu.
  const load = async () =>
    window?.loadURL(`${APP_ORIGIN}/index.html`).catch((error) => console.error(`[agent-vantle] the page did not load: ${error.message}`));
  const loaded = load();
  let revivedAt = 0;
  window.webContents.on('render-process-gone', (_event, { reason }) => {
    // A page that dies again at once would do so for ever.
    if (reason === 'clean-exit' || isQuitting() || Date.now() - revivedAt < REVIVE_GAP_MS) return;
    revivedAt = Date.now();
    void load();
  });

  const get = () => (window && !window.isDestroyed() ? window : null);

  function show(): void {
    const shown = smoke ? null : get();
    if (!shown) return;
    if (shown.isMinimized()) shown.restore();
    shown.show();
    shown.focus();
    void app.dock?.show();
  }

  /** `loaded` settles when the first page stands, or can't. */
  return { get, show, loaded };
}
