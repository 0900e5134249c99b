/** The application menu and the tray icon. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { PRODUCT_NAME } from '@agent-vantle/contract';
import type { Menu as DesktopMenu, Tray as DesktopTray, MenuItemConstructorOptions, Shell } from 'electron';

export interface MenuActions {
  show: () => void;
  openSettings: () => void;
  checkForUpdates: () => void;
  restartToUpdate: () => void;
  restartEngine: () => void;
  installBrowserExtension: () => void;
  quit: () => void;
}

export interface MenuOptions {
  Menu: typeof DesktopMenu;
  shell: Pick<Shell, 'openPath'>;
  skillsFolder: string;
  devtools: boolean;
  actions: MenuActions;
}

export function buildMenu({ Menu, shell, skillsFolder, devtools, actions }: MenuOptions): void {
  const separator: MenuItemConstructorOptions = { type: 'separator' };
  const openSkills = () => {
    mkdirSync(skillsFolder, { recursive: true });
    void shell.openPath(skillsFolder);
  };
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      {
        label: PRODUCT_NAME,
        submenu: [
          { label: 'Settings…', accelerator: 'CommandOrControl+,', click: actions.openSettings },
          separator,
          { label: 'Check for app updates…', click: actions.checkForUpdates },
          { label: 'Restart to update…', click: actions.restartToUpdate },
          { label: 'Restart engine', click: actions.restartEngine },
          separator,
          { label: 'Open skills folder', click: openSkills },
          { label: 'Install browser extension…', click: actions.installBrowserExtension },
          separator,
          { role: 'quit' },
        ],
      },
      {
        label: 'View',
        submenu: [
          { role: 'reload' },
          ...(devtools ? [{ role: 'toggleDevTools' } as const] : []),
          separator,
          { role: 'resetZoom' },
          { role: 'zoomIn' },
          { role: 'zoomOut' },
          separator,
          { role: 'togglefullscreen' },
        ],
      },
      {
        label: 'Edit',
        submenu: [{ role: 'undo' }, { role: 'redo' }, separator, { role: 'cut' }, { role: 'copy' }, { role: 'paste' }, { role: 'selectAll' }],
      },
    ]),
  );
}

export interface TrayOptions {
  Tray: typeof DesktopTray;
  Menu: typeof DesktopMenu;
  nativeImage: typeof import('electron').nativeImage;
  appRoot: string;
  actions: MenuActions;
}

/** Null on a system without a tray: a hidden window then comes back with a second launch. */
export function createTray({ Tray, Menu, nativeImage, appRoot, actions }: TrayOptions): DesktopTray | null {
  try {
    const image = nativeImage.createFromPath(join(appRoot, 'assets', 'icon.png'));
    const tray = new Tray(image.isEmpty() ? image : image.resize({ width: 16, height: 16 }));
    tray.setToolTip(PRODUCT_NAME);
    tray.setContextMenu(
      Menu.buildFromTemplate([
        { label: `Open ${PRODUCT_NAME}`, click: actions.show },
        { label: 'Restart engine', click: actions.restartEngine },
        { type: 'separator' },
        { label: `Quit ${PRODUCT_NAME}`, click: actions.quit },
      ]),
    );
    tray.on('click', actions.show);
    tray.on('double-click', actions.show);
    return tray;
  } catch (error) {
    console.error('[agent-vantle] tray unavailable:', error instanceof Error ? error.message : error);
    return null;
  }
}
