/**
 * Words on their way back to the person. The open chat's composer takes them from `draft`; a chat that is not open
 * finds them in its saved draft.
 */
import type { AttachedFile } from '@agent-vantle/contract';
import { readDraft, withoutMessage, writeDraft } from '@agent-vantle/ui/drafts';
import type { Page } from './page';
import type { State } from './slices';
import type { DraftRequest, UnderwayMessage } from './state';

export type Drafts = ReturnType<typeof createDrafts>;

/** The key under which the composer of a chat, or of the new-chat screen, keeps its unsent message. */
export const draftKey = (state: Pick<State, 'account'>, chatId: string | null) => `desktop:${state.account?.email || 'local'}:${chatId ?? 'new'}`;

const joined = (first: string, second: string) => [first, second].filter((text) => text.trim() !== '').join('\n\n');

export function createDrafts(page: Page) {
  const { getState, setState } = page;
  let lastNonce = 0;
  // The message box leaves the screen after this, and saves what it holds.
  page.onChatDeleted((chatId) => void setTimeout(() => writeDraft(draftKey(getState(), chatId), null)));

  function save(chatId: string | null, text: string, files: AttachedFile[]): void {
    const key = draftKey(getState(), chatId);
    const old = readDraft(key);
    // The composer may have kept the same message. Words within a sentence are other words.
    const isKept = text.trim() !== '' && `\n\n${old?.text ?? ''}\n\n`.includes(`\n\n${text}\n\n`);
    const whole = isKept ? old!.text : joined(text, old?.text ?? '');
    const known = new Set(old?.files.map((file) => file.saved.path));
    const saved = files.filter(({ path }) => !known.has(path)).map(({ path, name }) => ({ name, size: 0, saved: { path, name } }));
    writeDraft(key, { text: whole, cursor: whole.length, files: [...saved, ...(old?.files ?? [])], at: Date.now() });
    if (chatId) page.setChat(chatId, { drafted: true });
  }

  /** Each goes before what the draft holds already, so the last one is saved first. */
  function saveAll(messages: readonly UnderwayMessage[]): void {
    for (const { chatId, text, files } of messages.toReversed()) save(chatId, text, files);
  }

  /** Asks the open composer to take a text. */
  function request(text: string, files: AttachedFile[] = []): void {
    lastNonce = Math.max(Date.now(), lastNonce + 1);
    setState(({ draft }) => {
      const all = [...files, ...(draft?.files ?? [])];
      const next: DraftRequest = { ...draft, text: joined(text, draft?.text ?? ''), nonce: lastNonce };
      return { draft: all.length > 0 ? { ...next, files: all } : next };
    });
  }

  function putBack(chatId: string | null, text: string, files: AttachedFile[]): void {
    if (getState().activeId === chatId) request(text, files);
    else save(chatId, text, files);
  }

  /** The composer lets go of a message that an undo had put there, unless the person has changed it. */
  function takeOut(chatId: string, text: string, files: AttachedFile[]): void {
    if (getState().activeId !== chatId) {
      const key = draftKey(getState(), chatId);
      const draft = readDraft(key);
      if (draft) writeDraft(key, { ...draft, ...withoutMessage(draft, text, files) });
      page.setChat(chatId, { drafted: readDraft(key) !== null });
      return;
    }
    lastNonce = Math.max(Date.now(), lastNonce + 1);
    setState(({ draft }) => ({ draft: { text: '', ...draft, nonce: lastNonce, gone: [...(draft?.gone ?? []), { text, files }] } }));
  }

  // The docked preview has a page of its own; the main process hands over here what the person noted there.
  const attach = ({ sessionId, text }: { sessionId: string; text: string }) => {
    putBack(sessionId, text, []);
    return { ok: true };
  };
  page.onBoot(() => void Object.assign(globalThis, { __avAttachPreviewFeedback: attach }));

  return {
    request,
    /** Puts a message that was not sent back where the person finds it. */
    putBack,
    takeOut,
    /** Takes up what was on its way when the page before this one ended. */
    restore(messages: readonly UnderwayMessage[]): void {
      saveAll(messages);
      setState(({ underway }) => ({ underway: underway.filter((message) => !messages.includes(message)) }));
    },
    /** Before the window forgets an account: its words are there when the same person signs in again. */
    keepUnsent(): void {
      const { chats, queued, topicHold, underway } = getState();
      const waiting = Object.entries(chats).flatMap(([chatId, { sendQueue }]) => sendQueue.map((message) => ({ ...message, chatId })));
      const held = [...queued, ...(topicHold ? [topicHold] : [])].map((message) => ({ ...message, chatId: message.sessionId }));
      saveAll([...underway, ...held, ...waiting]);
    },
    /** A request that no composer has taken stays with the chat it was made for when another one opens. */
    park(): void {
      const { draft, activeId } = getState();
      if (!draft) return;
      setState({ draft: null });
      save(activeId, draft.text, draft.files ?? []);
    },
  };
}
