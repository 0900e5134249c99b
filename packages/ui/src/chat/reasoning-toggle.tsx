/*
 * Draws a button that says whether the agent is still thinking or how long it thought, and puts
 * the reasoning below it only while it is open.
 */
import { useId, useState } from 'react';
import { Icon } from '../icon';
import { useUiStrings } from '../strings';

interface ReasoningProps {
  text: string;
  streaming: boolean;
  durationMs?: number;
  defaultOpen?: boolean;
}

/** The agent's reasoning, folded to one line. */
export function ReasoningToggle({ text, streaming, durationMs = 0, defaultOpen = false }: ReasoningProps) {
  const strings = useUiStrings();
  const id = useId();
  // The default counts only at the first render; after that the button alone decides.
  const [open, setOpen] = useState(defaultOpen);
  // Comes after the hooks, so that their order stays the same when text arrives later.
  if (!text && !streaming) return null;
  return (
    <div className="av-reasoning">
      <button type="button" className="av-textbtn av-row" aria-expanded={open} aria-controls={open ? id : undefined} onClick={() => setOpen(!open)}>
        <span className={streaming ? 'av-shimmer' : undefined}>{streaming ? strings.thinkingNow : strings.thoughtFor(Math.round(durationMs / 1000))}</span>
        <Icon name="chev-right" className="av-fold" />
      </button>
      {open && (
        <p id={id} dir="auto">
          {text}
        </p>
      )}
    </div>
  );
}
