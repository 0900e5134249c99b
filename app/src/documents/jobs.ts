/** What the application has done with a document in a thread that lives only for it. */
import { existsSync } from 'node:fs';
import { basename } from 'node:path';
import { parentPort } from 'node:worker_threads';
import { knownVersion, watchWriting } from '../base/written-files';
import type { DocumentBlock } from './blocks';

export type Job =
  | { job: 'extract'; name: string; bytes: Uint8Array }
  | { job: 'preview'; path: string }
  | { job: 'slides'; bytes: Uint8Array }
  | { job: 'create'; kind: 'docx' | 'pdf' | 'xlsx' | 'pptx'; output: string; options: { blocks?: DocumentBlock[]; [name: string]: unknown } };
export type JobResult = { ok: true; value: unknown } | { ok: false; error: string };

/** One picture that can't be had, such as one on the web, would keep a whole answer from being saved: its words stand in for it. */
async function readable(block: DocumentBlock): Promise<DocumentBlock> {
  if (block.type !== 'image') return block;
  const { loadPicture } = await import('./drawings');
  try {
    await loadPicture(block.path);
    return block;
  } catch {
    const { asWritten } = await import('./blocks');
    const words = block.caption ?? asWritten(block.path);
    return { type: 'paragraph', text: /^https?:/.test(block.path) ? `[${words}](<${block.path}>)` : words };
  }
}

async function work(job: Job): Promise<unknown> {
  switch (job.job) {
    case 'extract':
      return (await import('./extract-text')).extract(job.name, job.bytes);
    case 'preview':
      return (await import('./preview')).documentPreview(job.path);
    case 'slides':
      return (await import('./preview-slides')).presentationPreview(job.bytes);
    case 'create': {
      // The name was free a moment ago.
      knownVersion(job.output);
      if (existsSync(job.output)) throw new Error(`${basename(job.output)} exists already.`);
      const { create, pdf } = (await import('./library')).library;
      const writers = { docx: create.createDocx, pdf: pdf.createPdf, xlsx: create.createXlsx, pptx: create.createPptx };
      const { blocks } = job.options;
      return writers[job.kind](job.output, blocks ? { ...job.options, blocks: await Promise.all(blocks.map(readable)) } : job.options);
    }
  }
}

export async function runJob(job: Job): Promise<void> {
  let result: JobResult;
  try {
    result = { ok: true, value: await watchWriting(() => work(job)).done };
  } catch (error) {
    result = { ok: false, error: (error as Error).message };
  }
  parentPort!.postMessage(result);
}
