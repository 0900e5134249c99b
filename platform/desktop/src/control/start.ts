// Offers the control socket when AV_CONTROL=1 asks for it: for tests, never in a packaged program.
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app } from '../app';
import { WebContents } from '../contents/contents';
import { cancellable } from '../events';
import { dialogAnswers } from '../services/dialogs/answers';
import { Menu } from '../services/menu';
import { createRecordingService, useNotificationService } from '../services/notification';
import { powerMonitor, setIdleSeconds } from '../services/power';
import { type KeyPlace, useKeyring } from '../services/safe-storage';
import { findTray, listTrays, useTrayHost } from '../services/tray';
import { BrowserWindow } from '../window';
import { SOCKET_NAME } from './requests';
import { serveControl } from './server';

/**
 * Only the exact text `1` counts: `AV_CONTROL=true` leaves this false, and so does a packaged
 * program whatever the variable says.
 */
export const isControlled = (env: NodeJS.ProcessEnv = process.env) => env.AV_CONTROL === '1' && !app.isPackaged;

/** A keyring for tests: it lasts as long as the data folder, so that a restarted application can read its secrets. */
function fileKeyring(): KeyPlace {
  const file = join(app.getPath('userData'), 'test-keyring');
  // No file yet reads as null, not as an empty key. The mode takes effect only when the write
  // creates the file; a later write keeps the mode it finds.
  return { read: () => (existsSync(file) ? readFileSync(file, 'utf8') : null), write: (key) => writeFileSync(file, key, { mode: 0o600 }) };
}

/** Put in place first: an application may ask for its secrets while it loads. */
export const useTestKeyring = () => useKeyring(fileKeyring);

export function startControl(): void {
  // One recording service plays both parts: the application's notifications go into it, and the
  // socket's `notifications` and `clickNotification` read and click the same ones. It is put in
  // place before the socket is served, so no request comes ahead of it.
  const notifications = createRecordingService();
  useNotificationService(notifications.service);
  useTrayHost({ add: () => ({ changed: () => undefined, remove: () => undefined }) });

  const remove = serveControl(join(app.getPath('userData'), SOCKET_NAME), {
    windows: () => BrowserWindow.getAllWindows().map((window) => ({ title: window.getTitle(), visible: window.isVisible(), focused: window.isFocused() })),
    inPage(address, script) {
      const page = WebContents.getAllWebContents().find((contents) => contents.getURL().includes(address));
      if (!page) throw new Error(`No page at "${address}" is open.`);
      return page.executeJavaScript(script, true);
    },
    // Without a menu the answer is an empty list, while `pressMenu` throws, since a press that
    // reaches nothing must not pass for a success.
    menu: () => Menu.getApplicationMenu()?.describe() ?? [],
    pressMenu(labels) {
      const menu = Menu.getApplicationMenu();
      if (!menu) throw new Error('The application has no menu.');
      menu.press(labels);
    },
    dialogs: dialogAnswers.list,
    answerDialog: dialogAnswers.answer,
    answerNextDialog: dialogAnswers.answerNext,
    notifications: notifications.list,
    clickNotification: notifications.click,
    trays: listTrays,
    clickTray: (id) => void findTray(id).emit('click', {}),
    pressTrayMenu: (id, labels) => findTray(id).menu.press(labels),
    // Listeners get an event they can call `preventDefault` on, but nobody reads here whether they
    // did.
    openLink: (url) => void app.emit('open-url', cancellable(), url),
    // A launch that names no folder is taken to come from this process's own working directory.
    secondLaunch: (argv, cwd = process.cwd()) => void app.emit('second-instance', cancellable(), argv, cwd, undefined),
    power: (event) => void powerMonitor.emit(event),
    setIdleTime: setIdleSeconds,
  });
  // Handlers of `exit` can only do synchronous work, so whatever `remove` does must be finished
  // when it returns.
  process.on('exit', remove);
}
