/** A running page at the width of a chosen device, whose parts the person can point at and comment on. */
import { Icon, PhoneFrame } from '@agent-vantle/ui';
import { type KeyboardEvent, type ReactNode, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { t } from '../i18n';
import { DEVICES, type Device, firstDevice, NARROWEST_DESKTOP, saveDevice } from '../preview-device';
import { setState, useStore } from '../store';
import { NO_NOTES, notesKey, type PageNotes, setPageNotes, settled } from '../store/page-notes';
import { relativePath } from '../thread/tool-summary';
import { changeRequest, type Picked, pickerMessage } from './picked';

/**
 * Adds the flag with whichever separator fits: `page` becomes `page?av_pick=1`, and `page?x=1`
 * becomes `page?x=1&av_pick=1`. The blank page is left as it is.
 */
const withPicker = (address: string) => (address === 'about:blank' ? address : `${address}${address.includes('?') ? '&' : '?'}av_pick=1`);

/** Holds a page of its device's width: where there is less room, it is drawn smaller and keeps its own measures. */
function Screen({ device, children }: { device: Device; children: ReactNode }) {
  const room = useRef<HTMLDivElement>(null);
  // Zero means not measured yet; the scale below then stays at 1 instead of falling to 0.
  const [size, setSize] = useState({ width: 0, height: 0 });
  // A layout effect measures before the browser paints, so a wide page isn't first shown at full
  // size and then shrunk.
  useLayoutEffect(() => {
    const measure = () => setSize({ width: room.current!.clientWidth, height: room.current!.clientHeight });
    measure();
    // Without the observer, the first measurement stands for as long as the component is mounted.
    if (typeof ResizeObserver === 'undefined') return;
    const observer = new ResizeObserver(measure);
    observer.observe(room.current!);
    return () => observer.disconnect();
  }, []);
  // A device of full width takes all the room there is, but never less than the narrowest desktop;
  // the others have a fixed width.
  const width = device.width === '100%' ? Math.max(size.width, NARROWEST_DESKTOP) : device.width;
  // Shrinks and never enlarges. In a room 600 wide and 400 high, a page 1200 wide gets scale 0.5;
  // its height is then set to 400 / 0.5 = 800, which is drawn as 400 and fills the room exactly.
  const scale = size.width > 0 ? Math.min(1, size.width / width) : 1;
  return (
    <div ref={room} className="av-stage__screen">
      <div
        className="av-stage__page"
        style={{ inlineSize: width, ...(scale < 1 ? { blockSize: size.height / scale, scale: `${scale}` } : { blockSize: '100%' }) }}
      >
        {children}
      </div>
    </div>
  );
}

/**
 * The words of the note live with the parent, not in the box, so they outlast its unmounting.
 */
interface NoteBoxProps {
  picked: Picked;
  note: string;
  onChange(note: string): void;
  onAdd(): void;
  onCancel(): void;
}

function NoteBox({ picked, note, onChange, onAdd, onCancel }: NoteBoxProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  // Runs once per mount. The parent keys the box by the nonce of the pick, so picking a second
  // element (nonce 1, then 2) mounts a new box, which takes the focus again.
  useEffect(() => box.current!.focus({ preventScroll: true }), []);
  // The button is disabled for a blank note, but Enter gets here without it, so the check is
  // repeated.
  const add = () => {
    if (note.trim()) onAdd();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter still makes a new line, and an Enter that only confirms a word in an input
    // method must not add the note.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    add();
  };
  return (
    <div className="av-notes__new">
      <p className="av-notes__picked">
        <code dir="ltr">{picked.selector}</code>
        {picked.text && <span dir="auto">{`“${picked.text}”`}</span>}
        <small className="av-ltr">{`${picked.width}×${picked.height}, ${picked.dir.toUpperCase()}`}</small>
      </p>
      <textarea
        ref={box}
        className="av-input"
        dir="auto"
        rows={2}
        value={note}
        placeholder={t('What should change? e.g. black and white, more padding, align left, right to left')}
        aria-label={t('Add comment')}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="av-row">
        <button type="button" className="av-btn is-small is-accent" disabled={!note.trim()} onClick={add}>
          {t('Add comment')}
        </button>
        <button type="button" className="av-btn is-small is-ghost" onClick={onCancel}>
          {t('Cancel')}
        </button>
      </div>
    </div>
  );
}

interface PreviewStageProps {
  address: string;
  pickable: boolean;
  page: string;
  /** The folder that the page lies in, and its path. */
  folder: string;
  path: string;
}

/**
 * Picking is local and ends with the component, while the notes are kept in the store. A pick
 * arrives as a message from the frame and becomes the begun note; `comments` holds those ready to
 * go, and `send` turns them into a draft for the chat.
 */
export function PreviewStage({ address, pickable, page, folder, path }: PreviewStageProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  // Read on the first render only: a later change of `page` does not choose the device anew.
  const [device, setDevice] = useState<Device>(() => firstDevice(page));
  const [picking, setPicking] = useState(false);
  // Notes belong to one page in one conversation, so switching either brings up another set.
  const key = useStore(({ activeId }) => notesKey(activeId, folder, path));
  const { comments, begun } = useStore((state) => state.pageNotes[key] ?? NO_NOTES);
  // Each change works on the notes as they are in the store at that moment, not as they were at
  // the last render, so the message listener can't write back old ones. It is memoized because the
  // effect below depends on it.
  const note = useCallback(
    (change: (now: PageNotes) => PageNotes) => setState(({ pageNotes }) => ({ pageNotes: setPageNotes(pageNotes, key, change(pageNotes[key] ?? NO_NOTES)) })),
    [key],
  );

  useEffect(() => {
    if (!picking) return;
    const onMessage = ({ source, data }: MessageEvent) => {
      // Only the frame shown here is heard. The first test matters: a message may have a null
      // source, which would equal the window of a frame that has none. The ref is read per message
      // because toggling `picking` replaces the frame.
      const message = source && source === frame.current?.contentWindow ? pickerMessage(data) : null;
      if (message === 'cancel') {
        setPicking(false);
        note(settled);
      } else if (message) {
        // Another element, and a note of its own.
        note((now) => ({ ...settled(now), begun: { element: message, nonce: (now.begun?.nonce ?? 0) + 1, note: '' } }));
      }
    };
    window.addEventListener('message', onMessage);
    // The listener goes when picking stops or the notes' key changes, so later messages can't
    // reach the wrong page's notes.
    return () => window.removeEventListener('message', onMessage);
  }, [picking, note]);

  const send = () => {
    // Several pages may have one name.
    setState({ draft: { text: changeRequest(relativePath(path, folder) || page, device.label, comments), nonce: Date.now() } });
    // A begun note isn't part of the request. It stays if it has words and is dropped if blank, as
    // spreading an empty string or undefined adds nothing.
    note(({ begun }) => ({ comments: [], ...(begun?.note.trim() && { begun }) }));
    setPicking(false);
  };

  const pickLabel = picking ? t('Stop selecting') : t('Select element');
  // Going between the phone and another device puts the frame under a different parent, so the
  // page loads anew; between two other devices only its width changes.
  const view = (
    <iframe
      ref={frame}
      // Its address alone would not load the page anew.
      key={`${picking}`}
      title={t('App preview')}
      src={picking ? withPicker(address) : address}
      sandbox="allow-scripts allow-same-origin allow-forms allow-modals"
    />
  );
  return (
    <div className="av-stage">
      <div role="toolbar" aria-label={t('Preview size')} className="av-stage__tools">
        <div className="av-segments">
          {DEVICES.map((one) => (
            <button
              key={one.id}
              type="button"
              aria-pressed={one.id === device.id}
              onClick={() => {
                // The state redraws this stage now; the save is separate, since the state is lost
                // on unmounting.
                setDevice(one);
                saveDevice(one);
              }}
            >
              {t(one.label)}
            </button>
          ))}
        </div>
        {pickable && (
          <button
            type="button"
            className="av-btn is-small"
            title={pickLabel}
            aria-pressed={picking}
            onClick={() => {
              setPicking(!picking);
              // Runs on starting as well as on stopping, and matches what a cancel message from
              // the page does.
              note(settled);
            }}
          >
            <Icon name="pick" />
            <span>{pickLabel}</span>
          </button>
        )}
      </div>
      {device.id === 'iphone' ? (
        <div className="av-stage__screen is-phone">
          <PhoneFrame label={t('iPhone preview')}>{view}</PhoneFrame>
        </div>
      ) : (
        <Screen device={device}>{view}</Screen>
      )}
      {(picking || begun || comments.length > 0) && (
        <div className="av-notes">
          {picking && !begun && <p className="av-hint">{t('Click any part of the page to comment on it. Esc stops.')}</p>}
          {begun && (
            <NoteBox
              key={begun.nonce}
              picked={begun.element}
              note={begun.note}
              onChange={(words) => note((now) => ({ ...now, begun: { ...begun, note: words } }))}
              onAdd={() => note(settled)}
              onCancel={() => note(({ comments }) => ({ comments }))}
            />
          )}
          {comments.length > 0 && (
            <>
              <ol className="av-notes__list">
                {comments.map((comment, index) => (
                  <li key={`${index}`}>
                    <span className="av-number">{index + 1}</span>
                    <span className="av-grow">
                      <code dir="ltr" className="av-cut">
                        {comment.selector}
                      </code>
                      <span dir="auto">{comment.note}</span>
                    </span>
                    <button
                      type="button"
                      className="av-textbtn"
                      // The next note takes over this very button: the second half of a double click is not for it.
                      onClick={(event) => event.detail > 1 || note((now) => ({ ...now, comments: now.comments.filter((one) => one !== comment) }))}
                    >
                      {t('Remove')}
                    </button>
                  </li>
                ))}
              </ol>
              <button type="button" className="av-btn is-accent" onClick={send}>
                {comments.length === 1 ? t('Send 1 change to the chat') : t('Send {n} changes to the chat', { n: comments.length })}
              </button>
            </>
          )}
        </div>
      )}
    </div>
  );
}
