/** The steps of a run, with what the agent said between them. */
import { memo, type ReactNode } from 'react';
import { cleanAssistantText } from '../assistant/clean-text';
import { firstSentence } from '../assistant/short-text';
import { APP_STEP } from '../chat/thread-tables';
import { Icon, type IconName } from '../icon';
import { textDirection } from '../markdown/direction';
import { Markdown } from '../markdown/markdown';
import type { ToolRow } from '../rows';
import { useUiStrings } from '../strings';
import { clock } from './clock';
import type { FileHandlers } from './file-views';
import { baseName } from './files';
import type { RunRow } from './runs';
import { sameProps } from './same-props';
import { ToolBlock } from './tool-block';

export type Waiting = 'approval' | 'input' | null;

export interface StepWording {
  /** What a finished step did. */
  toolLabel: (tool: string, step?: ToolRow) => string;
  /**
   * Without an icon for a tool the choice is left to the step's own block.
   */
  toolIcon?: (tool: string) => IconName | undefined;
  /** What a running step does, or "". */
  activityLabel?: (tool: string, command?: string) => string;
  connectorOf?: (tool: string) => string | null | undefined;
}

export const isStep = (row: RunRow): row is ToolRow => row.kind === 'tool';

/**
 * Matches whole names only, in any case: `Read` counts, `read_mail` does not.
 */
const READ_STEP = /^(?:read|glob|grep|list|ls|workspace_list|workspace_read|document_read)$/i;
/**
 * A read that failed, still runs or brought files stays on its own line, since a shared line shows
 * neither state nor files.
 */
const isQuietRead = (row: RunRow) => isStep(row) && READ_STEP.test(row.name) && row.status === 'ok' && row.files.length === 0;

/** Finished reads that follow each other, together; everything else alone. */
export function groupReads(rows: readonly RunRow[]): RunRow[][] {
  const groups: RunRow[][] = [];
  rows.forEach((row, index) => {
    // Looking at the row before is enough, as that row ended the last group. Read, read, shell,
    // read becomes three groups: two reads, the shell step, one read.
    if (isQuietRead(row) && index > 0 && isQuietRead(rows[index - 1]!)) groups.at(-1)!.push(row);
    else groups.push([row]);
  });
  return groups;
}

const MOST_EXPLORED = 6;

/**
 * Names are made unique before they are counted: nine steps on eight different files give six
 * names and ` +2`.
 */
export function exploredList(steps: readonly ToolRow[], toolLabel: StepWording['toolLabel']): string {
  // A search is told by its pattern, whose slashes part no folders.
  const nameOf = ({ name, summary }: ToolRow) => (name === 'grep' && summary ? summary : baseName(summary || toolLabel(name)) || name);
  const names = [...new Set(steps.map(nameOf))];
  const rest = names.length - MOST_EXPLORED;
  return names.slice(0, MOST_EXPLORED).join(', ') + (rest > 0 ? ` +${rest}` : '');
}

interface StepListProps extends Pick<StepWording, 'toolLabel' | 'toolIcon'>, Pick<FileHandlers, 'fileHref'> {
  rows: readonly RunRow[];
  waiting?: Waiting;
  toolExtra?: (row: ToolRow) => ReactNode;
}

/** One line of the list: a step, several reads, or words. A run may have a thousand of them. */
const Entry = memo(function Entry({ rows, waiting, toolLabel, toolIcon, toolExtra, fileHref }: StepListProps) {
  const strings = useUiStrings();
  // `groupReads` makes no empty group, so there is a first row.
  const row = rows[0]!;
  // Only finished reads are ever grouped; the filter merely tells the type checker so.
  if (rows.length > 1) {
    const explored = exploredList(rows.filter(isStep), toolLabel);
    return (
      <li className="av-step__head">
        <Icon name="search" />
        <b>{strings.activityExplored}</b>
        <span className="av-step__summary av-cut" dir={textDirection(explored)}>
          {explored}
        </span>
      </li>
    );
  }
  if (row.kind === 'assistant') {
    return (
      <li className="av-activity__note">
        <Markdown text={cleanAssistantText(row.text)} />
      </li>
    );
  }
  if (row.kind === 'reasoning') {
    // Reasoning without a first sentence leaves no line at all.
    const note = firstSentence(row.text);
    return (
      note && (
        <li className="av-activity__note" dir="auto">
          {note}
        </li>
      )
    );
  }
  // A duration needs both ends, so a running step shows none here.
  const isTimed = row.startedAt !== undefined && row.endedAt !== undefined && row.name !== APP_STEP && !row.refused;
  // Only the steps still running wait for the person; finished ones in the same run keep their
  // label.
  const waits = waiting && row.status === 'running';
  // `toolLabel` gets the row to tell what the step did. A waiting step has done nothing yet, so
  // only its name is passed.
  const label = waits && waiting === 'approval' ? strings.needsApproval : toolLabel(row.name, waits ? undefined : row);
  const took = isTimed ? ` · ${clock(row.endedAt! - row.startedAt!)}` : '';
  return (
    <li>
      <ToolBlock row={row} label={label + took} waits={Boolean(waits)} icon={toolIcon?.(row.name)} extra={toolExtra?.(row)} hideFiles fileHref={fileHref} />
    </li>
  );
}, sameProps);

/**
 * The groups are new arrays on each draw, so `Entry` is compared with `sameProps`, which looks at
 * the rows inside them: a group whose rows are the same objects is skipped. The key is the id of
 * the first row and stays when another read joins the group. Callbacks in `rest` have to keep
 * their identity, or each line is drawn again.
 */
export function StepList({ rows, ...rest }: StepListProps) {
  return (
    <ul className="av-activity__list">
      {groupReads(rows).map((group) => (
        <Entry key={group[0]!.id} rows={group} {...rest} />
      ))}
    </ul>
  );
}
