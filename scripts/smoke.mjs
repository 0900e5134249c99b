// `npm run smoke`: starts the application headless in an empty home; prints "SMOKE OK" or the reason.
import './service-settings.mjs';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ensureAll } from './setup.mjs';

ensureAll();
const { build } = await import('./build.mjs');
await build();
const { startApp, startService } = await import('./launch.mjs');
const home = mkdtempSync(join(tmpdir(), 'agent-vantle-smoke-'));
const service = await startService({ data: join(home, 'service') });
const app = startApp({ service, env: { AV_SMOKE: '1', AV_HOME: home } });
process.exitCode = await new Promise((resolve) => app.once('exit', (code) => resolve(code ?? 1)));
service.stop();
await new Promise((resolve) => service.child.once('exit', resolve));
rmSync(home, { recursive: true, force: true });
