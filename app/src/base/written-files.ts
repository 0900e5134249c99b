/** Notes what a tool call does to the person's files: an undo tells it from what others did meanwhile, and no call writes over what others saved meanwhile. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { SEEN_FILES, WRITTEN_FILES } from '@agent-vantle/contract/agent-tools';
import { versionOf } from '@agent-vantle/system/files';

/** Versions of files by their paths. */
export type Versions = Map<string, string>;

interface Call {
  written: Set<string>;
  /** What the call works from: the versions that it found first, and then its own. */
  known: Versions;
}

const calls = new AsyncLocalStorage<Call>();

/** The version of a file that the present call works from. Whoever is about to read a file asks first, or the call would take a later one for it. */
export function knownVersion(path: string): string {
  const known = calls.getStore()?.known;
  const version = known?.get(path) ?? versionOf(path);
  known?.set(path, version);
  return version;
}

/** Outside a tool call nobody asks. */
export function noteWritten(...paths: string[]): void {
  const call = calls.getStore();
  for (const path of paths) {
    call?.written.add(path);
    call?.known.set(path, versionOf(path));
  }
}

/** Does a call's work; what it has written is complete once it has ended, also when it fails. */
export function watchWriting<T>(work: () => Promise<T>): Call & { done: Promise<T> } {
  const call: Call = { written: new Set(), known: new Map() };
  return { done: calls.run(call, work), ...call };
}

/** What the engine reads in the result of a call. */
export const writtenNote = (paths: Iterable<string> = [], seen: Versions = new Map()) => {
  const written = [...paths];
  const _meta = { ...(written.length && { [WRITTEN_FILES]: written }), ...(seen.size && { [SEEN_FILES]: Object.fromEntries(seen) }) };
  return written.length || seen.size ? { _meta } : {};
};
