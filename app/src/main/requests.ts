/** The one door for requests from the window: who asks is checked first, and a failure becomes the answer that the channel promises. */
import { APP_ORIGIN, type HostChannel, type HostRequests, type Pushes, type RuntimeChannel, type RuntimeRequests, type Wrapped } from '@agent-vantle/contract';
import type { BrowserWindow, IpcMain, IpcMainInvokeEvent } from 'electron';
import { sameOrigin } from './policies/addresses';

/** Arguments come from a page: whatever the table says, a handler has to look at them itself. */
type Untrusted<Arguments extends unknown[]> = { [Index in keyof Arguments]?: unknown };
type Handler<Request extends (...args: never[]) => unknown> = (...args: Untrusted<Parameters<Request>>) => ReturnType<Request> | Promise<ReturnType<Request>>;

/** A text of at most `limit` characters; anything that is no text becomes the empty one. */
export const text = (value: unknown, limit = 4096): string => (typeof value === 'string' ? value.slice(0, limit) : '');

export const record = (value: unknown): Record<string, unknown> =>
  value && typeof value === 'object' && !Array.isArray(value) ? (value as Record<string, unknown>) : {};

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error ?? ''));

export type Requests = ReturnType<typeof createRequests>;

export function createRequests({ ipcMain, getWindow }: { ipcMain: IpcMain; getWindow: () => BrowserWindow | null }) {
  let noteFirst = () => {};
  /** The page subscribes to pushes before it asks for anything; what is pushed earlier is lost. */
  const pageListens = new Promise<void>((resolve) => {
    noteFirst = resolve;
  });

  /** The main window's page, its top frame, still on the application's own pages. */
  function fromApp({ sender, senderFrame }: IpcMainInvokeEvent): boolean {
    const window = getWindow();
    if (!window || window.isDestroyed() || sender !== window.webContents) return false;
    if (senderFrame === null || senderFrame !== sender.mainFrame || !sameOrigin(senderFrame.url, APP_ORIGIN)) return false;
    noteFirst();
    return true;
  }

  /** `refused` answers a foreign sender and, unless `failed` is given, a failure too. */
  function handle<Channel extends HostChannel>(
    channel: Channel,
    refused: ReturnType<HostRequests[Channel]>,
    handler: Handler<HostRequests[Channel]>,
    failed: (error: unknown) => ReturnType<HostRequests[Channel]> = () => refused,
  ): void {
    ipcMain.handle(channel, async (event, ...args) => {
      if (!fromApp(event)) return refused;
      try {
        return await handler(...(args as Untrusted<Parameters<HostRequests[Channel]>>));
      } catch (error) {
        return failed(error);
      }
    });
  }

  function handleRuntime<Channel extends RuntimeChannel>(channel: Channel, handler: Handler<RuntimeRequests[Channel]>): void {
    ipcMain.handle(channel, async (event, ...args): Promise<Wrapped<unknown>> => {
      if (!fromApp(event)) return { ok: false, error: 'Not available here.' };
      try {
        return { ok: true, value: await handler(...(args as Untrusted<Parameters<RuntimeRequests[Channel]>>)) };
      } catch (error) {
        const code = (error as { code?: unknown } | null)?.code;
        return { ok: false, error: messageOf(error).slice(0, 500) || 'Something went wrong.', ...(code !== undefined && { code: String(code) }) };
      }
    });
  }

  /** Pushes reach the main window only, and only while it has a page. */
  function push<Channel extends keyof Pushes>(channel: Channel, payload: Pushes[Channel]): void {
    const window = getWindow();
    if (window && !window.isDestroyed() && !window.webContents.isDestroyed()) window.webContents.send(channel, payload);
  }

  return { handle, handleRuntime, push, pageListens };
}
