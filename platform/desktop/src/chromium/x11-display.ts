// The X11 display that the windows stand on, and the way to a Chromium window on it.
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Client, Property } from 'x11';

/** Chromium sets a window's class just after making it. */
const CLASS_LOOKS = 50;
const CLASS_BYTES = 1024;
const ATOMS = [
  'ATOM',
  'CARDINAL',
  'CLIPBOARD',
  'UTF8_STRING',
  'WM_CLASS',
  'WM_HINTS',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  'WM_TRANSIENT_FOR',
  'WINDOW',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_ICON',
  '_NET_WM_NAME',
  '_NET_WM_PID',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_DEMANDS_ATTENTION',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_STATE_STICKY',
  '_NET_WM_USER_TIME',
  '_NET_WORKAREA',
] as const;
export type AtomName = (typeof ATOMS)[number];

export interface Display {
  client: Client;
  eventMask: Record<string, number>;
  root: number;
  atoms: Record<AtomName, number>;
  property(window: number, name: AtomName, words?: number): Promise<Property>;
  /** Whether a window manager takes care of the windows. */
  isManaged(): Promise<boolean>;
  /** Hears events of the whole screen, until the returned function is called: nothing wakes this process otherwise. */
  listen(masks: RootMask[], listener: (event: XEvent) => void): () => void;
}

type RootMask = 'SubstructureNotify' | 'StructureNotify' | 'PropertyChange';
interface XEvent {
  name: string;
  wid: number;
  atom: number;
  overrideRedirect: number;
}

let opened: Promise<Display> | undefined;

async function connect(address: string | undefined): Promise<Display> {
  // Loaded beside the page, not before it.
  const { default: x11 } = await import('x11');
  return new Promise((resolve, reject) => {
    x11.createClient({ display: address }, (error, server) => {
      if (error) return reject(error);
      const { client, screen } = server;
      const [{ root }] = screen;
      // A window may go while a request for it is under way.
      client.on('error', () => undefined);
      const wanted = new Set<RootMask[]>();
      const select = () => {
        const eventMask = [...wanted].flat().reduce((mask, name) => mask | x11.eventMask[name], 0);
        client.ChangeWindowAttributes(root, { eventMask });
      };
      const listen: Display['listen'] = (masks, listener) => {
        wanted.add(masks);
        client.on('event', listener);
        select();
        return () => {
          if (!wanted.delete(masks)) return;
          client.off('event', listener);
          select();
        };
      };
      const intern = promisify(client.InternAtom.bind(client)) as (onlyIfExists: boolean, name: string) => Promise<number>;
      const read = promisify(client.GetProperty.bind(client)) as (...args: number[]) => Promise<Property>;
      Promise.all(ATOMS.map(async (name) => [name, await intern(false, name)])).then((pairs) => {
        const atoms = Object.fromEntries(pairs) as Display['atoms'];
        const property: Display['property'] = (window, name, words = CLASS_BYTES) => read(0, window, atoms[name], 0, 0, words);
        const isManaged = async () => (await property(root, '_NET_SUPPORTING_WM_CHECK', 1)).data.length > 0;
        resolve({ client, eventMask: x11.eventMask, root, atoms, property, isManaged, listen });
      }, reject);
    });
  });
}

export function openDisplay(address: string | undefined): Promise<Display> {
  opened ??= connect(address);
  return opened;
}

/** Undefined as long as the window has no class. */
const hasClass = async ({ property }: Display, window: number, mark: string) =>
  property(window, 'WM_CLASS').then(
    ({ data }) => (data.length ? new RegExp(`${mark}(?!\\d)`).test(data.toString('latin1')) : undefined),
    () => false,
  );

/** Window managers put each window into a frame of their own, so the search goes a few levels down. */
export async function findWindow(display: Display, mark: string): Promise<number | undefined> {
  const { client, root } = display;
  const children = promisify(client.QueryTree.bind(client)) as (window: number) => Promise<{ children: number[] }>;
  let level = [root];
  for (let depth = 0; depth < 4 && level.length; depth++) {
    const trees = await Promise.all(level.map((window) => children(window).catch(() => ({ children: [] }))));
    level = trees.flatMap((tree) => tree.children);
    const marked = await Promise.all(level.map((window) => hasClass(display, window, mark)));
    const index = marked.indexOf(true);
    if (index >= 0) return level[index];
  }
  return undefined;
}

/** Calls back as soon as Chromium makes the window: some time before anyone sees it. */
export function awaitWindow(display: Display, mark: string, found: (window: number) => void): () => void {
  const stop = display.listen(['SubstructureNotify'], async ({ name, wid }) => {
    if (name !== 'CreateNotify') return;
    for (let count = 0; count < CLASS_LOOKS; count++) {
      const marked = await hasClass(display, wid, mark);
      if (marked) {
        stop();
        found(wid);
      }
      if (marked !== undefined) return;
      await sleep(1);
    }
  });
  return stop;
}
