// `npm start`: installs what is missing, builds what changed, starts the local service and opens the application's window.
import './service-settings.mjs';
import { accessSync, constants, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { ensureAll } from './setup.mjs';

// A terminal that was closed takes no more words, but everything still has to end in order.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined);

async function main() {
  ensureAll({ display: true });
  const { build } = await import('./build.mjs');
  await build(['service']);
  const { virtualDisplay } = await import('./display.mjs');
  const { homeFolder, runningService, startApp, startService } = await import('./launch.mjs');

  const home = homeFolder();
  try {
    mkdirSync(home, { recursive: true, mode: 0o700 });
    accessSync(home, constants.W_OK);
  } catch (error) {
    throw new Error(
      `Agent Vantle can't write to its folder ${home} (${error.code}). Make room there or make that folder writable, or name another one in AV_HOME.`,
    );
  }
  const data = join(home, 'service');
  const ended = (child) =>
    new Promise((resolve, reject) => {
      child.once('exit', (code) => resolve(code ?? 1));
      child.once('error', reject);
    });
  const other = await runningService(data);
  if (other) {
    await build();
    process.exitCode = await ended(startApp({ service: other, args: process.argv.slice(2) }));
    if (!process.exitCode) console.log('Agent Vantle was running already; its window is in front now.');
    return;
  }

  let app;
  // Before the application stands there is nothing to close in order: the rest ends with this process.
  const end = () => {
    if (!app) process.exit(130);
    if (process.platform !== 'win32') app.kill('SIGTERM');
    else if (app.connected) app.disconnect();
  };
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end);

  // Side by side: the service and the display take longer than finding that nothing has to be built.
  const [service, display] = await Promise.all([startService({ data }), virtualDisplay(), build()]);
  if (display) {
    console.log(`There is no display here, so the window is on a virtual one (:${display.number}).`);
    console.log(
      `To see it: DISPLAY=:${display.number} x11vnc -localhost, then a VNC viewer; or a picture: DISPLAY=:${display.number} import -window root window.png`,
    );
  }
  console.log('Agent Vantle is running. Press Ctrl+C to end it.');

  let again;
  do {
    again = false;
    app = startApp({ service, args: process.argv.slice(2), stdio: ['inherit', 'inherit', 'inherit', 'ipc'] });
    app.once('message', (message) => {
      again = message === 'reopen';
    });
    process.exitCode = await ended(app);
  } while (again);
  service.stop();
  display?.close();
}

main().catch((error) => {
  console.error(error.message ?? error);
  process.exit(1);
});
