/** Keeps the unsent message under the key of its chat, and takes up the one that waits there. */
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { type ComposerDraft, readDraft, writeDraft } from '../chat/drafts';
import { savedAttachment } from './attachments';
import type { ComposerFile, ComposerProps } from './types';

const SAVE_DELAY_MS = 300;
const chatOf = (key: string) => key.slice(key.lastIndexOf(':') + 1);
const isNewChat = (key: string) => chatOf(key) === 'new';

/** Attachments that were still being read when their chat left the screen: they are read again when it comes back. */
const unread = new Map<string, ComposerFile[]>();

export interface WrittenMessage {
  text: string;
  files: ComposerFile[];
}

/** The earlier message first; words that are in the box already are not repeated. */
export function joinMessages(earlier: WrittenMessage, later: WrittenMessage): WrittenMessage {
  const texts = earlier.text === later.text ? [earlier.text] : [earlier.text, later.text].filter((text) => text.trim() !== '');
  const paths = new Set(earlier.files.map(({ saved }) => saved?.path));
  return { text: texts.join('\n\n'), files: [...earlier.files, ...later.files.filter(({ saved }) => !saved || !paths.has(saved.path))] };
}

function draftOf({ text, files }: WrittenMessage, cursor = text.length): ComposerDraft | null {
  const kept = files.flatMap(({ name, size, status, saved }) => (status === 'ready' && saved ? [{ name, size, saved }] : []));
  return text.trim() || kept.length > 0 ? { text, cursor, files: kept, at: Date.now() } : null;
}

const sameDraft = (a: ComposerDraft | null, b: ComposerDraft | null) =>
  a === b || (a?.text === b?.text && a?.files.map(({ saved }) => saved.path).join('\n') === b?.files.map(({ saved }) => saved?.path).join('\n'));

interface DraftParts extends Pick<ComposerProps<never>, 'draftKey' | 'onDraft' | 'keyAfterSend'> {
  textBox: RefObject<HTMLTextAreaElement | null>;
  /** What the box holds now. */
  written(): WrittenMessage;
  /** Messages on their way out, which belong to the host until they come back. */
  sending(): readonly WrittenMessage[];
  restore(message: WrittenMessage): void;
  /** The content as drawn: a change of it starts the wait for the next save. */
  drawn: WrittenMessage;
}

export function useSavedDraft({ draftKey, onDraft, keyAfterSend, textBox, written, sending, restore, drawn }: DraftParts) {
  const taken = useRef<string | undefined>(undefined);

  function write(key: string, draft: ComposerDraft | null): void {
    writeDraft(key, draft);
    // A full storage keeps none.
    onDraft?.(key, draft && readDraft(key));
  }

  function save(key = taken.current): void {
    if (!key) return;
    const draft = draftOf(written(), textBox.current?.selectionStart);
    // An unchanged draft keeps the time of its last real change.
    if (!sameDraft(draft, readDraft(key))) write(key, draft);
  }

  function setUnreadAside(): void {
    const files = written().files.filter(({ saved }) => !saved);
    if (taken.current && files.length > 0) unread.set(taken.current, files);
  }

  const takeUp = useEffectEvent((next: string | undefined) => {
    const previous = taken.current;
    if (previous === next) return;
    // The same message goes on: its chat has got its name, or the account's address has become known.
    if (previous && next && (isNewChat(previous) || chatOf(previous) === chatOf(next)) && !readDraft(next)) {
      write(previous, null);
      taken.current = next;
      return;
    }
    setUnreadAside();
    save(previous);
    taken.current = next;
    if (!next) return;
    const draft = readDraft(next);
    restore({ text: draft?.text ?? '', files: [...(draft?.files.map(savedAttachment) ?? []), ...(unread.get(next) ?? [])] });
    unread.delete(next);
    if (!draft) return;
    requestAnimationFrame(() => {
      // Whoever has typed or clicked by now has put the caret where they want it.
      const box = textBox.current;
      if (box?.value === draft.text && box.selectionStart === draft.text.length) box.setSelectionRange(draft.cursor, draft.cursor);
    });
  });

  const leave = useEffectEvent(() => {
    setUnreadAside();
    const heir = sending().length > 0 ? keyAfterSend?.() : undefined;
    const draft = heir ? draftOf(written()) : null;
    if (!heir || !draft || !taken.current) return save();
    write(taken.current, null);
    write(heir, draft);
  });

  const saveNow = useEffectEvent(() => save());

  /** The page may end before the host has answered: rather a message that was sent after all than a lost one. */
  const endPage = useEffectEvent(() => {
    if (taken.current && sending().length > 0) writeDraft(taken.current, draftOf([...sending(), written()].reduce(joinMessages)));
    else save();
  });

  useLayoutEffect(() => takeUp(draftKey), [draftKey]);
  useLayoutEffect(() => () => leave(), []);

  const { text, files } = drawn;
  // biome-ignore lint/correctness/useExhaustiveDependencies: every change starts the wait anew
  useEffect(() => {
    const timer = setTimeout(() => saveNow(), SAVE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [text, files, draftKey]);

  useEffect(() => {
    const onHidden = () => document.visibilityState === 'hidden' && saveNow();
    const onEnd = () => endPage();
    window.addEventListener('beforeunload', onEnd);
    document.addEventListener('visibilitychange', onHidden);
    return () => {
      window.removeEventListener('beforeunload', onEnd);
      document.removeEventListener('visibilitychange', onHidden);
    };
  }, []);

  return {
    save: () => save(),
    /** The message is on its way. */
    forget: () => {
      if (taken.current) write(taken.current, null);
    },
  };
}
