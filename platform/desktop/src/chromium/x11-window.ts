// What the DevTools protocol can't do to a window: take it off the screen, bring it to the front, fix its title, put it
// into another window.
import { setTimeout as sleep } from 'node:timers/promises';
import { awaitWindow, type Display, findWindow, openDisplay } from './x11-display';

export interface Place {
  x: number;
  y: number;
  width: number;
  height: number;
}

type State = 'above' | 'attention' | 'everywhere' | 'offTaskbar';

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
  /** Zero sets no limit. */
  setSizeLimits(smallest: Size, largest: Size): void;
  /** Without it nothing but the page stands on the screen. */
  setFrame(on: boolean): void;
  setState(state: State, on: boolean): void;
  /** A window that isn't still takes clicks, but never the keyboard. */
  setFocusable(on: boolean): void;
  /** Puts a claimed window onto the screen, for the first time; it takes the focus only when it is `active`. */
  release(corner: { x: number; y: number }, active: boolean): void;
  /** Makes it a part of another window, or takes it out again; places are counted from that one's corner. */
  embed(owner: NativeWindow | undefined): void;
  raise(): void;
  place(place: Place): void;
  setShownInside(on: boolean): void;
  /** Others may minimise it, which its page doesn't always notice. */
  onState(listener: () => void): void;
}

export interface Size {
  width: number;
  height: number;
}

const REPLACE = 0;
/** More than the largest icon has. */
const MOST_WORDS = 1024 * 1024;
const [P_MIN_SIZE, P_MAX_SIZE] = [1 << 4, 1 << 5];
/** It comes with the first picture, if it comes. */
const NOTICE_MS = 5000;
const NOTICE_LOOKS = 50;
const INPUT_HINT = 1;
const WM_HINTS_BYTES = 36;
const HAS_DECORATIONS = 1 << 1;

const words = (...values: number[]) => {
  const bytes = Buffer.alloc(values.length * 4);
  values.forEach((value, index) => void bytes.writeUInt32LE(value, index * 4));
  return bytes;
};

const parkings = new WeakMap<Display, number>();
/** A window that is never shown keeps those that wait for their place. */
function parkingOf(display: Display): number {
  const { client, root } = display;
  let parking = parkings.get(display);
  if (parking === undefined) {
    parking = client.AllocID();
    client.CreateWindow(parking, root, -10, -10, 1, 1);
    parkings.set(display, parking);
  }
  return parking;
}

/** `mark` is a part of the address that the window was opened with; Chromium keeps it in the window's class. */
export async function findNativeWindow(mark: string, address: string | undefined): Promise<NativeWindow | undefined> {
  const display = await openDisplay(address);
  const window = await findWindow(display, mark);
  return window === undefined ? undefined : control(display, window, await display.isManaged());
}

/** Takes the window that is about to be opened before anyone sees it. Resolves when the watch stands. */
export async function claimNativeWindow(mark: string, address: string | undefined): Promise<{ window: Promise<NativeWindow>; stop(): void }> {
  const display = await openDisplay(address);
  const managed = await display.isManaged();
  const parking = parkingOf(display);
  let stop = () => {};
  const window = new Promise<NativeWindow>((resolve) => {
    stop = awaitWindow(display, mark, (id) => {
      display.client.ReparentWindow(id, parking, 0, 0);
      resolve(control(display, id, managed, true));
    });
  });
  return { window, stop };
}

/** Chromium says in a window of its own that a screen is seen. Here that is for the application to say, in its own way. */
export async function holdCaptureNotice(pids: (number | undefined)[], address: string): Promise<void> {
  const display = await openDisplay(address);
  const parking = parkingOf(display);
  const stop = display.listen(['SubstructureNotify'], async ({ name, wid, overrideRedirect }) => {
    // The layer's windows have a class, and menus are no windows of their own.
    if (name !== 'CreateNotify' || overrideRedirect) return;
    for (let look = 0; look < NOTICE_LOOKS; look++, await sleep(1)) {
      const read = (['_NET_WM_NAME', '_NET_WM_PID', 'WM_CLASS'] as const).map((property) => display.property(wid, property));
      const [title, owner, kind] = await Promise.all(read).catch(() => []);
      // Many a window lives for a moment only.
      if (!title) return;
      if (!title.data.length || !owner.data.length) continue;
      if (!kind.data.length && pids.includes(owner.data.readUInt32LE())) display.client.ReparentWindow(wid, parking, 0, 0);
      return;
    }
  });
  setTimeout(stop, NOTICE_MS).unref();
}

function control(display: Display, window: number, isManaged: boolean, claimed = false): NativeWindow {
  const { client, eventMask, root, atoms } = display;
  const managed = eventMask.SubstructureRedirect | eventMask.SubstructureNotify;
  const kept = new Map<number, { type: number; format: number; value(current: Buffer): Buffer | undefined }>();

  /** Chromium writes its own idea of these properties again whenever the page changes. */
  function restore(name: number): void {
    const wanted = kept.get(name);
    if (!wanted) return;
    client.GetProperty(0, window, name, 0, 0, MOST_WORDS, (error, current) => {
      const value = error ? undefined : wanted.value(current.data);
      if (value && !value.equals(current.data)) client.ChangeProperty(REPLACE, window, name, wanted.type, wanted.format, value);
    });
  }
  function keep(name: number, type: number, format: number, value: (current: Buffer) => Buffer | undefined): void {
    kept.set(name, { type, format, value });
    restore(name);
  }

  let noteState = () => {};
  client.ChangeWindowAttributes(window, { eventMask: eventMask.PropertyChange });
  client.on('event', (event: { name: string; wid: number; atom: number }) => {
    if (event.name !== 'PropertyNotify' || event.wid !== window) return;
    restore(event.atom);
    if (event.atom === atoms._NET_WM_STATE) noteState();
  });

  const STATES: Record<State, number[]> = {
    above: [atoms._NET_WM_STATE_ABOVE],
    attention: [atoms._NET_WM_STATE_DEMANDS_ATTENTION],
    everywhere: [atoms._NET_WM_STATE_STICKY],
    offTaskbar: [atoms._NET_WM_STATE_SKIP_TASKBAR, atoms._NET_WM_STATE_SKIP_PAGER],
  };
  /** Set before the window is on the screen, they stand as its own wish there. */
  const states = new Set<State>();
  let waits = claimed;
  let parent: number | undefined;
  function setState(state: State, on: boolean): void {
    if (on) states.add(state);
    else states.delete(state);
    const [first, second = 0] = STATES[state];
    if (!waits) client.SendClientMessage(root, window, atoms._NET_WM_STATE, 32, [on ? 1 : 0, first, second, 1], managed);
  }

  return {
    id: window,
    setOwner: (owner) => keep(atoms.WM_TRANSIENT_FOR, atoms.WINDOW, 32, () => words(owner.id)),
    // A window manager keeps the minimised window, without its entry in the taskbar. Without one it is unmapped.
    show: () => (isManaged ? setState('offTaskbar', false) : client.MapWindow(window)),
    hide: () => (isManaged ? setState('offTaskbar', true) : client.UnmapWindow(window)),
    activate() {
      client.RaiseWindow(window);
      client.SendClientMessage(root, window, atoms._NET_ACTIVE_WINDOW, 32, [2, 0, 0], managed);
    },
    setTitle(title) {
      const text = Buffer.from(title);
      keep(atoms._NET_WM_NAME, atoms.UTF8_STRING, 8, () => text);
    },
    setIcon({ width, height, bgra }) {
      const icon = Buffer.concat([words(width, height), bgra]);
      keep(atoms._NET_WM_ICON, atoms.CARDINAL, 32, () => icon);
    },
    setSizeLimits(smallest, largest) {
      keep(atoms.WM_NORMAL_HINTS, atoms.WM_SIZE_HINTS, 32, (hints) => {
        if (hints.length < 36) return undefined;
        const changed = Buffer.from(hints);
        const limit = ({ width, height }: Size, flag: number, offset: number) => {
          if (!width && !height) return;
          changed.writeUInt32LE(changed.readUInt32LE(0) | flag, 0);
          words(width, height).copy(changed, offset);
        };
        limit(smallest, P_MIN_SIZE, 20);
        limit(largest, P_MAX_SIZE, 28);
        return changed;
      });
    },
    setFrame: (on) => keep(atoms._MOTIF_WM_HINTS, atoms._MOTIF_WM_HINTS, 32, () => words(HAS_DECORATIONS, 0, on ? 1 : 0, 0, 0)),
    setState,
    setFocusable: (on) =>
      keep(atoms.WM_HINTS, atoms.WM_HINTS, 32, (hints) => {
        const changed = Buffer.concat([hints, Buffer.alloc(WM_HINTS_BYTES)]).subarray(0, WM_HINTS_BYTES);
        changed.writeUInt32LE(changed.readUInt32LE(0) | INPUT_HINT, 0);
        changed.writeUInt32LE(on ? 1 : 0, 4);
        return changed;
      }),
    release({ x, y }, active) {
      const wanted = [...states].flatMap((state) => STATES[state]);
      if (wanted.length) client.ChangeProperty(REPLACE, window, atoms._NET_WM_STATE, atoms.ATOM, 32, words(...wanted));
      if (!active) client.ChangeProperty(REPLACE, window, atoms._NET_WM_USER_TIME, atoms.CARDINAL, 32, words(0));
      waits = false;
      client.ReparentWindow(window, root, x, y);
    },
    embed(owner) {
      const next = owner?.id ?? parkingOf(display);
      if (next === parent) return;
      parent = next;
      client.ReparentWindow(window, next, 0, 0);
    },
    raise: () => client.RaiseWindow(window),
    place: ({ x, y, width, height }) => client.MoveResizeWindow(window, x, y, Math.max(1, width), Math.max(1, height)),
    onState(listener) {
      noteState = listener;
    },
    setShownInside: (on) => (on ? client.MapWindow(window) : client.UnmapWindow(window)),
  };
}
