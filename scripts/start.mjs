// `npm start`: installs what is missing, builds what changed, starts the local service and opens the window.
import { join } from 'node:path';
import { virtualDisplay } from './display.mjs';
import { ensureAll } from './setup.mjs';

async function main() {
  ensureAll({ display: true });
  const { build } = await import('./build.mjs');
  await build();
  const { homeFolder, startApp, startService } = await import('./launch.mjs');
  const display = await virtualDisplay();
  const service = await startService({ data: join(homeFolder(), 'service') });
  const app = startApp({ service, args: process.argv.slice(2) });
  if (display) {
    console.log(`There is no display here, so the window is on a virtual one (:${display.number}).`);
    console.log(
      `To see it: DISPLAY=:${display.number} x11vnc -localhost, then a VNC viewer; or a picture: DISPLAY=:${display.number} import -window root window.png`,
    );
  }
  console.log('Agent Vantle is running. Press Ctrl+C to end it.');

  const end = () => app.kill('SIGTERM');
  process.on('SIGINT', end);
  process.on('SIGTERM', end);
  process.on('SIGHUP', end);
  const code = await new Promise((resolve) => app.once('exit', (exit) => resolve(exit ?? 0)));
  service.stop();
  display?.close();
  process.exitCode = code;
}

main().catch((error) => {
  console.error(error.message ?? error);
  process.exit(1);
});
