/** The frame of what is shown beside the conversation: a name, actions, and a width of the person's choice. */
import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { useFocusWhileOpen } from '../focus';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { useUiStrings } from '../strings';
import { isRtl, Separator } from './separator';

const NARROWEST = 320;
const WIDEST_SHARE = 0.7;
const STEP = 32;
const USUAL = 480;

const widest = () => Math.round(innerWidth * WIDEST_SHARE);
/**
 * The lower bound wins over the upper: in a window 400 wide the widest is 280, yet the result is
 * 320. The separator's max is raised to the same bound, so that it does not fall below min.
 */
const clamped = (width: number) => Math.max(NARROWEST, Math.min(widest(), Math.round(width)));

interface PreviewPanelProps {
  title: string;
  meta: string;
  onClose: () => void;
  /** Before the close button. */
  actions?: ReactNode;
  children?: ReactNode;
}

export function PreviewPanel({ title, meta, onClose, actions, children }: PreviewPanelProps) {
  const strings = useUiStrings();
  const panel = useRef<HTMLElement>(null);
  const closeButton = useRef<HTMLButtonElement>(null);
  // Null until the person drags or steps; until then no inline size is set and the stylesheet
  // decides.
  const [width, setWidth] = useState<number | null>(null);
  const [ownWidth, setOwnWidth] = useState(USUAL);
  // Lets the key listener, added once, call the onClose of the latest render.
  const close = useEffectEvent(onClose);

  // Measured once after mounting, to tell the separator a width while none is chosen. An element
  // without layout measures 0, hence the fallback.
  useLayoutEffect(() => setOwnWidth(panel.current!.offsetWidth || USUAL), []);
  useFocusWhileOpen(panel, closeButton);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Escape is left alone when something has already handled it, while an input method is
      // composing, and while a dialog is open, which has its own use for it. An open popover stops
      // the key in the capture phase, before it gets here.
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || document.querySelector('dialog[open]')) return;
      event.preventDefault();
      // The window would take the same key as a wish to stop the agent.
      event.stopPropagation();
      close();
    };
    // Bubbling reaches the document before the window, so stopping the event here is early enough.
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, []);

  return (
    <aside ref={panel} className="av-panel av-preview" aria-label={strings.filePreview} style={width === null ? undefined : { inlineSize: width }}>
      <Separator
        label={strings.resizePreview}
        orientation="vertical"
        value={width ?? ownWidth}
        min={NARROWEST}
        max={Math.max(NARROWEST, widest())}
        onDrag={({ clientX }) => setWidth(clamped(isRtl() ? clientX : innerWidth - clientX))}
        onStep={(direction) => setWidth(clamped((width ?? (panel.current!.offsetWidth || USUAL)) + direction * STEP))}
      />
      <header className="av-panel__head">
        <Icon name="file" />
        <div className="av-preview__name">
          <strong className="av-cut" dir="auto" title={title}>
            {title}
          </strong>
          {meta && (
            <small className="av-cut" title={meta}>
              <bdi>{meta}</bdi>
            </small>
          )}
        </div>
        <div className="av-preview__actions">{actions}</div>
        <IconButton ref={closeButton} icon="x" label={strings.closePreview} onClick={onClose} />
      </header>
      <div className="av-preview__body">{children}</div>
    </aside>
  );
}
