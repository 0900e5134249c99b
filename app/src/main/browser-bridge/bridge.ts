/** The approved browser: which extensions may connect, and what the connected one is asked to do. */

import type { Answers, Command, Failure, FromApplication, FromExtension, Hello, Needs } from '../../../browser-extension/src/protocol';
import { sha256 } from '../../base/digest';
import { createStateFile } from '../vantle/state-file';
import type { Connection, Ends } from './listener';

/** A refused extension's own tries are not brought before the person; after its button was pressed, only once in a while. */
const AGAIN_MS = 20_000;
const MOST_APPROVED = 20;
/** Older extensions ask the person about less. */
const OLDEST = '1.1.0';

export interface LiveExtension {
  version: string | null;
  latest: string;
  unpacked: boolean;
  outdated: boolean;
}

export interface BridgeParts {
  /** Keeps the fingerprints of the approved extensions. */
  file: string;
  /** The version that ships with the application. */
  latest: string;
  requestApproval(): Promise<boolean>;
  onReleased(tab: number): void;
  /** The extension has met a fault of its own. */
  onClientError(failure: Failure & { version: string }): void;
  log(text: string): void;
  now?(): number;
}

interface Live {
  connection: Connection;
  hello: Hello;
}

export type Outcome<T> = { value: T } | { needs: Needs };

const isOlder = (version: string, latest: string) => version.localeCompare(latest, 'en', { numeric: true }) < 0;

const isHello = (value: Partial<Hello> | undefined): value is Hello =>
  typeof value?.secret === 'string' && value.secret.length >= 32 && value.secret.length <= 200 && typeof value.version === 'string';

export type Bridge = ReturnType<typeof createBridge>;

export function createBridge({ file, latest, requestApproval, onReleased, onClientError, log, now = Date.now }: BridgeParts) {
  const known = createStateFile<string[]>(file, {
    parse: (stored) => (Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : null),
    empty: () => [],
  });
  /** The one that connected last is used. */
  const live: Live[] = [];
  const waiting = new Map<number, { by: Connection; settle(answer: FromExtension): void }>();
  let asking: Promise<boolean> | null = null;
  let refusedAt: number | null = null;
  let calls = 0;

  /** The person is asked once, whoever else tries meanwhile. */
  async function mayJoin({ secret, pressed }: Hello): Promise<boolean> {
    const print = sha256(secret);
    if (known.read().includes(print)) return true;
    if (asking || (refusedAt !== null && (!pressed || now() - refusedAt < AGAIN_MS))) return false;
    asking = requestApproval();
    const approved = await asking.finally(() => {
      asking = null;
    });
    if (!approved) {
      refusedAt = now();
      return false;
    }
    known.read().push(print);
    known.read().splice(0, known.read().length - MOST_APPROVED);
    known.save();
    return true;
  }

  function connected(connection: Connection): Ends {
    const say = (message: FromApplication) => connection.send(message);
    let greeted = false;
    let version = '';
    let open = true;

    async function greet(hello: Hello): Promise<void> {
      const joins = await mayJoin(hello).catch(() => false);
      if (!open) return;
      if (joins) {
        live.push({ connection, hello });
        say({ welcome: true });
        log(`Browser connected (extension ${hello.version.slice(0, 20)})`);
      } else {
        say({ refused: true });
        connection.close();
      }
    }

    return {
      hear(message) {
        const said = message as FromExtension;
        if (!greeted) {
          greeted = true;
          const hello = (said as { hello?: Partial<Hello> } | null)?.hello;
          if (!isHello(hello)) return connection.close();
          version = hello.version;
          void greet(hello);
        } else if (!live.some((one) => one.connection === connection)) return;
        else if ('released' in said) onReleased(said.released);
        else if ('failure' in said) onClientError({ ...said.failure, version });
        else if ('id' in said) {
          const call = waiting.get(said.id);
          if (call?.by === connection) call.settle(said);
        }
      },
      closed() {
        open = false;
        const index = live.findIndex((one) => one.connection === connection);
        if (index >= 0) live.splice(index, 1);
        for (const [id, { by, settle }] of waiting) if (by === connection) settle({ id, error: 'The browser was closed or disconnected.' });
      },
    };
  }

  function ask<C extends Command>(command: C, signal?: AbortSignal): Promise<Outcome<Answers[C['do']]>> {
    const by = live.at(-1)?.connection;
    if (!by) return Promise.reject(new Error('No browser is connected.'));
    const id = ++calls;
    return new Promise((resolve, reject) => {
      const stop = () => reject(signal!.reason);
      signal?.throwIfAborted();
      signal?.addEventListener('abort', stop, { once: true });
      waiting.set(id, {
        by,
        settle(answer) {
          waiting.delete(id);
          signal?.removeEventListener('abort', stop);
          const { value, needs, error } = answer as { value?: unknown; needs?: Needs; error?: string };
          if (error !== undefined) reject(new Error(String(error).slice(0, 2500)));
          else resolve(needs ? { needs } : { value: value as Answers[C['do']] });
        },
      });
      by.send({ id, command } satisfies FromApplication);
    });
  }

  return {
    connected: (connection: Connection) => connected(connection),
    isConnected: () => live.length > 0,
    /** Browsers go on with the extension that they started with. */
    isTooOld: () => isOlder(live.at(-1)?.hello.version ?? OLDEST, OLDEST),
    isApproved: () => known.read().length > 0,
    liveExtension(): LiveExtension | null {
      const hello = live.at(-1)?.hello;
      return hello ? { version: hello.version, latest, unpacked: hello.unpacked, outdated: isOlder(hello.version, latest) } : null;
    },
    /** Cuts the browser off at once; it has to be approved anew, which its button asks for. */
    forget(): void {
      known.read().length = 0;
      known.save();
      refusedAt = now() - AGAIN_MS;
      for (const { connection } of [...live]) {
        connection.send({ refused: true } satisfies FromApplication);
        connection.close();
      }
      live.length = 0;
    },
    ask,
  };
}
