/*
 * Shows a message of the person's own: its pictures, its text with links made clickable, and an
 * edit form that takes the place of the text when the caller passes `onEdit`. UserBubble holds
 * whether that form is open, while EditForm holds the changed words and the state of their
 * sending. An edit goes out through `onEdit`, and the answer decides what follows: a sentence is
 * shown and the form stays, an empty answer closes it. Along the way `onEditing` is told of the
 * words, so the caller knows what is unsent even when the form is unmounted.
 */
import { type FormEvent, type KeyboardEvent, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { IconButton } from '../icon-button';
import type { UiStrings } from '../strings';
import { isTooLong, LONGEST_TEXT, TextLimit } from '../text-limit';
import { useImageViewer, type ViewerItem } from '../viewer/context';
import { isLongMessage, linkify } from './message-text';
import { useCopied } from './use-copied';

export const userBubbleCopy = (strings: UiStrings) => ({
  label: strings.yourMessage,
  showMore: strings.showMore,
  showLess: strings.showLess,
  copy: strings.copyMessage,
  copied: strings.copied,
  edit: strings.editMessage,
  editLabel: strings.editYourMessage,
  cancel: strings.cancel,
  send: strings.sendEdit,
  notSent: strings.editNotSent,
  actions: strings.yourMessageActions,
  attachedImage: strings.attachedImage,
  view: strings.viewImage,
});

export type UserBubbleCopy = ReturnType<typeof userBubbleCopy>;
/**
 * An empty string counts as sent, just as null and undefined do. A rejection or a throw is shown
 * to the person as `copy.notSent`.
 */
type OnEdit = (text: string) => Promise<string | null | undefined>;
/** Hears of each change of an edit, and null once it is sent or given up; `left`: its form has gone before that. */
export type OnEditing = (text: string | null, left?: boolean) => void;

interface UserBubbleProps {
  text: string;
  images: string[];
  copy: UserBubbleCopy;
  /** Gives an error sentence, or nothing when the edit was sent. */
  onEdit?: OnEdit;
  onEditing?: OnEditing;
  /** Stands first in the actions row: the message's time. */
  meta?: ReactNode;
  children?: ReactNode;
}

function Pictures({ images, copy }: { images: string[]; copy: UserBubbleCopy }) {
  const openViewer = useImageViewer();
  // Names count from 1 and ids from 0: the second picture is `attached-1`, is named by
  // `attachedImage(2)` and opens the viewer at index 1.
  const items = images.map((src, index): ViewerItem => {
    const name = copy.attachedImage(index + 1);
    return { file: { id: `attached-${index}`, name, url: src, kind: 'image' }, src };
  });
  return (
    <div className="av-attached">
      {items.map(({ file, src }, index) => {
        // The key on the image counts when there is no viewer, for then the image itself is the
        // list's child. Otherwise the button around it carries the key.
        const picture = <img key={file.id} src={src} alt={file.name} />;
        return openViewer ? (
          <button key={file.id} type="button" aria-label={copy.view(file.name)} onClick={() => openViewer(items, index)}>
            {picture}
          </button>
        ) : (
          picture
        );
      })}
    </div>
  );
}

interface EditFormProps {
  text: string;
  copy: UserBubbleCopy;
  onEdit: OnEdit;
  onEditing?: OnEditing;
  /**
   * Runs after a sent edit and after a cancelled one alike; the parent takes the form away.
   */
  onDone(): void;
}

function EditForm({ text, copy, onEdit, onEditing, onDone }: EditFormProps) {
  // Takes `text` at mount alone, so a later change of the prop does not overwrite what is being
  // typed.
  const [edited, setEdited] = useState(text);
  const [sending, setSending] = useState(false);
  const [error, setError] = useState('');
  const field = useRef<HTMLTextAreaElement>(null);
  // A ref, because the cleanup below was made at mount and has to read the value as it is when the
  // form goes.
  const isSent = useRef(false);
  useEffect(() => {
    const end = field.current!.value.length;
    field.current!.focus();
    field.current!.setSelectionRange(end, end);
  }, []);
  // A sent message leaves with its form; the person goes on where they write the next one.
  useLayoutEffect(() => {
    const form = field.current!.form!;
    return () => {
      // A layout cleanup runs while the form is still in the page, so the focus can still be found
      // inside it. After the removal the browser would already have dropped it. Focus that is
      // elsewhere by then is left alone.
      if (isSent.current && form.contains(document.activeElement)) document.getElementById('av-prompt')?.focus();
    };
  }, []);

  /** What would be lost with the form. */
  const open = useRef<string | null>(null);
  // The words go to three places: the state draws them, the ref keeps them for the cleanup at
  // unmount, and the caller hears them at once.
  const change = (next: string) => {
    setEdited(next);
    open.current = next;
    onEditing?.(next);
  };
  const close = () => {
    // Emptied before `onDone` unmounts the form; otherwise the cleanup would report the words as
    // left behind right after the caller heard null.
    open.current = null;
    onEditing?.(null);
    onDone();
  };
  // Tells nothing when the text is untouched, emptied, closed or on its way, as `open` is then
  // null or an empty string. A new `onEditing` also runs the cleanup, with the former function.
  useEffect(() => () => void (open.current && onEditing?.(open.current, true)), [onEditing]);

  const send = async (event?: FormEvent) => {
    event?.preventDefault();
    const trimmed = edited.trim();
    if (!trimmed || isTooLong(trimmed, LONGEST_TEXT) || sending) return;
    setSending(true);
    // Set before the wait, since the caller may replace the message, and so unmount this form,
    // before `onEdit` has answered.
    isSent.current = true;
    setError('');
    // The message leaves the page with its form when it is replaced.
    open.current = null;
    // Calling `onEdit` from within the chain lets `catch` take a synchronous throw as well as a
    // rejection.
    const problem = await Promise.resolve(trimmed)
      .then(onEdit)
      .catch(() => copy.notSent);
    setSending(false);
    if (!problem) return close();
    // A refusal takes back what was set before the wait: the words count as unsent again, and the
    // focus is not moved when the form goes.
    isSent.current = false;
    setError(problem);
    open.current = edited;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it and must neither send nor
    // close.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      close();
    } else if (event.key === 'Enter' && !event.shiftKey && event.target === field.current) {
      // Limited to the text field, so that Enter on the cancel button still presses that button.
      // Shift+Enter gets here neither, and breaks the line.
      event.preventDefault();
      void send();
    }
  };

  return (
    <form className="av-edit" onSubmit={send} onKeyDown={onKeyDown}>
      <textarea
        ref={field}
        className="av-input"
        dir="auto"
        aria-label={copy.editLabel}
        rows={Math.min(12, Math.max(3, edited.split('\n').length))}
        value={edited}
        onChange={(event) => change(event.target.value)}
      />
      <TextLimit text={edited} most={LONGEST_TEXT} />
      {error && (
        <p role="alert" className="av-error">
          {error}
        </p>
      )}
      <div className="av-row is-end">
        <button type="button" className="av-btn is-small" onClick={close}>
          {copy.cancel}
        </button>
        <button type="submit" className="av-btn is-accent is-small" disabled={sending || !edited.trim() || isTooLong(edited, LONGEST_TEXT)}>
          {copy.send}
        </button>
      </div>
    </form>
  );
}

function Words({ text, copy }: { text: string; copy: UserBubbleCopy }) {
  const [expanded, setExpanded] = useState(false);
  // Folding changes a class and no content: the whole text stays in the page either way.
  const isLong = isLongMessage(text);
  return (
    <>
      <div className={isLong && !expanded ? 'av-bubble is-folded' : 'av-bubble'} dir="auto">
        {linkify(text).map((piece, index) =>
          piece.link ? (
            <a key={`${index}`} href={piece.text} target="_blank" rel="noopener noreferrer nofollow" dir="ltr">
              {piece.text}
            </a>
          ) : (
            piece.text
          ),
        )}
      </div>
      {isLong && (
        <button type="button" className="av-textbtn" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
          {expanded ? copy.showLess : copy.showMore}
        </button>
      )}
    </>
  );
}

/** The person's own message, with its pictures and the actions to copy or edit it. */
export function UserBubble({ text, images, copy, onEdit, onEditing, meta, children }: UserBubbleProps) {
  const [editing, setEditing] = useState(false);
  const [copied, copyToClipboard] = useCopied();
  const editButton = useRef<HTMLButtonElement>(null);
  const endEditing = () => {
    setEditing(false);
    // The edit button is not rendered while the form is open, so the focus waits a frame for it to
    // be back.
    requestAnimationFrame(() => editButton.current?.focus());
  };

  return (
    <div role="group" aria-label={copy.label} className="av-user">
      {images.length > 0 && <Pictures images={images} copy={copy} />}
      {children}
      {editing && onEdit && <EditForm text={text} copy={copy} onEdit={onEdit} onEditing={onEditing} onDone={endEditing} />}
      {!editing && text && <Words text={text} copy={copy} />}
      {!editing && (text || meta) && (
        <div role="group" aria-label={copy.actions} className="av-actions">
          {meta}
          {text && (
            <IconButton icon={copied ? 'check' : 'copy'} label={copied ? copy.copied : copy.copy} className="is-small" onClick={() => copyToClipboard(text)} />
          )}
          {text && onEdit && <IconButton ref={editButton} icon="pencil" label={copy.edit} className="is-small" onClick={() => setEditing(true)} />}
          <span role="status" className="av-hidden">
            {copied && copy.copied}
          </span>
        </div>
      )}
    </div>
  );
}
