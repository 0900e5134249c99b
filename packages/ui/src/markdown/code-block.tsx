import { memo, useMemo, useState } from 'react';
import { useCopied } from '../chat/use-copied';
import { Icon } from '../icon';
import { useUiStrings } from '../strings';
import { type CodeToken, highlightCode } from './highlight';

const FOLDED_LINES = 30;

/** Tokens are drawn in runs, so that code still being written draws only its end again. */
const RUN = 100;

const Tokens = memo(
  function Tokens({ tokens }: { tokens: CodeToken[] }) {
    return tokens.map(({ kind, text }, index) =>
      kind === 'plain' ? (
        text
      ) : (
        <span key={`${index}`} className={`av-tk-${kind}`}>
          {text}
        </span>
      ),
    );
  },
  (before, after) =>
    before.tokens.length === after.tokens.length &&
    after.tokens.every(({ kind, text }, index) => kind === before.tokens[index]!.kind && text === before.tokens[index]!.text),
);

interface CodeBlockProps {
  language: string;
  text: string;
  /** How many lines show of a text that is more than twice as long. */
  first?: number;
}

/** A block that grows while it streams keeps the state it began with, so nothing folds away under the reader. */
export const CodeBlock = memo(function CodeBlock({ language, text, first = FOLDED_LINES }: CodeBlockProps) {
  const strings = useUiStrings();
  const lines = useMemo(() => text.split('\n'), [text]);
  const [unfolded, setUnfolded] = useState(lines.length <= 2 * first);
  const [copied, copy] = useCopied();
  const shown = unfolded ? text : lines.slice(0, first).join('\n');
  const runs = useMemo(() => {
    const tokens = highlightCode(shown, language);
    return Array.from({ length: Math.ceil(tokens.length / RUN) }, (_, index) => tokens.slice(index * RUN, (index + 1) * RUN));
  }, [shown, language]);

  return (
    <div className="av-code" dir="ltr">
      <div className="av-code__head">
        <span>{language || strings.code}</span>
        <button type="button" className="av-textbtn av-row" aria-label={copied ? strings.copied : strings.copyCode} onClick={() => copy(text)}>
          <Icon name={copied ? 'check' : 'copy'} />
          {copied ? strings.copied : strings.copy}
        </button>
      </div>
      <pre>
        <code>
          {runs.map((run, index) => (
            <Tokens key={`${index}`} tokens={run} />
          ))}
        </code>
      </pre>
      {!unfolded && (
        <button type="button" className="av-code__more" onClick={() => setUnfolded(true)}>
          {strings.showAllLines(lines.length)}
        </button>
      )}
    </div>
  );
});
