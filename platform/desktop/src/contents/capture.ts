// Whether a page may use the microphone, the camera or a screen: the application's rules decide, not the browser's.
import { app } from '../app';
import { holdCaptureNotice } from '../chromium/x11-window';
import type { CaptureWish } from '../page/notes';
import { isScreenSource } from '../services/desktop-capturer';
import type { WebContents } from './contents';

const REFUSED = 'NotAllowedError';

/** Said before the page is told that it may. */
const allow = async (contents: WebContents): Promise<string> => {
  await contents.beforeCapture();
  const pids = app.browsers.running().map(({ pid }) => pid);
  if (process.env.DISPLAY) await holdCaptureNotice(pids, process.env.DISPLAY).catch(() => undefined);
  return '';
};

/** The name of the error that the page gets; empty when it may. */
export async function refuseCapture(contents: WebContents, wish: CaptureWish): Promise<string> {
  const { session, mainFrame } = contents;
  if ('devices' in wish) return (await session.permits(contents, 'media', wish.devices)) ? '' : REFUSED;
  if ('source' in wish) {
    const allowed = isScreenSource(wish.source) && (await session.permits(contents, 'display-capture', ['video']));
    return allowed ? allow(contents) : REFUSED;
  }
  const handler = session.displayMedia;
  if (!handler) return 'NotSupportedError';
  if (!(await session.permits(contents, 'display-capture', []))) return REFUSED;
  const request = {
    frame: mainFrame,
    securityOrigin: `${mainFrame.origin}/`,
    videoRequested: true,
    audioRequested: wish.audio,
    userGesture: true,
  };
  const { video } = await new Promise<Parameters<Parameters<typeof handler>[1]>[0]>((resolve) => handler(request, (streams) => resolve(streams ?? {})));
  return video && isScreenSource(video.id) ? allow(contents) : REFUSED;
}
