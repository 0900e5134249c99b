/** The application menu and the tray icon. */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { PRODUCT_NAME } from '@agent-vantle/contract';
import type { Menu as DesktopMenu, Tray as DesktopTray, MenuItemConstructorOptions, Shell } from 'electron';
import type { NativeWords } from './native-words';

/**
 * Callbacks the menus fire without arguments. The application menu and the tray menu share
 * `restartEngine`; `show` and `quit` are used by the tray alone, as the application menu quits
 * through Electron's own role.
 */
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
  say: NativeWords['say'];
  Menu: typeof DesktopMenu;
  shell: Pick<Shell, 'openPath'>;
  skillsFolder: string;
  devtools: boolean;
  actions: MenuActions;
}

/**
 * Replaces the whole application menu. Labels are looked up through `say` while the template is
 * built, so a change of language shows only after another call. Entries with a `role` get their
 * behaviour from Electron, while the others run the click handler given here.
 */
export function buildMenu({ say, Menu, shell, skillsFolder, devtools, actions }: MenuOptions): void {
  const separator: MenuItemConstructorOptions = { type: 'separator' };
  // The folder may not exist before the first skill, and opening a path needs something there.
  // With `recursive` an existing folder is no error, so this can run on each click.
  const openSkills = () => {
    mkdirSync(skillsFolder, { recursive: true });
    void shell.openPath(skillsFolder);
  };
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      {
        label: PRODUCT_NAME,
        submenu: [
          { label: say('Settings…'), accelerator: 'CommandOrControl+,', click: actions.openSettings },
          separator,
          { label: say('Check for app updates…'), click: actions.checkForUpdates },
          { label: say('Restart to update…'), click: actions.restartToUpdate },
          { label: say('Restart engine'), click: actions.restartEngine },
          separator,
          { label: say('Open skills folder'), click: openSkills },
          { label: say('Install browser extension…'), click: actions.installBrowserExtension },
          separator,
          { role: 'quit', label: say('Quit Agent Vantle') },
        ],
      },
      {
        label: say('Menu: View'),
        submenu: [
          { role: 'reload', label: say('Reload') },
          ...(devtools ? [{ role: 'toggleDevTools' } as const] : []),
          separator,
          { role: 'resetZoom', label: say('Actual size') },
          { role: 'zoomIn', label: say('Zoom in') },
          { role: 'zoomOut', label: say('Zoom out') },
          separator,
          { role: 'togglefullscreen', label: say('Full screen') },
        ],
      },
      {
        label: say('Menu: Edit'),
        submenu: [
          { role: 'undo', label: say('Menu: Undo') },
          { role: 'redo', label: say('Redo') },
          separator,
          { role: 'cut', label: say('Cut') },
          { role: 'copy', label: say('Copy') },
          { role: 'paste', label: say('Paste') },
          { role: 'selectAll', label: say('Select all') },
        ],
      },
    ]),
  );
}

/**
 * Electron's classes are passed in rather than imported as values, so this module needs Electron
 * only for its types.
 */
export interface TrayOptions {
  Tray: typeof DesktopTray;
  nativeImage: typeof import('electron').nativeImage;
  appRoot: string;
  actions: MenuActions;
}

/** Null on a system without a tray: a hidden window then comes back with a second launch. */
export function createTray({ Tray, nativeImage, appRoot, actions }: TrayOptions): DesktopTray | null {
  // Both loading the icon and creating the tray stand inside the `try`, so a failure in either is
  // logged and ends in null instead of stopping the start.
  try {
    const image = nativeImage.createFromPath(join(appRoot, 'assets', 'icon.png'));
    // An icon that cannot be read gives an empty image rather than an error. It is handed on as it
    // is, and only a real image is scaled to 16 by 16.
    const tray = new Tray(image.isEmpty() ? image : image.resize({ width: 16, height: 16 }));
    tray.setToolTip(PRODUCT_NAME);
    tray.on('click', actions.show);
    tray.on('double-click', actions.show);
    // The caller has to keep this reference: Electron drops the icon once the tray object is
    // garbage collected.
    return tray;
  } catch (error) {
    console.error('[agent-vantle] tray unavailable:', error instanceof Error ? error.message : error);
    return null;
  }
}

/**
 * Needs the tray that `createTray` returned, so a null result must be sorted out before. Like the
 * application menu it holds the words of the moment it was built, and a later call puts a new menu
 * in place of the old.
 */
export function buildTrayMenu(tray: DesktopTray, { say, Menu, actions }: Pick<MenuOptions, 'say' | 'Menu' | 'actions'>): void {
  tray.setContextMenu(
    Menu.buildFromTemplate([
      { label: say('Open Agent Vantle'), click: actions.show },
      { label: say('Restart engine'), click: actions.restartEngine },
      { type: 'separator' },
      { label: say('Quit Agent Vantle'), click: actions.quit },
    ]),
  );
}
