/** Listens for the programs that browsers start for the extension. Whoever can't prove to be one is cut off at once. */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { writeAtomic } from '../../base/atomic-file';
import { type Address, frame, proofOf, proves, readFrames } from './line';

const PROVE_MS = 5000;

export interface Connection {
  send(message: object): void;
  close(): void;
}

export interface Ends {
  hear(message: unknown): void;
  closed(): void;
}

export interface ListenerParts {
  /** Says where this listens, for as long as it does. */
  file: string;
  extension: string;
  connected(connection: Connection): Ends;
}

export function createListener({ file, extension, connected }: ListenerParts) {
  const key = randomBytes(32).toString('base64url');
  const sockets = new Set<Socket>();

  // Two messages must come in this order: a nonce, answered with the application's proof and a
  // nonce of its own, then the browser's proof together with the right extension address. Once
  // `ends` is set, each further message goes to it; anything out of turn before that destroys the
  // socket.
  function greet(socket: Socket): void {
    // New for each socket, so a proof made for one connection does not fit the next.
    const nonce = randomBytes(16).toString('base64url');
    let asked = false;
    let ends: Ends | null = null;
    // One limit of 5 seconds covers the whole exchange; messages on the way don't extend it.
    const timer = setTimeout(() => socket.destroy(), PROVE_MS);
    sockets.add(socket);
    socket.on('error', () => {}); // "close" follows
    socket.on('close', () => {
      clearTimeout(timer);
      sockets.delete(socket);
      // Still null when the proof never came, so `closed` is only called after `connected`.
      ends?.closed();
    });
    readFrames(socket, (message) => {
      if (ends) return ends.hear(message);
      const said = (message ?? {}) as { nonce?: unknown; proof?: unknown; extension?: unknown };
      if (!asked && typeof said.nonce === 'string') {
        asked = true;
        socket.write(frame({ proof: proofOf(key, 'application', said.nonce), nonce }));
      } else if (asked && proves(said.proof, key, 'browser', nonce) && said.extension === `chrome-extension://${extension}/`) {
        clearTimeout(timer);
        ends = connected({ send: (answer) => void socket.write(frame(answer)), close: () => socket.end() });
      } else socket.destroy();
    });
  }

  const server = createServer(greet);
  // Listening alone must not keep the process running.
  server.unref();

  return {
    async open(): Promise<void> {
      server.listen(0, '127.0.0.1');
      await once(server, 'listening');
      // Port 0 lets the system choose, so the real port is known only after "listening".
      writeAtomic(file, JSON.stringify({ port: (server.address() as AddressInfo).port, key } satisfies Address));
    },
    close(): void {
      rmSync(file, { force: true });
      server.close();
      // Closing the server only refuses new connections; those that are open have to be ended one
      // by one.
      for (const socket of sockets) socket.destroy();
    },
  };
}
