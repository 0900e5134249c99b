/** Keeps the engine's event stream open and hands on every frame, in order. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineFrame } from '@agent-vantle/contract/wire';
import { createMapperState, createSseParser, type MapperState } from '../../normalize';
import { messageOf } from '../errors';
import type { EngineHandle, HostState } from '../state';

export interface EventStream {
  close(): void;
}

const FIRST_DELAY = 250;
const LONGEST_DELAY = 5_000;

export function connectEvents(state: HostState, engine: EngineHandle, handleFrame: (frame: EngineFrame, mapper: MapperState) => void): EventStream {
  const closed = new AbortController();
  // Tool calls in flight outlive a broken connection, so the mapper state does too.
  const mapper = createMapperState();
  // Waits grow 250, 500, 1000, 2000, 4000 and then stay at 5000 ms while every attempt fails.
  let delay = FIRST_DELAY;

  async function readOnce(): Promise<void> {
    const response = await fetch(`${engine.url}/api/event`, { headers: engine.headers, signal: closed.signal });
    if (!response.ok || !response.body) throw new Error(`event stream ${response.status}`);
    // A stream that opened counts as recovery, so the next break is retried after 250 ms again.
    delay = FIRST_DELAY;
    const parser = createSseParser();
    const decoder = new TextDecoder();
    for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
      // With `stream: true` the decoder keeps back the first bytes of a character cut between two
      // chunks; without it both halves would turn into replacement characters.
      for (const frame of parser.push(decoder.decode(chunk, { stream: true }))) {
        // Caught for each frame, so that one the handler throws on does not cost the frames behind
        // it or the connection.
        try {
          handleFrame(frame as EngineFrame, mapper);
        } catch (error) {
          state.log(`event frame: ${messageOf(error)}`);
        }
      }
    }
  }

  async function run(): Promise<void> {
    // A replaced engine ends the loop too, or two streams would go on side by side.
    while (!closed.signal.aborted && state.engine === engine) {
      try {
        await readOnce();
      } catch (error) {
        if (!closed.signal.aborted) state.log(`event stream interrupted: ${(error instanceof Error && error.name) || 'error'}`);
      }
      // A body that ends normally arrives here as well and is opened again after the pause.
      if (closed.signal.aborted) return;
      await sleep(delay, undefined, { ref: false });
      delay = Math.min(delay * 2, LONGEST_DELAY);
    }
  }

  void run();
  return { close: () => closed.abort() };
}
