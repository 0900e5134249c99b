/** Notes which of the person's files a tool call writes or deletes, so that an undo can tell them from what others did meanwhile. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { WRITTEN_FILES } from '@agent-vantle/contract/agent-tools';

const calls = new AsyncLocalStorage<Set<string>>();

/** Outside a tool call nobody asks. */
export function noteWritten(...paths: string[]): void {
  for (const path of paths) calls.getStore()?.add(path);
}

/** Does a call's work; `written` is complete once it has ended, also when it fails. */
export function watchWriting<T>(work: () => Promise<T>): { done: Promise<T>; written: ReadonlySet<string> } {
  const written = new Set<string>();
  return { done: calls.run(written, work), written };
}

/** What the engine reads in the result of a call. */
export const writtenNote = (paths: Iterable<string> = []) => {
  const written = [...paths];
  return written.length ? { _meta: { [WRITTEN_FILES]: written } } : {};
};
