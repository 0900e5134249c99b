// The proxy behind `gate.ts`, in a process of its own: whoever ends a server may end all that is connected to it.
import { createServer, request as forward, type IncomingMessage, type ServerResponse } from 'node:http';
import { type AddressInfo, connect, type Socket } from 'node:net';

const TLS_HELLO = 0x16;

const waiting = new Map<number, (may: boolean) => void>();
let last = 0;
/** `known`: a place that the rules have let a page reach before needs no further word. */
const mayReach = (url: string, known: boolean) =>
  new Promise<boolean>((resolve) => {
    waiting.set(++last, resolve);
    process.send!({ question: last, url, known });
  });
process.on('message', ({ question, may }: { question: number; may: boolean }) => {
  waiting.get(question)?.(may);
  waiting.delete(question);
});
process.on('disconnect', () => process.exit());

async function relay(request: IncomingMessage, response: ServerResponse) {
  const url = request.url ?? '';
  const refuse = (status: number) => response.writeHead(status).end();
  // Only a browser that was told to use this proxy names a whole address.
  if (!URL.canParse(url) || !url.startsWith('http://')) return refuse(400);
  if (!(await mayReach(url, true))) return refuse(403);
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
    if (!url || !URL.canParse(url) || !(await mayReach(url, encrypted))) return socket.destroy();
    const { hostname, port } = new URL(`http://${place}`);
    const onward = connect(Number(port || 80), hostname.replace(/^\[|\]$/g, ''));
    onward.on('error', () => socket.destroy());
    onward.on('close', () => socket.destroy());
    socket.on('close', () => onward.destroy());
    onward.write(start);
    onward.pipe(socket).pipe(onward);
  });
}

const server = createServer((request, response) => void relay(request, response).catch(() => response.destroy()));
server.on('connect', (request, socket) => tunnel(request, socket as Socket));
server.listen(Number(process.argv[2]), '127.0.0.1', () => process.send!({ port: (server.address() as AddressInfo).port }));
