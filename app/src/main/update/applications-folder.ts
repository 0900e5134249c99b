/** On macOS the program can only replace itself where the person's applications are. */
import { messageOf } from '@agent-vantle/contract/reading';
import type { App, Dialog } from 'electron';

interface MoveParts {
  app: Pick<App, 'isPackaged' | 'isInApplicationsFolder' | 'moveToApplicationsFolder'>;
  dialog: Pick<Dialog, 'showMessageBox'>;
  log(text: string): void;
  platform?: NodeJS.Platform;
}

export async function offerMove({ app, dialog, log, platform = process.platform }: MoveParts): Promise<void> {
  if (!app.isPackaged || platform !== 'darwin' || app.isInApplicationsFolder()) return;
  const { response } = await dialog.showMessageBox({
    type: 'question',
    message: 'Move Agent Vantle to your Applications folder?',
    detail: 'It can only update itself from there. The app will restart.',
    buttons: ['Move to Applications', 'Not now'],
    defaultId: 0,
    cancelId: 1,
  });
  if (response !== 0) return;
  try {
    app.moveToApplicationsFolder(); // ends this program and starts it from there
  } catch (error) {
    log(`move to Applications failed: ${messageOf(error)}`);
  }
}
