/**
 * What a viewer does to this computer: mouse and keyboard, the clipboard, and files. Whether it may is asked before, by
 * whoever hands something in here.
 */
import type { FileAnswer, FileRequest } from '@agent-vantle/contract';
import type { Clipboard, Screen, SystemPreferences } from 'electron';
import { createClipboardLine } from './clipboard-line';
import { nativeInput } from './input';
import type { InputSender, MouseButton } from './input/sender';
import { createReceivedFiles } from './received-files';

/**
 * Events of one batch beyond this number are dropped, not kept for later.
 */
const MOST_EVENTS = 200;

export interface ControlOptions {
  screen: Pick<Screen, 'getAllDisplays' | 'getPrimaryDisplay'> & Partial<Pick<Screen, 'dipToScreenPoint'>>;
  clipboard: Pick<Clipboard, 'readText' | 'writeText'>;
  downloadsDir: string;
  systemPreferences: Pick<SystemPreferences, 'isTrustedAccessibilityClient'>;
  platform: string;
  /** Offers control on a Linux display too. */
  trying?: boolean;
  /** In place of the system's own. */
  native?: InputSender | null;
}

export type Control = ReturnType<typeof createControl>;

/**
 * Number.isFinite converts nothing, so the string '1' fails here just as NaN and Infinity do.
 */
const isNumber = (value: unknown): value is number => Number.isFinite(value);
const isButton = (value: unknown): value is MouseButton => value === 0 || value === 1 || value === 2;
const share = (value: number) => Math.min(1, Math.max(0, value));

export function createControl({ screen, clipboard, downloadsDir, systemPreferences, platform, trying, native }: ControlOptions) {
  // Undefined means not looked for yet, null means there is none. Both a sender and null are kept,
  // so the system is asked on first use and not again after an answer.
  let made = native;
  function sender(): InputSender | null {
    if (made === undefined) made = nativeInput({ platform, preferences: systemPreferences, trying });
    return made;
  }

  // What is held down at the moment, so that `release` can let go of it when the viewer leaves or
  // the screen is locked.
  const buttons = new Set<MouseButton>();
  const keys = new Set<string>();
  const line = createClipboardLine(clipboard);
  const files = createReceivedFiles(downloadsDir);

  /** What can't be done doesn't keep the next event from being tried. */
  function act(call: (sender: InputSender) => void): void {
    try {
      // Inside the try, so a failure to make the sender is swallowed like a failed call.
      const to = sender();
      if (to) call(to);
    } catch {
      // The system took no notice.
    }
  }

  function press(button: MouseButton, down: boolean): void {
    // Noted before the call, so a press that throws still gets its release later, while a release
    // that throws is not repeated.
    if (down) buttons.add(button);
    else buttons.delete(button);
    act((to) => to.button(button, down));
  }
  function type(code: string, down: boolean): void {
    if (down) keys.add(code);
    else keys.delete(code);
    act((to) => to.key(code, down));
  }

  function point(displayId: string, x: number, y: number): { x: number; y: number } {
    // An unknown id falls back to the primary display. The `- 1` below keeps a share of 1 on the
    // display: with a width of 1920 it gives column 1919, where 1920 would already belong to a
    // neighbour on the right.
    const { bounds } = screen.getAllDisplays().find(({ id }) => String(id) === displayId) ?? screen.getPrimaryDisplay();
    const place = {
      x: Math.round(bounds.x + share(x) * (bounds.width - 1)),
      y: Math.round(bounds.y + share(y) * (bounds.height - 1)),
    };
    // Electron gives display bounds in scaled units; on Windows they are turned into physical
    // pixels, so at 150 percent 100 becomes 150 on a single display. Without that method the place
    // is used as it is.
    return (platform === 'win32' && screen.dipToScreenPoint?.(place)) || place;
  }

  /** The first form that fits counts. */
  function apply(displayId: string, event: Record<string, unknown>): void {
    const { m, d, u, w, h, k, down } = event;
    if (Array.isArray(m) && isNumber(m[0]) && isNumber(m[1])) {
      const [x, y] = m as [number, number];
      act((to) => {
        // Worked out inside `act`, so a failing display lookup costs this one event and the rest
        // of the batch goes on.
        const place = point(displayId, x, y);
        to.move(place.x, place.y);
      });
    } else if (isButton(d)) press(d, true);
    else if (isButton(u)) press(u, false);
    else if (isNumber(w)) act((to) => to.wheel(false, Math.round(w)));
    else if (isNumber(h)) act((to) => to.wheel(true, Math.round(h)));
    else if (typeof k === 'string' && /^[a-z\d]{1,24}$/i.test(k)) type(k, Boolean(down));
  }

  function release(): void {
    // `press` takes the button out of the set, so the loop runs over a copy. Buttons go before
    // keys, which lets a drag end while its modifier is still held.
    for (const button of [...buttons]) press(button, false);
    for (const code of [...keys]) type(code, false);
  }

  function unavailableReason(): string | null {
    const to = sender();
    if (!to) return 'Control is not available on this computer.';
    // A sender without `trusted` needs no permission. Where there is one, it is asked at each
    // call, so a changed answer counts without a restart.
    if (to.trusted && !to.trusted()) return 'Allow Agent Vantle in System Settings, Privacy & Security, Accessibility, on this Mac.';
    return null;
  }

  return {
    available: () => unavailableReason() === null,
    unavailableReason,
    input(displayId: string, batch: unknown): void {
      if (!Array.isArray(batch)) return;
      // The cut comes before the check, so entries that are no objects use up places in the batch
      // too.
      for (const event of batch.slice(0, MOST_EVENTS)) if (event && typeof event === 'object') apply(displayId, event as Record<string, unknown>);
    },
    release,
    // The control can be used again afterwards. Forgetting the last text means that what is on the
    // clipboard counts as new at the next read, even if it was passed on before.
    stop(): void {
      release();
      files.stop();
      line.forget();
    },
    readClipboard: line.read,
    writeClipboard: line.write,
    // Ids are turned into strings before they are looked up, and an `op` that is not named here is
    // answered with null, like a refusal.
    async file(request: FileRequest): Promise<FileAnswer> {
      switch (request.op) {
        case 'open':
          return files.open(request.name, request.size);
        case 'chunk':
          return files.chunk(String(request.id), request.data);
        case 'close':
          return files.close(String(request.id));
        case 'abort':
          return files.abort(String(request.id));
        default:
          return null;
      }
    },
  };
}
