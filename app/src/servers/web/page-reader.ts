/** Pages are made into text in a thread of their own: what a stranger wrote may keep that busy, and nothing else. */
import { Worker } from 'node:worker_threads';
import { fetchPage, type Page } from './fetch-page';
import type { PageText } from './page-text';

const LIMIT_MS = 10_000;
const MAX_HEAP_MB = 512;

export function readInThread(program: URL, html: string, address: string, limit = LIMIT_MS): Promise<PageText> {
  const worker = new Worker(program, { workerData: { html, address }, resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB } });
  return new Promise<PageText>((resolve, reject) => {
    const fail = () => reject(new Error(`${address} is built in a way that can't be read as text.`));
    const timer = setTimeout(fail, limit);
    worker.on('message', resolve).on('error', fail);
    worker.on('exit', () => {
      clearTimeout(timer);
      fail();
    });
  }).finally(() => void worker.terminate());
}

/** For the tool servers, which stand beside the thread's program. */
export const readWebPage = (address: string): Promise<Page> =>
  fetchPage(address, { read: (html, from) => readInThread(new URL('./page-text.mjs', import.meta.url), html, from) });
