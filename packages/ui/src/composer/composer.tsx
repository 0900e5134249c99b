/** The message box. It knows no chats: its host checks and keeps attachments, packs the message and sends it. */
import { type ClipboardEvent, type KeyboardEvent, type SyntheticEvent, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { withoutMessage } from '../chat/drafts';
import { isWriting, takeFocus } from '../focus';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { usePopover } from '../popover';
import { useUiStrings } from '../strings';
import { isTooLong, LONGEST_TEXT } from '../text-limit';
import { AttachmentList } from './attachment-list';
import { messageOf, savedAttachment, useAttachments } from './attachments';
import { useLiveState } from './live-state';
import { QuoteChip } from './quote-chip';
import { joinMessages, useSavedDraft, type WrittenMessage } from './saved-draft';
import { useSlashList } from './slash-list';
import type { ComposerProps, SlashItem } from './types';

/** The name of a picture that comes from the clipboard and from no file. */
const DRAWN = /^(?:image\.\w+)?$/i;

/**
 * Text and files can be read live as well as drawn, since handlers, the draft hook and code after
 * an await need what stands there now, not what was drawn last. A message goes from written()
 * through isReady and the host's build to onSend. It waits in the sending list meanwhile, and one
 * that is refused or fails is joined back in front of what has been typed since.
 */
export function Composer<Content>(props: ComposerProps<Content>) {
  const { busy = false, queueWhileBusy = false, disabled = false, maxFiles, quote } = props;
  const strings = useUiStrings();
  const [text, setText, liveText] = useLiveState<string>('');
  const attachments = useAttachments(props);
  // Whole messages and not a flag: the draft hook can save them if the page ends first, and a
  // refused one can be put back complete.
  const [sending, setSending, liveSending] = useLiveState<readonly WrittenMessage[]>([]);
  const [problem, setProblem] = useState('');
  const form = useRef<HTMLFormElement>(null);
  const textBox = useRef<HTMLTextAreaElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const onScreen = useRef(false);
  // A ref, as a second Enter can come before the next drawing; it keeps complete() from being
  // started twice at once.
  const completing = useRef(false);
  const menu = usePopover<HTMLButtonElement>('up');

  const { files } = attachments;
  // One message at a time finds its way; behind a working agent the next ones only join its queue.
  const blocked = disabled || (sending.length > 0 && !(busy && queueWhileBusy));
  // Takes the message as an argument, so that the button can ask about the drawn one and
  // sendWritten about the live one. If nothing else blocks, two spaces without a file are not
  // ready, an empty text with one ready file is, and a single file in another state holds the
  // whole message back.
  const isReady = (message: WrittenMessage) =>
    !blocked &&
    message.files.every(({ status }) => status === 'ready') &&
    (message.text.trim() !== '' || message.files.length > 0) &&
    (!busy || queueWhileBusy);
  const canSend = isReady({ text, files });

  const written = (): WrittenMessage => ({ text: liveText.current, files: attachments.live.current });
  /** As if typed, where the person is in the box: their next "undo" takes back this, and not parts of an older text. */
  const replace = (next: string) => {
    const box = textBox.current;
    if (box && box === document.activeElement && next !== box.value) {
      // The command works on the selection, so the whole text is selected first; an empty text
      // needs 'delete', as there is nothing to insert.
      box.select();
      document.execCommand?.(next ? 'insertText' : 'delete', false, next);
    }
    // Needed after the command too: a box without focus skips the branch above, and onWrite turns
    // down a growing text over the limit, which a joined message may be.
    setText(next);
  };
  // Replaces text and files alike; a caller who wants to keep what stands there joins it in
  // beforehand.
  const write = (message: WrittenMessage) => {
    replace(message.text);
    attachments.show(message.files);
  };
  const draft = useSavedDraft({
    ...props,
    textBox,
    written,
    // Read through the ref, so that a message sent since the last drawing is not missed when the
    // page or the chat is left.
    sending: () => liveSending.current,
    restore: write,
    drawn: { text, files },
  });

  // Set in the effect and not just once at the start: Strict Mode runs the cleanup and then the
  // effect again on mounting, and the flag must come back to true.
  useEffect(() => {
    onScreen.current = true;
    return () => {
      onScreen.current = false;
    };
  }, []);

  // Waits for a frame so that the new text is in the box: a caret position beyond the end of the
  // old text would be cut back to that end.
  const focusAtEnd = () =>
    requestAnimationFrame(() => {
      if (!isWriting()) textBox.current?.focus();
      textBox.current?.setSelectionRange(liveText.current.length, liveText.current.length);
    });

  // While blocked, nothing is added and the shown problem stays; otherwise the answer of add()
  // takes its place, and an empty one clears it.
  function attach(chosen: Iterable<File>): void {
    if (!blocked) setProblem(attachments.add(chosen));
    if (picker.current) picker.current.value = ''; // so that the same file can be picked again
  }

  // Without a dependency list the handle is made anew with each render, so attach sees the current
  // value of blocked.
  useImperativeHandle(props.ref, () => ({
    focus: () => textBox.current?.focus(),
    setDraft(next, quietly = false) {
      if (!quietly) takeFocus(textBox.current);
      replace(typeof next === 'function' ? next(liveText.current) : next);
      if (!quietly) focusAtEnd();
    },
    // What comes back goes first: "A" put back over a typed "B" gives "A", an empty line, "B". A
    // saved file whose path is in both is kept once. The size is given as 0, as the saved file is
    // read here for its name alone.
    putBack(earlier, saved = []) {
      takeFocus(textBox.current);
      write(joinMessages({ text: earlier, files: saved.map((file) => savedAttachment({ name: file.name, size: 0, saved: file })) }, written()));
      focusAtEnd();
    },
    takeOut: (gone, saved) => write(withoutMessage(written(), gone, saved)),
    attach,
    openFilePicker: () => picker.current?.click(),
  }));

  // A completion under way holds the message back until it is settled, and sendWritten then reads
  // the box afresh. If the completion rejects, the flag is still reset by finally, and nothing is
  // sent.
  async function send(): Promise<void> {
    if (completing.current) return;
    const underWay = props.complete?.();
    // At once, as the next words may be typed already.
    if (!underWay) return sendWritten();
    completing.current = true;
    const isComplete = await underWay.finally(() => {
      completing.current = false;
    });
    if (isComplete && onScreen.current) await sendWritten();
  }

  async function sendWritten(): Promise<void> {
    const message = written();
    // The box may have been emptied since it was drawn, by the same key pressed twice.
    if (!isReady(message)) return;
    // What came back from the queue, or was dictated, has joined what stood here.
    if (isTooLong(message.text, LONGEST_TEXT)) return setProblem(strings.textTooLong);
    if (message.files.length > maxFiles) return setProblem(strings.attachLimit(maxFiles));
    let content: Content;
    try {
      // Built before anything is cleared, so a host that throws here leaves box, files and draft
      // as they were.
      content = props.build(message.text, message.files);
    } catch (error) {
      setProblem(messageOf(error) || strings.checkAttachments);
      return;
    }
    setSending((underway) => [...underway, message]);
    setProblem('');
    draft.forget();
    // Emptied before the host answers, so that words typed during the wait already belong to the
    // next message.
    write({ text: '', files: [] });
    // A truthy answer means taken. Just an exact false brings the "not sent" notice; another falsy
    // answer puts the message back without a word, and a rejection puts it back with the advice to
    // retry.
    const [isBack, refusal] = await props.onSend(content).then(
      (taken) => [!taken, taken === false ? strings.notSent : ''] as const,
      () => [true, strings.notSentRetry] as const,
    );
    // Compared by identity, so of two messages with equal text just the one that was answered
    // leaves the list.
    setSending((underway) => underway.filter((other) => other !== message));
    if (!onScreen.current) return;
    setProblem(refusal);
    if (isBack) write(joinMessages(message, written()));
    // Stores again what forget() removed, if the message came back. It reads the live values, so
    // it need not wait for a drawing.
    draft.save();
    const { activeElement } = document;
    // Whoever has gone on to something else stays there.
    if (activeElement === document.body || textBox.current?.form?.contains(activeElement)) textBox.current?.focus();
  }

  // The submit button is "stop" while busy, so submitting the form never sends then; Enter and the
  // extra send button call send() directly.
  function onSubmit(event: SyntheticEvent): void {
    event.preventDefault();
    if (busy) props.onStop();
    else void send();
  }

  // The order counts: Enter that confirms an input method's suggestion must not send, and a key
  // the slash list takes must neither stop the reply nor send.
  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    if (slash.takesKey(event)) {
      event.preventDefault();
      event.stopPropagation();
    } else if (event.key === 'Escape' && busy) {
      event.preventDefault();
      event.stopPropagation();
      // A key that has just closed something and is still held down is no wish to stop.
      if (!event.repeat) props.onStop();
    } else if (event.key === 'Enter' && !(event.shiftKey || event.altKey || event.ctrlKey || event.metaKey)) {
      event.preventDefault();
      void send();
    }
  }

  function onPaste(event: ClipboardEvent<HTMLTextAreaElement>): void {
    const copied = event.clipboardData.getData('text');
    const { selectionStart, selectionEnd } = event.currentTarget;
    // Copied cells and paragraphs bring a picture of themselves along; the words are what was meant.
    const pasted = [...event.clipboardData.files].filter(({ type, name }) => !copied.trim() || !(type.startsWith('image/') && DRAWN.test(name)));
    // The length after the paste: 10 characters with 4 selected and 6 copied make 12. Within the
    // limit and without files, the browser pastes by itself.
    const length = liveText.current.length - (selectionEnd - selectionStart) + copied.length;
    if (pasted.length === 0 && length <= LONGEST_TEXT) return;
    event.preventDefault();
    if (pasted.length > 0) attach(pasted);
    else setProblem(strings.textTooLong);
  }

  // A text already over the limit, as after a join, may still shrink: only a change that makes it
  // longer is refused. The notice goes with the next accepted change, while other problems stay.
  function onWrite(next: string): void {
    const refused = next.length > LONGEST_TEXT && next.length > liveText.current.length;
    if (!refused) setText(next);
    if (refused) setProblem(strings.textTooLong);
    else if (problem === strings.textTooLong) setProblem('');
  }

  // Takes the place of the whole text: the key "plan" leaves "/plan ", with the caret behind the
  // space for what follows.
  function pickSlashItem({ key }: SlashItem): void {
    takeFocus(textBox.current);
    replace(`/${key} `);
    focusAtEnd();
  }

  // The key handler above uses this constant before its declaration; that works because it runs on
  // events, after the render has set it.
  const slash = useSlashList({ text, items: props.slashItems, box: form, onPick: pickSlashItem });
  return (
    <form ref={form} className={`av-composer${props.large ? ' is-large' : ''}${busy ? ' is-streaming' : ''}`} onSubmit={onSubmit}>
      {files.length > 0 && (
        <AttachmentList
          files={files}
          readyLabel={props.readyLabel}
          disabled={blocked}
          onRetry={attachments.retry}
          onRemove={(id) => {
            // The pressed button goes away with its file, so the focus is moved to the box and not
            // lost.
            attachments.remove(id);
            textBox.current?.focus();
          }}
        />
      )}
      {slash.list}
      {quote?.text && <QuoteChip key={quote.text} text={quote.text} onRemove={props.onQuoteRemove} />}
      <label className="av-hidden" htmlFor="av-prompt">
        {strings.messageLabel}
      </label>
      <textarea
        ref={textBox}
        id="av-prompt"
        className="av-composer__text"
        dir="auto"
        rows={1}
        enterKeyHint="send"
        placeholder={props.placeholder}
        {...slash.field}
        disabled={disabled}
        value={text}
        onChange={(event) => onWrite(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        onBlur={draft.save}
      />
      {problem && (
        <p role="alert" className="av-composer__problem av-error">
          {problem}
        </p>
      )}
      {files.length > 0 && props.attachmentNote && <p className="av-composer__note av-hint">{props.attachmentNote}</p>}
      <div className="av-composer__bar">
        <input ref={picker} type="file" multiple hidden accept={props.accept} onChange={(event) => attach([...(event.target.files ?? [])])} />
        <IconButton
          ref={menu.trigger}
          icon="plus"
          label={strings.addMenu}
          aria-haspopup="menu"
          aria-expanded={menu.open}
          disabled={blocked}
          onClick={menu.toggle}
        />
        {menu.open && (
          <div ref={menu.panel} role="menu" aria-label={strings.addToMessage} className="av-menu">
            <button
              type="button"
              role="menuitem"
              className="av-menu__item"
              aria-disabled={files.length >= maxFiles}
              onClick={() => {
                // aria-disabled only announces the state and does not stop a click, so the limit
                // is checked here too.
                if (files.length >= maxFiles) return;
                menu.close();
                picker.current?.click();
              }}
            >
              <Icon name="clip" />
              {strings.uploadFiles}
            </button>
            {props.menuItems?.(menu.close)}
          </div>
        )}
        {props.picker}
        <span className="av-grow" />
        {props.extraControls}
        {busy && canSend && <IconButton icon="arrow-up" label={strings.send} className="av-composer__send is-accent" onClick={() => void send()} />}
        <IconButton
          type="submit"
          icon={busy ? 'stop' : 'arrow-up'}
          label={busy ? strings.stopReply : sending.length > 0 ? strings.sending : strings.send}
          className={`av-composer__send ${busy ? 'is-stop' : 'is-accent'}`}
          disabled={!busy && !canSend}
          // The second click of a double click on "send" would stop what it has just started.
          onClick={(event) => event.detail > 1 && event.preventDefault()}
        />
      </div>
    </form>
  );
}
