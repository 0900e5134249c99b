/**
 * How tool servers reach what only the application can do, such as drawing a page: one loopback address, and a key that
 * stands in a file of the person's own and opens nothing but the named jobs.
 */

import { randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { messageOf } from '@agent-vantle/contract/reading';
import { writeAtomic } from '../../base/atomic-file';
import { watchWriting } from '../../base/written-files';
import { requestBody } from '../http-body';

/**
 * A small HTTP server on the loopback address that runs registered jobs by name. A request is
 * first matched against the host and key, then its path picks the job, and its JSON body becomes
 * the job's argument. The reply carries the value or an error, together with the files written
 * meanwhile. `open` has to run before callers can find the server, as it writes the address and
 * key to `file`.
 */
const BODY_LIMIT = 64 * 1024 * 1024;

export type Job = (request: Record<string, unknown>) => Promise<unknown>;

export function createToolDoor({ file, log }: { file: string; log: (text: string) => void }) {
  const key = randomBytes(24).toString('base64url');
  const jobs = new Map<string, Job>();

  function knows({ headers, socket }: IncomingMessage): boolean {
    const given = Buffer.from(String(headers['x-av-door'] ?? ''));
    // The lengths are compared first because `timingSafeEqual` throws when they differ. A missing
    // header becomes an empty text and fails here. The host must be the numeric address with the
    // port, so `localhost` is refused.
    return headers.host === `127.0.0.1:${socket.localPort}` && given.length === key.length && timingSafeEqual(given, Buffer.from(key));
  }

  async function read(request: IncomingMessage): Promise<Record<string, unknown>> {
    const body = await requestBody(request, BODY_LIMIT);
    if (!body) throw new Error('That is too much for one request.');
    return JSON.parse(body.toString('utf8'));
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const say = (status: number, body: object) => void response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
    if (!knows(request)) return say(403, { error: 'Not available here.' });
    const job = request.method === 'POST' ? jobs.get((request.url ?? '').slice(1)) : undefined;
    if (!job) return say(404, { error: 'Not available here.' });
    // The body is read inside the watched work, so a body that is too large or isn't JSON is
    // answered like a job that failed.
    const { done, written } = watchWriting(async () => job(await read(request)));
    try {
      const value = (await done) ?? null;
      say(200, { value, written: [...written] });
    } catch (error) {
      // Status 200 here too: callers must look for `error`. Files written before the failure are
      // still reported.
      say(200, { error: messageOf(error).slice(0, 500) || 'That did not work.', written: [...written] });
    }
  }

  const server = createServer((request, response) => void answer(request, response).catch(() => response.destroy()));
  // Zero turns off Node's limit on how long a request may take to arrive.
  server.requestTimeout = 0;
  server.unref();
  server.on('error', (error) => log(`Tool door: ${messageOf(error)}`));

  return {
    file,
    handle: (name: string, job: Job) => void jobs.set(name, job),
    async open(): Promise<void> {
      server.listen(0, '127.0.0.1');
      await once(server, 'listening');
      // Port 0 lets the system choose, so the address is known only after `listening`.
      writeAtomic(file, JSON.stringify({ origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, key }));
    },
    close(): void {
      server.close();
      server.closeAllConnections();
    },
  };
}
