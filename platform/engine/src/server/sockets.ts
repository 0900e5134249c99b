/*
 * Turns HTTP upgrade requests into live terminal connections. A request passes with the server's
 * credentials or with a ticket for the terminal in its path; then the terminal must be listed, and
 * only after that does the WebSocket handshake run. Tickets live in memory, in a map that issuing
 * and redeeming share.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import type { Terminals } from '../tool';

const TICKET_LIFE = 30_000;

/** Lets a page open one terminal once, without knowing the password. */
export interface Tickets {
  issue(terminal: string): string;
  redeem(ticket: string, terminal: string): boolean;
}

export function createTickets(now = Date.now): Tickets {
  const open = new Map<string, { terminal: string; until: number }>();
  return {
    issue(terminal) {
      // Each issue sweeps out expired tickets, so those nobody redeemed don't pile up and no timer
      // is needed.
      for (const [ticket, { until }] of open) if (until < now()) open.delete(ticket);
      const ticket = randomBytes(24).toString('base64url');
      open.set(ticket, { terminal, until: now() + TICKET_LIFE });
      return ticket;
    },
    redeem(ticket, terminal) {
      const found = open.get(ticket);
      // Deleted before the checks: a try with the wrong terminal uses the ticket up too. One
      // issued at 1,000 ms still counts at 31,000 but not at 31,001.
      open.delete(ticket);
      return found !== undefined && found.terminal === terminal && found.until >= now();
    },
  };
}

const refuse = (socket: Duplex, status: string) => socket.end(`HTTP/1.1 ${status}\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`);

/** The terminals' sockets: text in both directions. A ping follows each piece, and the next one waits for its answer. */
export function createSockets(terminals: Terminals, tickets: Tickets, isKnown: (request: IncomingMessage) => boolean) {
  return async (request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> => {
    socket.on('error', () => socket.destroy());
    const url = new URL(request.url ?? '/', 'http://engine');
    const id = /^\/api\/pty\/([^/]+)\/connect$/.exec(url.pathname)?.[1];
    const ticket = url.searchParams.get('ticket');
    // Valid credentials short-circuit this, so a ticket sent along with them isn't spent.
    if (!isKnown(request) && !(id && ticket && tickets.redeem(ticket, id))) return void refuse(socket, '401 Unauthorized');
    if (!id || !terminals.list().some((each) => each.id === id)) return void refuse(socket, '404 Not Found');
    const { WebSocketServer } = await import('ws');
    new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 4 * 1024 * 1024 }).handleUpgrade(request, socket, head, (client) => {
      // Does nothing until the first piece, as a pong may come unasked; afterwards it holds the
      // latest piece's callback.
      let done = () => {};
      client.on('pong', () => done());
      const terminal = terminals.attach(id, {
        data(text, taken) {
          done = taken;
          client.send(text);
          client.ping();
        },
        exit: () => client.close(1000),
      });
      // The terminal may have ended since the list was read, because the import and handshake come
      // between.
      if (!terminal) return client.close(1011);
      client.on('message', (data) => terminal.write(data.toString()));
      client.on('close', () => terminal.detach());
      client.on('error', () => client.terminate());
    });
  };
}
