/** The one viewer that may be connected to this computer: taken in or refused, shown by the bar, and everything held for it let go at its end. */
import type { SignalMessage } from '@agent-vantle/contract';
import type { BrowserWindow, WebContents } from 'electron';
import type { Control } from './control';
import { createWakefulness, type Desktop, type Tell } from './desktop';
import { type SettingsView, shownName } from './settings';
import { BAR_PARTITION, hangUp, isPageOf, type RemoteWindows } from './windows';

export interface HostConnection {
  /** The viewer's id for this connection. */
  sid: string;
  /** The viewing computer, and its name as people see it. */
  peer: string;
  peerName: string;
  bar: BrowserWindow;
  offer: SignalMessage;
  /** The bar's page has taken the offer; until then what comes for it waits. */
  ready: boolean;
  pending: SignalMessage[];
  /** From a web browser, which may be allowed less. */
  web: boolean;
  /** The displays behind the screens that the bar's page was offered. */
  screens: Map<string, string>;
}

export interface HostingOptions {
  desktop: Pick<Desktop, 'powerSaveBlocker' | 'powerMonitor' | 'session'>;
  windows: Pick<RemoteWindows, 'openBar'>;
  control: Pick<Control, 'available' | 'release' | 'stop'>;
  settings: () => SettingsView;
  send: (to: string, message: SignalMessage) => void;
  /** To the bar's page. */
  push: { signal: (message: SignalMessage, page: WebContents) => void; locked: (locked: boolean, page: WebContents) => void };
  tell: Tell;
  wakeScreen: () => void;
  log: (text: string) => void;
}

export type Hosting = ReturnType<typeof createHosting>;

export function createHosting({ desktop, windows, control, settings, send, push, tell, wakeScreen, log }: HostingOptions) {
  let connection: HostConnection | null = null;
  let locked = false;
  const keepDisplayOn = createWakefulness(desktop, 'prevent-display-sleep');

  const of = (page: WebContents | null): HostConnection | null => (connection && isPageOf(connection.bar, page) ? connection : null);

  /** True when it was this connection that ended. */
  function letGo(ended: HostConnection | null): boolean {
    if (!ended || ended !== connection) return false;
    connection = null;
    control.stop();
    keepDisplayOn(false);
    return true;
  }
  function end(): void {
    const ended = connection;
    if (!ended) return;
    hangUp(ended.bar, push.signal);
    letGo(ended);
  }

  const webAllowed = ({ web }: HostConnection) => !web || settings().webControl;
  const mayControl = (by: HostConnection) => settings().control && control.available() && webAllowed(by);

  /** Answers why a viewer is not let in, or nothing when it is. */
  function accept(from: string, sid: string, offer: SignalMessage & { kind: 'offer' }): string | undefined {
    if (!settings().host) return 'This computer does not allow viewing.';
    if (connection) return 'Someone is already viewing this computer.';
    const web = offer.web === true;
    const name = (typeof offer.name === 'string' && shownName(offer.name)) || 'another computer';
    const peerName = web ? `${name} (web browser)` : name;
    let bar: BrowserWindow;
    try {
      bar = windows.openBar({ sid, peer: peerName });
    } catch (error) {
      // Nobody is let in whom the person could not see.
      log(`Remote: the bar could not be shown: ${error}`);
      return 'The screen could not be shared.';
    }
    const accepted: HostConnection = { sid, peer: from, peerName, bar, offer, ready: false, pending: [], web, screens: new Map() };
    connection = accepted;
    keepDisplayOn(true);
    wakeScreen();
    bar.on('closed', () => {
      if (letGo(accepted)) send(from, { kind: 'bye', sid });
    });
    tell(`${peerName} ${mayControl(accepted) ? 'is viewing and controlling' : 'is viewing'} this screen. Use Disconnect at the top of the screen to stop it.`);
    log(`Remote: viewed from ${peerName}`);
    return undefined;
  }

  /** A message that belongs to no window here: a new viewer, or the one that is connected. */
  function receive(from: string, sid: string, message: SignalMessage): void {
    if (message.kind === 'offer') {
      const reason = accept(from, sid, message);
      if (reason) send(from, { kind: 'bye', sid, reason });
      return;
    }
    if (connection?.sid !== sid || connection.peer !== from || connection.bar.isDestroyed()) return;
    if (message.kind === 'bye') end();
    else if (connection.ready) push.signal(message, connection.bar.webContents);
    else connection.pending.push(message);
  }

  function noteLock(now: boolean): void {
    locked = now;
    if (locked) control.release();
    if (connection && !connection.bar.isDestroyed()) push.locked(locked, connection.bar.webContents);
  }

  /** Once the desktop is ready. */
  function start(): void {
    const bars = desktop.session.fromPartition(BAR_PARTITION);
    bars.setPermissionCheckHandler((page, permission) => ['media', 'display-capture'].includes(permission) && of(page) !== null);
    bars.setPermissionRequestHandler((page, permission, answer, details) => {
      const kinds = ('mediaTypes' in details && details.mediaTypes) || [];
      answer(permission === 'display-capture' && of(page) !== null && kinds.every((kind) => kind === 'video'));
    });
    desktop.powerMonitor.on('lock-screen', () => noteLock(true));
    desktop.powerMonitor.on('unlock-screen', () => noteLock(false));
  }

  return {
    start,
    receive,
    end,
    /** The connection whose bar this page is. */
    of,
    viewer: () => connection,
    isLocked: () => locked,
    webAllowed,
    mayControl,
  };
}
