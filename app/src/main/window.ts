/** The one main window: it hides instead of closing, and its page never leaves the application. */
import { join } from 'node:path';
import { APP_ORIGIN, PRODUCT_NAME } from '@agent-vantle/contract';
import type { BrowserWindow as DesktopWindow, Shell, WebContents } from 'electron';
import { shouldHideOnClose, windowOpenDecision } from './policies/addresses';

export interface MainWindowOptions {
  BrowserWindow: typeof DesktopWindow;
  shell: Pick<Shell, 'openExternal'>;
  appRoot: string;
  smoke: boolean;
  devtools: boolean;
  isQuitting: () => boolean;
}

export type MainWindow = ReturnType<typeof createMainWindow>;

/** Every new window and every navigation is refused; web links open in the system browser. */
export function denyNewWindows(page: WebContents, shell: Pick<Shell, 'openExternal'>): void {
  const openOutside = (address: string) => {
    if (windowOpenDecision(address) === 'external') void shell.openExternal(address);
  };
  page.setWindowOpenHandler(({ url }) => {
    openOutside(url);
    return { action: 'deny' };
  });
  const stay = (event: { preventDefault: () => void }, url: string) => {
    event.preventDefault();
    openOutside(url);
  };
  page.on('will-navigate', stay);
  page.on('will-redirect', stay);
}

export function createMainWindow({ BrowserWindow, shell, appRoot, smoke, devtools, isQuitting }: MainWindowOptions) {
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
  denyNewWindows(window.webContents, shell);
  window.on('close', (event) => {
    if (!shouldHideOnClose(isQuitting())) return;
    event.preventDefault();
    window?.hide();
  });
  window.on('closed', () => {
    window = null;
  });
  // A page that fails to load shows in the smoke run and the log; the window itself stays usable through the menu.
  window.loadURL(`${APP_ORIGIN}/index.html`).catch((error) => console.error(`[agent-vantle] the page did not load: ${error.message}`));

  const get = () => (window && !window.isDestroyed() ? window : null);

  function show(): void {
    const shown = smoke ? null : get();
    if (!shown) return;
    if (shown.isMinimized()) shown.restore();
    shown.show();
    shown.focus();
  }

  return { get, show };
}
