/** Changing a name where it stands: a button that turns into a text box and back. */
import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';

const LONGEST_NAME = 120;

interface RenameOptions {
  name: string;
  /** Accessible name of the text box. */
  label: string;
  onRename(name: string): void;
}

interface Rename {
  start(): void;
  /** Drawn in the button's place while the name is being changed. */
  box: ReactNode;
  /** The button gets the focus back when a key has ended the change. */
  opener: RefObject<HTMLButtonElement | null>;
}

export function useRename({ name, label, onRename }: RenameOptions): Rename {
  const [editing, setEditing] = useState(false);
  const opener = useRef<HTMLButtonElement>(null);
  const returnsFocus = useRef(false);

  useEffect(() => {
    if (editing || !returnsFocus.current) return;
    returnsFocus.current = false;
    opener.current?.focus();
  }, [editing]);

  const box = editing && (
    <NameBox
      name={name}
      label={label}
      onEnd={(next, byKey) => {
        returnsFocus.current = byKey;
        setEditing(false);
        if (next) onRename(next);
      }}
    />
  );
  return { start: () => setEditing(true), box, opener };
}

function NameBox({ name, label, onEnd }: { name: string; label: string; onEnd(next: string | null, byKey: boolean): void }) {
  const [text, setText] = useState(name);
  const [before] = useState(name);
  const input = useRef<HTMLInputElement>(null);
  // Enter and Escape remove the focused box, which then also reports that it was left.
  const ended = useRef(false);
  useLayoutEffect(() => {
    const box = input.current!;
    box.focus();
    box.setSelectionRange(0, box.value.length, 'backward'); // A long name shows its beginning.
  }, []);

  function end(saves: boolean, byKey: boolean): void {
    if (ended.current) return;
    ended.current = true;
    const next = text.trim();
    // An untouched box must not undo a name that the chat has got meanwhile.
    onEnd(saves && next && next !== name && text !== before ? next.slice(0, LONGEST_NAME) : null, byKey);
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    event.stopPropagation();
    end(event.key === 'Enter', true);
  }

  return (
    <input
      ref={input}
      className="av-input av-namebox"
      aria-label={label}
      dir="auto"
      maxLength={LONGEST_NAME}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => end(true, false)}
    />
  );
}
