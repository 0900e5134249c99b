/** The documents tool server: started by the engine in the project folder, spoken to over standard input and output. */
import { Console } from 'node:console';
import { isMainThread, workerData } from 'node:worker_threads';
import { serve } from './protocol';
import { answerCalls, createToolThread } from './threads';

if (isMainThread) {
  // Standard output carries answers and nothing else.
  globalThis.console = new Console(process.stderr, process.stderr);
  const { callTool, stop } = createToolThread(new URL(import.meta.url));
  await serve(process.stdin, process.stdout, callTool);
  await stop();
} else if (workerData) {
  const { runJob } = await import('../jobs');
  await runJob(workerData);
} else answerCalls();
