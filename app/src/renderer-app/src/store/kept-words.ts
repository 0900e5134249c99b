/**
 * A copy of the person's unsent words in the main process. The browser writes the page's storage to disk seconds late, and
 * when it is killed in between, what was typed last would be gone.
 */
import { record } from '@agent-vantle/contract/reading';
import { DRAFT_PREFIX, onDraftWritten } from '@agent-vantle/ui/drafts';
import { savedValue } from '../saved-value';
import type { Page } from './page';
import { WAITING_KEYS } from './waiting';

const COPY_DELAY_MS = 200;
/** On a full disk: the next try. */
const RETRY_MS = 5_000;
/** The main process takes no more characters. */
const LONGEST_COPY = 1_900_000;

const isWords = (key: string) => key.startsWith(DRAFT_PREFIX) || WAITING_KEYS.includes(key);
const timeOf = (stored: unknown) => (typeof stored === 'number' ? stored : 0);

export type KeptWords = ReturnType<typeof createKeptWords>;

export function createKeptWords({ host, getState, setState }: Page) {
  /** When the storage was last copied: a storage that knows nothing of the newest copy has lost what came before it. */
  const copiedAt = savedValue('av-words-copied', timeOf);
  /** Until the last copy was looked at, a new one must not take its place. */
  let isReady = false;
  let isWaiting = false;

  function copy(): void {
    isWaiting = false;
    const at = Date.now();
    copiedAt.set(at);
    let room = LONGEST_COPY;
    const entries = Object.entries({ ...localStorage }).filter(([key]) => isWords(key));
    // What finds no room stands without its words, so that it is left alone when the copy is needed.
    const words = entries.map(([key, text]) => {
      const size = JSON.stringify(text).length + key.length;
      if (size > room) return [key, null];
      room -= size;
      return [key, text];
    });
    host()
      .keepDrafts(JSON.stringify({ at, words: Object.fromEntries(words) }))
      .catch(() => ({ ok: true as const })) // the page's own storage holds them too
      .then((answer) => {
        const unsaved = answer.ok || entries.length === 0 ? null : (answer.error ?? '');
        if (unsaved !== getState().unsaved) setState({ unsaved });
        if (unsaved !== null) changed(RETRY_MS);
      });
  }

  function changed(delay = COPY_DELAY_MS): void {
    if (!isReady || isWaiting) return;
    isWaiting = true;
    setTimeout(copy, delay);
  }
  onDraftWritten(() => changed());

  return {
    changed,
    /** Puts back what the storage has lost. */
    async recover(): Promise<void> {
      try {
        const kept = record(JSON.parse(await host().keptDrafts()));
        if (timeOf(kept.at) <= copiedAt.get()) return;
        const words = record(kept.words);
        // What was sent or deleted in the lost seconds must not come back either.
        for (const key of Object.keys({ ...localStorage })) if (isWords(key) && !Object.hasOwn(words, key)) localStorage.removeItem(key);
        for (const [key, text] of Object.entries(words)) if (isWords(key) && typeof text === 'string') localStorage.setItem(key, text);
        copiedAt.set(timeOf(kept.at));
      } catch {
        // No copy yet, or no storage to bring it back to.
      } finally {
        isReady = true;
      }
    },
  };
}
