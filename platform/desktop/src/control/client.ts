// For tests: a hand on the menus, dialogs, notifications and system events of a running application.
// It must have been started with AV_CONTROL=1.
import { connect } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { type Control, SOCKET_NAME } from './requests';

export type { Control, DialogAnswer, DialogEntry, MenuEntry, NotificationEntry, TrayEntry, WindowEntry } from './requests';

const RETRY_MS = 50;

async function open(path: string, deadline: number): Promise<ReturnType<typeof connect>> {
  for (;;) {
    const socket = connect(path);
    const error = await new Promise<Error | null>((resolve) => socket.once('connect', () => resolve(null)).once('error', resolve));
    if (!error) return socket;
    if (Date.now() > deadline) throw new Error(`No application answers at ${path}. Was it started with AV_CONTROL=1? (${error.message})`);
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
  }
}

/** Waits for an application that is still starting. */
export async function connectControl(userDataFolder: string, { timeout = 15_000 }: { timeout?: number } = {}): Promise<Control> {
  const socket = await open(join(userDataFolder, SOCKET_NAME), Date.now() + timeout);
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let nextId = 0;
  let ended = false;

  createInterface({ input: socket }).on('line', (line) => {
    const { id, value, error } = JSON.parse(line) as { id: number; value?: unknown; error?: string };
    const request = waiting.get(id);
    waiting.delete(id);
    if (error === undefined) request?.resolve(value);
    else request?.reject(new Error(error));
  });
  // The close event that follows tells everyone who waits.
  socket.on('error', () => undefined);
  socket.on('close', () => {
    ended = true;
    for (const { reject } of waiting.values()) reject(new Error('The application ended.'));
    waiting.clear();
  });

  const ask = (name: string, args: unknown[]) =>
    new Promise((resolve, reject) => {
      if (ended) return reject(new Error('The application ended.'));
      const id = ++nextId;
      waiting.set(id, { resolve, reject });
      socket.write(`${JSON.stringify({ id, name, args })}\n`);
    });

  return new Proxy({} as Control, {
    get(_target, name) {
      // Being awaited must not look like a request.
      if (typeof name !== 'string' || name === 'then') return undefined;
      return name === 'close' ? () => socket.end() : (...args: unknown[]) => ask(name, args);
    },
  });
}
