/** What the remote-access windows may ask. Each kind of window is answered only what is meant for it; rights are those of this moment. */
import { basename } from 'node:path';
import { REMOTE_WORDS } from '@agent-vantle/contract';
import type { WebContents } from 'electron';
import type { Requests } from '../requests';
import type { Runtime } from '../vantle/runtime';
import { actOnChat, chatRows } from './chats';
import { createClipboardLine } from './clipboard-line';
import type { Control } from './control';
import type { Desktop, Tell } from './desktop';
import type { HostConnection, Hosting } from './hosting';
import type { Permissions } from './permissions';
import type { RemoteService } from './service';
import type { SettingsView } from './settings';
import type { Viewing } from './viewing';

export interface PageRequestsOptions {
  requests: Pick<Requests, 'handle'>;
  desktop: Pick<Desktop, 'clipboard' | 'desktopCapturer' | 'say'>;
  runtime: Pick<Runtime, 'host'>;
  service: Pick<RemoteService, 'iceServers' | 'send'>;
  settings: () => SettingsView;
  permissions: Pick<Permissions, 'screen'>;
  hosting: Hosting;
  viewing: Viewing;
  control: Control;
  tell: Tell;
}

export function installPageRequests(options: PageRequestsOptions): void {
  const { requests, desktop, runtime, service, settings, permissions, hosting, viewing, control, tell } = options;
  const { handle } = requests;

  // --- both kinds
  handle('remote:words', () => Object.fromEntries(REMOTE_WORDS.map((word) => [word, desktop.say(word)])));
  handle('remote:ice', service.iceServers);
  handle('remote:send', async (message, page) => {
    const viewer = hosting.of(page);
    const target = viewer ? { to: viewer.peer, sid: viewer.sid } : viewing.of(page);
    if (!target || !message || typeof message !== 'object' || Array.isArray(message)) return false;
    return service.send(target.to, { ...message, sid: target.sid });
  });
  handle('remote:close', (page) => {
    if (hosting.of(page)) hosting.end();
    else viewing.of(page)?.window.close();
    return true;
  });

  // --- the bar, which speaks for the viewer
  const controller = (page: WebContents): HostConnection | null => {
    const viewer = hosting.of(page);
    return viewer && hosting.mayControl(viewer) ? viewer : null;
  };

  handle('remote:host:offer', (page) => {
    const viewer = hosting.of(page);
    if (!viewer) return null;
    viewer.ready = true;
    return { offer: viewer.offer, pending: viewer.pending.splice(0) };
  });
  handle('remote:host:screens', async (page) => {
    const viewer = hosting.of(page);
    if (!viewer) return [];
    const sources = await desktop.desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 0, height: 0 } }).catch(() => []);
    viewer.screens = new Map(sources.map((source) => [source.id, String(source.display_id)]));
    if (!sources.length || permissions.screen() !== 'granted')
      tell('Your other computer could not see this Mac: screen recording is not allowed yet. Open Agent Vantle, Settings, Remote access and follow the steps.');
    return sources.map(({ id }, index) => ({ id, name: sources.length > 1 ? `Screen ${index + 1}` : 'Screen' }));
  });
  handle('remote:host:caps', (page) => {
    const viewer = hosting.of(page);
    if (!viewer) return null;
    const reason = !hosting.webAllowed(viewer)
      ? 'This computer allows a web browser to view only. Control from a web browser can be turned on in its Settings, Remote access.'
      : settings().control
        ? control.unavailableReason()
        : 'This computer allows viewing only.';
    return { control: hosting.mayControl(viewer), locked: hosting.isLocked(), reason };
  });
  handle('remote:host:sessions', (page) => (hosting.of(page) ? chatRows(runtime.host) : []));
  handle('remote:host:act', async (act, page) => {
    const viewer = hosting.of(page);
    const { host } = runtime;
    return viewer !== null && host !== null && hosting.webAllowed(viewer) && actOnChat(host, act);
  });
  handle('remote:host:input', (screen, events, page) => {
    const display = controller(page)?.screens.get(screen);
    if (display === undefined) return false;
    control.input(display, events);
    return true;
  });
  handle('remote:host:release', (page) => {
    if (hosting.of(page)) control.release();
    return true;
  });
  handle('remote:host:clipboard', (page) => (controller(page) ? control.readClipboard() : null));
  handle('remote:host:clipboardSet', async (text, page) => {
    if (controller(page)) await control.writeClipboard(text);
    return true;
  });
  handle('remote:host:file', async (request, page) => {
    if (!controller(page)) return null;
    const answer = await control.file(request);
    if (!answer || answer === true || !('saved' in answer)) return answer;
    const name = basename(answer.saved);
    tell(`Received ${name} in Downloads, Agent Vantle remote.`);
    return { saved: name };
  });

  // --- the window that shows another computer
  const line = createClipboardLine(desktop.clipboard);
  handle('remote:view:clipboard', (page) => (viewing.of(page) ? line.read() : null));
  handle('remote:view:clipboardSet', async (text, page) => {
    if (viewing.of(page)) await line.write(text);
    return true;
  });
}
