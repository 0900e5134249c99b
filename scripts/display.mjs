// A place for windows on a machine without a screen.
import { spawn } from 'node:child_process';
import { tie } from './tied.mjs';

/** A virtual display for a machine without one; null where there is a real one. */
export async function virtualDisplay() {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return null;
  const args = ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'];
  // Outside the terminal's group, and the last to go: the windows close first.
  const server = tie(spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'], detached: true }), 5);
  const number = await new Promise((resolve, reject) => {
    server.stdio[3].once('data', (data) => resolve(String(data).trim()));
    server.once('error', () => reject(new Error('The virtual display (Xvfb) could not be started.')));
    server.once('exit', () => reject(new Error('The virtual display (Xvfb) ended at once.')));
  });
  process.env.DISPLAY = `:${number}`;
  return { number, close: () => server.kill() };
}
