/** The first lines of the program: what the desktop has to know before it opens. Everything else is read meanwhile. */
import { join } from 'node:path';
import { APP_SCHEME, PRODUCT_NAME } from '@agent-vantle/contract';
import { app, protocol } from 'electron';
import { homeFolder } from './config';
import { PREVIEW_SCHEME } from './previews/docked/scheme';
import { PRIVILEGES } from './vantle/app-protocol';

app.setName(PRODUCT_NAME);
protocol.registerSchemesAsPrivileged([{ scheme: APP_SCHEME, privileges: PRIVILEGES }, PREVIEW_SCHEME]);
if (process.env.AV_HOME) app.setPath('userData', join(homeFolder(), 'desktop'));
if (app.requestSingleInstanceLock()) await import('./main.js');
else app.exit(0);
