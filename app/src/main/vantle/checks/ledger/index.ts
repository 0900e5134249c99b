/** The run ledger: how the agent worked, in short lines without content, for the service. Off unless the settings say otherwise. */
import { join } from 'node:path';
import type { EngineEvent } from '@agent-vantle/contract';
import type { EngineFrame } from '@agent-vantle/contract/wire';
import type { Config } from '../../../config';
import type { RequestService } from '../../../service-request';
import { createObserver } from './observer';
import { createOperations } from './operations';
import { createQueue, type QueueOptions } from './queue';

/**
 * How long the setting is kept before it is read again. `enabled` runs for each event and again
 * for each pushed operation, so reading it every time would be costly.
 */
const SETTING_FRESH_MS = 5000;
const TIMEOUT_MS = 8000;
const LONGEST_ANSWER = 4096;
/**
 * The HTTP status "Accepted"; with any other status the batch stays queued.
 */
const TAKEN = 202;

export type LedgerOptions = Pick<QueueOptions, 'send' | 'enabled' | 'account' | 'file'> & Partial<QueueOptions>;

export function createLedger({
  now = Date.now,
  // Nothing here keeps the application running.
  schedule = (run, delay) => setTimeout(run, delay).unref(),
  cancel = (timer) => clearTimeout(timer as NodeJS.Timeout),
  ...options
}: LedgerOptions) {
  // Built from the inside out: the observer turns events into operations, and the operations push
  // onto the queue. All three share one clock, so step times and retry times can be moved together
  // in a test.
  const queue = createQueue({ ...options, now, schedule, cancel });
  const operations = createOperations(queue);
  const observer = createObserver(operations, now);
  return {
    ...operations,
    flush: queue.flush,
    pending: queue.pending,
    observe(event: EngineEvent, frame: EngineFrame | null): void {
      // While the ledger is off, events are not followed either, so no chats or usage are
      // gathered.
      if (options.enabled()) observer(event, frame);
    },
  };
}

export interface LedgerParts {
  config: Config;
  askService: RequestService;
  gatewayOrigin: string;
}

export function createServiceLedger({ config, askService, gatewayOrigin }: LedgerParts) {
  const key = () => config.readKey('agentvantle') ?? '';
  // With `at` at 0 the first call to `enabled` reads the settings.
  let setting = { at: 0, on: false };
  return createLedger({
    account: key,
    file: join(config.HOME, 'ledger-queue.json'),
    enabled() {
      if (Date.now() - setting.at >= SETTING_FRESH_MS) setting = { at: Date.now(), on: config.read().ledgerUpload === true };
      return setting.on;
    },
    async send(ops) {
      // Null tells the queue that nothing was taken: it stores the operations and tries again
      // later, which suits a person who has yet to sign in.
      if (!key() || !gatewayOrigin.startsWith('https://')) return null;
      const { status, text } = await askService(`${gatewayOrigin}/v1/ledger/batch`, {
        method: 'POST',
        headers: { authorization: `Bearer ${key()}`, 'content-type': 'application/json' },
        body: JSON.stringify({ ops }),
        idleMs: TIMEOUT_MS,
        limit: LONGEST_ANSWER,
      });
      // An answer that is not JSON throws here, and the queue treats a rejected send like null.
      return status === TAKEN ? JSON.parse(text) : null;
    },
  });
}
