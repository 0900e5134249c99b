/** The program: node service.mjs --data <folder> [--port N] [--tied] */
import { readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { ownModel } from './gateway/forward';
import { ownSearch } from './search';
import { startService } from './server';

const { values } = parseArgs({ options: { data: { type: 'string' }, port: { type: 'string' }, tied: { type: 'boolean' } } });

/** The port of the last run, so that an application built for this service finds it again. */
function lastPort(file: string): number {
  try {
    return Number(new URL((JSON.parse(readFileSync(file, 'utf8')) as { origin: string }).origin).port);
  } catch {
    // First run.
    return 0;
  }
}

async function run(): Promise<void> {
  if (!values.data) throw new Error('Name the data folder: --data <folder>');
  const data = resolve(values.data);
  const record = join(data, 'service.json');
  const own = ownModel(process.env);
  const search = ownSearch(process.env);
  const start = (port: number) => startService({ data, port, own, search });
  // A port named on the command line must be free, or the program fails. The remembered port is
  // only a preference: if it is taken, any free one will do.
  const service = values.port
    ? await start(Number(values.port))
    : await start(lastPort(record)).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'EADDRINUSE') throw error;
        return start(0);
      });
  const { origin, ca, controls } = service;
  const line = JSON.stringify({ origin, ca, controls });
  // Read by `lastPort` at the next start. It holds the address of the controls, hence the owner's
  // rights only.
  writeFileSync(record, line, { mode: 0o600 });
  console.log(line);

  const stop = () => service.close().then(() => process.exit(0));
  process.once('SIGTERM', stop).once('SIGINT', stop);
  // For a parent that holds the other end of stdin: when that closes, the service stops. Without
  // `resume` the stream isn't read, and its end would go unnoticed.
  if (values.tied) process.stdin.once('close', stop).resume();
}

run().catch((error: Error) => {
  console.error(error.message);
  process.exitCode = 1;
});
