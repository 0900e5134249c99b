/** The way back from a version that can't start. Kept small: the first lines of the program need it when the rest does not load. */
import type { App } from 'electron';
import { createBootRecords } from './boot-record';
import { createInstaller, programFile } from './installer';

/** Puts the last good version in its place and starts it. False where none is kept. */
export function goBack(app: App, home: string, log: (text: string) => void): boolean {
  const packaged = app.isPackaged;
  const installer = createInstaller({ app, program: programFile({ packaged }), folder: home, packaged });
  if (!installer.canUndo()) return false;
  const { undoneUpdate, version } = createBootRecords({ home, downloads: '' }).undone();
  log(`update: ${undoneUpdate} did not start; going back to ${version}`);
  installer.undo();
  installer.restart();
  app.exit(0);
  return true;
}
