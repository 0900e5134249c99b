// The DevTools protocol over a pair of pipes: requests, answers, and events by session.
import type { Readable, Writable } from 'node:stream';

// biome-ignore lint/suspicious/noExplicitAny: the protocol's messages are described by its own documents; each caller reads the fields it knows.
export type Params = Record<string, any>;
export type Listener = (params: Params) => void;

export interface Session {
  readonly id: string | undefined;
  /** Rejects when the other side refuses, or when the target or the browser is gone. */
  send(method: string, params?: Params): Promise<Params>;
  /** For requests whose failure only says that the target is gone. */
  post(method: string, params?: Params): void;
  on(event: string, listener: Listener): () => void;
  onAny(listener: (event: string, params: Params) => void): void;
  /** The session of a frame, worker or page that this one was told of. */
  child(sessionId: string): Session;
  readonly closed: boolean;
  onClosed(listener: () => void): void;
}

interface Waiting {
  method: string;
  sessionId: string | undefined;
  resolve(result: Params): void;
  reject(error: Error): void;
}

class ProtocolError extends Error {
  constructor(
    readonly method: string,
    message: string,
    readonly gone = false,
  ) {
    super(`${method}: ${message}`);
  }
}

/** Splits the stream at zero bytes without copying a message more than once, however many pieces it comes in. */
function createMessageReader(onMessage: (message: Buffer) => void): (chunk: Buffer) => void {
  let pieces: Buffer[] = [];
  return (chunk) => {
    let rest = chunk;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      const last = rest.subarray(0, end);
      rest = rest.subarray(end + 1);
      const message = pieces.length ? Buffer.concat([...pieces, last]) : last;
      pieces = [];
      onMessage(message);
    }
    if (rest.length) pieces.push(rest);
  };
}

export function createConnection(output: Writable, input: Readable): { root: Session; end(): void } {
  const waiting = new Map<number, Waiting>();
  const sessions = new Map<string | undefined, ReturnType<typeof createSession>>();
  let nextId = 0;
  let ended = false;

  function createSession(id: string | undefined) {
    const listeners = new Map<string, Set<Listener>>();
    const closers = new Set<() => void>();
    const listeningToAll: ((event: string, params: Params) => void)[] = [];
    let closed = ended;
    const session: Session = {
      id,
      get closed() {
        return closed;
      },
      send(method, params = {}) {
        if (closed) return Promise.reject(new ProtocolError(method, 'the page or its browser is gone', true));
        const messageId = ++nextId;
        return new Promise((resolve, reject) => {
          waiting.set(messageId, { method, sessionId: id, resolve, reject });
          output.write(`${JSON.stringify({ id: messageId, method, params, sessionId: id })}\0`);
        });
      },
      post(method, params) {
        session.send(method, params).catch((error: ProtocolError) => {
          if (!error.gone && process.env.AV_DESKTOP_DEBUG) console.error(`[desktop] ${error.message}`);
        });
      },
      on(event, listener) {
        const set = listeners.get(event) ?? new Set();
        listeners.set(event, set.add(listener));
        return () => set.delete(listener);
      },
      onAny(listener) {
        listeningToAll.push(listener);
      },
      child(sessionId) {
        const known = sessions.get(sessionId);
        if (!known) throw new ProtocolError('Target.attachedToTarget', 'the page is gone', true);
        return known.session;
      },
      onClosed(listener) {
        if (closed) queueMicrotask(listener);
        else closers.add(listener);
      },
    };
    return {
      session,
      dispatch(event: string, params: Params) {
        for (const listener of [...(listeners.get(event) ?? [])]) listener(params);
        for (const listener of listeningToAll) listener(event, params);
      },
      close() {
        if (closed) return;
        closed = true;
        for (const [messageId, request] of waiting) {
          if (request.sessionId !== id) continue;
          waiting.delete(messageId);
          request.reject(new ProtocolError(request.method, 'the page or its browser is gone', true));
        }
        for (const listener of closers) listener();
      },
    };
  }

  const root = createSession(undefined);
  sessions.set(undefined, root);

  const receive = createMessageReader((bytes) => {
    const message = JSON.parse(bytes.toString('utf8'));
    if (message.id) {
      const request = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) request?.reject(new ProtocolError(request.method, message.error.message, message.error.code === -32001));
      else request?.resolve(message.result);
      return;
    }
    // The session must exist before anyone hears of it: its first events follow at once.
    if (message.method === 'Target.attachedToTarget') sessions.set(message.params.sessionId, createSession(message.params.sessionId));
    sessions.get(message.sessionId)?.dispatch(message.method, message.params);
    if (message.method === 'Target.detachedFromTarget') {
      sessions.get(message.params.sessionId)?.close();
      sessions.delete(message.params.sessionId);
    }
  });
  input.on('data', receive);
  // A broken pipe means a browser that is ending; its exit closes the sessions.
  for (const stream of [input, output]) stream.on('error', () => undefined);

  return {
    root: root.session,
    end() {
      ended = true;
      for (const session of [...sessions.values()].reverse()) session.close();
      sessions.clear();
    },
  };
}
