// Starts the local service and the application as a person's `npm start` does; tests use the same way in.
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** Electron's own program when it is installed, else the layer on Chromium. */
export function desktopCommand(args = []) {
  const app = join(root, 'app');
  const folder = dirname(createRequire(import.meta.url).resolve('electron/package.json'));
  const pathFile = join(folder, 'path.txt');
  if (existsSync(pathFile)) {
    const program = join(folder, 'dist', readFileSync(pathFile, 'utf8').trim());
    if (existsSync(program)) return [program, [app, ...args]];
  }
  return [process.execPath, [join(root, 'platform/desktop/build/run.mjs'), app, ...args]];
}

/**
 * Resolves with the service's own first line. The service ends when this process does.
 * @param {{ data: string, port?: number, env?: NodeJS.ProcessEnv }} options
 * @returns {Promise<{ origin: string, ca: string, controls: string, child: import('node:child_process').ChildProcess, stop: () => void }>}
 */
export async function startService({ data, port, env = {} }) {
  mkdirSync(data, { recursive: true, mode: 0o700 });
  const args = [join(root, 'platform/service/build/service.mjs'), '--data', data, '--tied', ...(port ? ['--port', String(port)] : [])];
  const child = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'inherit'], env: { ...process.env, ...env } });
  const lines = createInterface({ input: child.stdout });
  const ready = await new Promise((resolve, reject) => {
    lines.on('line', (line) => {
      if (line.startsWith('{')) resolve(JSON.parse(line));
      else console.log(`[service] ${line}`);
    });
    child.once('exit', (code) => reject(new Error(`The local service did not start (exit code ${code}).`)));
    child.once('error', reject);
  });
  return { ...ready, child, stop: () => child.stdin.end() };
}

/**
 * @param {{ service?: { origin: string, ca: string }, env?: NodeJS.ProcessEnv, args?: string[], stdio?: import('node:child_process').StdioOptions }} options
 * @returns {import('node:child_process').ChildProcess}
 */
export function startApp({ service, env = {}, args = [], stdio = 'inherit' }) {
  const [program, programArgs] = desktopCommand(args);
  return spawn(program, programArgs, {
    stdio,
    env: { ...process.env, ...(service && { AV_TEST_PLATFORM: service.origin, NODE_EXTRA_CA_CERTS: service.ca }), ...env },
  });
}

export const homeFolder = () => process.env.AV_HOME || join(homedir(), '.agent-vantle');
