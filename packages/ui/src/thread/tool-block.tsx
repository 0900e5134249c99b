/*
 * Draws one tool row as a step: a head with icon, label and state, followed by whatever the step
 * made. The exported component puts the parts together: the head unless only the output is wanted,
 * then extra content, then either the image card or the file list, but not both. The head keeps
 * its own open state and becomes a button only when the row has text to unfold. File handlers pass
 * through unchanged to the parts that show files.
 */
import { type ReactNode, useId, useState } from 'react';
import { APP_STEP, TOOL_ICONS } from '../chat/thread-tables';
import { Icon, type IconName } from '../icon';
import { textDirection } from '../markdown/direction';
import type { ToolRow } from '../rows';
import { useUiStrings } from '../strings';
import { type FileHandlers, StepFiles } from './file-views';
import { ImageGenRow } from './image-gen-card';

const STATUS_ICONS = { running: 'dots', ok: 'check', error: 'x' } as const;
/**
 * The own-property check keeps inherited names such as `toString` from matching, so a tool named
 * like that still gets the icon of its status.
 */
const toolIconOf = ({ name, status }: ToolRow): IconName =>
  Object.hasOwn(TOOL_ICONS, name) ? TOOL_ICONS[name as keyof typeof TOOL_ICONS] : STATUS_ICONS[status];

/** Whether there is more to a step than its name. */
export const hasDetails = ({ summary, command, output }: ToolRow): boolean => Boolean(summary || command || output);

interface ToolBlockProps extends FileHandlers {
  row: ToolRow;
  label: string;
  icon?: IconName;
  /** It has not begun: the person is asked first, as the label says. */
  waits?: boolean;
  onRetryImage?: () => void;
  extra?: ReactNode;
  hideFiles?: boolean;
  /** Shows what the step made, without the step. */
  outputOnly?: boolean;
}

function Head({ row, label, waits, icon }: Pick<ToolBlockProps, 'row' | 'label' | 'waits' | 'icon'>) {
  const strings = useUiStrings();
  const id = useId();
  const [open, setOpen] = useState(false);
  const { summary, command, output, status } = row;
  // Shared by the plain and the folding head. The summary leaves this line once the step is open,
  // because the details then show it in full, or show the command alone when both are the same
  // text.
  const line = (
    <>
      <Icon name={icon ?? toolIconOf(row)} />
      <b>{label}</b>
      {summary && !open && (
        <span className="av-step__summary av-cut" dir={textDirection(summary)}>
          {summary}
        </span>
      )}
      {status === 'running' && !waits && <span className="av-step__state">{strings.working}</span>}
      {/* A refusal is told in words, and is no failure. */}
      {status === 'error' && !row.refused && row.name !== APP_STEP && <span className="av-step__state is-error">{strings.failed}</span>}
    </>
  );
  if (!hasDetails(row)) return <div className="av-step__head">{line}</div>;
  // The details are in the page only while open, so `aria-controls` is left out when closed
  // instead of naming an id that does not exist.
  return (
    <>
      <button type="button" className="av-step__head" aria-expanded={open} aria-controls={open ? id : undefined} onClick={() => setOpen(!open)}>
        {line}
        <Icon name="chev-right" className="av-fold" />
      </button>
      {open && (
        <div id={id} className="av-step__details">
          {summary && summary !== command && <p dir="auto">{summary}</p>}
          {command && (
            <pre dir="ltr">
              <code>{command}</code>
            </pre>
          )}
          {output && (
            <pre dir="ltr">
              <code>{output}</code>
            </pre>
          )}
        </div>
      )}
    </>
  );
}

/** One step of the agent, with what it made. */
export function ToolBlock({ row, label, waits, icon, onRetryImage, extra, hideFiles, outputOnly, ...files }: ToolBlockProps) {
  // An image takes precedence over files: a row with both shows the image card alone.
  return (
    <div className="av-step" data-status={row.status}>
      {!outputOnly && <Head row={row} label={label} waits={waits} icon={icon} />}
      {extra}
      {!hideFiles && row.image && <ImageGenRow row={row} fileHref={files.fileHref} onOpenFile={files.onOpenFile} onRetry={onRetryImage} />}
      {!hideFiles && !row.image && row.files.length > 0 && <StepFiles files={row.files} {...files} />}
    </div>
  );
}
