import { createServer as createHttpServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { resolve } from 'node:path';
import { ENGINE_USER } from '@agent-vantle/contract/wire';
import type { Engine } from '../engine';
import type { EventStream } from '../events';
import { Refusal } from '../refusal';
import { asError } from '../turn/errors';
import { answer, createDoor, findRoute, readBody } from './http';
import { createRoutes } from './routes';
import { createSockets, createTickets } from './sockets';

/** Clients cut a body that stays silent for minutes. */
const PULSE = 20_000;
/** A reader this far behind is gone or stuck; its frames wait for the next connection. */
const BACKLOG = 64 * 1024 * 1024;

function streamEvents(events: EventStream, response: ServerResponse): void {
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-store', 'x-accel-buffering': 'no' });
  response.write(': connected\n\n');
  response.socket?.setNoDelay(true);
  const stop = events.listen({
    write(text, sent) {
      response.write(text, (error) => {
        if (!error) sent();
      });
      if (response.writableLength > BACKLOG) response.destroy();
    },
  });
  // A frame can meet a connection that closes at this moment: it counts as unsent and is held.
  response.on('error', () => {});
  const pulse = setInterval(() => response.write(': here\n\n'), PULSE);
  response.on('close', () => {
    clearInterval(pulse);
    stop();
  });
}

export interface ServerOptions {
  engine: Engine;
  password: string;
  /** A page's origin that may call the engine. */
  origin?: string;
  log(message: string): void;
}

/** The engine's door: every path, the sockets included, wants the credentials of this start. */
export function createServer({ engine, password, origin, log }: ServerOptions): Server {
  const isKnown = createDoor(ENGINE_USER, password);
  const tickets = createTickets();
  const routes = createRoutes(engine, tickets);
  const cwd = process.cwd();

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (origin && request.headers.origin === origin) {
      response.setHeader('access-control-allow-origin', origin);
      response.setHeader('access-control-allow-headers', 'authorization, content-type, x-vantle-ticket');
      response.setHeader('access-control-allow-methods', 'GET, POST, PUT, PATCH, DELETE');
      // A browser asks this question without credentials; the answer holds nothing.
      if (request.method === 'OPTIONS') return answer(response, 200, undefined);
    }
    if (!isKnown(request)) {
      response.setHeader('www-authenticate', 'Basic');
      throw new Refusal(401, 'The credentials are missing or wrong.', 'unauthorized');
    }
    if (!URL.canParse(request.url ?? '/', 'http://engine')) throw new Refusal(400, 'The address is malformed.', 'malformed');
    const url = new URL(request.url ?? '/', 'http://engine');
    if (request.method === 'GET' && url.pathname === '/api/event') return streamEvents(engine.events, response);
    const route = findRoute(routes, request.method ?? 'GET', url.pathname);
    if (!route) throw new Refusal(404, 'There is nothing at this address.', 'not_found');
    if (route === 'path') throw new Refusal(405, 'This address does not take that method.', 'method');
    const value = await route.handler({
      params: route.params,
      query: url.searchParams,
      body: await readBody(request),
      directory: resolve(url.searchParams.get('location[directory]') || cwd),
      raw: request,
    });
    answer(response, 200, value);
  }

  const server = createHttpServer((request, response) => {
    serve(request, response).catch((error: unknown) => {
      if (error instanceof Refusal) {
        // The rest of a refused upload is not worth reading.
        if (error.status === 413) response.setHeader('connection', 'close');
        return answer(response, error.status, { error: { type: error.type, message: error.message } });
      }
      const known = asError(error);
      log(`${request.method} ${request.url?.split('?')[0]}: ${(error as Error)?.stack ?? known.message}`);
      answer(response, known.type === 'disk_full' ? 507 : 500, { error: known });
    });
  });
  const upgrade = createSockets(engine.terminals, tickets, isKnown);
  server.on('upgrade', (request, socket, head) => void upgrade(request, socket, head).catch(() => socket.destroy()));
  // The event stream and long answers have no end to wait for.
  server.requestTimeout = 0;
  server.keepAliveTimeout = 60_000;
  return server;
}
