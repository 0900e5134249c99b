/*
 * Watches for text selected within one answer, shows a button above it, and turns the selection
 * into a quote when the button is pressed. One effect listens on the scope and, after a short
 * pause, reads the selection into the pill state; a second, active only while there is a pill,
 * puts it away on an outside press, Escape or scrolling. Pressing the button looks up the passage
 * in the answer's text and clears the selection.
 */
import { type RefObject, useEffect, useRef, useState } from 'react';
import { Icon } from '../icon';
import { useUiStrings } from '../strings';

/** A passage of an answer, by its place in the answer's text. */
export interface Quote {
  text: string;
  messageId: string;
  start: number;
  end: number;
}

export const LONGEST_QUOTE = 1000;
const SETTLE_MS = 150;

interface Pill {
  x: number;
  y: number;
  text: string;
  rowId: string;
}

/**
 * A selection usually starts in a text node, which has no closest, so the search begins at its
 * parent.
 */
const answerAround = (node: Node | null) => (node instanceof Element ? node : node?.parentElement)?.closest<HTMLElement>('.av-msg--ai[data-row]') ?? null;

function selectedPassage(scope: HTMLElement): Pill | null {
  const selection = getSelection();
  const text = selection && !selection.isCollapsed ? selection.toString().trim() : '';
  const answer = answerAround(selection?.anchorNode ?? null);
  // Both ends must lie in the same answer, and that answer inside the scope; a selection across
  // two messages gets no pill.
  if (!text || !answer || !scope.contains(answer) || !answer.contains(selection!.focusNode)) return null;
  const range = selection!.getRangeAt(0).getBoundingClientRect?.();
  // Falls back to the whole answer's box when the range can't be measured or has no size.
  const box = range?.width || range?.height ? range : answer.getBoundingClientRect();
  return { x: box.left + box.width / 2, y: box.top, text: text.slice(0, LONGEST_QUOTE), rowId: answer.dataset.row! };
}

interface ReplyPillProps {
  scope: RefObject<HTMLElement | null>;
  textOf(rowId: string): string;
  onReply(quote: Quote): void;
}

/** Offers to reply to what is selected inside an answer. */
export function ReplyPill({ scope, textOf, onReply }: ReplyPillProps) {
  const strings = useUiStrings();
  const [pill, setPill] = useState<Pill | null>(null);
  const button = useRef<HTMLButtonElement>(null);

  useEffect(() => {
    const element = scope.current!;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const look = () => {
      // Each new event restarts the wait, so only the selection as it stands 150 ms after the last
      // one is read.
      clearTimeout(timer);
      timer = setTimeout(() => setPill(selectedPassage(element)), SETTLE_MS);
    };
    const events = ['mouseup', 'keyup', 'touchend'] as const;
    for (const event of events) element.addEventListener(event, look);
    return () => {
      clearTimeout(timer);
      for (const event of events) element.removeEventListener(event, look);
    };
  }, [scope]);

  useEffect(() => {
    if (!pill) return;
    const hide = () => setPill(null);
    // A press on the pill itself must not hide it, or it would be gone before its click arrives.
    const onPress = (event: MouseEvent) => !button.current?.contains(event.target as Node) && hide();
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      // The same key stops the agent: putting the pill away must not.
      event.preventDefault();
      event.stopImmediatePropagation();
      hide();
    };
    const container = scope.current?.closest('.av-thread-scroll');
    document.addEventListener('mousedown', onPress);
    // Listens in the capture phase, to get the key before handlers deeper in the page.
    document.addEventListener('keydown', onKey, true);
    container?.addEventListener('scroll', hide, { passive: true });
    return () => {
      document.removeEventListener('mousedown', onPress);
      document.removeEventListener('keydown', onKey, true);
      container?.removeEventListener('scroll', hide);
    };
  }, [pill, scope]);

  if (!pill) return null;
  const reply = () => {
    const { text, rowId } = pill;
    // Looks for the first line only, as line breaks in a selection may differ from those in the
    // text. No match gives -1, raised to 0. For 'b\nc' in 'ab\nc', start is 1 and end 4.
    const start = Math.max(0, textOf(rowId).indexOf(text.split('\n')[0]!));
    onReply({ text, messageId: rowId, start, end: start + text.length });
    setPill(null);
    // With nothing selected, the next mouseup or keyup can't bring the pill back.
    getSelection()?.removeAllRanges();
  };
  return (
    <button ref={button} type="button" className="av-reply" style={{ left: pill.x, top: pill.y }} onClick={reply}>
      <Icon name="reply" />
      {strings.reply}
    </button>
  );
}
