/** Turns that were taken back: what the person is asked before, and the way to bring them back. */
import { ConfirmDialog, DiffList } from '@agent-vantle/ui';
import type { UndoneRow } from '@agent-vantle/ui/rows';
import { useState } from 'react';
import { t } from '../../i18n';
import { answerTakeBack, bringBack, type TakeBack, useChat } from '../../store';
import type { ChatState } from '../../store/slices';
import { userVisibleText } from '../../thread/person-text';
import { UndoNotes } from './undo-notes';

/** Nobody reads thousands of rows, and drawing them would keep the person waiting. */
const MOST_FILES = 200;

/** A retry sends the same words again: they stand right above, and only the answer went. */
function isAnsweredAgain({ messages, live }: ChatState, { id, text }: UndoneRow): boolean {
  // When the record is the last of the stored messages, the turn that follows it is still running,
  // so the first live message is looked at instead.
  const next = messages[messages.findIndex((message) => message.id === id) + 1] ?? live[0];
  // Both sides must be the words as the person sees them. A record without text, such as one with
  // just an attachment, does not count as a retry, since two empty texts would match without
  // meaning the same message.
  return text !== '' && next?.role === 'user' && userVisibleText(next.text) === text;
}

export function TakenBack({ chatId, record }: { chatId: string; record: UndoneRow }) {
  const busy = useChat(chatId, (chat) => chat.busy);
  // The comparison runs inside the selector, so the component depends on its yes or no and not on
  // the whole list of messages.
  const wasAnswer = useChat(chatId, (chat) => isAnsweredAgain(chat, record));
  return (
    <div className="av-takenback">
      <span className="av-cut" dir="auto">
        {wasAnswer ? t('The earlier answer was taken back.') : t('Taken back: {text}', { text: record.text || t('Attachment') })}
      </span>
      {record.removed && <span>{t('Files removed: {n}', { n: record.removed })}</span>}
      {!busy && (
        <button type="button" className="av-textbtn" onClick={() => void bringBack(chatId, record.id)}>
          {t('Bring back')}
        </button>
      )}
    </div>
  );
}

/**
 * Builds the title and the message for the four reasons and picks by `reason`; the tables are made
 * at each call so that `t` uses the current language.
 */
function wordsOf({ reason, undone: { files }, messages }: TakeBack) {
  const titles = {
    undo: t('Undo the last turn?'),
    edit: t('Send the edited message?'),
    retry: t('Answer this message again?'),
    bringBack: t('Bring the earlier turns back?'),
  };
  // Only an edit looks at the number of messages: above 0, everything after the message is said to
  // go, and at 0 just the answer so far.
  const leaves = {
    undo: t('Files the agent changed in that turn go back to how they were, and the turn leaves the conversation. Your message comes back to the composer.'),
    edit: messages > 0 ? t('Everything after this message leaves the conversation.') : t('The answer so far leaves the conversation.'),
    retry: t('The answer so far leaves the conversation.'),
    bringBack: t('They take the place of what came after.'),
  };
  // The question about an undo speaks of the files and of the way back itself.
  const rest = reason === 'undo' ? [] : [t('You can bring it back later.'), ...(files.length > 0 ? [t('Unless you keep them, these files change too:')] : [])];
  // For a retry with two files this joins three sentences: the answer leaves, it can be brought
  // back, and these files change too. An undo has just its own text.
  const sentences = [leaves[reason], ...rest];
  return { title: titles[reason], message: sentences.join(' ') };
}

export function TakeBackDialog({ chatId }: { chatId: string }) {
  const takeBack = useChat(chatId, (chat) => chat.takeBack);
  return takeBack && <Question key={takeBack.messages + takeBack.undone.files.length} chatId={chatId} takeBack={takeBack} />;
}

function Question({ chatId, takeBack }: { chatId: string; takeBack: TakeBack }) {
  // Holds the paths that stay as they are, so it is the reverse of a list of ticked files. It is
  // filled from `takeBack.left` on mounting; from then on the person's choices live here until the
  // restore hands them over.
  const [left, setLeft] = useState<ReadonlySet<string>>(() => new Set(takeBack.left));
  const { reason, undone } = takeBack;
  const { files } = undone;
  const meanwhile = new Set(undone.meanwhile);
  // Splits the files into two groups that do not overlap. With files a, b, c and b changed
  // meanwhile, the first list has b and the second a and c. An empty group is dropped with its
  // heading.
  const lists = [
    { title: t('Changed while the agent worked. Untick what should stay as it is:'), shown: files.filter(({ path }) => meanwhile.has(path)) },
    { title: t('Written by the agent. Untick what should stay as it is:'), shown: files.filter(({ path }) => !meanwhile.has(path)) },
  ].filter(({ shown }) => shown.length > 0);
  // With files in play, the button stands beside "Keep the files", so it has to name what happens
  // to them. Without files there is no such choice, and it just says Send or Retry.
  const replace = (label: string) => (files.length > 0 ? t('Undo the files') : label);
  const confirm = { undo: t('Undo'), edit: replace(t('Send')), retry: replace(t('Retry')), bringBack: t('Bring back') }[reason];
  // Each way out answers through answerTakeBack: null for cancelling, "keep" for the alternative,
  // "restore" with the paths in `left` for confirming. The limit on rows holds for each list and
  // affects drawing alone: 250 files show 200 rows and "+ 50 more".
  return (
    <ConfirmDialog
      open
      {...wordsOf(takeBack)}
      confirm={confirm}
      alternative={files.length > 0 ? { label: t('Keep the files'), onChoose: () => answerTakeBack(chatId, 'keep') } : undefined}
      onCancel={() => answerTakeBack(chatId, null)}
      onConfirm={() => answerTakeBack(chatId, 'restore', [...left])}
    >
      {lists.length > 0 && (
        <div className="av-takeback__files">
          {lists.map(({ title, shown }) => (
            <div key={title}>
              {reason !== 'bringBack' && <p>{title}</p>}
              <DiffList
                files={shown.slice(0, MOST_FILES)}
                compact
                left={left}
                onChoose={(path) => setLeft((former) => new Set(former.has(path) ? [...former].filter((each) => each !== path) : [...former, path]))}
              />
              {shown.length > MOST_FILES && <p>{t('+ {n} more', { n: shown.length - MOST_FILES })}</p>}
            </div>
          ))}
        </div>
      )}
      <UndoNotes undone={undone} />
    </ConfirmDialog>
  );
}
