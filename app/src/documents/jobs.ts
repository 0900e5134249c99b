/** What the application has done with a document in a thread that lives only for it. */
import { parentPort } from 'node:worker_threads';

export type Job =
  | { job: 'extract'; name: string; bytes: Uint8Array }
  | { job: 'preview'; path: string }
  | { job: 'slides'; bytes: Uint8Array }
  | { job: 'create'; kind: 'docx' | 'pdf' | 'xlsx' | 'pptx'; output: string; options: object };
export type JobResult = { ok: true; value: unknown } | { ok: false; error: string };

async function work(job: Job): Promise<unknown> {
  switch (job.job) {
    case 'extract':
      return (await import('./extract-text')).extract(job.name, job.bytes);
    case 'preview':
      return (await import('./preview')).documentPreview(job.path);
    case 'slides':
      return (await import('./preview-slides')).presentationPreview(job.bytes);
    case 'create': {
      const { create, pdf } = (await import('./library')).library;
      const writers = { docx: create.createDocx, pdf: pdf.createPdf, xlsx: create.createXlsx, pptx: create.createPptx };
      return writers[job.kind](job.output, job.options);
    }
  }
}

export async function runJob(job: Job): Promise<void> {
  let result: JobResult;
  try {
    result = { ok: true, value: await work(job) };
  } catch (error) {
    result = { ok: false, error: (error as Error).message };
  }
  parentPort!.postMessage(result);
}
