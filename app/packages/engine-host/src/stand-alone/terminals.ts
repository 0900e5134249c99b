/** Terminals that the engine runs. */
import { isAbsolute } from 'node:path';
import { WebSocket } from 'ws';
import { EngineHostError } from '../errors';
import { addressOf, type Call, inFolder, runningEngine } from './engine-calls';
import type { HostState } from './options';

export function createTerminals(state: HostState, call: Call, env: NodeJS.ProcessEnv) {
  // The folder that each terminal was created in, kept in memory only. Later requests about a
  // terminal pass it along; for an id that wasn't created here the look-up gives undefined.
  const folders = new Map<string, string>();
  // Encoding keeps an id with a slash in it within one path segment.
  const pathOf = (terminal: string, rest = '') => `/api/pty/${encodeURIComponent(terminal)}${rest}`;
  const queryOf = (terminal: string) => inFolder(folders.get(terminal));

  const resize = (terminal: string, cols: number, rows: number) => call<void>('PUT', pathOf(terminal), { size: { cols, rows } }, queryOf(terminal));

  // Fetches the ticket that `connect` puts into the socket's address. A 404 becomes `not_found`,
  // any other failing status `engine_error`.
  async function ticketFor(terminal: string): Promise<string> {
    const { url, headers } = runningEngine(state);
    const response = await fetch(addressOf(url, pathOf(terminal, '/connect-token'), queryOf(terminal)), {
      method: 'POST',
      headers: { ...headers, 'x-vantle-ticket': '1' },
    });
    if (!response.ok) throw new EngineHostError(response.status === 404 ? 'not_found' : 'engine_error', `Terminal connection failed (${response.status}).`);
    const answer = (await response.json()) as { ticket: string; data?: { ticket: string } };
    // The ticket may stand at the top of the answer or under `data`.
    return (answer.data ?? answer).ticket;
  }

  return {
    resize,
    async create(directory: string, { cols, rows, command }: { cols?: number; rows?: number; command?: string } = {}) {
      if (!isAbsolute(directory)) throw new EngineHostError('invalid_argument', 'directory must be an absolute path');
      // An empty SHELL falls through to /bin/bash because of `||`; an empty `command` is passed
      // on, because `??` replaces only null and undefined.
      const shell = command ?? (process.platform === 'win32' ? 'powershell.exe' : env.SHELL || '/bin/bash');
      const { id } = await call<{ id: string }>('POST', '/api/pty', { command: shell, cwd: directory }, inFolder(directory));
      // Must come before the resize, which looks the folder up here.
      folders.set(id, directory);
      // A terminal of another size still works.
      if (cols && rows) await resize(id, cols, rows).catch(() => {});
      return { id };
    },
    async list(directory?: string) {
      // Without a directory, each distinct folder is asked once, so terminals that share one
      // aren't listed twice. With no terminals created here, no request goes out.
      const places = directory ? [directory] : [...new Set(folders.values())];
      // A folder whose request fails adds nothing, and the others are still listed.
      const found = await Promise.all(
        places.map((place) => call<{ id: string; title?: string; status?: string }[]>('GET', '/api/pty', undefined, inFolder(place)).catch(() => [])),
      );
      return found.flat().map(({ id, title = '', status = null }) => ({ id, title, status }));
    },
    async remove(terminal: string) {
      // If this call fails, the folder stays known and a second attempt can still send it.
      await call('DELETE', pathOf(terminal), undefined, queryOf(terminal));
      folders.delete(terminal);
    },
    async connect(terminal: string) {
      const ticket = await ticketFor(terminal);
      const { url } = runningEngine(state);
      // Only the leading "http" is replaced, so https turns into wss.
      const address = addressOf(url.replace(/^http/, 'ws'), pathOf(terminal, '/connect'), { ...queryOf(terminal), ticket });
      const socket = new WebSocket(address, { perMessageDeflate: false });
      const readers = new Set<(text: string) => void>();
      const waiting = new Set<(exit: { code: number }) => void>();
      const decoder = new TextDecoder();
      // The engine repeats recent output at once, before anybody can listen.
      let early = '';

      socket.on('message', (message: Buffer, binary) => {
        if (message[0] === 0) return;
        // A character can be split between two binary messages. If one ends with E2 82 and the
        // next begins with AC, the decoder holds the first two bytes back and then gives a whole
        // "€".
        const text = binary ? decoder.decode(message, { stream: true }) : message.toString('utf8');
        // Also gathers again once the last reader has left, for the next one to come.
        if (readers.size === 0) early += text;
        for (const reader of readers) reader(text);
      });
      socket.on('close', (code) => {
        for (const listener of waiting) listener({ code });
      });
      // The message handler is already in place here, so output that arrives right after opening
      // isn't lost.
      await new Promise<void>((resolve, reject) => {
        socket.once('open', resolve);
        // Stays registered after opening: an error event without a listener would be thrown. By
        // then the promise is settled and the rejection has no effect.
        socket.on('error', () => reject(new EngineHostError('engine_error', 'Terminal connection failed.')));
      });

      return {
        onData(reader: (text: string) => void) {
          readers.add(reader);
          // The first reader gets all the gathered text in one call; clearing it afterwards keeps
          // the next reader from getting it again.
          if (early) reader(early);
          early = '';
          return () => void readers.delete(reader);
        },
        onExit(listener: (exit: { code: number }) => void) {
          waiting.add(listener);
          return () => void waiting.delete(listener);
        },
        write: (text: string) => socket.send(text),
        close: () => socket.close(),
      };
    },
  };
}
