/** What the person sees once a call has ended. */
import { Icon } from '@agent-vantle/ui';
import { msg, t } from '../i18n';
import type { Summary } from './call';
import { clock } from './call-time';

interface EndViewProps {
  /**
   * `summary.seconds` may have a fraction, which the clock cuts off: 4.3 shows as 00:04.
   */
  summary: Summary;
  /** Why it ended, where the person did not end it. */
  reason: string;
  /**
   * Tells a call without words from one whose words could not be saved; both come without a
   * conversation.
   */
  hadLines: boolean;
  /** Begun from a chat, which has the call's words now. */
  fromChat: boolean;
  onAgain(): void;
  onLeave(): void;
}

/**
 * Returns the untranslated message, which the view passes through t. A conversation id is taken as
 * the proof that the transcript was saved, so it is looked at before the lines.
 */
function savedWhere({ summary: { conversationId }, hadLines, fromChat }: EndViewProps): string {
  if (conversationId)
    return fromChat
      ? msg('The transcript is saved in your chat.')
      : msg('The transcript is saved with your account. Calls from an open chat are kept there too.');
  return hadLines ? msg('The transcript could not be saved this time.') : msg('Nothing was said, so there is nothing to save.');
}

export function EndView(props: EndViewProps) {
  const { summary, reason, onAgain, onLeave } = props;
  // No line appears when `leftSeconds` is null. Otherwise whole minutes are shown, rounded down
  // and not below zero: 119 seconds read as 1, and 59 as 0.
  const { seconds, leftSeconds } = summary;
  return (
    <section className="av-call__stage">
      <span className="av-call__badge">
        <Icon name="check" />
      </span>
      <h2 className="av-display">{t('Call ended')}</h2>
      <p className="av-call__timer av-number">{clock(seconds)}</p>
      {leftSeconds !== null && <p className="av-hint">{t('{n} voice minutes left this month', { n: Math.max(0, Math.floor(leftSeconds / 60)) })}</p>}
      <p className="av-row">
        <Icon name="check" />
        {t(savedWhere(props))}
      </p>
      {reason && <p className="av-notice">{t(reason)}</p>}
      <div className="av-row">
        <button type="button" className="av-btn" onClick={onAgain}>
          {t('Call again')}
        </button>
        <button type="button" className="av-btn is-accent" onClick={onLeave}>
          {t('Back to the chat')}
        </button>
      </div>
    </section>
  );
}
