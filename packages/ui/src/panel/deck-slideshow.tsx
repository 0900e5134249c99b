/*
 * Shows one slide at a time in a modal dialog and steps through the rest by buttons or keys. The
 * only state is the index, which buttons and keys both change through `goTo`, so it stays within
 * the pages. Closing is left to the parent: `onClose` asks it to stop drawing the component, and
 * the clean-up of `useModal` then closes the dialog and restores the caret.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { useModal } from '../modal';
import { type DeckTranslate, inEnglish } from './deck-texts';
import { isRtl } from './separator';

interface DeckSlideshowProps {
  pages: readonly string[];
  /**
   * Read once, when the slideshow opens; a later change does not move it.
   */
  start: number;
  title: string;
  onClose: () => void;
  t?: DeckTranslate;
}

/** The slides, one by one, over the whole window. */
export function DeckSlideshow({ pages, start, title, onClose, t = inEnglish }: DeckSlideshowProps) {
  const closeButton = useRef<HTMLButtonElement>(null);
  const dialog = useModal(closeButton);
  const [index, setIndex] = useState(start);
  const last = pages.length - 1;
  const position = t('Slide {n} of {total}', { n: index + 1, total: pages.length });
  // Keys have no disabled state as the buttons do, so the ends are held here: of 10 pages, 10
  // becomes 9 and -1 becomes 0.
  const goTo = (next: number) => setIndex(Math.max(0, Math.min(last, next)));

  // An effect event sees the current `index` and `onClose`, although the listener below is
  // registered only once.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const [next, previous] = isRtl() ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft'];
    const actions = new Map([
      ['Escape', onClose],
      ...[next, 'PageDown', ' '].map((key) => [key, () => goTo(index + 1)] as const),
      ...[previous, 'PageUp'].map((key) => [key, () => goTo(index - 1)] as const),
      ['Home', () => goTo(0)],
      ['End', () => goTo(last)],
    ]);
    const action = actions.get(event.key);
    if (!action || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    event.stopPropagation();
    action();
  });
  useEffect(() => {
    // A click beside the buttons leaves the focus outside the dialog, so its own keys would not be enough.
    const listener = (event: KeyboardEvent) => onKey(event);
    // In the capture phase the window hears the key first, so stopping it in `onKey` keeps it from
    // handlers further down. The removal must name the same phase.
    window.addEventListener('keydown', listener, true);
    return () => window.removeEventListener('keydown', listener, true);
  }, []);

  return (
    <dialog
      ref={dialog}
      className="av-viewer av-slideshow"
      data-theme="dark"
      aria-label={t('{title}, slideshow', { title })}
      onCancel={(event) => {
        // If the browser closed the dialog by itself, the parent would still count it as open, and
        // `useModal` would find it closed and skip restoring the caret.
        event.preventDefault();
        onClose();
      }}
    >
      <header className="av-viewer__bar">
        <p className="av-viewer__title">
          <span className="av-number" aria-live="polite">
            {position}
          </span>
          <span className="av-cut" dir="auto">
            {title}
          </span>
        </p>
        <button ref={closeButton} type="button" className="av-viewer__tool" aria-label={t('Close')} title={t('Close')} onClick={onClose}>
          <Icon name="x" />
        </button>
      </header>
      <div className="av-slideshow__stage">
        <img src={pages[index]} alt={position} draggable={false} />
      </div>
      <footer className="av-slideshow__steps">
        <IconButton icon="chev-right" iconClass="av-backward" label={t('Previous')} disabled={index === 0} onClick={() => goTo(index - 1)} />
        <IconButton icon="chev-right" iconClass="av-forward" label={t('Next')} disabled={index === last} onClick={() => goTo(index + 1)} />
      </footer>
    </dialog>
  );
}
