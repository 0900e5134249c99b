/*
 * Asks a question in a dialog with a cancel button, a confirm button and, where given, another
 * choice between them. The outer component mounts the inner one just while `open` is true. The
 * Cancel button, Escape and the browser's own cancel event end in `onCancel`; the other two
 * buttons call the host's callbacks directly.
 */
import { type ReactNode, type SyntheticEvent, useRef } from 'react';
import { useModal } from '../modal';
import { useUiStrings } from '../strings';

interface ConfirmProps {
  title: string;
  message: string;
  /** The confirm button's text. */
  confirm: string;
  /**
   * Changes the look of the confirm button and nothing else.
   */
  danger?: boolean;
  /** Another way to say yes. */
  alternative?: { label: string; onChoose(): void };
  onConfirm(): void;
  onCancel(): void;
  children?: ReactNode;
}

/** Never closes itself: the host does by turning `open` off. */
export function ConfirmDialog({ open, ...rest }: ConfirmProps & { open: boolean }) {
  // Several of these stand on one page, so only the open one may hold the title's id.
  return open ? <OpenConfirm {...rest} /> : null;
}

function OpenConfirm({ title, message, confirm, danger, alternative, onConfirm, onCancel, children }: ConfirmProps) {
  const strings = useUiStrings();
  const cancelButton = useRef<HTMLButtonElement>(null);
  const dialog = useModal(cancelButton);
  // Preventing the default keeps the browser from closing the dialog while the host still has
  // `open` on. Stopping the event keeps handlers further up, such as those of a surrounding
  // dialog, from also acting on the same Escape.
  const cancel = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onCancel();
  };
  return (
    <dialog
      ref={dialog}
      className="av-dialog"
      aria-labelledby="av-confirm-title"
      aria-describedby="av-confirm-message"
      onCancel={cancel}
      onKeyDown={(event) => event.key === 'Escape' && !event.nativeEvent.isComposing && cancel(event)}
    >
      <h2 id="av-confirm-title" className="av-dialog__title" dir="auto">
        {title}
      </h2>
      <p id="av-confirm-message" className="av-muted" dir="auto">
        {message}
      </p>
      {children}
      <div className="av-dialog__actions">
        <button ref={cancelButton} type="button" className="av-btn" onClick={onCancel}>
          {strings.cancel}
        </button>
        {alternative && (
          <button type="button" className="av-btn" onClick={alternative.onChoose}>
            {alternative.label}
          </button>
        )}
        <button type="button" className={`av-btn ${danger ? 'is-danger' : 'is-accent'}`} onClick={onConfirm}>
          {confirm}
        </button>
      </div>
    </dialog>
  );
}
