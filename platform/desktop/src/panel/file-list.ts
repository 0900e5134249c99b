// The entries of one folder: a list box that is walked with the arrow keys and by typing the start of a name.
import { element, icon } from './elements';
import type { FileEntry } from './notes';

/**
 * In milliseconds, like the event time stamps it is compared with.
 */
const TYPING_PAUSE = 900;
const PAGE = 10;
/**
 * Compares digits as numbers, so "file2" comes before "file10", and ignores case and accents.
 */
const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' });

export interface FileListOptions {
  multiple: boolean;
  /** Entries that can't be chosen still show what a folder holds. */
  selectable(entry: FileEntry): boolean;
  onSelect(): void;
  /** Double click or Enter. */
  onOpen(entry: FileEntry): void;
}

/**
 * Folders come first, then names in order: for a file `a` and a folder `b` the difference is 1 -
 * 0, which puts `b` ahead. Sorting works on the array that `filter` made, so the caller's stays as
 * it was.
 */
export function arrange(entries: FileEntry[], keep: (entry: FileEntry) => boolean): FileEntry[] {
  return entries.filter(keep).sort((a, b) => Number(b.folder) - Number(a.folder) || collator.compare(a.name, b.name));
}

/**
 * Today's entries show a time, others a day and month. The year is added only when it isn't the
 * current one, as an undefined option leaves it out.
 */
function dateText(modified: number, now = Date.now()): string {
  const date = new Date(modified);
  const today = new Date(now);
  if (date.toDateString() === today.toDateString()) return date.toLocaleTimeString([], { hour: 'numeric', minute: '2-digit' });
  const year = date.getFullYear() === today.getFullYear() ? undefined : 'numeric';
  return date.toLocaleDateString([], { day: 'numeric', month: 'short', year });
}

/**
 * The state below is shared by the listeners and the returned methods. Rows and entries run in
 * parallel, and everything else refers to them by index, so those indexes hold only until the next
 * `show`.
 */
export function createFileList({ multiple, selectable, onSelect, onOpen }: FileListOptions) {
  const list = element('ul', {
    className: 'list',
    tabIndex: 0,
    attributes: { role: 'listbox', 'aria-label': 'Files and folders', ...(multiple && { 'aria-multiselectable': 'true' }) },
  });
  let entries: FileEntry[] = [];
  let rows: HTMLLIElement[] = [];
  let chosen = new Set<number>();
  // The row that the keys start from, or -1 for none. It may be a row that can't be chosen, so it
  // needn't be in `chosen`.
  let current = -1;
  /** Where a range began. */
  let anchor = -1;
  let typed = '';
  let typedAt = 0;

  // Brings the rows in line with the state and reports to the owner. `onSelect` therefore also
  // runs during `show` and when a click on empty space clears the selection.
  function mark() {
    rows.forEach((row, index) => {
      row.setAttribute('aria-selected', String(chosen.has(index)));
      row.classList.toggle('is-current', index === current);
    });
    if (current >= 0) list.setAttribute('aria-activedescendant', rows[current].id);
    else list.removeAttribute('aria-activedescendant');
    onSelect();
  }

  function choose(index: number, { add = false, range = false } = {}) {
    // Searches that find nothing pass -1, and an empty list has no row 0; both end here with the
    // selection unchanged.
    if (!(index in rows)) return;
    current = index;
    const free = selectable(entries[index]);
    // The anchor stays put while a range changes: with anchor 5, Shift and row 2 choose 2 to 5,
    // and then row 7 chooses 5 to 7. Entries that can't be chosen are left out.
    if (multiple && range && anchor >= 0) {
      const [from, to] = [Math.min(anchor, index), Math.max(anchor, index)];
      chosen = new Set(entries.map((_, place) => place).filter((place) => place >= from && place <= to && selectable(entries[place])));
    } else {
      anchor = index;
      if (!multiple || !add) chosen = new Set(free ? [index] : []);
      else if (chosen.has(index)) chosen.delete(index);
      else if (free) chosen.add(index);
    }
    rows[index].scrollIntoView({ block: 'nearest' });
    mark();
  }

  function findTyped(key: string, now: number) {
    // Keys in quick succession build one prefix: "r" and then "e" look for "re", while after a
    // longer pause "e" starts anew.
    typed = now - typedAt > TYPING_PAUSE ? key : typed + key;
    typedAt = now;
    const start = typed.toLocaleLowerCase();
    const fits = ({ name }: FileEntry) => name.toLocaleLowerCase().startsWith(start);
    // Starting at the current row, not after it, keeps that row while a growing prefix still fits
    // it. If nothing fits from there on, the search takes the first fit in the whole list.
    const next = entries.findIndex((entry, index) => index >= current && fits(entry));
    choose(next >= 0 ? next : entries.findIndex(fits));
  }

  list.addEventListener('keydown', (event) => {
    const { key, shiftKey: range, ctrlKey, metaKey, altKey } = event;
    // Steps may overshoot, since the target is clamped below: in 30 entries, PageDown from 25 aims
    // at 35 and lands on 29. With no current row, ArrowDown goes from -1 to 0.
    const steps: Record<string, number> = { ArrowDown: 1, ArrowUp: -1, PageDown: PAGE, PageUp: -PAGE, Home: -entries.length, End: entries.length };
    if (altKey || ctrlKey || metaKey) return;
    if (key in steps) choose(Math.max(0, Math.min(entries.length - 1, current + steps[key])), { range });
    else if (key === 'Enter' && current >= 0) onOpen(entries[current]);
    else if (key === 'ArrowRight' && entries[current]?.folder) onOpen(entries[current]);
    // A slash or tilde begins a path, which is typed elsewhere.
    else if (key.length === 1 && !'/~'.includes(key) && (key !== ' ' || typed)) findTyped(key, event.timeStamp);
    else return;
    // Reached only by keys that the list used; the rest returned above and go on to outer
    // listeners.
    event.preventDefault();
    event.stopPropagation();
  });

  // A click mostly hits the icon or a span, hence the way up to the row. Outside the rows this
  // gives -1.
  const rowOf = (event: Event) => rows.indexOf((event.target as Element).closest('li') as HTMLLIElement);
  list.addEventListener('click', (event) => {
    const index = rowOf(event);
    if (index >= 0) return choose(index, { add: event.ctrlKey || event.metaKey, range: event.shiftKey });
    chosen.clear();
    current = -1;
    mark();
  });
  list.addEventListener('dblclick', (event) => {
    const index = rowOf(event);
    if (index >= 0) onOpen(entries[index]);
  });

  return {
    element: list,
    show(next: FileEntry[], name = ''): void {
      entries = next;
      rows = entries.map((entry, index) =>
        element(
          'li',
          { id: `entry-${index}`, title: entry.name, className: selectable(entry) || entry.folder ? '' : 'is-faint', attributes: { role: 'option' } },
          icon(entry.folder ? 'folder' : 'file'),
          element('span', { className: 'name', textContent: entry.name }),
          element('span', { className: 'date', textContent: entry.modified === undefined ? '' : dateText(entry.modified) }),
        ),
      );
      // The new rows must be in place, and the scroll position and indexes reset, before `choose`
      // below marks the named entry and scrolls to it.
      list.replaceChildren(...rows);
      list.scrollTop = 0;
      [chosen, current, anchor, typed] = [new Set(), -1, -1, ''];
      const named = entries.findIndex((entry) => entry.name === name);
      if (named >= 0) choose(named);
      else mark();
    },
    // A set keeps the order of insertion, so rows 4 and 1 clicked in that order are sorted back to
    // 1, 4.
    selected: (): FileEntry[] => [...chosen].sort((a, b) => a - b).map((index) => entries[index]),
  };
}
