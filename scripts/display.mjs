// A place for windows on a machine without a screen.
import { spawn } from 'node:child_process';

/** A virtual display for a machine without one; null where there is a real one. */
export async function virtualDisplay() {
  if (process.platform !== 'linux' || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return null;
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  const number = await new Promise((resolve, reject) => {
    server.stdio[3].once('data', (data) => resolve(String(data).trim()));
    server.once('error', reject);
    server.once('exit', () => reject(new Error('The virtual display did not start.')));
  });
  process.env.DISPLAY = `:${number}`;
  return { number, close: () => server.kill() };
}
