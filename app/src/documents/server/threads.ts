/** Documents are worked on in a thread of their own: one that needs too much memory ends that thread and nothing else. */
import { parentPort, Worker } from 'node:worker_threads';
import { type Answer, answer } from './call';

const MAX_HEAP_MB = 2048;
const TOO_MUCH: Answer = { text: 'This document needs more memory than the document tools may use. Work with a smaller part of it.', isError: true };
const STOPPED: Answer = { text: 'The document tool stopped unexpectedly. Try again.', isError: true };

interface Call {
  id: number;
  name: unknown;
  given: unknown;
  chat?: string;
}

/** Calls tools in a thread that runs `program`; it starts with the first call and stays. */
export function createToolThread(program: URL) {
  const pending = new Map<number, (answer: Answer) => void>();
  let worker: Worker | undefined;
  let calls = 0;

  function start(): Worker {
    const started = new Worker(program, { stdout: true, resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB } });
    // Standard output belongs to the protocol.
    started.stdout.pipe(process.stderr, { end: false });
    let failure = STOPPED;
    let isSound = true;
    started.on('message', ({ id, result }: { id: number; result: Answer }) => {
      pending.get(id)?.(result);
      pending.delete(id);
      if (result.isUnforeseen) isSound = false;
      if (isSound || pending.size > 0) return;
      // The next call gets a thread that no document has been in.
      worker = undefined;
      started.removeAllListeners('exit');
      void started.terminate();
    });
    started.on('error', (error: NodeJS.ErrnoException) => {
      process.stderr.write(`[documents] ${error.stack ?? error}\n`);
      if (error.code === 'ERR_WORKER_OUT_OF_MEMORY') failure = TOO_MUCH;
    });
    started.on('exit', () => {
      if (worker === started) worker = undefined;
      for (const settle of pending.values()) settle(failure);
      pending.clear();
    });
    return started;
  }

  return {
    callTool(name: unknown, given: unknown, chat?: string): Promise<Answer> {
      worker ??= start();
      const id = ++calls;
      return new Promise((resolve) => {
        pending.set(id, resolve);
        worker!.postMessage({ id, name, given, chat } satisfies Call);
      });
    },
    stop: async () => {
      await worker?.terminate();
    },
  };
}

/** The other side: answers calls in the order in which they are done. */
export function answerCalls(): void {
  const port = parentPort!;
  port.on('message', async ({ id, name, given, chat }: Call) => port.postMessage({ id, result: await answer(name, given, chat) }));
}
