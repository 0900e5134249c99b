/** The frames in which the application follows all chats. */
import type { EngineFrame } from '@agent-vantle/contract/wire';

/** The frame without its time, which the stream adds. */
export type Unstamped<F = EngineFrame> = F extends { created: number } ? Omit<F, 'created'> : never;

export interface Listener {
  /** Calls `sent` once the bytes have left this process. */
  write(text: string, sent: () => void): void;
}

export interface EventStream {
  publish(frame: Unstamped): void;
  listen(listener: Listener): () => void;
}

const HELD_LIMIT = 32 * 1024 * 1024;
// Readers give up on a frame of 4 MiB.
const FRAME_LIMIT = 3_500_000;
const TEXT_LIMIT = 200_000;

function shorten(value: unknown): unknown {
  if (typeof value === 'string') return value.length > TEXT_LIMIT ? value.slice(0, TEXT_LIMIT) : value;
  if (Array.isArray(value)) return value.filter((item) => !(item?.type === 'file' && item.uri?.length > TEXT_LIMIT)).map(shorten);
  if (value && typeof value === 'object') return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, shorten(item)]));
  return value;
}

/** One stream for all chats. Frames are held while nobody listens, since nobody asks for them again. */
export function createEventStream({ now = Date.now } = {}): EventStream {
  const listeners = new Map<Listener, Map<number, string>>();
  let held: string[] = [];
  let heldSize = 0;
  let count = 0;

  function hold(text: string) {
    held.push(text);
    heldSize += text.length;
    if (heldSize <= HELD_LIMIT) return;
    // The text of a part comes again, whole, when it ends: its pieces are what can go.
    held = held.filter((each) => !each.includes('.delta"'));
    heldSize = held.reduce((sum, each) => sum + each.length, 0);
    while (heldSize > HELD_LIMIT && held.length > 1) heldSize -= held.shift()!.length;
  }

  function send(listener: Listener, unsent: Map<number, string>, text: string) {
    const number = count++;
    unsent.set(number, text);
    listener.write(text, () => unsent.delete(number));
  }

  return {
    publish(frame) {
      const stamped = { type: frame.type, created: now(), data: frame.data };
      let json = JSON.stringify(stamped);
      if (json.length > FRAME_LIMIT) json = JSON.stringify(shorten(stamped));
      const text = `data: ${json}\n\n`;
      if (!listeners.size) hold(text);
      for (const [listener, unsent] of listeners) send(listener, unsent, text);
    },
    listen(listener) {
      const unsent = new Map<number, string>();
      listeners.set(listener, unsent);
      const waiting = held;
      held = [];
      heldSize = 0;
      for (const text of waiting) send(listener, unsent, text);
      return () => {
        if (!listeners.delete(listener)) return;
        if (!listeners.size) for (const text of unsent.values()) hold(text);
      };
    },
  };
}
