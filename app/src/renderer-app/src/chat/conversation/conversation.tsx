/** An open chat: its thread, the approvals that wait, and the message box. */
import type { Message, Session } from '@agent-vantle/contract';
import { type ComposerHandle, connectorFor, IconButton, Thread, type ThreadProps } from '@agent-vantle/ui';
import type { ThreadRow, UiRow } from '@agent-vantle/ui/rows';
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { knownApps } from '../../connect/connections';
import { t } from '../../i18n';
import { stepLabel, toolLabel } from '../../step-words';
import {
  answerVersions,
  chatOf,
  editMessage,
  getState,
  loadEarlier,
  noteEdit,
  recordFeedback,
  replyTo,
  retryLast,
  send,
  undoLastTurn,
  useChat,
  useStore,
} from '../../store';
import { lastPersonMessage, ownWords } from '../../thread';
import { Dock } from '../dock';
import { AccountActionCard } from '../top-bar';
import { ApprovalDock, useCardRows } from './cards';
import { useChatFiles } from './chat-files';
import { useShownRows } from './shown-rows';
import { TakeBackDialog } from './taken-back';
import { UndoneNote } from './undo-notes';

/**
 * Kept at module level so that Thread gets the same function at each render. The connected apps
 * are read when it is called, not subscribed to, and a tool that matches none gives undefined.
 */
const connectorOf = (tool: string) => connectorFor(tool, knownApps(getState().connectors))?.name;

/**
 * Searches the history from its end for the newest assistant message that names a model. A model
 * that is not in the store's list is shown by its raw id, and undefined means that no answer has
 * named one yet.
 */
function useModelLabel(history: readonly Message[]): string | undefined {
  const models = useStore((state) => state.models);
  const last = useMemo(() => history.findLast((message) => message.role === 'assistant' && message.model), [history]);
  const model = last?.role === 'assistant' ? last.model : null;
  return model ? (models.find(({ id }) => id === model)?.label ?? model) : undefined;
}

/** The chat's actions, the same for as long as the chat is open. */
function useThreadActions(chatId: string, rows: readonly ThreadRow[], modelLabel: string | undefined) {
  // Rewritten at each render, so that the callbacks memoised on `chatId` alone still read the
  // current rows and label. Putting `rows` into the dependencies instead would hand Thread new
  // callbacks with each change of the rows.
  const newest = useRef({ rows, modelLabel });
  newest.current = { rows, modelLabel };
  return useMemo(
    () => ({
      onEditMessage: ((row, text) => editMessage(chatId, row.id, text)) satisfies ThreadProps['onEditMessage'],
      onEditing: ((text, left) => noteEdit(chatId, text, left)) satisfies ThreadProps['onEditing'],
      onFeedback: ((row, rating, comment) =>
        recordFeedback(chatId, row.id.split(':')[0]!, rating, comment, newest.current.modelLabel)) satisfies ThreadProps['onFeedback'],
      onRegenerate: () => {
        // Read at the moment of the click, since the `rows` of the outer scope are those of the
        // render that built the callbacks.
        const { rows } = newest.current;
        // Of this turn only: an answer to an earlier message is no version of the one that failed.
        const turn = rows.slice(rows.findLastIndex((row) => row.kind === 'user') + 1);
        // Rows with empty text are passed over. For the rows user, assistant "A", user, the turn
        // after the last user row is empty, so `last` is undefined and retryLast gets an empty
        // string, not "A". Without a user row the index is -1 + 1 = 0 and all rows are searched.
        const last = turn.findLast((row) => row.kind === 'assistant' && row.text !== '');
        void retryLast(chatId, last?.kind === 'assistant' ? last.text : '');
      },
      // Unlike onRegenerate, this sends the person's last words again through `send`, as a message
      // of its own. A message with no words left after trimming sends nothing.
      onRetryImage: () => {
        const text = ownWords(lastPersonMessage(chatOf(getState(), chatId).messages)?.text ?? '').trim();
        if (text) void send(text);
      },
    }),
    [chatId],
  );
}

function useStatus(chatId: string) {
  const { busy, checking, compacting, runProgress } = useChat(chatId, ({ busy, checking, compacting, runProgress }) => ({
    busy,
    checking,
    compacting,
    runProgress,
  }));
  // An approval goes before a question: with one of each waiting, the thread is told "approval".
  const waitingForYou = useChat(chatId, (chat) => (chat.approvals.length > 0 ? 'approval' : chat.questions.length > 0 ? 'input' : null));
  const unreachable = useStore((state) => state.account?.stale === true);
  // The hook stands to the left of `&&` so that it runs at each render; on the right it would be
  // skipped while the account is reachable, which breaks React's order of hooks.
  const isCutOff = useChat(chatId, (chat) => chat.retrying) && unreachable;
  // A lost connection wins over compacting. Compacting during a turn is described as organising,
  // and outside a turn as retrieving.
  const status = isCutOff
    ? t('Could not reach Agent Vantle. Trying again…')
    : compacting
      ? busy
        ? t('Organising earlier messages')
        : t('Retrieving your earlier conversation')
      : null;
  // Two kinds of busy leave here. With busy and checking both true and no compacting, the thread's
  // `shared.busy` is false while the plain `busy` stays true, so the repeat and undo actions
  // remain hidden during the check.
  return { busy, checking, shared: { busy: (busy && !checking) || compacting, status, waitingForYou, runProgress } as const };
}

const TOLD_AFTER_MS = 1000;

/** Most work of this kind ends before there is anything to say. */
function Underway({ text }: { text: string }) {
  const [isTold, tell] = useState(false);
  // The delay runs once from mounting, so a change of text does not restart it. The third argument
  // of setTimeout is handed to `tell` as its value, and the cleanup stops the timer when the work
  // ends first.
  useEffect(() => {
    const timer = setTimeout(tell, TOLD_AFTER_MS, true);
    return () => clearTimeout(timer);
  }, []);
  // The paragraph is there from the start and only its text comes late, because screen readers
  // announce a change inside a status region more reliably than a region that arrives already
  // filled.
  return (
    <p role="status" className="av-conversation__checking">
      {isTold && text}
    </p>
  );
}

function ChatThread({ session }: { session: Session }) {
  const { id } = session;
  const history = useChat(id, (chat) => chat.messages);
  // `built` holds the thread's own rows and `rows` the same chat with cards and step lines put in.
  // The cards and the actions take `built`, as they need the plain kinds and texts.
  const { built, rows, error } = useShownRows(session);
  const cards = useCardRows(id, built);
  const { busy, checking, shared } = useStatus(id);
  const hasEarlier = useChat(id, (chat) => chat.earlier !== null);
  const onEarlier = useMemo(() => (hasEarlier ? () => void loadEarlier(id) : undefined), [hasEarlier, id]);
  const modelLabel = useModelLabel(history);
  // onRegenerate is taken out of the spread because it is handed over under a condition; left in
  // `actions`, it would come later in the props and override that condition.
  const { onRegenerate, ...actions } = useThreadActions(id, built, modelLabel);
  const files = useChatFiles(session);
  // True in the gap where the chat is held, no turn runs and the question about the files has not
  // come up yet.
  const takingBack = useChat(id, (chat) => chat.held && !chat.busy && chat.takeBack === null);
  const hasAccountCard = useStore((state) => state.action?.sessionId === id);
  // It comes with the end of the turn that raised it, below the turn's last row.
  const after = (
    <>
      {checking && <Underway text={t('Checking the result…')} />}
      {takingBack && <Underway text={t('Going through the files…')} />}
      {hasAccountCard && busy ? null : <AccountActionCard />}
    </>
  );
  const canRepeat = !busy && lastPersonMessage(history) !== undefined;
  // Read again with the history: a retry changes both.
  const versions = useMemo(() => answerVersions(id), [id, history]);

  // Order matters: the thread's rows, then the waiting cards, then the failure. With nothing to
  // add, `rows` itself is passed on, so its identity stays the same for Thread.
  const shown = useMemo((): UiRow[] => {
    const failure: UiRow[] = error && !busy ? [{ kind: 'error', id: `error:${id}`, message: error }] : [];
    const all = cards.length + failure.length > 0 ? [...rows, ...cards, ...failure] : rows;
    // Looks at the last row of the joined list, so it finds the failure added here as well as an
    // error row that the thread built itself. `with` copies the array and leaves the memoised rows
    // untouched.
    const last = all.at(-1);
    // The account's card says the rest.
    return hasAccountCard && last?.kind === 'error' ? all.with(-1, { ...last, message: '' }) : all;
  }, [rows, cards, error, busy, id, hasAccountCard]);
  const held = useChat(id, (chat) => chat.held);
  const undoLabel = t('Undo this turn');
  const undo = useMemo(
    () => <IconButton icon="undo" label={undoLabel} className="is-small" disabled={held} onClick={() => void undoLastTurn(id)} />,
    [id, held, undoLabel],
  );

  return (
    <>
      <Thread
        rows={shown}
        toolLabel={toolLabel}
        activityLabel={stepLabel}
        connectorOf={connectorOf}
        modelLabel={modelLabel}
        // The history learns of a new turn with its end.
        versions={busy ? undefined : versions}
        onEarlier={onEarlier}
        onReply={replyTo}
        onRegenerate={canRepeat ? onRegenerate : undefined}
        lastActions={canRepeat ? undo : undefined}
        after={after}
        {...shared}
        {...actions}
        {...files}
      />
      <TakeBackDialog chatId={id} />
    </>
  );
}

/** The last card that was decided took the focus with it: the next words go into the message box. */
function useFocusAfterCards(chatId: string, composer: RefObject<ComposerHandle | null>): void {
  const waits = useChat(chatId, (chat) => chat.approvals.length + chat.questions.length > 0);
  // Starts with the current value, so opening a chat in which nothing waits does not move the
  // focus.
  const waited = useRef(waits);
  useLayoutEffect(() => {
    // The browser gives the focus to the body when the focused element is removed. Any other
    // active element means that the person is already somewhere else, and their focus is left
    // alone. The former value must be compared before the next line overwrites it.
    if (waited.current && !waits && document.activeElement === document.body) composer.current?.focus();
    waited.current = waits;
  }, [waits, composer]);
}

export function Conversation({ session, composer }: { session: Session; composer: RefObject<ComposerHandle | null> }) {
  const { id } = session;
  // ChatThread mounts only once the chat is loaded, so its hooks never run on a chat that is still
  // being read. The approvals and the message box do not wait for that.
  const loaded = useChat(id, (chat) => chat.loaded);
  useFocusAfterCards(id, composer);
  return (
    <div className="av-conversation">
      <h2 className="av-hidden">{t('Conversation')}</h2>
      <div className="av-thread-scroll">
        {loaded ? (
          <ChatThread session={session} />
        ) : (
          <p role="status" className="av-conversation__loading">
            {t('Loading the conversation')}
          </p>
        )}
      </div>
      <UndoneNote chatId={id} folder={session.directory} />
      <ApprovalDock chatId={id} />
      <Dock composer={composer} />
    </div>
  );
}
