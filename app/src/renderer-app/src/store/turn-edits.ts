/** Taking turns back: undo, edit and retry, with the earlier answers of a turn; and feedback on answers. */
import type { Undone, UserMessage } from '@agent-vantle/contract';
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
import type { ChatState } from './slices';
import type { AttachedFile, UnderwayMessage } from './state';
import type { TakeBacks } from './take-back';
import type { Turns } from './turns';
import { noteUndone } from './undone';

const MOST_VERSIONS = 5;
const MOST_TURNS = 200;
const MOST_FEEDBACK = 500;

/** Whether the chat stands where a failure ended its work, not the agent and not the person. */
function wasCutOff({ error, messages }: ChatState): boolean {
  const last = messages.at(-1);
  return error !== null || (last?.role === 'system' && (last.kind === 'failed' || last.cutOff === true));
}

function undoneText({ files }: Undone): string {
  // A file that the turn had made is gone, not restored.
  const n = files.filter(({ status }) => status !== 'deleted').length;
  if (n === 1) return t('Undone. 1 file restored.');
  return n > 0 ? t('Undone. {n} files restored.', { n }) : t('Undone.');
}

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
  takeBacks: TakeBacks;
}

export function createTurnEdits(page: Page, { chats, sending, queue, turns, drafts, takeBacks }: TurnEditParts) {
  const { ask, toast, fail } = page;
  const versions = savedValue('av-answer-versions', recordOf(Array.isArray as (value: unknown) => value is string[]));
  const feedback = savedValue('av-feedback', (stored): { sessionId: string }[] => (Array.isArray(stored) ? stored : []));
  page.onChatDeleted((chatId) => {
    versions.set(Object.fromEntries(Object.entries(versions.get()).filter(([key]) => !key.startsWith(`${chatId}:`))));
    feedback.set(feedback.get().filter((record) => record?.sessionId !== chatId));
  });
  const begunEdits = page.notes<UnderwayMessage>();
  const historyOf = (chatId: string) => page.chat(chatId).messages;

  const reload = (chatId: string) => Promise.all([chats.loadMessages(chatId), chats.loadChanges(chatId), chats.loadPlan(chatId)]);

  function turnKey(chatId: string): string | null {
    const history = historyOf(chatId);
    const last = lastPersonMessage(history);
    if (!last) return null;
    // The message itself gets a new id when it is sent again; the one before it stays.
    const before = history.slice(0, history.indexOf(last)).findLast((message) => message.role !== 'system' || message.kind !== 'undone');
    return `${chatId}:${before?.id ?? 'first'}:${hash(ownWords(last.text))}`;
  }

  /** Attachments that are still files on this computer can go along; of the others the person is told. */
  function filesOf(message: UserMessage): AttachedFile[] {
    return [...message.files.flatMap(({ name, path }) => (path ? [{ name, path }] : [])), ...largeFiles(message.text)];
  }

  /** Goes back to before the message, then sends the text in its place. Null when the person would rather not. */
  async function replace(chatId: string, message: UserMessage, text: string, reason: 'edit' | 'retry', onTaken = () => {}): Promise<string | null> {
    const release = turns.hold(chatId);
    const files = filesOf(message);
    // From the undo on, the words have no other home.
    const result = await sending
      .keeping({ chatId, text, files }, async () => {
        const undone = await takeBacks.goBack(chatId, message.id, reason);
        if (!undone) return null;
        noteUndone(page, chatId, undone);
        onTaken();
        await reload(chatId);
        return sending.deliver({ chatId, text, files });
      })
      .catch((error) => failureText(error))
      .finally(release);
    if (result === null || typeof result === 'string') {
      queue.goOn(chatId);
      return result;
    }
    if (!result.sent) {
      // The edited message and its editor are gone by now, so the words wait in the composer.
      drafts.putBack(chatId, text, files);
      toast(t('Your edit was not sent. Try again.'));
      return t('Your edit was not sent. Try again.');
    }
    if (message.files.some(({ path }) => !path)) toast(t('The attachments of that message could not be sent again. Attach them once more.'));
    return '';
  }

  /** Nothing is taken back: the agent goes on after its last finished step. */
  async function carryOn(chatId: string): Promise<void> {
    const { error } = page.chat(chatId);
    const settle = turns.sending(chatId);
    page.setChat(chatId, { error: null });
    try {
      await ask((engine) => engine.carryOn(chatId));
      settle(true);
    } catch (cause) {
      settle(false);
      page.setChat(chatId, { error });
      fail(cause);
    }
  }

  /** One at a time in each chat: a double click is one. */
  async function alone(chatId: string, run: () => Promise<void>): Promise<void> {
    if (turns.isHeld(chatId)) return;
    const release = turns.hold(chatId);
    await run().catch(fail).finally(release);
    // The turn may have ended meanwhile, or come back as one that others wait for.
    queue.goOn(chatId);
  }

  const actions: TurnActions = {
    answerTakeBack: takeBacks.answerTakeBack,
    undoLastTurn: (chatId) =>
      alone(chatId, async () => {
        const message = lastPersonMessage(historyOf(chatId));
        const undone = message && (await takeBacks.goBack(chatId, message.id, 'undo'));
        if (!undone) return;
        drafts.putBack(chatId, ownWords(message.text), filesOf(message));
        await reload(chatId);
        if (!noteUndone(page, chatId, undone)) toast(undoneText(undone));
      }),
    bringBack: (chatId, recordId) =>
      alone(chatId, async () => {
        const before = new Set(historyOf(chatId).map(({ id }) => id));
        const undone = await takeBacks.goBack(chatId, recordId, 'bringBack');
        if (!undone) return;
        await reload(chatId);
        for (const message of historyOf(chatId)) {
          if (message.role === 'user' && !before.has(message.id)) drafts.takeOut(chatId, ownWords(message.text), filesOf(message));
        }
        noteUndone(page, chatId, undone);
      }),
    async editMessage(chatId, messageId, text) {
      const message = isPending(messageId) ? undefined : historyOf(chatId).find(({ id }) => id === messageId);
      if (message?.role !== 'user' || turns.isHeld(chatId)) return t('This message can no longer be edited.');
      return (await replace(chatId, message, text, 'edit', () => actions.noteEdit(chatId, null))) ?? t('Nothing was changed.');
    },
    noteEdit(chatId, text, left = false) {
      const former = begunEdits.get(chatId);
      const next = text?.trim() && !left ? { chatId, text, files: [] } : undefined;
      if (next) begunEdits.set(chatId, next);
      else begunEdits.delete(chatId);
      page.setState(({ underway }) => ({ underway: [...underway.filter((message) => message !== former), ...(next ? [next] : [])] }));
      if (left && text?.trim()) drafts.putBack(chatId, text, []);
    },
    async retryLast(chatId, replacedAnswer) {
      // The second half of a double click.
      if (turns.isHeld(chatId)) return;
      const message = lastPersonMessage(historyOf(chatId));
      const key = turnKey(chatId);
      if (!message || !key) return;
      if (wasCutOff(page.chat(chatId))) return carryOn(chatId);
      const refused = await replace(chatId, message, ownWords(message.text), 'retry', () => {
        if (!replacedAnswer.trim()) return;
        const kept = versions.get();
        const next = { ...kept, [key]: [...(kept[key] ?? []), replacedAnswer].slice(-MOST_VERSIONS) };
        versions.set(Object.fromEntries(Object.entries(next).slice(-MOST_TURNS)));
      });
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
