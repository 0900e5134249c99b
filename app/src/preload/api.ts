/** The bridges' members: each asks one channel and sends only what the channel takes. */
import {
  ENGINE_CHANNELS,
  ENGINE_MEMBERS,
  HOST_CHANNELS,
  HOST_MEMBERS,
  type HostApi,
  PREVIEW_MEMBERS,
  type PreviewApi,
  type Pushes,
  type Row,
  type Unsubscribe,
} from '@agent-vantle/contract';

/**
 * The part of Electron's ipcRenderer that the bridges use, so anything with these three methods
 * can take its place.
 */
export interface ChannelClient {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  on(channel: string, listener: (event: unknown, payload: unknown) => void): unknown;
  removeListener(channel: string, listener: (event: unknown, payload: unknown) => void): unknown;
}

/**
 * Turns undefined into "undefined", whereas text below turns it into "".
 */
const textOf = (value: unknown) => String(value);
const text = (value: unknown) => String(value ?? '');

/** Whatever a caller passes along, such as a click event, only what the row reads goes out. */
export function requestsOf(client: ChannelClient, members: object, table: object): Record<string, (...args: unknown[]) => Promise<unknown>> {
  const rows = table as Record<string, Row>;
  return Object.fromEntries(
    (Object.entries(members) as [string, string][]).map(([member, channel]) => {
      // Looked up while the object is built, so a member whose channel has no row fails at once
      // and not at its first call.
      const { read } = rows[channel]!;
      // The row's readers decide how many arguments go out: extra ones are dropped, and a missing
      // one reaches its reader as undefined. With no readers, only the channel is sent.
      return [member, (...args: unknown[]) => client.invoke(channel, ...read.map((reader, index) => reader(args[index])))];
    }),
  );
}

/**
 * Wraps each handler so that the page gets the payload without Electron's event. The wrapper is
 * kept for removal, because removeListener finds a listener by identity.
 */
function listenerFor(client: ChannelClient) {
  return <Channel extends keyof Pushes>(channel: Channel, handler: (payload: Pushes[Channel]) => void): Unsubscribe => {
    const listener = (_event: unknown, payload: unknown) => handler(payload as Pushes[Channel]);
    client.on(channel, listener);
    return () => {
      client.removeListener(channel, listener);
    };
  };
}

export function buildApi(client: ChannelClient, pathOf: (file: File) => string, platform: string): HostApi {
  const listen = listenerFor(client);
  const own: Partial<HostApi> = {
    droppedPath(file) {
      try {
        return pathOf(file);
      } catch {
        // Not a file of this computer.
        return '';
      }
    },
    // Returns nothing, unlike its neighbours: the page can't remove this listener again.
    onDeviceLogin: (handler) => void listen('device:update', handler),
    onUsageAlert: (handler) => listen('shell:usageAlert', handler),
    // The payload is one object, but the handler takes two texts.
    onToolProgress: (handler) => listen('tools:progress', ({ id, line }) => handler(textOf(id), textOf(line))),
    onToolBackground: (handler) =>
      listen('tools:background', ({ id, title, purpose, size }) => {
        if (typeof id === 'string') handler({ id, title: text(title), purpose: text(purpose), size: text(size) });
      }),
    onDictationProgress: (handler) => listen('dictation:progress', handler),
    onDictationCancelled: (handler) => listen('dictation:cancelled', () => handler()),
    platform,
  };
  const engine = {
    ...requestsOf(client, ENGINE_MEMBERS, ENGINE_CHANNELS),
    onEvent: (handler: (event: Pushes['vantle:event']) => void) => listen('vantle:event', handler),
    onPty: (handler: (push: Pushes['vantle:pty']) => void) => listen('vantle:pty', handler),
    onApp: (handler: (state: Pushes['vantle:app']) => void) => listen('vantle:app', handler),
  };
  // Later entries win, so a member written out above replaces a request of the same name.
  return { ...requestsOf(client, HOST_MEMBERS, HOST_CHANNELS), ...own, engine } as HostApi;
}

/**
 * Its requests are read by the host's channel table, and its two listeners stay for as long as the
 * page does.
 */
export function buildPreviewApi(client: ChannelClient): PreviewApi {
  const listen = listenerFor(client);
  return {
    ...requestsOf(client, PREVIEW_MEMBERS, HOST_CHANNELS),
    onRender: (handler: (payload: Pushes['preview:render']) => void) => void listen('preview:render', handler),
    onWebState: (handler: (state: Pushes['preview:webState']) => void) => void listen('preview:webState', handler),
  } as PreviewApi;
}
