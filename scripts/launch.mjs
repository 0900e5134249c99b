// Starts the local service and the application as a person's `npm start` does; tests use the same way in.
import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { connect } from 'node:tls';
import { fileURLToPath } from 'node:url';
import { serviceSettings } from './service-settings.mjs';
import { electronProgram } from './setup.mjs';
import { tie } from './tied.mjs';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));

/** Electron's own program when it is installed, else the layer on Chromium. */
export function desktopCommand(args = []) {
  const app = join(root, 'app');
  const electron = electronProgram();
  // As root its sandbox can't start.
  if (electron) return [electron, [...(process.getuid?.() === 0 ? ['--no-sandbox'] : []), app, ...args]];
  return [process.execPath, [join(root, 'platform/desktop/build/run.mjs'), app, ...args]];
}

/** Ctrl+C in a terminal reaches every process of its group at once; these end in order instead, when they are told to. */
const apart = { detached: true, windowsHide: true };

/**
 * The service that another start of the application keeps on this data folder; its certificate proves which one it is.
 * @param {string} data
 * @returns {Promise<{ origin: string, ca: string } | null>}
 */
export async function runningService(data) {
  let found;
  let ca;
  try {
    found = JSON.parse(readFileSync(join(data, 'service.json'), 'utf8'));
    ca = readFileSync(found.ca);
  } catch {
    // The first start in this folder.
    return null;
  }
  const { hostname, port } = new URL(found.origin);
  return new Promise((resolve) => {
    const socket = connect({ host: hostname, port: Number(port), ca, timeout: 2000 });
    const settle = (service) => {
      socket.destroy();
      resolve(service);
    };
    socket.once('secureConnect', () => settle(found));
    socket.once('timeout', () => settle(null));
    socket.on('error', () => settle(null));
  });
}

/**
 * Resolves with the service's own first line. The service ends when this process does.
 * @param {{ data: string, port?: number, env?: NodeJS.ProcessEnv }} options
 * @returns {Promise<{ origin: string, ca: string, controls: string, child: import('node:child_process').ChildProcess, stop: () => void }>}
 */
export async function startService({ data, port, env = {} }) {
  mkdirSync(data, { recursive: true, mode: 0o700 });
  const args = [join(root, 'scripts/service.mjs'), '--data', data, '--tied', ...(port ? ['--port', String(port)] : [])];
  const child = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'inherit'], env: { ...process.env, ...env }, ...apart });
  child.stdin.write(`${JSON.stringify(serviceSettings)}\n`);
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
  const address = service && { AV_TEST_PLATFORM: service.origin, NODE_EXTRA_CA_CERTS: service.ca };
  return tie(spawn(program, programArgs, { stdio, env: { ...process.env, ...address, ...env }, ...apart }));
}

export const homeFolder = () => process.env.AV_HOME || join(homedir(), '.agent-vantle');
