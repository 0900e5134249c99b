/** The attachment list of a message: what may join it, and how each file gets to where the agent can read it. */
import { useEffect, useRef } from 'react';
import type { DraftFile } from '../chat/drafts';
import { useUiStrings } from '../strings';
import { useLiveState } from './live-state';
import type { AttachmentRules, ComposerFile } from './types';

/**
 * Anything thrown that is not an Error gives an empty string, which lets callers fall back to
 * their own sentence with `||`.
 */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : '');

/**
 * The cheap comparison that decides whether the bytes need reading at all.
 */
const looksSame = (a: File, b: File) => a.name === b.name && a.size === b.size && a.lastModified === b.lastModified;

/** Files of two folders may agree in all that, as those out of one archive do. */
async function isAmong(files: File[], wanted: File): Promise<boolean> {
  const [own, ...others] = await Promise.all([wanted, ...files].map(async (file) => new Uint8Array(await file.arrayBuffer())));
  // Walks the bytes of the other file alone, so it needs files of equal size, which `looksSame`
  // has checked. Without that, a file that merely begins like a shorter one would count as the
  // same.
  return others.some((bytes) => bytes.every((byte, index) => byte === own![index]));
}

/** An attachment that is already on this computer. */
export const savedAttachment = ({ name, size, saved }: DraftFile): ComposerFile => ({
  id: crypto.randomUUID(),
  name,
  size,
  file: new File([], name),
  status: 'ready',
  saved,
});

export function useAttachments({ maxFiles, validate, upload }: AttachmentRules) {
  const strings = useUiStrings();
  const [files, setFiles, live] = useLiveState<ComposerFile[]>([]);
  // Holds the controller of each running upload by entry id; `show` reads it to tell which entries
  // still need a start.
  const uploads = useRef(new Map<string, AbortController>());

  useEffect(() => {
    const running = uploads.current;
    return () => {
      for (const upload of running.values()) upload.abort();
    };
  }, []);

  async function start({ id, file }: ComposerFile): Promise<void> {
    const running = new AbortController();
    uploads.current.set(id, running);
    const change = (patch: Partial<ComposerFile>) => {
      // After an abort nothing is written any more, so a late answer cannot change an entry that
      // has been shown anew under the same id.
      if (!running.signal.aborted) setFiles((list) => list.map((entry) => (entry.id === id ? { ...entry, ...patch } : entry)));
    };
    change({ status: 'uploading', error: undefined });
    try {
      change({ ...(await upload(file, running.signal)), status: 'ready' });
    } catch (error) {
      change({ status: 'error', error: messageOf(error) || strings.uploadFailed });
    }
    // A retry may have put its own controller under this id meanwhile, and that one must stay.
    if (uploads.current.get(id) === running) uploads.current.delete(id);
  }

  function join(added: ComposerFile[]): void {
    setFiles((list) => [...list, ...added]);
    for (const entry of added) void start(entry);
  }

  /** Answers why files were left out, as one line. */
  function add(chosen: Iterable<File>): string {
    // A set, so that ten files refused for one reason give one sentence.
    const refusals = new Set<string>();
    const added: ComposerFile[] = [];
    for (const file of chosen) {
      // Counts the files accepted earlier in this loop too, as they reach the state only with
      // `join`.
      const list = [...live.current, ...added];
      if (list.length >= maxFiles) {
        refusals.add(strings.attachLimit(maxFiles));
        break;
      }
      try {
        validate(file);
      } catch (error) {
        refusals.add(messageOf(error) || strings.unsupportedFile);
        continue;
      }
      const entry: ComposerFile = { id: crypto.randomUUID(), name: file.name, size: file.size, file, status: 'uploading' };
      const alike = list.map((other) => other.file).filter((other) => looksSame(other, file));
      if (alike.length === 0) added.push(entry);
      else
        void isAmong(alike, file)
          .catch(() => false)
          .then((isThere) => isThere || join([entry]));
    }
    join(added);
    return [...refusals].join(' ');
  }

  /** Takes the place of the list; what is yet to be read is read. */
  function show(list: ComposerFile[]): void {
    for (const [id, upload] of uploads.current) {
      // An entry that stays in the list keeps its running upload instead of starting over.
      if (list.some((entry) => entry.id === id)) continue;
      upload.abort();
      uploads.current.delete(id);
    }
    setFiles(list);
    // An entry marked as uploading with no upload behind it, such as one whose upload was aborted
    // when its list was put away, starts from the beginning.
    for (const entry of list) if (entry.status === 'uploading' && !uploads.current.has(entry.id)) void start(entry);
  }

  function remove(id: string): void {
    uploads.current.get(id)?.abort();
    setFiles((list) => list.filter((entry) => entry.id !== id));
  }

  return { files, show, live, add, remove, retry: (entry: ComposerFile) => void start(entry) };
}
