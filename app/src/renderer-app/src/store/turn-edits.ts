/** Taking turns back: undo, edit and retry, with the earlier answers of a turn; and feedback on answers. */
import type { UserMessage } from '@agent-vantle/contract';
import { failureText } from '../host-errors';
import { t } from '../i18n';
import { recordOf, savedValue, textsOf } from '../saved-value';
import { isPending } from '../thread/live';
import { largeFiles, lastPersonMessage, ownWords } from '../thread/person-text';
import type { TurnActions } from './actions';
import type { Chats } from './chats';
import type { Drafts } from './drafts';
import type { Page } from './page';
import type { Queue } from './queue';
import type { Sending } from './sending';
import type { AttachedFile } from './state';
import type { Turns } from './turns';
import { tellUndone } from './undone';

const MOST_VERSIONS = 5;
const MOST_TURNS = 200;
const MOST_FEEDBACK = 500;
const STOP_WAIT_MS = 8_000;
const STOP_STEP_MS = 100;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

function hash(text: string): string {
  let value = 0;
  for (const character of text) value = (value * 31 + character.charCodeAt(0)) | 0;
  return value.toString(36);
}

export interface TurnEditParts {
  chats: Chats;
  sending: Sending;
  queue: Queue;
  turns: Turns;
  drafts: Drafts;
}

export function createTurnEdits(page: Page, { chats, sending, queue, turns, drafts }: TurnEditParts) {
  const { ask, toast, fail } = page;
  const versions = savedValue('av-answer-versions', recordOf(Array.isArray as (value: unknown) => value is string[]));
  const feedback = savedValue('av-feedback', (stored): { sessionId: string }[] => (Array.isArray(stored) ? stored : []));
  page.onChatDeleted((chatId) => {
    versions.set(Object.fromEntries(Object.entries(versions.get()).filter(([key]) => !key.startsWith(`${chatId}:`))));
    feedback.set(feedback.get().filter((record) => record?.sessionId !== chatId));
  });
  const historyOf = (chatId: string) => page.chat(chatId).messages;

  const reload = (chatId: string) => Promise.all([chats.loadMessages(chatId), chats.loadChanges(chatId), chats.loadPlan(chatId)]);

  function turnKey(chatId: string): string | null {
    const history = historyOf(chatId);
    const last = lastPersonMessage(history);
    // The message itself gets a new id when it is sent again; the one before it stays.
    return last ? `${chatId}:${history[history.indexOf(last) - 1]?.id ?? 'first'}:${hash(ownWords(last.text))}` : null;
  }

  /** Attachments that are still files on this computer can go along; of the others the person is told. */
  function filesOf(message: UserMessage): AttachedFile[] {
    return [...message.files.flatMap(({ name, path }) => (path ? [{ name, path }] : [])), ...largeFiles(message.text)];
  }

  async function stopTurn(chatId: string): Promise<void> {
    if (!page.chat(chatId).busy) return;
    await ask((engine) => engine.abort(chatId)).catch(() => undefined); // the undo says so when the turn still runs
    for (let waited = 0; page.chat(chatId).busy && waited < STOP_WAIT_MS; waited += STOP_STEP_MS) await pause(STOP_STEP_MS);
  }

  /** Reverts to before the message, then sends the text in its place. The words are never without a home. */
  async function replace(chatId: string, message: UserMessage, text: string): Promise<string> {
    const release = turns.hold(chatId);
    const files = filesOf(message);
    try {
      await stopTurn(chatId);
      await ask((engine) => engine.undo(chatId, message.id));
      turns.ended(chatId);
      page.setChat(chatId, { live: [] });
      await reload(chatId);
    } catch (error) {
      release();
      void queue.sendNextQueued(chatId);
      return failureText(error);
    }
    const result = await sending.deliver({ chatId, text, files });
    release();
    if (!result.sent) {
      // The edited message and its editor are gone by now, so the words wait in the composer.
      drafts.putBack(chatId, text, files);
      toast(t('Your edit was not sent. Try again.'));
      return t('Your edit was not sent. Try again.');
    }
    if (message.files.some(({ path }) => !path)) toast(t('The attachments of that message could not be sent again. Attach them once more.'));
    return '';
  }

  const actions: TurnActions = {
    async previewUndo(chatId) {
      const message = lastPersonMessage(historyOf(chatId));
      // Without an answer the undo itself says what is wrong.
      return (message && (await ask((engine) => engine.undoPreview(chatId, message.id)).catch(() => null))) ?? { files: [] };
    },
    async undoLastTurn(chatId) {
      const message = lastPersonMessage(historyOf(chatId));
      if (!message) return;
      try {
        const undone = await ask((engine) => engine.undo(chatId, message.id));
        drafts.putBack(chatId, ownWords(message.text), filesOf(message));
        await reload(chatId);
        tellUndone(page, chatId, undone);
      } catch (error) {
        fail(error);
      }
    },
    async editMessage(chatId, messageId, text) {
      const message = isPending(messageId) ? undefined : historyOf(chatId).find(({ id }) => id === messageId);
      if (message?.role !== 'user') return t('This message can no longer be edited.');
      return replace(chatId, message, text);
    },
    async retryLast(chatId, replacedAnswer) {
      // The second half of a double click.
      if (turns.isHeld(chatId)) return;
      const message = lastPersonMessage(historyOf(chatId));
      const key = turnKey(chatId);
      if (!message || !key) return;
      if (replacedAnswer.trim()) {
        const kept = versions.get();
        const next = { ...kept, [key]: [...(kept[key] ?? []), replacedAnswer].slice(-MOST_VERSIONS) };
        versions.set(Object.fromEntries(Object.entries(next).slice(-MOST_TURNS)));
      }
      const refused = await replace(chatId, message, ownWords(message.text));
      if (refused) toast(refused);
    },
    answerVersions(chatId) {
      const key = turnKey(chatId);
      return textsOf(key && versions.get()[key]);
    },
    recordFeedback(chatId, messageId, rating, comment, modelLabel) {
      const record = { sessionId: chatId, messageId, rating, ...(comment ? { comment } : {}), ...(modelLabel ? { model: modelLabel } : {}), at: Date.now() };
      feedback.set([...feedback.get(), record].slice(-MOST_FEEDBACK));
      const thumb = rating > 0 ? 'up' : 'down';
      void ask((engine) =>
        engine.reportError({
          message: `Message feedback: ${thumb}${modelLabel ? ` (${modelLabel})` : ''}`,
          detail: (comment ?? '').slice(0, 300),
          code: `turn_health:thumbs_${thumb}`,
          sessionId: chatId,
        }),
      ).catch(() => undefined); // the rating is kept on this computer either way
    },
  };
  return actions;
}
