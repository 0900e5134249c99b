/** Small things that screens tell a person. */
import type { ReactNode } from 'react';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { useUiStrings } from '../strings';

/** Covers the window while files are dragged over it. It never catches the pointer, so the drop lands below. */
export function DropOverlay({ visible, title, detail }: { visible: boolean; title: string; detail: string }) {
  return (
    <div className={visible ? 'av-drop is-visible' : 'av-drop'} aria-hidden>
      <span className="av-drop__badge">
        <Icon name="clip" />
      </span>
      <h2>{title}</h2>
      <p>{detail}</p>
    </div>
  );
}

export function DockNotice({ children, onDismiss }: { children: ReactNode; onDismiss(): void }) {
  const strings = useUiStrings();
  return (
    <div role="status" className="av-notice">
      <Icon name="gauge" />
      <div className="av-grow">{children}</div>
      <IconButton icon="x" label={strings.dismiss} className="is-small" onClick={onDismiss} />
    </div>
  );
}

/** The empty region stays on the page, so that screen readers announce the next message. */
export function Toast({ message, action, onAction }: { message?: string | null; action?: string; onAction?(): void }) {
  return (
    <div role="status" aria-live="polite" className={message ? 'av-toast' : 'av-hidden'}>
      {message && <span dir="auto">{message}</span>}
      {message && action && onAction && (
        <button type="button" onClick={onAction}>
          {action}
        </button>
      )}
    </div>
  );
}

export function BackLabel() {
  const strings = useUiStrings();
  return (
    <>
      <Icon name="back" className="av-forward" />
      {strings.backToChat}
    </>
  );
}
