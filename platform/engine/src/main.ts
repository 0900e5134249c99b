/** The engine's program: serves the application that started it, and ends with it. */
import { parseArgs } from 'node:util';
import { createEngine } from './engine';
import { takeEnvironment } from './own-environment';
import { createServer } from './server/server';

const log = (message: string) => void process.stderr.write(`${message}\n`);

function isGone(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH';
  }
}

/** An orderly exit waits for file operations, and one on a lost network drive or an unused pipe never ends. */
function leave(code: number): void {
  if (process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq'))) process.kill(process.pid, 'SIGKILL');
  else process.exit(code);
}

function main(): void {
  const { values, positionals } = parseArgs({
    allowPositionals: true,
    options: { hostname: { type: 'string', default: '127.0.0.1' }, port: { type: 'string', default: '0' }, cors: { type: 'string' } },
  });
  if (positionals[0] !== 'serve') throw new Error('Usage: vantle-engine serve --hostname 127.0.0.1 --port <port>');
  if (!['127.0.0.1', '::1', 'localhost'].includes(values.hostname)) throw new Error('The engine serves this computer only: use --hostname 127.0.0.1.');
  const env = takeEnvironment(log);
  const password = env.VANTLE_PASSWORD;
  if (!password) throw new Error('VANTLE_PASSWORD must be set.');

  const engine = createEngine({ env, log });
  const server = createServer({ engine, password, origin: values.cors, log });

  let ending = false;
  const end = (code: number) => {
    if (ending) return;
    ending = true;
    server.close();
    const limit = new Promise((resolve) => setTimeout(resolve, 3000));
    void Promise.race([engine.close().catch((error) => log(`stopping: ${error.message}`)), limit]).then(() => leave(code));
  };
  // When the starting process is gone, so is the reader of this output: the first line finds out about one that went
  // before this program was up.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => end(0));
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => end(0));

  // Whoever started the engine may be killed before it can stop it; nobody else knows the password.
  const parent = process.ppid;
  setInterval(() => {
    if (process.ppid !== parent || isGone(parent)) end(0);
  }, 1000).unref();

  // One chat's fault must not end the work of all others.
  for (const event of ['unhandledRejection', 'uncaughtException'] as const) {
    process.on(event, (reason: unknown) => log(`unhandled: ${(reason as Error)?.stack ?? reason}`));
  }

  server.on('error', (error) => {
    log(error.message);
    end(1);
  });
  server.listen(Number(values.port), values.hostname, () => {
    const address = server.address();
    log(`listening on http://${values.hostname}:${typeof address === 'object' ? address?.port : values.port}`);
  });
}

try {
  main();
} catch (error) {
  log((error as Error).message);
  process.exitCode = 1;
}
