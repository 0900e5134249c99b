// The DevTools protocol shows a page's requests, but neither its web sockets nor what its shared workers load. The pages of
// a partition therefore reach the network through this small proxy, which puts what nobody has judged yet before the
// partition's own rules.
import { createServer, request as forward, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';
import { HOME_HOSTS } from './chromium/switches';

const TLS_HELLO = 0x16;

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
  const sockets = new Set<Socket>();
  const judge = async (url: string) => !isHome(new URL(url).hostname) && (passed.has(placeOf(url)) || (await mayReach(url)));

  async function relay(request: IncomingMessage, response: ServerResponse) {
    const url = request.url ?? '';
    const refuse = (status: number) => response.writeHead(status).end();
    // Only a browser that was told to use this proxy names a whole address.
    if (!URL.canParse(url) || !url.startsWith('http://')) return refuse(400);
    if (!(await judge(url))) return refuse(403);
    const { 'proxy-connection': _own, ...headers } = request.headers;
    const onward = forward(url, { method: request.method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.statusMessage, answer.headers);
      answer.pipe(response);
    });
    onward.on('error', () => (response.headersSent ? response.destroy() : refuse(502)));
    response.on('close', () => onward.destroy());
    request.pipe(onward);
  }

  /** An encrypted connection shows where it goes; a plain one, which only web sockets use, says the whole address first. */
  function addressOf(place: string, start: Buffer): string | undefined {
    if (start[0] === TLS_HELLO) return `wss://${place}/`;
    const path = /^GET (\/\S*) HTTP\/1\.1\r\n/.exec(start.toString('latin1'))?.[1];
    return path === undefined ? undefined : `ws://${place}${path}`;
  }

  function tunnel(request: IncomingMessage, socket: Socket) {
    const place = request.url ?? '';
    socket.on('error', () => socket.destroy());
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    socket.once('data', async (start: Buffer) => {
      socket.pause();
      const url = addressOf(place, start);
      const encrypted = start[0] === TLS_HELLO;
      if (!url || !URL.canParse(url) || !(encrypted ? await judge(url) : await mayReach(url))) return socket.destroy();
      const { hostname, port } = new URL(`http://${place}`);
      const onward = connect(Number(port || 80), hostname.replace(/^\[|\]$/g, ''));
      onward.on('error', () => socket.destroy());
      onward.on('close', () => socket.destroy());
      socket.on('close', () => onward.destroy());
      onward.write(start);
      onward.pipe(socket).pipe(onward);
    });
  }

  const server: Server = createServer((request, response) => void relay(request, response).catch(() => response.destroy()));
  server.on('connect', (request, socket) => tunnel(request, socket as Socket));
  server.on('connection', (socket) => {
    sockets.add(socket);
    socket.on('close', () => sockets.delete(socket));
  });
  const address = new Promise<string>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', () => resolve(`127.0.0.1:${(server.address() as AddressInfo).port}`));
  });
  address.catch(() => undefined);
  server.unref();

  let closed = false;
  return {
    get closed() {
      return closed;
    },
    address,
    pass: (url) => void passed.add(placeOf(url)),
    close() {
      closed = true;
      server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}
