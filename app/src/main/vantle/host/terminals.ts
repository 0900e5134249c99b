/** Terminals: the engine runs them, the host passes their text on. */
import { HOST_ERRORS } from '@agent-vantle/contract';
import type { WirePty } from '@agent-vantle/contract/wire';
import { WebSocket } from 'ws';
import { type Calls, loc } from './engine/calls';
import { checkDir, checkId, EngineHostError } from './errors';
import type { PtyConnection, TerminalOperations } from './options';
import type { HostState } from './state';

/**
 * Counted in UTF-16 code units, because `write` cuts with `slice`; what lies beyond it in a single
 * call is dropped, not sent later.
 */
const LONGEST_INPUT = 65_536;

/** A usable number of columns or rows; none given, or 0, means the usual one. */
const held = (value: number | undefined, usual: number, most: number) => Math.min(most, Math.max(2, Math.round(Number(value)) || usual));

/**
 * Settles once, on whichever event comes first. Because `unexpected-response` has a listener, ws
 * leaves the refused request to the caller, so `fail` must terminate the socket itself.
 */
function opened(socket: WebSocket): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = () => {
      socket.terminate();
      reject(new EngineHostError('engine_error', 'The terminal could not connect.'));
    };
    socket.once('open', resolve);
    socket.once('error', fail);
    socket.once('unexpected-response', fail);
  });
}

export function createTerminals(state: HostState, { call, data }: Calls): TerminalOperations {
  // The checked folder of each terminal created here. Later calls repeat it in their query; for an
  // id that is absent, `loc` receives undefined.
  const folders = new Map<string, string>();
  const path = (id: string) => `/api/pty/${encodeURIComponent(checkId(id, 'terminal'))}`;

  const resize: TerminalOperations['resize'] = async (id, { cols, rows }) => {
    // A missing or zero `cols` becomes 80, 1 becomes 2, 30.4 becomes 30 and 5000 becomes 1000.
    await call('PUT', path(id), { query: loc(folders.get(id)), body: { size: { cols: held(cols, 80, 1000), rows: held(rows, 24, 500) } } });
  };

  return {
    resize,
    // These defaults cover only a size left out: no `cols` gives 100, while an explicit 0 passes
    // through to `held` and gives 80.
    async create({ directory, cols = 100, rows = 30 }) {
      const cwd = checkDir(directory);
      const made = await data<WirePty>('POST', '/api/pty', { query: loc(cwd), body: { cwd, title: 'Terminal' } });
      if (!made?.id) throw new EngineHostError('engine_error', 'The terminal could not start.');
      // Must come before the resize, which looks the folder up for its own query.
      folders.set(made.id, cwd);
      // A terminal of another size still works.
      await resize(made.id, { cols, rows }).catch(() => {});
      return { id: made.id, pid: made.pid ?? null };
    },
    async connect(id): Promise<PtyConnection> {
      const target = path(id);
      const { engine } = state;
      if (!engine) throw new EngineHostError('not_started', HOST_ERRORS.starting);
      // Only the leading `http` is replaced, so `https:` turns into `wss:`.
      const url = new URL(`${engine.url.replace(/^http/, 'ws')}${target}/connect`);
      for (const [name, value] of Object.entries(loc(folders.get(id)))) url.searchParams.set(name, value);

      const output = new Set<(text: string) => void>();
      const ends = new Set<(exit: { code: number }) => void>();
      const decoder = new TextDecoder();
      // The engine replays recent output at once, before the caller can listen.
      let early = '';
      // Kept so that a listener added after the close still learns of it.
      let exit: { code: number } | null = null;

      // The engine asks after each piece whether it has arrived, and sends more once it has.
      let undrawn = 0;
      let asked: Buffer | null = null;
      // Answers the latest ping only when no text is left undrawn. A ping that arrives with two
      // pieces undrawn waits in `asked`, and the second `drawn` call sends its pong.
      const answer = () => {
        if (undrawn || !asked || socket.readyState !== WebSocket.OPEN) return;
        socket.pong(asked);
        asked = null;
      };

      // With `autoPong` on, ws would answer pings by itself and the engine would send more before
      // the earlier text was drawn.
      const socket = new WebSocket(url, { headers: engine.headers, perMessageDeflate: false, autoPong: false });
      socket.on('ping', (mark) => {
        asked = mark;
        answer();
      });
      socket.on('message', (message: Buffer, binary) => {
        // Skipped before the count: no listener gets it, so no `drawn` call would ever make up for
        // it.
        if (binary && message[0] === 0) return;
        // One decoder serves the whole connection, so a character whose bytes are split over two
        // messages is held back until its rest arrives.
        const text = binary ? decoder.decode(message, { stream: true }) : message.toString('utf8');
        undrawn += 1;
        if (!output.size) early += text;
        for (const listener of output) listener(text);
      });
      socket.on('close', (code) => {
        exit = { code: code === 1000 ? 0 : code };
        for (const listener of ends) listener(exit);
      });
      const ready = opened(socket);
      // After the opening a fault shows as the close that follows it.
      socket.on('error', () => {});
      // The listeners above are attached before this wait; text that arrives right behind the
      // opening would otherwise be lost.
      await ready;

      return {
        onData(listener) {
          output.add(listener);
          // Only the first listener receives the stored text, since it is emptied right after. If
          // all listeners leave, new text gathers again for the next one.
          if (early) listener(early);
          early = '';
          return () => output.delete(listener);
        },
        onExit(listener) {
          ends.add(listener);
          if (exit) listener(exit);
          return () => ends.delete(listener);
        },
        write(text) {
          if (socket.readyState === WebSocket.OPEN) socket.send(text.slice(0, LONGEST_INPUT));
        },
        drawn() {
          // Stops at zero, because a negative count is truthy and would hold back the pong.
          undrawn = Math.max(0, undrawn - 1);
          answer();
        },
        close: () => socket.close(),
      };
    },
    async remove(id) {
      await call('DELETE', path(id), { query: loc(folders.get(id)) });
      // Reached only when the engine accepted the removal; after a failure the folder stays known
      // for another try.
      folders.delete(id);
    },
    async list() {
      const rows = await data<WirePty[]>('GET', '/api/pty');
      return (Array.isArray(rows) ? rows : []).map(({ id, status, cwd }) => ({ id, status, cwd }));
    },
  };
}
