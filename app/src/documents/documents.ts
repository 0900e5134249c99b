/** Documents for the main process, which never opens one itself: each is read or written in a thread of its own. */
import { Worker } from 'node:worker_threads';
import type { PreviewContent } from '@agent-vantle/contract';
import type { DocumentBlock } from './blocks';
import type { Job, JobResult } from './jobs';
import type { PresentationPreview } from './preview-slides';
import type { SimpleSlide } from './simple-slides';

export const EXTRACT_TIMEOUT_MS = 90_000;
const MAX_HEAP_MB = 1024;

interface CreateOptions {
  docx: { markdown?: string; blocks?: DocumentBlock[]; title?: string; rtl?: boolean };
  pdf: CreateOptions['docx'];
  xlsx: { sheets: { name?: string; rows: unknown[][] }[] };
  pptx: { title?: string; slides: SimpleSlide[] };
}

/** `program` is the built documents tool server, which also does these jobs. */
export function createDocuments({ program, timeout = EXTRACT_TIMEOUT_MS, memory = MAX_HEAP_MB }: { program: string | URL; timeout?: number; memory?: number }) {
  function run(job: Job, { limit = timeout, transfer = [] as ArrayBuffer[], folder = '' } = {}): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const worker = new Worker(program, {
        workerData: job,
        transferList: transfer,
        env: { ...process.env, ...(folder && { AV_DOC_PROJECT: folder }) },
        resourceLimits: { maxOldGenerationSizeMb: memory },
      });
      const settle = (finish: () => void) => {
        clearTimeout(timer);
        worker.removeAllListeners();
        worker.on('error', () => {}); // it is being ended, and its last words change nothing
        void worker.terminate().catch(() => {});
        finish();
      };
      const fail = (message: string) => settle(() => reject(new Error(message)));
      const timer = setTimeout(() => fail('Reading this document took too long. Attach a smaller section.'), limit);
      worker.on('message', (result: JobResult) => (result.ok ? settle(() => resolve(result.value)) : fail(result.error || 'The document could not be read.')));
      worker.on('error', (error: NodeJS.ErrnoException) =>
        fail(error.code === 'ERR_WORKER_OUT_OF_MEMORY' ? 'This document is too large to be read here.' : error.message),
      );
      worker.on('exit', (code) => fail(`The document reader stopped unexpectedly (${code}).`));
    });
  }

  return {
    /** The caller's bytes stay untouched: a copy of them moves into the thread. */
    extract(name: string, given: Uint8Array, limit?: number): Promise<string> {
      const bytes = new Uint8Array(given);
      return run({ job: 'extract', name, bytes }, { limit, transfer: [bytes.buffer] }) as Promise<string>;
    },
    preview: (path: string) => run({ job: 'preview', path }) as Promise<PreviewContent | undefined>,
    slides: (bytes: Uint8Array) => run({ job: 'slides', bytes }) as Promise<PresentationPreview>,
    /** Pictures that the content names are looked up in `folder`. */
    create: <Kind extends keyof CreateOptions>(kind: Kind, output: string, options: CreateOptions[Kind], folder?: string) =>
      run({ job: 'create', kind, output, options }, { folder }) as Promise<string>,
  };
}

export type Documents = ReturnType<typeof createDocuments>;
