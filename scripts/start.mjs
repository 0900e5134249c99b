// `npm start`: installs what is missing, builds what changed, starts the local service and opens the window.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { ensureAll } from './setup.mjs';

/** A virtual display for a machine without one; null where there is a real one. */
async function virtualDisplay() {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return null;
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  const number = await new Promise((resolve, reject) => {
    server.stdio[3].once('data', (data) => resolve(String(data).trim()));
    server.once('error', reject);
    server.once('exit', () => reject(new Error('The virtual display did not start.')));
  });
  process.env.DISPLAY = `:${number}`;
  return { server, number };
}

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
  display?.server.kill();
  process.exitCode = code;
}

main().catch((error) => {
  console.error(error.message ?? error);
  process.exit(1);
});
