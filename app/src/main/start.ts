/** The first lines of the program: what the desktop has to know before it opens. Everything else is read meanwhile. */
import { join } from 'node:path';
import { APP_SCHEME, PRODUCT_NAME } from '@agent-vantle/contract';
import { app, dialog, protocol } from 'electron';
import { homeFolder, homeProblem } from './config';
import { PREVIEW_SCHEME } from './previews/docked/scheme';
import { goBack } from './update/go-back';
import { PRIVILEGES } from './vantle/app-protocol';

app.setName(PRODUCT_NAME);
protocol.registerSchemesAsPrivileged([{ scheme: APP_SCHEME, privileges: PRIVILEGES }, PREVIEW_SCHEME]);
if (process.env.AV_HOME) app.setPath('userData', join(homeFolder(), 'desktop'));
const problem = homeProblem(homeFolder());
if (problem) {
  dialog.showErrorBox(PRODUCT_NAME, problem);
  app.exit(1);
} else if (!app.requestSingleInstanceLock()) app.exit(0);
else {
  await import('./main.js').catch((error) => {
    // An update that does not even load will not do better next time.
    if (!goBack(app, homeFolder(), console.error)) throw error;
  });
}
