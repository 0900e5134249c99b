import { closeSync, openSync, readFileSync, readSync, writeSync } from 'node:fs';

const SECRET = /^(VANTLE_(SERVER_)?PASSWORD|VANTLE_RELAY_TOKEN|VANTLE_CONFIG_CONTENT(_\d+)?|AV_MCP_\w+)$/;

/** Linux shows every program of the same person what a process was started with: there the secrets are written over. */
function blankShown(): void {
  const stat = readFileSync('/proc/self/stat', 'latin1');
  const [start, end] = stat
    .slice(stat.lastIndexOf(')') + 2)
    .split(' ')
    .slice(47, 49)
    .map(Number) as [number, number];
  if (!start || end <= start) return;
  const memory = openSync('/proc/self/mem', 'r+');
  try {
    const block = Buffer.alloc(end - start);
    readSync(memory, block, 0, block.length, start);
    let at = 0;
    for (const entry of block.toString('latin1').split('\0')) {
      const name = entry.slice(0, entry.indexOf('='));
      const value = entry.length - name.length - 1;
      if (SECRET.test(name) && value > 0) writeSync(memory, Buffer.alloc(value, '*'), 0, value, start + at + name.length + 1);
      at += entry.length + 1;
    }
  } finally {
    closeSync(memory);
  }
}

/** What this program was started with. From then on only the returned copy holds the secrets, not the process for all to see. */
export function takeEnvironment(log: (message: string) => void): NodeJS.ProcessEnv {
  const env = { ...process.env };
  try {
    if (process.platform === 'linux') blankShown();
  } catch (error) {
    log(`the start's secrets stay readable: ${(error as Error).message}`);
  }
  for (const name of Object.keys(env)) if (SECRET.test(name)) delete process.env[name];
  // Windows takes no long text in one piece.
  for (let number = 2; ; number++) {
    const piece = env[`VANTLE_CONFIG_CONTENT_${number}`];
    if (piece === undefined) return env;
    env.VANTLE_CONFIG_CONTENT = (env.VANTLE_CONFIG_CONTENT ?? '') + piece;
    delete env[`VANTLE_CONFIG_CONTENT_${number}`];
  }
}
