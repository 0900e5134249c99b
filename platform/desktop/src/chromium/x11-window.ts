// What the DevTools protocol can't do to a window: take it off the screen, bring it to the front, fix its title.
import { promisify } from 'node:util';
import type { Client } from 'x11';

export interface NativeWindow {
  readonly id: number;
  /** A dialog stays in front of the window that it belongs to. */
  setOwner(owner: NativeWindow): void;
  show(): void;
  activate(): void;
  /** Expects a window that is already minimised. */
  hide(): void;
  /** Stays, whatever title the page gives itself. */
  setTitle(title: string): void;
  setIcon(icon: { width: number; height: number; bgra: Buffer }): void;
  setMinimumSize(width: number, height: number): void;
  demandAttention(on: boolean): void;
}

const REPLACE = 0;
/** More than the largest icon has. */
const MOST_WORDS = 1024 * 1024;
const P_MIN_SIZE = 1 << 4;
const ATOMS = [
  'CARDINAL',
  'UTF8_STRING',
  'WM_CLASS',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  'WM_TRANSIENT_FOR',
  'WINDOW',
  '_NET_ACTIVE_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_ICON',
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_DEMANDS_ATTENTION',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
] as const;

interface Desktop {
  client: Client;
  eventMask: Record<string, number>;
  root: number;
  atoms: Record<(typeof ATOMS)[number], number>;
}

let desktop: Promise<Desktop> | undefined;

async function connect(display: string | undefined): Promise<Desktop> {
  // Loaded beside the page, not before it.
  const { default: x11 } = await import('x11');
  return new Promise((resolve, reject) => {
    x11.createClient({ display }, (error, opened) => {
      if (error) return reject(error);
      const { client, screen } = opened;
      // A window may go while a request for it is under way.
      client.on('error', () => undefined);
      const intern = promisify(client.InternAtom.bind(client)) as (onlyIfExists: boolean, name: string) => Promise<number>;
      Promise.all(ATOMS.map(async (name) => [name, await intern(false, name)])).then(
        (pairs) => resolve({ client, eventMask: x11.eventMask, root: screen[0].root, atoms: Object.fromEntries(pairs) }),
        reject,
      );
    });
  });
}

/** Window managers put each window into a frame of their own, so the search goes a few levels down. */
async function find({ client, root, atoms }: Desktop, mark: string): Promise<number | undefined> {
  const children = promisify(client.QueryTree.bind(client)) as (window: number) => Promise<{ children: number[] }>;
  const property = promisify(client.GetProperty.bind(client)) as (...args: number[]) => Promise<{ data: Buffer }>;
  let level = [root];
  for (let depth = 0; depth < 4 && level.length; depth++) {
    const trees = await Promise.all(level.map((window) => children(window).catch(() => ({ children: [] }))));
    level = trees.flatMap((tree) => tree.children);
    const names = await Promise.all(level.map((window) => property(0, window, atoms.WM_CLASS, 0, 0, 1024).catch(() => undefined)));
    const index = names.findIndex((name) => name?.data.includes(mark));
    if (index >= 0) return level[index];
  }
  return undefined;
}

/** `mark` is a part of the address that the window was opened with; Chromium keeps it in the window's class. */
export async function findNativeWindow(mark: string, display: string | undefined): Promise<NativeWindow | undefined> {
  desktop ??= connect(display);
  const { client, eventMask, root, atoms } = await desktop;
  const window = await find(await desktop, mark);
  if (window === undefined) return undefined;

  const property = promisify(client.GetProperty.bind(client)) as (...args: number[]) => Promise<{ data: Buffer }>;
  const isManaged = (await property(0, root, atoms._NET_SUPPORTING_WM_CHECK, 0, 0, 1)).data.length > 0;
  const managed = eventMask.SubstructureRedirect | eventMask.SubstructureNotify;
  const kept = new Map<number, { type: number; format: number; value(current: Buffer): Buffer | undefined }>();

  /** Chromium writes its own idea of these properties again whenever the page changes. */
  function restore(name: number): void {
    const wanted = kept.get(name);
    if (!wanted) return;
    client.GetProperty(0, window!, name, 0, 0, MOST_WORDS, (error, current) => {
      const value = error ? undefined : wanted.value(current.data);
      if (value && !value.equals(current.data)) client.ChangeProperty(REPLACE, window!, name, wanted.type, wanted.format, value);
    });
  }
  function keep(name: number, type: number, format: number, value: (current: Buffer) => Buffer | undefined): void {
    kept.set(name, { type, format, value });
    restore(name);
  }

  client.ChangeWindowAttributes(window, { eventMask: eventMask.PropertyChange });
  client.on('event', (event: { name: string; wid: number; atom: number }) => {
    if (event.name === 'PropertyNotify' && event.wid === window) restore(event.atom);
  });

  const changeState = (on: boolean, first: number, second = 0) =>
    client.SendClientMessage(root, window, atoms._NET_WM_STATE, 32, [on ? 1 : 0, first, second, 1], managed);
  const skip = (on: boolean) => changeState(on, atoms._NET_WM_STATE_SKIP_TASKBAR, atoms._NET_WM_STATE_SKIP_PAGER);

  return {
    id: window,
    setOwner(owner) {
      const id = Buffer.alloc(4);
      id.writeUInt32LE(owner.id);
      keep(atoms.WM_TRANSIENT_FOR, atoms.WINDOW, 32, () => id);
    },
    // A window manager keeps the minimised window, without its entry in the taskbar. Without one it is unmapped.
    show: () => (isManaged ? skip(false) : client.MapWindow(window)),
    hide: () => (isManaged ? skip(true) : client.UnmapWindow(window)),
    activate() {
      client.RaiseWindow(window);
      client.SendClientMessage(root, window, atoms._NET_ACTIVE_WINDOW, 32, [2, 0, 0], managed);
    },
    setTitle(title) {
      const text = Buffer.from(title);
      keep(atoms._NET_WM_NAME, atoms.UTF8_STRING, 8, () => text);
    },
    setIcon({ width, height, bgra }) {
      const size = Buffer.alloc(8);
      size.writeUInt32LE(width, 0);
      size.writeUInt32LE(height, 4);
      const icon = Buffer.concat([size, bgra]);
      keep(atoms._NET_WM_ICON, atoms.CARDINAL, 32, () => icon);
    },
    setMinimumSize(width, height) {
      keep(atoms.WM_NORMAL_HINTS, atoms.WM_SIZE_HINTS, 32, (hints) => {
        if (hints.length < 28) return undefined;
        const changed = Buffer.from(hints);
        changed.writeUInt32LE(hints.readUInt32LE(0) | P_MIN_SIZE, 0);
        changed.writeUInt32LE(width, 20);
        changed.writeUInt32LE(height, 24);
        return changed;
      });
    },
    demandAttention: (on) => changeState(on, atoms._NET_WM_STATE_DEMANDS_ATTENTION),
  };
}
