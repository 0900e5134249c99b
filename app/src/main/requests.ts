/** The one door for requests from pages: who asks is checked first, what they send is read by the channel's row, and a failure becomes an answer. */
import {
  APP_ORIGIN,
  type Bridge,
  ENGINE_CHANNELS,
  HOST_CHANNELS,
  type HostChannel,
  type HostRequests,
  PUSHED_ELSEWHERE,
  type Pushes,
  type Row,
  type RuntimeChannel,
  type RuntimeRequests,
  type Wrapped,
} from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import type { BrowserWindow, IpcMain, IpcMainInvokeEvent, WebContents, WebFrameMain } from 'electron';
import { sameOrigin } from './policies/addresses';

/** The asking page comes last, for the few channels that serve several windows. */
type Handler<Request extends (...args: never[]) => unknown> = (
  ...args: [...Required<Parameters<Request>>, caller: WebContents]
) => ReturnType<Request> | Promise<ReturnType<Request>>;

/** The pages behind one bridge object: which are open, and whether a frame still shows the page that was given the bridge. */
export interface TrustedPages {
  open(): WebContents[];
  shows(frame: WebFrameMain): boolean;
}

const WENT_WRONG = 'Something went wrong.';

export type Requests = ReturnType<typeof createRequests>;

/** A mistake in the program, not an answer that somebody meant: its words help no person, and its place helps whoever mends it. */
const isFault = (error: unknown): boolean =>
  (error instanceof TypeError || error instanceof ReferenceError || error instanceof RangeError) && !('code' in error) && error.cause === undefined;

interface Parts {
  ipcMain: IpcMain;
  getWindow: () => BrowserWindow | null;
  warn?: (text: string) => void;
}

export function createRequests({ ipcMain, getWindow, warn = () => {} }: Parts) {
  const note = (channel: string, error: unknown) => warn(`${channel} failed: ${(error instanceof Error && error.stack) || messageOf(error)}`);

  let noteFirst = () => {};
  /** The page subscribes to pushes before it asks for anything; what is pushed earlier is lost. */
  const pageListens = new Promise<void>((resolve) => {
    noteFirst = resolve;
  });

  const answered = new Set<string>();

  const pages = new Map<Bridge, TrustedPages>([
    [
      'app',
      {
        open() {
          const window = getWindow();
          return window && !window.isDestroyed() ? [window.webContents] : [];
        },
        shows: ({ url }) => sameOrigin(url, APP_ORIGIN),
      },
    ],
  ]);

  /** Whoever opens further windows or views with a bridge of their own names their pages here. */
  const trust = (bridge: Exclude<Bridge, 'app'>, trusted: TrustedPages) => void pages.set(bridge, trusted);

  function mayAsk({ sender, senderFrame }: IpcMainInvokeEvent, bridges: Bridge[]): boolean {
    if (senderFrame === null || senderFrame !== sender.mainFrame) return false;
    const bridge = bridges.find((name) => pages.get(name)?.open().includes(sender));
    if (!bridge || !pages.get(bridge)!.shows(senderFrame)) return false;
    if (bridge === 'app') noteFirst();
    return true;
  }

  function listen(channel: string, { names, read }: Row, refuse: () => unknown, answer: (args: unknown[]) => Promise<unknown>): void {
    const bridges = Object.keys(names) as Bridge[];
    answered.add(channel);
    ipcMain.handle(channel, async (event, ...args) =>
      mayAsk(event, bridges) ? answer([...read.map((reader, index) => reader(args[index])), event.sender]) : refuse(),
    );
  }

  /** A failure gets the row's refusal unless `failed` says more. */
  function handle<Channel extends HostChannel>(
    channel: Channel,
    handler: Handler<HostRequests[Channel]>,
    failed?: (error: unknown) => ReturnType<HostRequests[Channel]>,
  ): void {
    const row = HOST_CHANNELS[channel] as unknown as Row;
    listen(
      channel,
      row,
      () => row.refused,
      async (args) => {
        try {
          return await handler(...(args as never));
        } catch (error) {
          const fault = isFault(error);
          if (fault || !failed) note(channel, error);
          return failed ? failed(fault ? new Error(WENT_WRONG) : error) : row.refused;
        }
      },
    );
  }

  function handleRuntime<Channel extends RuntimeChannel>(channel: Channel, handler: Handler<RuntimeRequests[Channel]>): void {
    const refuse = (): Wrapped<never> => ({ ok: false, error: 'Not available here.' });
    listen(channel, ENGINE_CHANNELS[channel] as unknown as Row, refuse, async (args): Promise<Wrapped<unknown>> => {
      try {
        return { ok: true, value: await handler(...(args as never)) };
      } catch (error) {
        if (isFault(error)) {
          note(channel, error);
          return { ok: false, error: WENT_WRONG };
        }
        const code = (error as { code?: unknown } | null)?.code;
        return { ok: false, error: messageOf(error).slice(0, 500) || WENT_WRONG, ...(code !== undefined && { code: String(code) }) };
      }
    });
  }

  /** A row of the tables that nobody handles is a mistake, found at the first start. */
  function expectAll(): void {
    const forgotten = [...Object.keys(HOST_CHANNELS), ...Object.keys(ENGINE_CHANNELS)].filter((channel) => !answered.has(channel));
    if (forgotten.length) throw new Error(`Nothing handles ${forgotten.join(', ')}.`);
  }

  /** Reaches the pages that listen to the channel, as long as they are open; `only` narrows it to one of them. */
  function push<Channel extends keyof Pushes>(channel: Channel, payload: Pushes[Channel], only?: WebContents): void {
    for (const page of pages.get(PUSHED_ELSEWHERE[channel] ?? 'app')?.open() ?? []) {
      if (!page.isDestroyed() && (!only || page === only)) page.send(channel, payload);
    }
  }

  return { handle, handleRuntime, expectAll, push, trust, pageListens };
}
