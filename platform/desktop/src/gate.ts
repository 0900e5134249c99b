// The DevTools protocol shows a page's requests, but neither its web sockets nor what its shared workers load. The pages of
// a partition therefore reach the network through this small proxy, which puts what nobody has judged yet before the
// partition's own rules.
import { type ChildProcess, fork } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { HOME_HOSTS } from './chromium/switches';

export interface Gate {
  /** `host:port` of the proxy. */
  address: Promise<string>;
  /** The rules have let a page request something from there. */
  pass(url: string): void;
  readonly closed: boolean;
  close(): void;
}

/** With the port, also where it is the usual one. */
function placeOf(url: string): string {
  const { protocol, hostname, port } = new URL(url);
  return `${hostname}:${port || (/^(https|wss):$/.test(protocol) ? 443 : 80)}`;
}

const isHome = (host: string) => HOME_HOSTS.some((pattern) => new RegExp(`^${pattern.replaceAll('.', '\\.').replaceAll('*', '.*')}$`).test(host));

export function createGate(mayReach: (url: string) => Promise<boolean>): Gate {
  const passed = new Set<string>();
  const judge = async (url: string) => !isHome(new URL(url).hostname) && (passed.has(placeOf(url)) || (await mayReach(url)));
  let closed = false;
  let program: ChildProcess;
  /** The browser was told the first one's port: whoever takes its place listens there again. */
  let port = 0;

  const address = new Promise<string>((resolve, reject) => {
    function start(): void {
      program = fork(fileURLToPath(new URL('gate-program.mjs', import.meta.url)), [String(port)], { execArgv: [] });
      program.unref();
      program.channel?.unref();
      program.on('message', async (said: { port: number } | { question: number; url: string; known: boolean }) => {
        if ('port' in said) {
          port = said.port;
          return resolve(`127.0.0.1:${port}`);
        }
        const may = await (said.known ? judge(said.url) : mayReach(said.url)).catch(() => false);
        if (program.connected) program.send({ question: said.question, may });
      });
      program.on('error', reject);
      program.on('exit', () => {
        if (!port) reject(new Error('The way to the network did not open.'));
        else if (!closed) setTimeout(start, 100).unref();
      });
    }
    start();
  });
  address.catch(() => undefined);

  return {
    get closed() {
      return closed;
    },
    address,
    pass: (url) => void passed.add(placeOf(url)),
    close() {
      closed = true;
      program.kill();
    },
  };
}
