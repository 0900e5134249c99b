/** The engine's event stream, kept open until it is closed. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { EngineProcess } from '../launch';

const AGAIN_MS = 250;

function frameOf(block: string): { type?: unknown } | null {
  const text = block
    .split(/\r?\n/)
    .filter((line) => line.startsWith('data:'))
    .map((line) => line.slice(5).trim())
    .join('\n');
  try {
    return JSON.parse(text);
  } catch {
    // A comment that keeps the connection alive, or nothing that this version knows.
    return null;
  }
}

export function openStream({ url, headers }: EngineProcess, onFrame: (frame: { type?: unknown }) => void): () => void {
  const closed = new AbortController();

  async function read(): Promise<void> {
    const response = await fetch(`${url}/api/event`, { headers, signal: closed.signal });
    const decoder = new TextDecoder();
    let rest = '';
    for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
      const blocks = (rest + decoder.decode(chunk, { stream: true })).split(/\r?\n\r?\n/);
      rest = blocks.pop()!;
      for (const block of blocks) {
        const frame = frameOf(block);
        if (frame) onFrame(frame);
      }
    }
  }

  async function run(): Promise<void> {
    while (!closed.signal.aborted) {
      // A broken stream is opened again; that the engine has ended is told elsewhere.
      await read().catch(() => {});
      await sleep(AGAIN_MS, undefined, { ref: false });
    }
  }
  void run();
  return () => closed.abort();
}
