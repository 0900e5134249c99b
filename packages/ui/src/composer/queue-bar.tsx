/*
 * Lists the waiting messages and lets the person expand, edit, remove, run or reorder them. The
 * order belongs to the host: a drag or Alt with an arrow key ends in onMove with two positions,
 * and the new order comes back through items. State here covers just the expanded row and the drag
 * under way. The expanded and the dragged message are remembered by id, as positions shift when
 * the queue changes, while the row under the pointer is a position.
 */
import { type DragEvent, type KeyboardEvent, useState } from 'react';
import { IconButton } from '../icon-button';
import { textDirection } from '../markdown/direction';

export interface QueueWords {
  next(position: number): string;
  edit: string;
  remove: string;
  runNow: string;
  clear: string;
  reorder: string;
  attachment: string;
  list: string;
}

interface QueueBarProps {
  items: readonly { id: string; text: string }[];
  words: QueueWords;
  /** What they wait for, where it is not the agent. */
  note?: string;
  onEdit(id: string): void;
  onRemove(id: string): void;
  /**
   * Without it, the rows have no "run now" button.
   */
  onRunNow?(id: string): void;
  /**
   * Both are positions in items as drawn, counted from 0; the bar calls this only with two
   * different ones.
   */
  onMove(from: number, to: number): void;
  onClear(): void;
}

/** The messages that wait while the agent works, in the order they go out. */
export function QueueBar({ items, words, note, onEdit, onRemove, onRunNow, onMove, onClear }: QueueBarProps) {
  const [expanded, setExpanded] = useState<string | null>(null);
  const [dragged, setDragged] = useState<string | null>(null);
  const [over, setOver] = useState<number | null>(null);
  const several = items.length > 1;
  // Looked up at each use: a message may leave the queue while another is being dragged.
  const from = items.findIndex(({ id }) => id === dragged);

  // Runs after a drop and also at the end of a drag that was given up, so that no row stays
  // marked.
  const endDrag = () => {
    setDragged(null);
    setOver(null);
  };
  const startDrag = (event: DragEvent<HTMLElement>, id: string) => {
    // Some browsers start no drag without data; the drop itself goes by the state and does not
    // read it.
    event.dataTransfer.setData('text/plain', id);
    event.dataTransfer.effectAllowed = 'move';
    const row = event.currentTarget.closest('li');
    // Shows the whole row under the pointer, where the browser would otherwise draw only the small
    // handle.
    if (row) event.dataTransfer.setDragImage(row, 12, 12);
    setDragged(id);
  };
  const dropOn = (event: DragEvent, to: number) => {
    // Below 0 when no message of this queue is being dragged, such as with a file from outside, or
    // when the dragged one has left the queue meanwhile.
    if (from < 0) return;
    event.preventDefault();
    if (from !== to) onMove(from, to);
    endDrag();
  };
  const moveByKey = (event: KeyboardEvent, at: number) => {
    // Other keys add 0 and so stay where they are. With three rows, ArrowDown on row 2 gives 3 and
    // is turned down below, as is ArrowUp on row 0 with -1.
    const to = at + ({ ArrowUp: -1, ArrowDown: 1 }[event.key] ?? 0);
    if (!event.altKey || to === at || to < 0 || to >= items.length) return;
    // Only for a move that takes place, so that other keys keep their usual effect on the button.
    event.preventDefault();
    onMove(at, to);
  };

  return (
    <div className="av-queue">
      <ul aria-label={words.list}>
        {items.map(({ id, text }, at) => (
          <li
            key={id}
            className={`av-queue__row${over === at && from !== at ? ' is-target' : ''}${dragged === id ? ' is-dragged' : ''}`}
            onDragOver={(event) => {
              if (from < 0) return;
              // Browsers allow a drop only where the default of dragover is prevented.
              event.preventDefault();
              setOver(at);
            }}
            onDrop={(event) => dropOn(event, at)}
          >
            {several && (
              <IconButton
                icon="menu"
                label={words.reorder}
                className="av-queue__handle is-small"
                draggable
                onDragStart={(event) => startDrag(event, id)}
                onDragEnd={endDrag}
                onKeyDown={(event) => moveByKey(event, at)}
              />
            )}
            <span className="av-badge">{words.next(at + 1)}</span>
            <button
              type="button"
              className={expanded === id ? 'av-queue__text' : 'av-queue__text av-cut'}
              dir={textDirection(text || words.attachment)}
              title={text}
              aria-expanded={expanded === id}
              onClick={() => setExpanded(expanded === id ? null : id)}
            >
              {text || words.attachment}
            </button>
            <span className="av-queue__actions">
              <button type="button" className="av-textbtn" onClick={() => onEdit(id)}>
                {words.edit}
              </button>
              <button type="button" className="av-textbtn" onClick={() => onRemove(id)}>
                {words.remove}
              </button>
              {onRunNow && (
                <button type="button" className="av-textbtn" onClick={() => onRunNow(id)}>
                  {words.runNow}
                </button>
              )}
            </span>
          </li>
        ))}
      </ul>
      {note && <p className="av-queue__note av-hint">{note}</p>}
      {several && (
        <button type="button" className="av-queue__clear av-textbtn" onClick={onClear}>
          {words.clear}
        </button>
      )}
    </div>
  );
}
