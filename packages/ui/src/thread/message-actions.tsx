/** What the person can do with a finished answer. */
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { relativeTime } from '../assistant/short-text';
import { useCopied } from '../chat/use-copied';
import { IconButton } from '../icon-button';
import { speakText } from '../read-aloud';
import { useUiStrings } from '../strings';
import { isTooLong, TextLimit } from '../text-limit';

export type Rating = 1 | -1;

export interface MessageActionsProps {
  text: string;
  modelLabel?: string;
  onRegenerate?: () => void;
  extra?: ReactNode;
  /** Epoch milliseconds. */
  at?: number;
  /**
   * Gets no second argument at all when there is no comment, rather than undefined or an empty
   * string.
   */
  onFeedback?: (rating: Rating, comment?: string) => void;
  /**
   * index counts from 0, and the display adds 1: index 0 of 3 reads 1/3. pick takes the same
   * zero-based index, and the buttons are disabled at both ends so it stays in range.
   */
  version?: { index: number; total: number; pick(index: number): void };
  onReply?: () => void;
}

const LONGEST_NOTE = 300;

/**
 * Passes the lack of a voice up to its parent, which shows the hint below the whole row of
 * buttons.
 */
function ReadAloud({ text, onVoiceless }: { text: string; onVoiceless(voiceless: boolean): void }) {
  const strings = useUiStrings();
  const [reading, setReading] = useState(false);
  const stop = useRef<() => void>(undefined);
  // Reads the ref when the component goes away, not when it mounts, so it ends whichever reading
  // was started last.
  useEffect(() => () => stop.current?.(), []);
  const toggle = () => {
    // Only asks for the stop. The button changes back in the callback given to speakText, the one
    // place where reading becomes false.
    if (reading) return stop.current?.();
    setReading(true);
    // Takes away the hint of an earlier try before this one reports its own result.
    onVoiceless(false);
    stop.current = speakText(text, (voiceless) => {
      setReading(false);
      if (voiceless) onVoiceless(true);
    });
  };
  return <IconButton icon={reading ? 'stop' : 'speaker'} label={reading ? strings.stopReading : strings.readAloud} className="is-small" onClick={toggle} />;
}

/**
 * Has two ways out, and both end in a rating: sending passes the trimmed note, while Escape skips
 * it. The form holds only the draft, which is lost when the parent removes it.
 */
function NoteForm({ onSend, onSkip }: { onSend(note: string): void; onSkip(): void }) {
  const strings = useUiStrings();
  const [note, setNote] = useState('');
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current!.focus(), []);
  const send = (event: FormEvent) => {
    event.preventDefault();
    // Uses the same limit as the disabled button, so a submit that comes another way is held to it
    // as well. An empty note may be sent; rate then leaves the comment out.
    if (!isTooLong(note, LONGEST_NOTE)) onSend(note.trim());
  };
  return (
    <form
      className="av-note"
      onSubmit={send}
      onKeyDown={(event) => {
        // While an input method is composing, Escape belongs to it and cancels the composition, so
        // the form must not close.
        if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
        event.preventDefault();
        // Keeps handlers further up from acting on the same key press.
        event.stopPropagation();
        onSkip();
      }}
    >
      <input
        ref={field}
        className="av-input"
        dir="auto"
        placeholder={strings.whatWasWrong}
        aria-label={strings.whatWasWrong}
        value={note}
        onChange={(event) => setNote(event.target.value)}
      />
      <button type="submit" className="av-btn" disabled={isTooLong(note, LONGEST_NOTE)}>
        {strings.sendFeedback}
      </button>
      <TextLimit text={note} most={LONGEST_NOTE} />
    </form>
  );
}

export function MessageActions({ text, modelLabel, onRegenerate, extra, at, onFeedback, version, onReply }: MessageActionsProps) {
  const strings = useUiStrings();
  const [copied, copy] = useCopied();
  // Kept here only and never read back from the caller, so a newly mounted answer starts with
  // neither thumb pressed.
  const [rating, setRating] = useState<Rating>();
  const [noting, setNoting] = useState(false);
  const [thanked, setThanked] = useState(false);
  const [voiceless, setVoiceless] = useState(false);
  // The computer's clock may have been put back since.
  const written = at ? relativeTime(Math.min(at, Date.now()), Date.now(), document.documentElement.lang) : '';

  // The one place that reports a rating. Thumbs up comes here at once; thumbs down comes through
  // the note form, with a note or skipped. A skipped note still reports -1, but with thanks set to
  // false no thank-you line appears.
  const rate = (next: Rating, comment?: string, thanks = true) => {
    setRating(next);
    setNoting(false);
    setThanked(thanks);
    // The buttons and the form that lead here need onFeedback to be there first, hence the
    // assertion. The spread drops an empty comment: rate(-1, '') calls onFeedback(-1).
    onFeedback!(next, ...(comment ? [comment] : []));
  };
  return (
    <div className="av-after">
      <div role="group" aria-label={strings.messageActions} className="av-actions">
        <IconButton
          icon={copied ? 'check' : 'copy'}
          label={copied ? strings.copied : strings.copyMessage}
          title={copied ? strings.copied : strings.copy}
          className="is-small"
          onClick={() => copy(text)}
        />
        {onReply && <IconButton icon="reply" label={strings.reply} className="is-small" onClick={onReply} />}
        <ReadAloud text={text} onVoiceless={setVoiceless} />
        {onFeedback && (
          <>
            <IconButton icon="up" label={strings.goodAnswer} className="is-small" aria-pressed={rating === 1} onClick={() => rate(1)} />
            <IconButton
              icon="down"
              label={strings.badAnswer}
              className="is-small"
              aria-pressed={rating === -1}
              onClick={() => {
                // Marks the thumb and opens the form but reports nothing yet; that waits until the
                // note is sent or skipped. Pressing thumbs up meanwhile closes the form and
                // reports only 1. An earlier thank-you is cleared so it doesn't stand beside the
                // open form.
                setRating(-1);
                setThanked(false);
                setNoting(true);
              }}
            />
          </>
        )}
        {onRegenerate && <IconButton icon="refresh" label={strings.retryAnswer} className="is-small" onClick={onRegenerate} />}
        {version && version.total > 1 && (
          <span className="av-versions">
            <IconButton
              icon="chev-right"
              iconClass="av-backward"
              label={strings.previousVersion}
              className="is-small"
              disabled={version.index === 0}
              onClick={() => version.pick(version.index - 1)}
            />
            <span aria-live="polite" className="av-number">
              {version.index + 1}/{version.total}
            </span>
            <IconButton
              icon="chev-right"
              iconClass="av-forward"
              label={strings.nextVersion}
              className="is-small"
              disabled={version.index === version.total - 1}
              onClick={() => version.pick(version.index + 1)}
            />
          </span>
        )}
        {extra}
        {modelLabel && <span className="av-actions__text">{modelLabel}</span>}
        {at && written && (
          <time
            className="av-actions__text"
            dateTime={new Date(at).toISOString()}
            title={new Date(at).toLocaleString(document.documentElement.lang || undefined)}
          >
            {written}
          </time>
        )}
      </div>
      {voiceless && (
        <p role="status" className="av-hint">
          {strings.noVoice}
        </p>
      )}
      {thanked && (
        <p role="status" className="av-hint">
          {strings.feedbackThanks}
        </p>
      )}
      {noting && <NoteForm onSend={(note) => rate(-1, note)} onSkip={() => rate(-1, undefined, false)} />}
    </div>
  );
}
