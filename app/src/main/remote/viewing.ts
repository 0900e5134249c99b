/** The windows that show other computers of the account. */
import { randomBytes } from 'node:crypto';
import type { SignalMessage } from '@agent-vantle/contract';
import type { BrowserWindow, WebContents } from 'electron';
import { hangUp, isPageOf, type RemoteWindows } from './windows';

const LONGEST_NAME = 40;

interface Viewer {
  sid: string;
  window: BrowserWindow;
  /** The computer that it shows. */
  to: string;
}

export interface ViewingOptions {
  windows: Pick<RemoteWindows, 'openViewer'>;
  selfName: () => string;
  send: (to: string, message: SignalMessage) => void;
  push: (message: SignalMessage, page: WebContents) => void;
}

export type Viewing = ReturnType<typeof createViewing>;

export function createViewing({ windows, selfName, send, push }: ViewingOptions) {
  const viewers = new Map<string, Viewer>();

  return {
    /** Answers the new connection's id. */
    open(to: string, name: string): string {
      const sid = randomBytes(12).toString('base64url');
      const window = windows.openViewer({ sid, to, name: name.slice(0, LONGEST_NAME), self: selfName() });
      viewers.set(sid, { sid, window, to });
      window.on('closed', () => {
        viewers.delete(sid);
        send(to, { kind: 'bye', sid });
      });
      return sid;
    },
    of: (page: WebContents): Viewer | null => [...viewers.values()].find(({ window }) => isPageOf(window, page)) ?? null,
    pages: (): WebContents[] => [...viewers.values()].filter(({ window }) => !window.isDestroyed()).map(({ window }) => window.webContents),
    any: () => viewers.size > 0,
    /** True when the message is for one of these windows, whether or not its sender may speak to it. */
    receive(from: string, sid: string, message: SignalMessage): boolean {
      const viewer = viewers.get(sid);
      if (viewer?.to === from && !viewer.window.isDestroyed()) push(message, viewer.window.webContents);
      return viewer !== undefined;
    },
    closeAll(): void {
      for (const { window } of viewers.values()) hangUp(window, push);
    },
  };
}
