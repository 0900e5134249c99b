/** The one address of this computer to which browsers bring sign-ins back and at which the engine reaches the services. */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { answerPlainly } from './pages';

const PATIENCE_MS = 30_000;

type Answer = (request: IncomingMessage, response: ServerResponse, url: URL) => Promise<void> | void;

export interface LoopbackOptions {
  /** A browser that comes back from a service. */
  callback: Answer;
  /** Everything else. */
  forward: Answer;
}

export function createLoopback({ callback, forward }: LoopbackOptions) {
  let server: Server | null = null;
  let listening: Promise<string> | null = null;
  let closed = false;

  async function answer(request: IncomingMessage, response: ServerResponse, host: string): Promise<void> {
    // A web page in a browser always names its origin, and may reach this port under another name.
    if (request.headers.host !== host || request.headers.origin !== undefined) return answerPlainly(response, 403, 'Local MCP clients only.');
    const url = new URL(request.url ?? '/', `http://${host}`);
    await (url.pathname === '/oauth/callback' ? callback : forward)(request, response, url);
  }

  function open(): Promise<string> {
    return new Promise((resolve, reject) => {
      const opened = createServer({ requestTimeout: PATIENCE_MS }, (request, response) => {
        const { port } = opened.address() as AddressInfo;
        answer(request, response, `127.0.0.1:${port}`).catch(() => {
          if (response.headersSent) response.destroy();
          else answerPlainly(response, 500, 'Plugin connection failed.');
        });
      });
      server = opened;
      opened.once('error', reject);
      opened.once('close', () => reject(new Error('Plugin connection manager has closed.')));
      opened.listen(0, '127.0.0.1', () => resolve(`http://127.0.0.1:${(opened.address() as AddressInfo).port}`));
    });
  }

  return {
    /** The base address; opened at the first call. */
    async listen(): Promise<string> {
      if (closed) throw new Error('Plugin connection manager has closed.');
      listening ??= open().catch((error) => {
        listening = null;
        throw error;
      });
      return listening;
    },
    close(): void {
      closed = true;
      server?.close();
      server?.closeAllConnections();
    },
  };
}
