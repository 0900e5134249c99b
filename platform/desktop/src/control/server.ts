// The socket behind `connectControl`: one JSON request a line, one answer each. Only its owner can open it.
import { mkdirSync, rmSync } from 'node:fs';
import { createServer, type Server, type Socket } from 'node:net';
import { dirname } from 'node:path';
import { createInterface } from 'node:readline';
import type { ControlRequests } from './requests';

function listenPrivately(server: Server, path: string) {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  rmSync(path, { force: true });
  // The file is made while listen() runs; a later chmod would leave a moment in which others could connect.
  const mask = process.umask(0o177);
  try {
    server.listen(path);
  } finally {
    process.umask(mask);
  }
}

export function serveControl(path: string, requests: ControlRequests): () => void {
  const handlers = new Map<string, (...args: never[]) => unknown>(Object.entries(requests));

  function serve(socket: Socket) {
    socket.on('error', () => socket.destroy());
    createInterface({ input: socket }).on('line', async (line) => {
      const { id, name, args } = JSON.parse(line) as { id: number; name: string; args: never[] };
      try {
        const handler = handlers.get(name);
        if (!handler) throw new Error(`There is no request "${name}".`);
        socket.write(`${JSON.stringify({ id, value: await handler(...args) })}\n`);
      } catch (error) {
        socket.write(`${JSON.stringify({ id, error: (error as Error).message })}\n`);
      }
    });
  }

  const server = createServer(serve);
  server.on('error', (error) => console.error(`[desktop] the control socket is not available: ${error.message}`));
  listenPrivately(server, path);
  server.unref();
  return () => rmSync(path, { force: true });
}
