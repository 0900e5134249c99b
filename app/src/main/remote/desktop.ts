/** The parts of the desktop that remote access works with. */
import type { BrowserWindow, Clipboard, DesktopCapturer, Notification, PowerMonitor, PowerSaveBlocker, Screen, Session, SystemPreferences } from 'electron';

export interface Desktop {
  BrowserWindow: typeof BrowserWindow;
  Notification: typeof Notification;
  /** In the window's language. */
  say: (text: string) => string;
  clipboard: Clipboard;
  desktopCapturer: DesktopCapturer;
  powerMonitor: PowerMonitor;
  powerSaveBlocker: PowerSaveBlocker;
  screen: Screen;
  session: { fromPartition(partition: string): Session };
  systemPreferences: SystemPreferences;
}

export type Tell = (body: string) => void;

/** Says it on the desktop, also to people who want no news of their tasks: this is about who uses their computer. */
export function createTell({ Notification, say }: Pick<Desktop, 'Notification' | 'say'>): Tell {
  return (body) => {
    try {
      if (Notification.isSupported()) new Notification({ title: 'Agent Vantle', body: say(body) }).show();
    } catch {
      // The bar on the screen says it too.
    }
  };
}

type Kind = Parameters<PowerSaveBlocker['start']>[0];

/** Keeps the computer or its display awake while it is wanted. */
export function createWakefulness({ powerSaveBlocker }: Pick<Desktop, 'powerSaveBlocker'>, kind: Kind) {
  let held: number | null = null;
  return (wanted: boolean): void => {
    if (wanted) held ??= powerSaveBlocker.start(kind);
    else if (held !== null) {
      powerSaveBlocker.stop(held);
      held = null;
    }
  };
}
