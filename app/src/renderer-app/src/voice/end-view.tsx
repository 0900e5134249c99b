/** What the person sees once a call has ended. */
import { Icon } from '@agent-vantle/ui';
import type { Summary } from './call';
import { clock } from './live-call';

interface EndViewProps {
  summary: Summary;
  /** Why it ended, where the person did not end it. */
  reason: string;
  hadLines: boolean;
  onAgain(): void;
  onLeave(): void;
}

function savedWhere({ conversationId }: Summary, hadLines: boolean): string {
  if (conversationId) return 'The transcript is saved in your chat.';
  return hadLines ? 'The transcript could not be saved this time.' : 'Nothing was said, so there is nothing to save.';
}

export function EndView({ summary, reason, hadLines, onAgain, onLeave }: EndViewProps) {
  const { seconds, leftSeconds } = summary;
  return (
    <section className="av-call__stage">
      <span className="av-call__badge">
        <Icon name="check" />
      </span>
      <h2 className="av-display">Call ended</h2>
      <p className="av-call__timer av-number">{clock(seconds)}</p>
      {leftSeconds !== null && <p className="av-hint">{Math.max(0, Math.floor(leftSeconds / 60))} voice minutes left this month</p>}
      <p className="av-row">
        <Icon name="check" />
        {savedWhere(summary, hadLines)}
      </p>
      {reason && <p className="av-notice">{reason}</p>}
      <div className="av-row">
        <button type="button" className="av-btn" onClick={onAgain}>
          Call again
        </button>
        <button type="button" className="av-btn is-accent" onClick={onLeave}>
          Back to the chat
        </button>
      </div>
    </section>
  );
}
