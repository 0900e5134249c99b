/** A chat's conversation. It takes rows and callbacks only; the area it stands in does the scrolling. */
import { memo, type ReactNode, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import type { ExportFormat } from '../assistant/formats';
import { formatMessageTime } from '../chat/message-text';
import { AnsweredQuestion } from '../chat/question-card';
import { ReasoningToggle } from '../chat/reasoning-toggle';
import { lastAnswerRows } from '../chat/thread-tables';
import { type OnEditing, UserBubble, userBubbleCopy } from '../chat/user-bubble';
import { Icon, Mark } from '../icon';
import { IconButton } from '../icon-button';
import { PathHandlerContext, SurroundingsContext } from '../markdown/markdown';
import type { AssistantRow, ErrorRow, ToolRow, UiFile, UiRow, UserRow } from '../rows';
import { useUiStrings } from '../strings';
import type { ViewerHost } from '../viewer/context';
import { viewerCopy } from '../viewer/copy';
import { ImageViewer } from '../viewer/image-viewer';
import { ActivityCard } from './activity-card';
import { Answer } from './answer';
import type { DownloadAll } from './download';
import type { FileHandlers } from './file-views';
import type { Rating } from './message-actions';
import { type Quote, ReplyPill } from './reply-pill';
import { threadItems } from './runs';
import { sameProps } from './same-props';
import type { StepWording, Waiting } from './step-list';
import { stretches } from './stretches';
import { ThreadBusy } from './turn-outputs';
import { useEarlierRows, useThreadScroll } from './use-thread-scroll';

/**
 * Most of these pass straight through Thread to the stretches. Those that belong to the newest run
 * or answer are held back and handed only to the stretch that contains it.
 */
export interface ThreadProps extends StepWording, Omit<FileHandlers, 'onDownload'> {
  rows: UiRow[];
  /**
   * While true, the regenerate and last-answer actions are withheld, and the status line shows
   * unless waitingForYou is set.
   */
  busy?: boolean;
  /** Stands in place of "Thinking". */
  status?: string | null;
  /**
   * Goes to the card of the current run, and hides the status line at the thread's end while it is
   * set.
   */
  waitingForYou?: Waiting;
  /**
   * Reaches only the card of the thread's last run; other cards get null.
   */
  runProgress?: number | null;
  toolExtra?: (row: ToolRow) => ReactNode;
  /** Given while the conversation has messages before these rows. */
  onEarlier?: () => void;
  /** Drawn after the rows. */
  after?: ReactNode;
  modelLabel?: string;
  /**
   * Shown under the newest answer, or in a group of their own after the rows when the turn has
   * ended without one.
   */
  lastActions?: ReactNode;
  /** Earlier texts of the last answer. */
  versions?: readonly string[];
  /**
   * Besides serving the image viewer, its download function becomes the onDownload of the file
   * handlers, which is why that one is left out of these props.
   */
  viewerHost?: ViewerHost;
  /**
   * Also serves as the retry of a failed turn and of a turn that stopped without an answer.
   */
  onRegenerate?: () => void;
  /**
   * Offered only on items that come after the person's last message.
   */
  onRetryImage?: () => void;
  /** Gives "" once the message is sent, else the reason why not. */
  onEditMessage?: (row: UserRow, text: string) => Promise<string | null | undefined>;
  onEditing?: OnEditing;
  onFeedback?: (row: AssistantRow, rating: Rating, comment?: string) => void;
  onDownloadAll?: DownloadAll;
  onCreateDocument?: (row: AssistantRow, format: ExportFormat) => Promise<UiFile | null | undefined>;
  onReply?: (quote: Quote) => void;
  onPath?: (path: string) => void;
}

interface PersonProps {
  row: UserRow;
  isLast: boolean;
  onEditMessage: ThreadProps['onEditMessage'];
  onEditing: ThreadProps['onEditing'];
}

/**
 * Memoised with React's shallow comparison, so an unchanged bubble skips rendering only while its
 * row object and both callbacks keep their identity.
 */
const PersonMessage = memo(function PersonMessage({ row, isLast, onEditMessage, onEditing }: PersonProps) {
  const strings = useUiStrings();
  const { id, text, images, chips, at, answer } = row;
  // An empty result leaves out the time element, and with it the date conversions below that
  // assume a set timestamp.
  const time = formatMessageTime(at, document.documentElement.lang);
  // Answers to a question and rows whose id still starts with "pending-" cannot be edited. The
  // bubble then gets no onEdit at all.
  const canEdit = onEditMessage && !answer && !id.startsWith('pending-');
  return (
    <div className="av-msg av-msg--user" data-last-user={isLast || undefined}>
      {answer && <AnsweredQuestion question={answer} words={answer.words} automatic={answer.automatic} />}
      {!answer?.automatic && (
        <UserBubble
          text={text}
          images={images}
          copy={userBubbleCopy(strings)}
          onEdit={canEdit ? (edited) => onEditMessage(row, edited) : undefined}
          onEditing={onEditing}
          meta={
            time && (
              <time dateTime={new Date(at!).toISOString()} title={new Date(at!).toLocaleString(document.documentElement.lang || undefined)}>
                {time}
              </time>
            )
          }
        >
          {chips && chips.length > 0 && (
            <p className="av-attachednames" dir="auto">
              <Icon name="clip" />
              {strings.attachedList(chips.join(', '))}
            </p>
          )}
        </UserBubble>
      )}
    </div>
  );
});

/**
 * The alert role makes screen readers announce the failure when it appears. Without onRetry there
 * is just the message and no button.
 */
function Failure({ row, onRetry }: { row: ErrorRow; onRetry?: () => void }) {
  const strings = useUiStrings();
  return (
    <div role="alert" className="av-failure">
      <Icon name="alert" />
      <p dir="auto">
        <b>{strings.couldNotFinish}</b> {row.message}
      </p>
      {onRetry && (
        <button type="button" className="av-btn is-small" onClick={onRetry}>
          {strings.tryAgain}
        </button>
      )}
    </div>
  );
}

/** The last answer's versions, with the one that the person picked. */
function useVersions(earlier: readonly string[], text: string) {
  // Null means nothing was picked, so the newest text shows, also while it is still growing.
  const [picked, pick] = useState<number | null>(null);
  const count = earlier.length;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new answer is shown, whatever was picked before
  useEffect(() => pick(null), [count]);
  // Index runs from 0 to count, where count stands for the current text. With two earlier texts
  // and no pick, index is 2 of total 3, and earlier[2] is missing, so the current text is used;
  // pick(0) shows the oldest. The minimum matters when the list shrinks: the effect above resets
  // the pick only after that render. With no earlier texts there is nothing to switch between,
  // hence undefined.
  return useMemo(() => {
    if (count === 0) return undefined;
    const index = Math.min(picked ?? count, count);
    return { index, total: count + 1, text: earlier[index] ?? text, pick };
  }, [earlier, count, text, picked]);
}

/** What fills a view. */
const FIRST_TURNS = 4;

/** The first stretch that is drawn: a long thread's end shows first, the rest follows upwards, one by one. */
function useFirstDrawn(parts: readonly { number: number; rows: readonly UiRow[] }[]): number {
  // Stretch numbers need not start at 0, so both ends are read from the parts themselves. An empty
  // thread gives 0 for both.
  const first = parts[0]?.number ?? 0;
  const end = parts.at(-1);
  const last = end?.number ?? 0;
  // Worked out once, at mount. If the last stretch is number 5 and holds two user rows, drawing
  // starts at 4, as two turns may not fill the view; with four user rows it starts at 5. The
  // result may lie below the first stretch, which simply means that everything is drawn.
  const [drawn, setDrawn] = useState(() => (end && end.rows.filter((row) => row.kind === 'user').length < FIRST_TURNS ? last - 1 : last));
  // Each pass lowers the number by one and so schedules the next, until the first stretch is
  // reached. The timer lets the browser handle other work between two stretches, and the cleanup
  // drops a pending step on unmount. If the first number falls later, the countdown resumes.
  useEffect(() => {
    if (drawn <= first) return;
    const timer = setTimeout(() => setDrawn(drawn - 1));
    return () => clearTimeout(timer);
  }, [drawn, first]);
  // When the rows are replaced by a shorter thread, the stored number can exceed the last stretch.
  // The cap keeps the last stretch drawn even then.
  return Math.min(drawn, last);
}

/**
 * One shared array, because a fresh default on each render would defeat the memo in useVersions.
 */
const NO_VERSIONS: readonly string[] = [];

interface StretchProps extends Omit<ThreadProps, 'status' | 'after' | 'viewerHost' | 'onPath' | 'onEarlier' | 'versions'>, FileHandlers {
  /** The thread's last row is among these. */
  isEnd: boolean;
  /** The thread's newest answer, where it is among these. */
  lastAnswer?: AssistantRow;
  version?: ReturnType<typeof useVersions>;
}

/** Some turns of the thread. What belongs only to its newest answer and run is given to the stretch that holds them. */
const Stretch = memo(function Stretch(props: StretchProps) {
  // Stretches other than the last are not given busy, so the default keeps their runs from ever
  // showing as live.
  const { rows, busy = false, isEnd, lastAnswer, waitingForYou, runProgress, toolExtra, onRetryImage, onDownloadAll, onReply } = props;
  const { toolLabel, toolIcon, activityLabel, connectorOf } = props;
  const { fileHref, onOpenFile, fileActions, videoCard, filesThere, onDownload } = props;
  const wording = { toolLabel, toolIcon, activityLabel, connectorOf };
  const files = { fileHref, onOpenFile, fileActions, videoCard, filesThere, onDownload };

  const items = threadItems(rows, isEnd);
  // Stays undefined outside the end stretch, so no run there can pass for the thread's last one.
  const lastRun = isEnd ? items.findLast((item) => item.kind === 'run') : undefined;
  const lastSent = isEnd ? rows.findLast((row) => row.kind === 'user') : undefined;

  // Gives -1 when the end stretch has no user row, and then every item in it counts as coming
  // after the person's last words.
  const sentAt = items.findIndex((item) => item.kind === 'row' && item.row === lastSent);
  const views = items.map((item, index) => {
    const outputs = { onRetryImage: isEnd && index > sentAt ? onRetryImage : undefined, onDownloadAll, ...files };
    if (item.kind === 'run') {
      // A card that stands on its own, such as a deck's, may part the work from what follows.
      // What was done before the person's last words is over, unless it still runs.
      const signs = [item === lastRun, isEnd && index > sentAt, item.rows.some((row) => row.kind === 'tool' && row.status === 'running')];
      // Two of the three signs are enough. The last run, standing before the person's newest
      // message with no tool running, has one sign and is over; with a running tool it has two and
      // stays current. A run in an earlier stretch can reach one at most.
      const isCurrent = signs.filter(Boolean).length > 1;
      return (
        <ActivityCard
          key={item.id}
          rows={item.rows}
          live={busy && isCurrent}
          waiting={isCurrent ? waitingForYou : null}
          marked={item.marked}
          deferFiles={item.deferFiles}
          runProgress={item === lastRun ? runProgress : null}
          toolExtra={toolExtra}
          {...wording}
          {...outputs}
        />
      );
    }
    if (item.kind === 'answer') {
      // Compared by identity. Only the stretch holding the newest answer receives lastAnswer, so
      // elsewhere this is false for every answer.
      const isLast = item.row === lastAnswer;
      return (
        <Answer
          key={item.row.id}
          row={item.row}
          isLast={isLast}
          outputs={item.outputs}
          marked={item.marked}
          version={isLast ? props.version : undefined}
          modelLabel={isLast ? props.modelLabel : undefined}
          // Under an answer to an earlier message it would repeat another turn than it seems to.
          onRegenerate={isLast && index > sentAt ? props.onRegenerate : undefined}
          lastActions={isLast ? props.lastActions : undefined}
          onFeedback={props.onFeedback}
          onReply={onReply}
          onCreateDocument={props.onCreateDocument}
          {...outputs}
        />
      );
    }
    const { row } = item;
    switch (row.kind) {
      case 'user':
        return <PersonMessage key={row.id} row={row} isLast={row === lastSent} onEditMessage={props.onEditMessage} onEditing={props.onEditing} />;
      case 'reasoning':
        return <ReasoningToggle key={row.id} {...row} />;
      case 'system':
        return (
          <p key={row.id} className="av-system" dir="auto">
            {row.message}
          </p>
        );
      case 'error':
        // An error offers a retry only as the thread's very last row. Once anything follows it,
        // the button goes.
        return <Failure key={row.id} row={row} onRetry={isEnd && row === rows.at(-1) ? props.onRegenerate : undefined} />;
      default:
        return <div key={row.id}>{row.node}</div>;
    }
  });
  return <div className={isEnd ? 'av-thread__stretch' : 'av-thread__stretch is-earlier'}>{views}</div>;
}, sameProps);

/**
 * Works out what the whole thread shares, cuts the rows into stretches and draws them from the end
 * upwards. State about the newest turn is computed here, since a single stretch cannot see the
 * entire thread.
 */
export function Thread({ rows, busy = false, status, after, viewerHost, versions = NO_VERSIONS, onPath, onEarlier, ...rest }: ThreadProps) {
  // The names pulled out change with the newest turn. Keeping them out of the shared props means
  // that such a change does not touch the props of the other stretches.
  const { waitingForYou, runProgress, modelLabel, lastActions, onRegenerate, ...shared } = rest;
  const strings = useUiStrings();
  // Id of the row that came first when the thread was mounted. It stays put when earlier rows are
  // added above it, giving the scrolling and the stretches a fixed point: if rows began at "m20"
  // and older ones arrive, the anchor is still "m20".
  const anchor = useRef(rows[0]?.id);
  // Only when the anchor row is gone, as after a switch to other rows, is the new first row taken.
  // This must happen during render, before the calls below read it.
  if (!rows.some(({ id }) => id === anchor.current)) anchor.current = rows[0]?.id;
  const { content, room, place, toEnd } = useThreadScroll(rows, anchor.current);

  const download = viewerHost?.download;
  // Memoised so that the handler keeps its identity between renders; without a host download it
  // stays undefined.
  const onDownload = useMemo(() => download && ((file: UiFile) => void download(file, '')), [download]);
  const { onOpenFile } = shared;
  // A link to a file opens what the file's card would open.
  const files = useMemo(() => onOpenFile && { open: (path: string) => onOpenFile({ id: path, name: path, url: '' }) }, [onOpenFile]);
  // May belong to an earlier turn while the newest one has no answer yet.
  const lastAnswer = rows.findLast((row): row is AssistantRow => row.kind === 'assistant');
  const version = useVersions(versions, lastAnswer?.text ?? '');
  // The rows after the person's last message. Without any user row the index is -1, so the slice
  // starts at 0 and takes them all.
  const turn = rows.slice(rows.findLastIndex((row) => row.kind === 'user') + 1);
  // While words are streaming in, they are the sign of progress, and the "thinking" label is left
  // out.
  const isWriting = turn.some((row) => (row.kind === 'assistant' || row.kind === 'reasoning') && row.streaming);

  // Holds the latest rows so that textOf can keep one identity for the component's life and still
  // read current text. Ids that are unknown or not an assistant's give an empty string.
  const newest = useRef(rows);
  newest.current = rows;
  const textOf = useCallback((id: string) => {
    const row = newest.current.find((candidate) => candidate.id === id);
    return row?.kind === 'assistant' ? row.text : '';
  }, []);

  const parts = stretches(rows, anchor.current);
  const drawn = useFirstDrawn(parts);
  // Earlier rows are asked for only once every stretch at hand has been drawn. Until then the hook
  // gets no callback.
  const edge = useEarlierRows(rows[0]?.id, drawn <= (parts[0]?.number ?? 0) ? onEarlier : undefined);
  // Undefined while busy, which removes every regenerate and retry button at once, so a second run
  // cannot be started from here.
  const retry = busy ? undefined : onRegenerate;
  const atEnd = { busy, waitingForYou, runProgress, onRegenerate: retry };
  // A turn that was stopped before its first word, or at work, has no answer to carry the turn's actions.
  const isAnswered = lastAnswer !== undefined && lastAnswer.text !== '' && lastAnswerRows(turn).has(turn.indexOf(lastAnswer));
  const turnActions = busy ? undefined : lastActions;
  // The earlier versions are the newest turn's too: until it has its new answer, the one before must not show them.
  const atAnswer = { lastAnswer, modelLabel, ...(isAnswered && { version, onRegenerate: retry, lastActions: turnActions }) };
  return (
    <ImageViewer copy={viewerCopy(strings)} host={viewerHost}>
      <PathHandlerContext value={onPath ?? null}>
        <SurroundingsContext value={files ?? null}>
          <ThreadBusy value={busy}>
            <div className="av-thread">
              {shared.onReply && <ReplyPill scope={content} textOf={textOf} onReply={shared.onReply} />}
              <div ref={content} className="av-thread__content">
                <div ref={edge} aria-hidden className="av-thread__edge" />
                {parts.map(({ number, rows: part }, index) => {
                  const isEnd = index === parts.length - 1;
                  // A stretch whose turn has not come holds its place as an empty div. With parts
                  // 0 to 3 and drawn at 2, numbers 0 and 1 are empty.
                  if (number < drawn) return <div key={number} className="av-thread__stretch is-earlier" />;
                  // The order of the spreads counts, as later ones win. The end stretch and the
                  // one holding the newest answer may differ, for instance when a new message has
                  // no answer yet, so each set is added on its own condition.
                  return (
                    <Stretch
                      key={number}
                      rows={part}
                      isEnd={isEnd}
                      onDownload={onDownload}
                      {...shared}
                      {...(isEnd ? atEnd : {})}
                      {...(lastAnswer && part.includes(lastAnswer) ? atAnswer : {})}
                    />
                  );
                })}
                {busy && !waitingForYou && (
                  <div role="status" aria-label={strings.working} className="av-thinking">
                    <Mark />
                    {/* Only news is spoken: the agent thinks again after every step. */}
                    {!isWriting && (
                      <span className="av-shimmer" aria-hidden={!status}>
                        {status || strings.thinking}
                      </span>
                    )}
                  </div>
                )}
                {turnActions && !isAnswered && turn.length > 0 && (
                  <div role="group" aria-label={strings.messageActions} className="av-actions">
                    {retry && rows.at(-1)?.kind !== 'error' && <IconButton icon="refresh" label={strings.retryAnswer} className="is-small" onClick={retry} />}
                    {turnActions}
                  </div>
                )}
                {after}
              </div>
              <div ref={room} aria-hidden />
              {(place.news || place.away) && (
                <div className="av-thread__jump">
                  {place.news ? (
                    <button type="button" className="av-btn is-small" onClick={toEnd}>
                      {strings.newResults}
                      <Icon name="chev-down" />
                    </button>
                  ) : (
                    <IconButton icon="chev-down" label={strings.toLatest} onClick={toEnd} />
                  )}
                </div>
              )}
            </div>
          </ThreadBusy>
        </SurroundingsContext>
      </PathHandlerContext>
    </ImageViewer>
  );
}
