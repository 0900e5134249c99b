/** Desktop notices: one gap per tag, quiet while the person is looking, a click brings them where they belong. */
import type { EngineEvent, UsageNotice } from '@agent-vantle/contract';
import type { BrowserWindow, Notification as DesktopNotification } from 'electron';

export const APP_ID = 'com.orlenk.agent-vantle';

const MIN_GAP_MS: Record<string, number> = { turn: 4000, approval: 2000, error: 30_000 };
const DEFAULT_GAP_MS = 5000;

export interface Notice {
  title: string;
  body: string;
  silent?: boolean;
  /** Show it even while the main window is in front. */
  force?: boolean;
  /** A click opens this address instead of the window. */
  url?: string;
  /** A click opens this chat. */
  sessionId?: string;
}

export interface UsageShare {
  id: string;
  label: string;
  used: number;
  threshold?: number;
}

export interface NotifierOptions {
  Notification: typeof DesktopNotification;
  icon: string;
  openOutside: (url: string) => void;
  now?: () => number;
  /** In the window's language, as far as it has words for it. */
  say?: (text: string) => string;
}

export type Notifications = ReturnType<typeof createNotifications>;

const LONGEST_BODY = 160;

export function createNotifications({ Notification, icon, openOutside, now = Date.now, say = (text) => text }: NotifierOptions) {
  let enabled = true;
  let flashing = false;
  let getWindow: () => BrowserWindow | null = () => null;
  const shownAt = new Map<string, number>();
  /** Notices must be referenced until they are clicked, or the click is lost. */
  const open = new Set<DesktopNotification>();

  const mainWindow = () => {
    const window = getWindow();
    return window && !window.isDestroyed() ? window : null;
  };

  function throttled(tag: string): boolean {
    const last = shownAt.get(tag);
    if (last !== undefined && now() - last < (MIN_GAP_MS[tag] ?? DEFAULT_GAP_MS)) return true;
    shownAt.set(tag, now());
    return false;
  }

  function bringForward(sessionId: string | undefined): void {
    const window = mainWindow();
    if (!window) return;
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
    if (sessionId) window.webContents.send('vantle:event', { type: 'ui.open_session', sessionId } satisfies EngineEvent);
  }

  /** Shows it as it is worded. */
  function show(tag: string, { title, body, silent = false, force = false, url, sessionId }: Notice): boolean {
    if (!enabled || !Notification.isSupported()) return false;
    const window = mainWindow();
    if (!force && window?.isFocused() && !window.isMinimized()) return false;
    if (throttled(tag)) return false;
    const notice = new Notification({ title, body, silent, icon });
    open.add(notice);
    notice.on('click', () => {
      open.delete(notice);
      if (url) openOutside(url);
      else bringForward(sessionId);
    });
    notice.on('close', () => open.delete(notice));
    notice.show();
    if (window && !window.isFocused() && !flashing) {
      flashing = true;
      window.flashFrame(true);
      window.once('focus', () => {
        flashing = false;
        window.flashFrame(false);
      });
    }
    return true;
  }

  const notify = (tag: string, notice: Notice) => show(tag, { ...notice, title: say(notice.title), body: say(notice.body) });

  /** `about` is what the text speaks of, such as a command: it stays as it is. */
  function ofChat(tag: string, title: string, text: string, sessionId?: string, about?: string): boolean {
    const said = say(text);
    return show(tag, { title: say(title), body: (about ? `${said}: ${about}` : said).slice(0, LONGEST_BODY), sessionId });
  }

  return {
    init(options: { getWindow: () => BrowserWindow | null; enabled: boolean }): void {
      getWindow = options.getWindow;
      enabled = options.enabled;
    },
    setEnabled(on: boolean): void {
      enabled = on;
    },
    notify,
    turnComplete: (text: string, sessionId?: string) => ofChat('turn', 'Agent Vantle finished', text.trim() || 'Your task is done.', sessionId),
    needsApproval: (text: string, sessionId?: string, about?: string) =>
      ofChat('approval', 'Waiting for you', text.trim() || 'The agent needs your approval to continue.', sessionId, about),
    turnFailed: (text: string, sessionId?: string) => ofChat('error', 'That turn failed', text.trim() || 'The agent could not finish.', sessionId),
    usageWarning({ id, label, used, threshold = used >= 100 ? 100 : 80 }: UsageShare, url: string): boolean {
      const spent = used >= 100;
      // A plan with one allowance calls it just "Usage".
      const name = label === 'Usage' ? '' : `${label} `;
      const reached = `${name}usage reached ${threshold}%`;
      return notify(`limit:${id}:${threshold}`, {
        title: spent ? `${label} limit reached` : reached[0]!.toUpperCase() + reached.slice(1),
        body: spent ? 'Upgrade or wait for the window to reset to keep going.' : `${Math.round(used)}% of your ${name.toLowerCase()}allowance used.`,
        force: true,
        url,
      });
    },
    usageNotice({ id, at, threshold, message }: Pick<UsageNotice, 'id' | 'at' | 'threshold' | 'message'>, url: string): boolean {
      const share = threshold ?? 0;
      return notify(`usage-notice:${id}:${at ?? ''}`, {
        title: share >= 100 ? 'Monthly allowance used' : `Monthly allowance ${Math.round(share)}% used`,
        body: message.slice(0, 400),
        force: true,
        url,
      });
    },
  };
}
