/** Holds the run ledger's operations and takes them to the service in batches; what could not be sent waits on disk. */

import { readFileSync, rmSync } from 'node:fs';
import { record } from '@agent-vantle/contract/reading';
import { writeAtomic } from '../../../../base/atomic-file';
import { sha256 } from '../../../../base/digest';

export interface LedgerOp extends Record<string, unknown> {
  op: string;
  id: string;
  at: string;
}

export interface LedgerAnswer {
  accepted?: unknown;
  /** False when the service wants nothing for now. */
  recording?: unknown;
}

export interface QueueOptions {
  /** Null when the service did not take the batch. */
  send(ops: LedgerOp[]): Promise<LedgerAnswer | null>;
  enabled(): boolean;
  /** The key that the operations are sent under: those of one account are never sent for another. */
  account(): string;
  /** Without one, what is not sent is lost at the end. */
  file: string | null;
  now(): number;
  schedule(run: () => void, delay: number): unknown;
  cancel(timer: unknown): void;
}

const FLUSH_MS = 2000;
const RETRY_MS = 30_000;
const PAUSE_MS = 600_000;
const MOST_SENT = 400;
const MOST_HELD = 5000;

export function createQueue({ send, enabled, account, file, now, schedule, cancel }: QueueOptions) {
  const owner = () => sha256(account()).slice(0, 32);
  let queue: LedgerOp[] = [];
  let queuedFor = '';
  let timer: { due: number; handle: unknown } | null = null;
  let flushing: Promise<number> | null = null;
  let pausedUntil = 0;

  function read(): void {
    if (!file) return;
    try {
      const stored = record(JSON.parse(readFileSync(file, 'utf8')));
      queuedFor = String(stored.owner ?? '');
      queue = (Array.isArray(stored.ops) ? stored.ops : []).slice(-MOST_HELD);
    } catch {
      // Nothing was left over.
    }
  }

  function store(): void {
    try {
      if (file && queue.length) writeAtomic(file, JSON.stringify({ owner: queuedFor, ops: queue }));
      else if (file) rmSync(file, { force: true });
    } catch {
      // The queue in memory is tried again.
    }
  }

  function followAccount(): void {
    const current = owner();
    if (current === queuedFor) return;
    queue = [];
    queuedFor = current;
    store();
  }

  function arm(delay: number): void {
    const due = now() + delay;
    if (timer && timer.due <= due) return;
    if (timer) cancel(timer.handle);
    timer = { due, handle: schedule(() => void flush(), delay) };
  }

  async function sendAll(): Promise<number> {
    let accepted = 0;
    followAccount();
    while (queue.length) {
      const batch = queue.slice(0, MOST_SENT);
      const sentFor = queuedFor;
      const answer = await send(batch).catch(() => null);
      // Another account may have signed in meanwhile.
      followAccount();
      if (queuedFor !== sentFor) continue;
      if (!answer) {
        store();
        arm(RETRY_MS);
        return accepted;
      }
      queue = queue.filter((op) => !batch.includes(op));
      if (answer.recording === false) {
        queue = [];
        pausedUntil = now() + PAUSE_MS;
        break;
      }
      accepted += Number(answer.accepted) || 0;
    }
    store();
    return accepted;
  }

  function flush(): Promise<number> {
    if (flushing) return flushing;
    if (timer) cancel(timer.handle);
    timer = null;
    if (now() < pausedUntil || !enabled()) return Promise.resolve(0);
    flushing = sendAll().finally(() => {
      flushing = null;
    });
    return flushing;
  }

  read();
  if (queue.length) arm(FLUSH_MS);

  return {
    flush,
    pending: (): LedgerOp[] => [...queue],
    push(op: Omit<LedgerOp, 'at'>, urgent = false): void {
      if (!enabled()) return;
      followAccount();
      queue.push({ ...op, at: new Date(now()).toISOString() } as LedgerOp);
      if (queue.length > MOST_HELD) queue.shift();
      arm(urgent ? 0 : FLUSH_MS);
    },
  };
}
