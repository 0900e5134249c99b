// What the DevTools protocol can't do to a window: take it off the screen, bring it to the front, fix its title.
import { promisify } from 'node:util';
import x11, { type Client } from 'x11';

export interface NativeWindow {
  show(): void;
  activate(): void;
  /** Expects a window that is already minimised. */
  hide(): void;
  /** Stays, whatever title the page gives itself. */
  setTitle(title: string): void;
  setMinimumSize(width: number, height: number): void;
  demandAttention(on: boolean): void;
}

const REPLACE = 0;
const CARDINALS = 32;
const P_MIN_SIZE = 1 << 4;
const ATOMS = [
  'UTF8_STRING',
  'WM_CLASS',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_DEMANDS_ATTENTION',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
] as const;

interface Desktop {
  client: Client;
  root: number;
  atoms: Record<(typeof ATOMS)[number], number>;
}

let desktop: Promise<Desktop> | undefined;

function connect(display: string | undefined): Promise<Desktop> {
  return new Promise((resolve, reject) => {
    x11.createClient({ display }, (error, opened) => {
      if (error) return reject(error);
      const { client, screen } = opened;
      // A window may go while a request for it is under way.
      client.on('error', () => undefined);
      const intern = promisify(client.InternAtom.bind(client)) as (onlyIfExists: boolean, name: string) => Promise<number>;
      Promise.all(ATOMS.map(async (name) => [name, await intern(false, name)])).then(
        (pairs) => resolve({ client, root: screen[0].root, atoms: Object.fromEntries(pairs) }),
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
  const { client, root, atoms } = await desktop;
  const window = await find(await desktop, mark);
  if (window === undefined) return undefined;

  const property = promisify(client.GetProperty.bind(client)) as (...args: number[]) => Promise<{ data: Buffer }>;
  const isManaged = (await property(0, root, atoms._NET_SUPPORTING_WM_CHECK, 0, 0, 1)).data.length > 0;
  const managed = x11.eventMask.SubstructureRedirect | x11.eventMask.SubstructureNotify;
  let title: string | undefined;
  let minimum: [number, number] | undefined;

  function writeTitle() {
    if (title !== undefined) client.ChangeProperty(REPLACE, window!, atoms._NET_WM_NAME, atoms.UTF8_STRING, 8, Buffer.from(title));
  }
  function writeMinimum() {
    client.GetProperty(0, window!, atoms.WM_NORMAL_HINTS, 0, 0, 18, (error, hints) => {
      if (error || !minimum || hints.data.length < 28) return;
      const data = Buffer.from(hints.data);
      if (data.readUInt32LE(20) === minimum[0] && data.readUInt32LE(24) === minimum[1]) return;
      data.writeUInt32LE(data.readUInt32LE(0) | P_MIN_SIZE, 0);
      data.writeUInt32LE(minimum[0], 20);
      data.writeUInt32LE(minimum[1], 24);
      client.ChangeProperty(REPLACE, window!, atoms.WM_NORMAL_HINTS, atoms.WM_SIZE_HINTS, CARDINALS, data);
    });
  }

  client.ChangeWindowAttributes(window, { eventMask: x11.eventMask.PropertyChange });
  client.on('event', (event: { name: string; wid: number; atom: number }) => {
    if (event.name !== 'PropertyNotify' || event.wid !== window) return;
    if (event.atom === atoms.WM_NORMAL_HINTS) writeMinimum();
    if (event.atom !== atoms._NET_WM_NAME) return;
    client.GetProperty(0, window, atoms._NET_WM_NAME, 0, 0, 1024, (error, name) => {
      if (!error && name.data.toString() !== title) writeTitle();
    });
  });

  const changeState = (on: boolean, first: number, second = 0) =>
    client.SendClientMessage(root, window, atoms._NET_WM_STATE, CARDINALS, [on ? 1 : 0, first, second, 1], managed);
  const skip = (on: boolean) => changeState(on, atoms._NET_WM_STATE_SKIP_TASKBAR, atoms._NET_WM_STATE_SKIP_PAGER);

  return {
    // A window manager keeps the minimised window, without its entry in the taskbar. Without one it is unmapped.
    show: () => (isManaged ? skip(false) : client.MapWindow(window)),
    hide: () => (isManaged ? skip(true) : client.UnmapWindow(window)),
    activate() {
      client.RaiseWindow(window);
      client.SendClientMessage(root, window, atoms._NET_ACTIVE_WINDOW, CARDINALS, [2, 0, 0], managed);
    },
    setTitle(next) {
      title = next;
      writeTitle();
    },
    setMinimumSize(width, height) {
      minimum = [width, height];
      writeMinimum();
    },
    demandAttention: (on) => changeState(on, atoms._NET_WM_STATE_DEMANDS_ATTENTION),
  };
}
