/** Unsent messages, kept in the page's storage under a key for each chat. */
import type { AttachedFile } from '@agent-vantle/contract';

export interface DraftFile {
  name: string;
  size: number;
  saved: { path: string; name: string };
}

export interface ComposerDraft {
  text: string;
  cursor: number;
  files: DraftFile[];
  at: number;
}

export const DRAFT_PREFIX = 'av.draft:';

const listeners = new Set<() => void>();
/** Runs after a draft was written or removed. */
export const onDraftWritten = (listener: () => void): void => void listeners.add(listener);

export function readDraft(key: string): ComposerDraft | null {
  try {
    const stored = localStorage.getItem(DRAFT_PREFIX + key);
    if (!stored) return null;
    const draft: Partial<ComposerDraft> | null = JSON.parse(stored);
    if (typeof draft?.text !== 'string') {
      localStorage.removeItem(DRAFT_PREFIX + key);
      return null;
    }
    return {
      text: draft.text,
      cursor: draft.cursor || draft.text.length,
      files: Array.isArray(draft.files) ? draft.files : [],
      at: draft.at || 0,
    };
  } catch {
    return null; // storage that refuses, or a value that is no draft
  }
}

export function writeDraft(key: string, draft: ComposerDraft | null): void {
  try {
    const keeps = draft && (draft.text.trim() !== '' || draft.files.length > 0);
    if (keeps) localStorage.setItem(DRAFT_PREFIX + key, JSON.stringify(draft));
    else localStorage.removeItem(DRAFT_PREFIX + key);
  } catch {
    // Without storage the composer works on, only without drafts.
  }
  for (const listener of listeners) listener();
}

/** What follows the scope in the keys of all kept drafts. */
export function draftedChats(scope: string): Set<string> {
  const found = new Set<string>();
  const prefix = `${DRAFT_PREFIX}${scope}:`;
  try {
    for (let index = 0; index < localStorage.length; index++) {
      const key = localStorage.key(index);
      if (key?.startsWith(prefix)) found.add(key.slice(prefix.length));
    }
  } catch {
    // What was found so far counts.
  }
  return found;
}

/** A message that was put before the others leaves together with the blank line that parted it from them. */
export function withoutMessage<File extends { saved?: AttachedFile }>(
  { text, files }: { text: string; files: File[] },
  gone: string,
  saved: readonly AttachedFile[],
): { text: string; files: File[] } {
  const rest = gone ? `\n\n${text}\n\n`.replace(`\n\n${gone}\n\n`, '\n\n').slice(2, -2) : text;
  if (gone && rest === text) return { text, files };
  const paths = new Set(saved.map(({ path }) => path));
  return { text: rest, files: files.filter((file) => !file.saved || !paths.has(file.saved.path)) };
}
