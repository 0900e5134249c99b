// What menu items do that only name a role.
import { app } from '../app';
import type { BrowserWindow } from '../window';

/**
 * What a role brings to an item that leaves label or accelerator out. The window is null when the
 * application has none, so act has to cope with that.
 */
export interface Role {
  label: string;
  /**
   * With several, a menu shows the first and the item answers to each of them.
   */
  accelerator?: string | string[];
  /** The page handles the keys itself; the item only acts when it is clicked. */
  pageKeys?: boolean;
  act(window: BrowserWindow | null): void;
}

/**
 * Steps multiply: two steps in from 1 give 1.44, and a step out divides by the same 1.2, so it
 * undoes a step in.
 */
const ZOOM_STEP = 1.2;
const zoomBy = (factor: number) => (window: BrowserWindow | null) => {
  if (window) window.webContents.setZoomFactor(window.webContents.getZoomFactor() * factor);
};
/**
 * The command goes to the window's web contents, and pageKeys keeps the shortcut from running it a
 * second time after the page has handled the keys.
 */
const edit = (label: string, accelerator: string, command: string): Role => ({
  label,
  accelerator,
  pageKeys: true,
  act: (window) => window?.webContents.edit(command),
});

/**
 * The keys are lower case because MenuItem lowers a role before it looks here. For delete, the
 * empty accelerator is replaced by undefined, so that no shortcut is shown or matched.
 */
export const ROLES: Record<string, Role> = {
  undo: edit('Undo', 'CmdOrCtrl+Z', 'undo'),
  redo: edit('Redo', 'Shift+CmdOrCtrl+Z', 'redo'),
  cut: edit('Cut', 'CmdOrCtrl+X', 'cut'),
  copy: edit('Copy', 'CmdOrCtrl+C', 'copy'),
  paste: edit('Paste', 'CmdOrCtrl+V', 'paste'),
  delete: { ...edit('Delete', '', 'delete'), accelerator: undefined },
  selectall: edit('Select All', 'CmdOrCtrl+A', 'selectAll'),
  reload: { label: 'Reload', accelerator: 'CmdOrCtrl+R', act: (window) => window?.webContents.reload() },
  forcereload: { label: 'Force Reload', accelerator: 'Shift+CmdOrCtrl+R', act: (window) => window?.webContents.reloadIgnoringCache() },
  toggledevtools: { label: 'Toggle Developer Tools', accelerator: 'Ctrl+Shift+I', act: (window) => window?.webContents.openDevTools() },
  resetzoom: { label: 'Actual Size', accelerator: 'CmdOrCtrl+0', act: (window) => window?.webContents.setZoomFactor(1) },
  zoomin: { label: 'Zoom In', accelerator: ['CmdOrCtrl+Plus', 'CmdOrCtrl+='], act: zoomBy(ZOOM_STEP) },
  zoomout: { label: 'Zoom Out', accelerator: 'CmdOrCtrl+-', act: zoomBy(1 / ZOOM_STEP) },
  togglefullscreen: { label: 'Toggle Full Screen', accelerator: 'F11', act: (window) => window?.setFullScreen(!window.isFullScreen()) },
  minimize: { label: 'Minimize', accelerator: 'CmdOrCtrl+M', act: (window) => window?.minimize() },
  close: { label: 'Close Window', accelerator: 'CmdOrCtrl+W', act: (window) => window?.close() },
  quit: { label: 'Quit', accelerator: 'CmdOrCtrl+Q', act: () => app.quit() },
};
