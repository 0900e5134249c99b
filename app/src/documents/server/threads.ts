/** Documents are worked on in a thread of their own: one that needs too much memory ends that thread and nothing else. */
import { parentPort, Worker } from 'node:worker_threads';
import { versionOf } from '@agent-vantle/system/files';
import { within } from '../../base/time-limit';
import type { Versions } from '../../base/written-files';
import { type Answer, answer, FROM_MEMORY } from './call';
import { READ_ONLY } from './tools';

const MAX_HEAP_MB = 2048;
const TOO_MUCH: Answer = { text: 'This document needs more memory than the document tools may use. Work with a smaller part of it.', isError: true };
const STOPPED: Answer = { text: 'The document tool stopped unexpectedly. Try again.', isError: true };

const TOO_LONG: Answer = { text: 'This document takes too long to work on: it may be damaged, or built to be. Work with a smaller part of it.', isError: true };

/** A document of some kilobytes may be built to keep a program busy for hours. */
const LIMITS_MS = { reading: 60_000, writing: 480_000 };

interface Call {
  name: unknown;
  given: unknown;
  chat?: string;
  seen: Versions;
}

/** Does one call after the other: so it is known which document ended the thread, and the others lose nothing. */
function createLine(program: URL, limit: number) {
  let worker: Worker | undefined;
  let settle: (answer: Answer) => void = () => {};
  let last: Promise<unknown> = Promise.resolve();

  /** The next call gets a thread that no document has been in. */
  function leave(): void {
    void worker?.terminate();
    worker = undefined;
  }

  function start(): Worker {
    const started = new Worker(program, { stdout: true, resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB } });
    // Standard output belongs to the protocol.
    started.stdout.pipe(process.stderr, { end: false });
    const end = (answer: Answer) => {
      if (worker !== started) return;
      worker = undefined;
      settle(answer);
    };
    started.on('message', (answer: Answer) => {
      if (worker !== started) return;
      if (answer.isUnforeseen) leave();
      settle(answer);
    });
    started.on('error', (error: NodeJS.ErrnoException) => {
      process.stderr.write(`[documents] ${error.stack ?? error}\n`);
      end(error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? TOO_MUCH : STOPPED);
    });
    started.on('exit', () => end(STOPPED));
    return started;
  }

  async function run(call: Call): Promise<Answer> {
    worker ??= start();
    const answered = new Promise<Answer>((resolve) => {
      settle = resolve;
    });
    worker.postMessage(call);
    return within(limit, answered, () => {
      leave();
      return TOO_LONG;
    });
  }

  return {
    call(call: Call): Promise<Answer> {
      const result = last.then(() => run(call));
      last = result;
      return result;
    },
    stop: () => worker?.terminate(),
  };
}

function isUnchanged(path: string, version: string): boolean {
  try {
    return versionOf(path) === version;
  } catch {
    return false; // it can't be looked at any more
  }
}

/** Calls tools in threads that run `program`; each starts with its first call and stays. Reading doesn't wait for writing. */
export function createToolThread(program: URL, limits = LIMITS_MS) {
  const reading = createLine(program, limits.reading);
  const writing = createLine(program, limits.writing);
  /** What each chat has seen of its documents. */
  const chats = new Map<string | undefined, Versions>();
  return {
    async callTool(name: unknown, given: unknown, chat?: string, seenElsewhere: Versions = new Map()): Promise<Answer> {
      const seen: Versions = chats.get(chat) ?? new Map();
      chats.set(chat, seen);
      for (const [path, version] of seenElsewhere) seen.set(path, version);
      for (const [path, version] of seen) if (!isUnchanged(path, version)) seen.delete(path);
      const { known, ...said } = await (READ_ONLY.includes(String(name)) ? reading : writing).call({ name, given, chat, seen });
      const isShown = [...READ_ONLY, ...FROM_MEMORY].includes(String(name));
      // An edit shows the chat nothing of what others wrote beside it.
      const shown = said.isError ? [] : [...(known ?? [])].filter(([path]) => isShown || seen.has(path));
      for (const [path, version] of shown) seen.set(path, version);
      return { ...said, ...(shown.length && { known: new Map(shown) }) };
    },
    stop: async () => {
      await Promise.all([reading.stop(), writing.stop()]);
    },
  };
}

/** The other side. */
export function answerCalls(): void {
  const port = parentPort!;
  port.on('message', async ({ name, given, chat, seen }: Call) => port.postMessage(await answer(name, given, chat, seen)));
}
