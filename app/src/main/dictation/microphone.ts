/** When the main window's page may open the microphone: for a few seconds after it has asked. */
import { APP_ORIGIN } from '@agent-vantle/contract';
import type { BrowserWindow, WebContents } from 'electron';
import { sameOrigin } from '../policies/addresses';

const OPEN_MS = 15_000;
/** Asked for by the page's own copy buttons and players. What the person has copied elsewhere stays unread. */
const HARMLESS = ['clipboard-sanitized-write', 'fullscreen'];

type Medium = 'audio' | 'video' | 'unknown';

export function createMicrophone({ now = Date.now }: { now?: () => number } = {}) {
  let until = 0;

  return {
    allow() {
      until = now() + OPEN_MS;
    },

    /** A stream that is open stays open: the page ends it. */
    refuse() {
      until = 0;
    },

    /** Rules for the window's page; all pages of its session are held to them. */
    guard({ webContents: page }: Pick<BrowserWindow, 'webContents'>) {
      const isOwn = (asking: WebContents | null, address: string) => asking === page && sameOrigin(address, APP_ORIGIN);
      const mayListen = (asking: WebContents | null, address: string, media: readonly Medium[] = []) =>
        now() < until && isOwn(asking, address) && media.every((medium) => medium === 'audio');

      page.session.setPermissionRequestHandler((asking, permission, answer, details) => {
        const { isMainFrame, requestingUrl } = details;
        if (isMainFrame === false) return answer(false);
        if (HARMLESS.includes(permission)) return answer(isOwn(asking, requestingUrl));
        const media = 'mediaTypes' in details ? details.mediaTypes : undefined;
        answer(permission === 'media' && mayListen(asking, requestingUrl, media));
      });
      page.session.setPermissionCheckHandler((asking, permission, origin, { mediaType }) => {
        if (HARMLESS.includes(permission)) return isOwn(asking, origin);
        return permission === 'media' && mediaType !== 'video' && mayListen(asking, origin);
      });
    },
  };
}
