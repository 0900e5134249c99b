/** The skills that a lone "/word" may mean: a list that is worked from the text field. */
import { type KeyboardEvent, type RefObject, useEffect, useId, useRef, useState } from 'react';
import { usePlaced } from '../popover';
import { useUiStrings } from '../strings';
import type { SlashItem } from './types';

const MOST_SHOWN = 8;

function matchingItems(text: string, items: readonly SlashItem[] = []): SlashItem[] {
  const typed = /^\/(\S*)$/.exec(text)?.[1]?.toLowerCase();
  if (typed === undefined) return [];
  const isNamed = ({ key }: SlashItem) => key.toLowerCase() === typed;
  // Whoever has written a whole name means that one.
  return [...items.filter(isNamed), ...items.filter((item) => item.key.toLowerCase().includes(typed) && !isNamed(item))].slice(0, MOST_SHOWN);
}

interface SlashListParts {
  text: string;
  items?: readonly SlashItem[];
  /** What the list stands above. */
  box: RefObject<HTMLElement | null>;
  onPick(item: SlashItem): void;
}

export function useSlashList({ text, items, box, onPick }: SlashListParts) {
  const strings = useUiStrings();
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  const [marked, setMarked] = useState({ text: '', at: 0 });
  const [closed, setClosed] = useState('');
  if (closed && closed !== text) setClosed(''); // typed anew, it is wanted again
  const found = closed === text ? [] : matchingItems(text, items);
  const open = found.length > 0;
  const at = marked.text === text ? Math.min(marked.at, found.length - 1) : 0;
  const optionId = (index: number) => `${id}-${index}`;
  usePlaced(open, box, list, 'up');
  // biome-ignore lint/correctness/useExhaustiveDependencies: the marked entry stays in sight
  useEffect(() => void list.current?.querySelector('[aria-selected="true"]')?.scrollIntoView?.({ block: 'nearest' }), [at, open]);

  /** Whether the list has used the key. */
  function takesKey({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean {
    if (!open || shiftKey || ctrlKey || altKey || metaKey) return false;
    const item = found[at]!;
    if (key === 'ArrowDown' || key === 'ArrowUp') setMarked({ text, at: (at + (key === 'ArrowDown' ? 1 : -1) + found.length) % found.length });
    else if (key === 'Escape') {
      setClosed(text);
      setMarked({ text: '', at: 0 });
    }
    // A name that is written out needs no choosing.
    else if ((key === 'Enter' || key === 'Tab') && text !== `/${item.key}`) onPick(item);
    else return false;
    return true;
  }

  return {
    takesKey,
    field:
      open && ({ role: 'combobox', 'aria-expanded': true, 'aria-autocomplete': 'list', 'aria-controls': id, 'aria-activedescendant': optionId(at) } as const),
    list: open && (
      <div ref={list} id={id} role="listbox" aria-label={strings.skills} className="av-menu av-slash">
        {found.map((item, index) => (
          <button
            key={item.key}
            id={optionId(index)}
            type="button"
            role="option"
            tabIndex={-1}
            aria-selected={index === at}
            className="av-menu__item"
            // The text field keeps the focus.
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => onPick(item)}
          >
            <span className="av-ltr">/{item.key}</span>
            {item.hint && (
              <span className="av-hint av-cut">
                <bdi>{item.hint}</bdi>
              </span>
            )}
          </button>
        ))}
      </div>
    ),
  };
}
