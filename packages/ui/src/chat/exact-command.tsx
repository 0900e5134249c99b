/** What a person is asked to agree to, such as a command as it would run: nothing of it may stay out of sight unnoticed. */
import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useUiStrings } from '../strings';

const FEWEST_LINES = 3;
const FEWEST_SPACES = 24;

export type CommandPiece = string | { lines: number } | { spaces: number };

/** A command cut where nothing but blanks would push the rest out of sight. */
export function foldBlanks(command: string): CommandPiece[] {
  const pieces: CommandPiece[] = [];
  let from = 0;
  // A run of blank lines matches through its last newline, so the indentation of the text after it
  // is left to the second alternative and may fold by itself. A single line break matches neither.
  for (const run of command.matchAll(/\n(?:[^\S\n]*\n)+|[^\S\n]+/g)) {
    // Newlines less one: "a\n\n\n\nb" has four newlines and gives 3 blank lines, enough to fold. A
    // run of spaces has no newline and gives -1, which is how the two kinds are told apart below.
    const lines = run[0].split('\n').length - 2;
    const folds = lines >= FEWEST_LINES || (lines < 0 && run[0].length >= FEWEST_SPACES);
    if (!folds) continue;
    const end = run.index + run[0].length;
    if (run.index > from) pieces.push(command.slice(from, run.index));
    pieces.push(lines > 0 ? { lines } : { spaces: run[0].length });
    from = end;
  }
  if (from < command.length) pieces.push(command.slice(from));
  return pieces;
}

export function ExactCommand({ text, dir = 'ltr' }: { text: string; dir?: 'ltr' | 'auto' }) {
  const strings = useUiStrings();
  const box = useRef<HTMLPreElement>(null);
  const [below, setBelow] = useState(0);
  const [whole, setWhole] = useState(false);
  // Blanks at the end have nothing behind them to hide, so they are cut off instead of folded.
  const pieces = useMemo(() => foldBlanks(text.trimEnd()), [text]);

  const measure = useCallback(() => {
    const { scrollHeight, clientHeight, scrollTop } = box.current!;
    // A line height of "normal" parses to NaN; 20 then stands in, as it does for 0, so the
    // division below has a usable divisor.
    const line = Number.parseFloat(getComputedStyle(box.current!).lineHeight) || 20;
    // With 400 px of content, 200 in view, 100 scrolled past and lines of 20, 5 lines are left.
    // Less than half a line rounds to 0, which takes the button away.
    setBelow(Math.max(0, Math.round((scrollHeight - clientHeight - scrollTop) / line)));
  }, []);
  useLayoutEffect(() => {
    measure();
    if (typeof ResizeObserver === 'undefined') return;
    const size = new ResizeObserver(measure);
    size.observe(box.current!);
    return () => size.disconnect();
  }, [measure]);

  return (
    <div className={whole ? 'av-command is-whole' : 'av-command'}>
      <pre ref={box} dir={dir} onScroll={measure}>
        <code>
          {pieces.map((piece, index) => {
            if (typeof piece === 'string') return piece;
            return 'lines' in piece ? (
              <span key={`${index}`} className="av-command__blank is-lines">
                {strings.blankLines(piece.lines)}
              </span>
            ) : (
              <span key={`${index}`} className="av-command__blank">
                {`␣ × ${piece.spaces}`}
              </span>
            );
          })}
        </code>
      </pre>
      {below > 0 && (
        <button type="button" className="av-command__more" onClick={() => setWhole(true)}>
          {strings.moreLines(below)}
        </button>
      )}
    </div>
  );
}
