/** Keeps one agent engine running: a growing delay between restarts, and an end to them when they come too often. */

import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '@agent-vantle/contract/reading';
import type { EngineProcess, ExitRecord } from './launch';

export type SupervisorEvent<E = EngineProcess> =
  { type: 'started'; engine: E } | { type: 'restarting'; exit: ExitRecord; attempt: number; delay: number } | { type: 'gave-up'; exit: ExitRecord };

export interface SuperviseOptions<E = EngineProcess> {
  maxRestarts?: number;
  windowMs?: number;
  baseDelayMs?: number;
  onEvent?(event: SupervisorEvent<E>): void;
  now?(): number;
  sleep?(ms: number): Promise<unknown>;
}

export interface EngineSupervisor<E = EngineProcess> {
  /** The last engine that became ready; null after a failed launch. */
  readonly engine: E | null;
  readonly gaveUp: Promise<ExitRecord>;
  readonly done: Promise<void>;
  stop(): Promise<void>;
}

type Supervised = Pick<EngineProcess, 'exited' | 'stop'>;

/** `launch` gets a signal that fires when supervision stops, so that a launch still under way can end early. */
export function supervise<E extends Supervised = EngineProcess>(
  launch: (signal: AbortSignal) => Promise<E>,
  options: SuperviseOptions<E> = {},
): EngineSupervisor<E> {
  const { maxRestarts = 3, windowMs = 600_000, baseDelayMs = 500, onEvent = () => {}, now = Date.now, sleep = (ms) => wait(ms) } = options;
  const stopping = new AbortController();
  const restarts: number[] = [];
  let engine: E | null = null;
  let launching: Promise<E> | undefined;
  const { promise: gaveUp, resolve: giveUp } = withResolvers<ExitRecord>();

  async function runOnce(): Promise<ExitRecord> {
    try {
      launching = launch(stopping.signal);
      engine = await launching;
    } catch (error) {
      engine = null;
      return { error: messageOf(error) };
    } finally {
      launching = undefined;
    }
    if (!stopping.signal.aborted) onEvent({ type: 'started', engine });
    return engine.exited;
  }

  async function loop() {
    while (!stopping.signal.aborted) {
      const exit = await runOnce();
      if (stopping.signal.aborted) return;
      const at = now();
      while (restarts.length && at - (restarts[0] as number) > windowMs) restarts.shift();
      if (restarts.length >= maxRestarts) {
        onEvent({ type: 'gave-up', exit });
        giveUp(exit);
        return;
      }
      const delay = baseDelayMs * 2 ** restarts.length;
      restarts.push(at);
      onEvent({ type: 'restarting', exit, attempt: restarts.length, delay });
      await sleep(delay);
    }
  }

  const done = loop();
  return {
    get engine() {
      return engine;
    },
    gaveUp,
    done,
    async stop() {
      stopping.abort();
      // The engine of a launch still under way must go too; a launch that fails leaves nothing running.
      const current = launching ? await launching.catch(() => null) : engine;
      await current?.stop();
    },
  };
}

function withResolvers<T>() {
  let resolve!: (value: T) => void;
  const promise = new Promise<T>((done) => {
    resolve = done;
  });
  return { promise, resolve };
}
