/** A run of the agent's steps as one line that opens into the list; it stays for as long as it tells something. */
import { type MouseEvent, memo, type ReactNode, useEffect, useRef, useState } from 'react';
import { cleanAssistantText } from '../assistant/clean-text';
import { firstSentence } from '../assistant/short-text';
import { stepSummary, stepWords } from '../assistant/step-summary';
import { APP_STEP } from '../chat/thread-tables';
import { Icon, type IconName } from '../icon';
import { Markdown } from '../markdown/markdown';
import { prefersReducedMotion } from '../motion';
import type { ToolRow, UiFile } from '../rows';
import { type UiStrings, useUiStrings } from '../strings';
import { useImageViewer } from '../viewer/context';
import { AgentsCard } from './agents-card';
import { clock, useClosingDetails, useSteadyLabel, useStepClock } from './clock';
import { capturesOf, isDeliverablesStep, producedFiles } from './deliverables';
import type { DownloadAll } from './download';
import type { FileHandlers } from './file-views';
import { baseName, isMediaFile, isVideoFile, viewerImage } from './files';
import type { RunRow } from './runs';
import { sameProps } from './same-props';
import { isStep, StepList, type StepWording, type Waiting } from './step-list';
import { hasDetails } from './tool-block';
import { ThreadOutputs } from './turn-outputs';

interface ActivityCardProps extends StepWording, FileHandlers {
  /**
   * Steps and the agent's words mixed, in order. The label and the clock look only at the counted
   * steps, while the opened list gets all rows.
   */
  rows: RunRow[];
  /** The thread's last run, while the agent works. */
  live: boolean;
  /**
   * Counts only while a step runs. "input" asks for the person's input, and every other value
   * reads as an approval.
   */
  waiting?: Waiting;
  marked: ReadonlySet<string>;
  /** The files show under the turn's answer instead. */
  deferFiles?: boolean;
  /**
   * A percentage. The bar is drawn between 2 and 100, so 0 still shows a sliver and 130 fills it
   * without spilling over. Null and undefined show no bar.
   */
  runProgress?: number | null;
  toolExtra?: (row: ToolRow) => ReactNode;
  onRetryImage?: () => void;
  onDownloadAll?: DownloadAll;
}

/** The steps that speak for the run; the application's own lines only where there is nothing else. */
export function countedSteps(rows: readonly RunRow[]): ToolRow[] {
  // Returns either no `APP_STEP` at all or nothing but those, never a mixture; `runLabel` relies
  // on this when it judges the run by its first step.
  const steps = rows.filter(isStep);
  const work = steps.filter(({ name }) => name !== APP_STEP);
  return work.length > 0 ? work : steps;
}

/**
 * Only the running state carries a step, so the type makes callers test the state before they read
 * it.
 */
export type RunState = { state: 'running'; step: ToolRow } | { state: 'error' | 'done' };

/** A step that seems to run where nobody works any more has been cut off. */
export function runState(steps: readonly ToolRow[], live: boolean): RunState {
  const running = live ? steps.findLast(({ status }) => status === 'running') : undefined;
  if (running) return { state: 'running', step: running };
  // One step that went well is enough for "done": an ok and an error give "done", an error and a
  // cut-off step give "error". The length is tested because `every` is true for an empty list,
  // which has to count as done.
  return { state: steps.length > 0 && steps.every(({ status }) => status !== 'ok') ? 'error' : 'done' };
}

interface LabelParts extends StepWording {
  run: RunState;
  rows: readonly RunRow[];
  steps: readonly ToolRow[];
  waiting?: Waiting;
  strings: UiStrings;
}

/**
 * `run` must come from `runState` with the same `steps`, as the non-null assertions below depend
 * on it. A running step is described by what it waits for, else by the first sentence of the
 * agent's latest words, else by the step's own activity label, else by a general phrase.
 */
export function runLabel({ run, rows, steps, waiting, strings, toolLabel, activityLabel, connectorOf }: LabelParts): string {
  if (run.state === 'running') {
    if (waiting) return waiting === 'input' ? strings.activityNeedsYou : strings.needsApproval;
    const said = rows.findLast((row) => row.kind === 'assistant' && row.text !== '');
    return (said?.kind === 'assistant' && firstSentence(said.text)) || activityLabel?.(run.step.name, run.step.command) || strings.activityWorking;
  }
  if (run.state === 'error') {
    const step = steps.findLast(({ status, name }) => status !== 'error' && !/(?:^|_)todo_update$/.test(name)) ?? steps.at(-1)!;
    if (step.refused) return toolLabel(step.name, step);
    return strings.activityStopped(toolLabel(step.name) || step.name);
  }
  if (steps[0]?.name === APP_STEP) return steps.at(-1)!.summary || strings.activityDone;
  // Refused steps did no work and are not summed up. If all were refused, the summary is asked for
  // with an empty list, and "Done" stands in when it returns nothing.
  const names = steps.filter(({ refused }) => !refused).map(({ name }) => name);
  return stepSummary(names, stepWords(strings), connectorOf) || strings.activityDone;
}

function Thumbnail({ file, href, onOpen }: { file: UiFile; href: string; onOpen(): void }) {
  const strings = useUiStrings();
  const open = (event: MouseEvent) => {
    event.preventDefault(); // The list that the thumbnails stand on stays as it is.
    event.stopPropagation();
    onOpen();
  };
  // Out of the tab order, so the summary line stays a single stop for the keyboard. A video whose
  // address is an image data URL has only a still picture to show and takes the `img` branch.
  return (
    <button type="button" tabIndex={-1} className="av-thumb" aria-label={strings.viewImage(baseName(file.name))} onClick={open}>
      {isVideoFile(file) && !href.startsWith('data:image/') ? (
        <video src={href} muted playsInline preload="metadata" />
      ) : (
        <img src={href} alt="" loading="lazy" />
      )}
    </button>
  );
}

/**
 * The card leaves the page after this many milliseconds, so a closing animation in the stylesheet
 * must not last longer.
 */
const LEAVE_MS = 240;

/** True for a moment after something that was shown is over: the rest then closes the gap softly instead of jumping. */
function useLeaving(isOver: boolean): boolean {
  // Starting from `isOver` means that a card which is over when it first appears, as in an old
  // chat, is gone at once and plays no closing.
  const [isGone, setGone] = useState(isOver);
  useEffect(() => {
    // Without a closing to play, the state simply follows `isOver`; this also resets it when a run
    // goes on. If that happens within the 240 ms, the cleanup stops the timer, which would
    // otherwise mark a working card as gone.
    if (!isOver || prefersReducedMotion()) return setGone(isOver);
    const timer = setTimeout(() => setGone(true), LEAVE_MS);
    return () => clearTimeout(timer);
  }, [isOver]);
  return isOver && !isGone;
}

const MOST_THUMBNAILS = 4;
const GLYPHS = { running: 'dots', error: 'x', done: 'check' } as const;

export const ActivityCard = memo(function ActivityCard(props: ActivityCardProps) {
  const { rows, live, waiting, marked, deferFiles, runProgress, toolExtra, onRetryImage, onDownloadAll, ...rest } = props;
  // Whatever is not taken out by name ends up in `files` and is spread onto `ThreadOutputs`, so a
  // new prop of this card has to be listed here or above.
  const { toolLabel, toolIcon, activityLabel, connectorOf, ...files } = rest;
  const strings = useUiStrings();
  const openViewer = useImageViewer();
  const details = useClosingDetails();
  const [isOpen, setOpen] = useState(false);
  const waitedSince = useRef<number>(undefined);

  const steps = countedSteps(rows);
  const run = runState(steps, live);
  const isRunning = run.state === 'running';
  const isWaiting = isRunning && Boolean(waiting);
  // Keeps the moment the wait began across renders and forgets it when the wait ends. It serves as
  // the end time below, so the time spent waiting for the person is not counted while it lasts.
  waitedSince.current = isWaiting ? (waitedSince.current ?? Date.now()) : undefined;

  const wanted = runLabel({ run, rows, steps, waiting, strings, toolLabel, activityLabel, connectorOf });
  // The whole line changes together, so that it never mixes two steps.
  const subject = run.state === 'running' && !waiting ? run.step.summary.split('\n')[0] : '';
  const glyph = isWaiting ? 'clock' : GLYPHS[run.state];
  // Icon, label and detail travel as one string, such as "dots", "Working on it" and "a.txt" on
  // three lines, so that they are held and released together. The split relies on a label without
  // line breaks; a break inside it would push its rest into the detail. The shimmer below goes by
  // this icon and not by the run's state, to match the words on show.
  const [icon, label, detail] = useSteadyLabel([glyph, wanted, subject].join('\n'), isWaiting).split('\n');

  const starts = steps.flatMap(({ startedAt }) => startedAt ?? []);
  const ends = steps.flatMap(({ endedAt }) => endedAt ?? []);
  // Still working means no end, waiting ends at the start of the wait, and a finished run ends
  // with its latest step. The lists are tested for length because `Math.max` and `Math.min` of
  // nothing are infinite.
  const end = isRunning ? waitedSince.current : ends.length > 0 ? Math.max(...ends) : undefined;
  const time = useStepClock(starts.length > 0 ? Math.min(...starts) : undefined, end);

  // A picture that waits for the person's word is not being made yet.
  const produced = deferFiles ? [] : producedFiles(steps, '', marked).filter(({ files }) => !isWaiting || files.length > 0);
  const outputs = produced.length > 0 && <ThreadOutputs outs={produced} onRetryImage={onRetryImage} onDownloadAll={onDownloadAll} {...files} />;
  // A failed run never counts as over, so its card stays and goes on saying what stopped.
  const isOver = run.state === 'done' && !live && !waiting;
  const words = rows.findLast((row) => row.kind === 'assistant');
  // What the agent did and said on the way would be gone with the card.
  const isEmpty = !words && !steps.some((step) => step.name !== APP_STEP && hasDetails(step));
  const isLeaving = useLeaving(isOver && isEmpty);
  // Has to stay below all hooks, whose number must be the same in every render. The files outlive
  // the card; `outputs` is false when there are none, hence the null.
  if (isOver && isEmpty && !isLeaving) return outputs || null;

  // The first file of a name wins and keeps its place: a, b, a, c, d, e becomes a, b, c, d, e, of
  // which the last four are shown.
  const media = new Map<string, UiFile>();
  for (const step of steps) {
    if (isDeliverablesStep(step)) continue;
    for (const file of step.files) if (isMediaFile(file) && !media.has(file.name)) media.set(file.name, file);
  }
  const thumbnails = (isOver ? [] : [...media.values()])
    .slice(-MOST_THUMBNAILS)
    .map((file) => ({ file, href: files.fileHref(file) }))
    .filter(({ href }) => href);
  // Finds the picture by name among all captures, so the viewer can page through the whole run and
  // not just the four thumbnails. Without a viewer, for a video, or if the name isn't found, the
  // file opens through the ordinary handler.
  const openThumbnail = (file: UiFile) => {
    const captures = capturesOf(steps, (step) => activityLabel?.(step.name, step.command) || step.summary || toolLabel(step.name) || step.name);
    const at = captures.findIndex((capture) => capture.file.name === file.name);
    if (!openViewer || isVideoFile(file) || at < 0) return files.onOpenFile?.(file);
    const items = captures.map((capture) => ({
      ...viewerImage(capture.file, files.fileHref),
      thumb: files.fileHref(capture.file),
      step: capture.step,
      ...(capture.at === undefined ? {} : { at: strings.capturedAt(clock(capture.at)) }),
    }));
    openViewer(items, at);
  };

  // A single helper is told of by its step alone; the card of its own comes with the second.
  const agents = steps.flatMap(({ agent }) => agent ?? []);
  return (
    <div className={isLeaving ? 'av-activity is-leaving' : 'av-activity'} data-state={run.state}>
      {isWaiting && words && <Markdown text={cleanAssistantText(words.text)} />}
      <details ref={details} onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
        <summary>
          <Icon name={icon as IconName} />
          <span className={icon === GLYPHS.running ? 'av-activity__label av-cut av-shimmer' : 'av-activity__label av-cut'} dir="auto">
            {label}
          </span>
          {detail && (
            <span className="av-activity__detail av-cut" dir="auto">
              {detail}
            </span>
          )}
          {time && <span className="av-activity__time av-number">{time}</span>}
          {thumbnails.map(({ file, href }) => (
            <Thumbnail key={file.id} file={file} href={href} onOpen={() => openThumbnail(file)} />
          ))}
          <Icon name="chev-right" className="av-fold" />
        </summary>
        {isOpen && <StepList rows={rows} waiting={waiting} toolLabel={toolLabel} toolIcon={toolIcon} toolExtra={toolExtra} fileHref={files.fileHref} />}
      </details>
      {agents.length > 1 && <AgentsCard agents={agents} />}
      {isRunning && typeof runProgress === 'number' && (
        <div className="av-meter" role="progressbar" aria-label={label} aria-valuenow={runProgress}>
          <span style={{ inlineSize: `${Math.min(100, Math.max(2, runProgress))}%` }} />
        </div>
      )}
      {outputs}
    </div>
  );
}, sameProps);
