// What `import ... from 'electron'` gives when the application runs on this layer. Each system service has a file of its
// own under services/; one that can't work here throws or answers "not available", as Electron does on such a system.
import { EventEmitter } from 'node:events';
import { app } from './app';
import { WebContents } from './contents/contents';
import { ipcMain } from './ipc-main';
import { registerSchemes, type SchemePrivileges } from './schemes';
import { clipboard } from './services/clipboard';
import { desktopCapturer } from './services/desktop-capturer';
import { dialog } from './services/dialog';
import { Menu, MenuItem } from './services/menu';
import { nativeImage } from './services/native-image';
import { Notification } from './services/notification';
import { powerMonitor } from './services/power';
import { powerSaveBlocker } from './services/power-saver';
import { safeStorage } from './services/safe-storage';
import { screen } from './services/screen';
import { shell } from './services/shell';
import { Tray } from './services/tray';
import { session } from './sessions';
import { View, WebContentsView } from './view';
import { BrowserWindow } from './window';

const protocol = {
  ...session.defaultSession.protocol,
  registerSchemesAsPrivileged(schemes: { scheme: string; privileges?: SchemePrivileges }[]): void {
    if (app.isReady()) throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready');
    registerSchemes(schemes);
  },
};

/** Consent and trust are asked for on macOS only; elsewhere Electron has none of these functions either. */
const systemPreferences = new EventEmitter();

export * as default from './index';
export {
  app,
  BrowserWindow,
  clipboard,
  desktopCapturer,
  dialog,
  ipcMain,
  Menu,
  MenuItem,
  Notification,
  nativeImage,
  powerMonitor,
  powerSaveBlocker,
  protocol,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  Tray,
  View,
  WebContents as webContents,
  WebContentsView,
};
