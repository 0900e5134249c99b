/** Empties this computer's mailbox at the service, for as long as there is something to wait for. */
import { messageOf } from '@agent-vantle/contract/reading';
import type { Answer, RemoteService } from './service';
import type { SettingsView } from './settings';

const OFF_RETRY_MS = 300_000;
const ERROR_RETRY_MS = 15_000;

export interface MailboxOptions {
  service: Pick<RemoteService, 'poll'>;
  settings: () => SettingsView;
  platform: string;
  macs: () => string[];
  signedIn: () => boolean;
  /** A viewer is connected, or this computer views another. */
  connected: () => boolean;
  route: (message: unknown) => void;
  /** The person has ended remote access on the web site. */
  turnedOff: () => void;
  /** This computer is signed out of the account: its key counts no more. */
  refused: () => void;
  log: (text: string) => void;
  /** Resolves after this time, or when the signal says so. */
  wait?: (ms: number, signal: AbortSignal) => Promise<void>;
}

const sleep = (ms: number, signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    const timer = setTimeout(resolve, ms);
    timer.unref();
    signal.addEventListener('abort', () => {
      clearTimeout(timer);
      resolve();
    });
  });

export function createMailbox({ service, settings, platform, macs, signedIn, connected, route, turnedOff, refused, log, wait = sleep }: MailboxOptions) {
  let polling = false;
  let stopped = true;
  let round = new AbortController();

  const wanted = () => !stopped && (settings().host || connected());

  function hosting(): Record<string, string> {
    const { host, name, since } = settings();
    return host ? { host: '1', name, platform, since: String(since), macs: macs().join() } : {};
  }

  /** How long to rest before the next poll. */
  function take({ status, data }: Answer): number {
    if (status === 200 && data.disable === true && settings().host) {
      turnedOff();
      return 0;
    }
    if (status === 200 && Array.isArray(data.messages)) {
      for (const message of data.messages) {
        try {
          route(message);
        } catch (error) {
          log(`Remote: a message could not be dealt with: ${messageOf(error)}`);
        }
      }
      return 0;
    }
    if (status === 401) refused();
    const isOff = status === 401 || status === 404 || (status === 0 && !signedIn());
    return isOff ? OFF_RETRY_MS : ERROR_RETRY_MS;
  }

  async function poll(): Promise<void> {
    if (polling) return;
    polling = true;
    while (wanted()) {
      round = new AbortController();
      const { signal } = round;
      const answer = await service.poll(hosting(), signal, connected());
      // What came all the same was taken out of the mailbox, and is lost unless it is routed now.
      const rest = stopped || (signal.aborted && answer.status !== 200) ? 0 : take(answer);
      if (rest && !signal.aborted) await wait(rest, signal);
    }
    polling = false;
  }

  return {
    start(): void {
      stopped = false;
      void poll();
    },
    /** What it waits for, or tells of this computer, has changed. */
    refresh(): void {
      if (stopped) return;
      round.abort();
      void poll();
    },
    stop(): void {
      stopped = true;
      round.abort();
    },
  };
}
