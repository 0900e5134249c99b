// Offers the control socket when AV_CONTROL=1 asks for it: for tests, never in a packaged program.
import { join } from 'node:path';
import { app } from '../app';
import { cancellable } from '../events';
import { dialogAnswers } from '../services/dialogs/answers';
import { Menu } from '../services/menu';
import { createRecordingService, useNotificationService } from '../services/notification';
import { powerMonitor, setIdleSeconds } from '../services/power';
import { findTray, listTrays, useTrayHost } from '../services/tray';
import { SOCKET_NAME } from './requests';
import { serveControl } from './server';

export const isControlled = (env: NodeJS.ProcessEnv = process.env) => env.AV_CONTROL === '1' && !app.isPackaged;

export function startControl(): void {
  const notifications = createRecordingService();
  useNotificationService(notifications.service);
  useTrayHost({ add: () => ({ changed: () => undefined, remove: () => undefined }) });

  const remove = serveControl(join(app.getPath('userData'), SOCKET_NAME), {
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
    openLink: (url) => void app.emit('open-url', cancellable(), url),
    secondLaunch: (argv, cwd = process.cwd()) => void app.emit('second-instance', cancellable(), argv, cwd, undefined),
    power: (event) => void powerMonitor.emit(event),
    setIdleTime: setIdleSeconds,
  });
  process.on('exit', remove);
}
