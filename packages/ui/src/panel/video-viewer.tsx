/*
 * Plays a video in a dialog that exists only while its caller renders it. Escape, the browser's
 * cancel, the close button and a click on the stage beside the video all end in onClose; nothing
 * here closes the dialog itself, so the caller must stop rendering it. Tab is kept inside by
 * sending the focus from one end of the stops to the other.
 */
import { type KeyboardEvent, type ReactNode, useRef } from 'react';
import { Icon } from '../icon';
import { useModal } from '../modal';
import { prefersReducedMotion } from '../motion';
import type { VideoTexts } from './video-card';

const STOPS = 'button:not(:disabled), a[href], video, select, [tabindex]:not([tabindex="-1"])';

interface VideoViewerProps {
  src: string;
  poster?: string;
  title: string;
  texts: Pick<VideoTexts, 'player' | 'close'>;
  actions?: ReactNode;
  /** In seconds. */
  start: number;
  onClose: () => void;
}

/** A video over the whole window. */
export function VideoViewer({ src, poster, title, texts, actions, start, onClose }: VideoViewerProps) {
  const closeButton = useRef<HTMLButtonElement>(null);
  const dialog = useModal(closeButton);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') {
      event.preventDefault();
      // Keeps the key from listeners further out, such as the preview panel's on the document,
      // which would close the panel too.
      event.stopPropagation();
      return onClose();
    }
    if (event.key !== 'Tab') return;
    // Read anew at each Tab, since the actions come from the caller and may change.
    const stops = [...dialog.current!.querySelectorAll<HTMLElement>(STOPS)];
    // Only the edge is handled: Tab on the last stop goes to the first, Shift+Tab on the first
    // goes to the last. Between them the browser moves the focus.
    const [edge, other] = event.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]];
    if (document.activeElement !== edge) return;
    event.preventDefault();
    other?.focus();
  };
  return (
    <dialog
      ref={dialog}
      className="av-viewer"
      data-theme="dark"
      aria-label={texts.player}
      onKeyDown={onKeyDown}
      onCancel={(event) => {
        // Without this the browser would close the dialog by itself while the caller still holds
        // it as open.
        event.preventDefault();
        onClose();
      }}
    >
      <header className="av-viewer__bar">
        <p className="av-viewer__title">
          <span className="av-cut" dir="auto">
            {title}
          </span>
        </p>
        <div role="toolbar" aria-label={texts.player} className="av-viewer__tools">
          {actions}
          <button ref={closeButton} type="button" className="av-viewer__tool" aria-label={texts.close} title={texts.close} onClick={onClose}>
            <Icon name="x" />
          </button>
        </div>
      </header>
      <div className="av-video__stage" onClick={({ target, currentTarget }) => target === currentTarget && onClose()}>
        {/* biome-ignore lint/a11y/useMediaCaption: the agent's videos carry their own */}
        <video
          src={src}
          poster={poster || undefined}
          controls
          playsInline
          autoPlay={!prefersReducedMotion()}
          tabIndex={0}
          aria-label={title}
          onLoadedMetadata={({ currentTarget }) => {
            // The position is set once the metadata has arrived; a start of 0 needs no seek.
            if (start > 0) currentTarget.currentTime = start;
          }}
        />
      </div>
    </dialog>
  );
}
