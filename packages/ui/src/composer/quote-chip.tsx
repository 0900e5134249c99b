/*
 * Shows the quoted text with a button to remove it, if the host gives a handler, and folds a long
 * quote until the person asks for more.
 */
import { useState } from 'react';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { textDirection } from '../markdown/direction';
import { useUiStrings } from '../strings';

const LONG_TEXT = 180;
const SHORT_LINES = 3;

/** The passage that the next message replies to. */
export function QuoteChip({ text, onRemove }: { text: string; onRemove?(): void }) {
  const strings = useUiStrings();
  const [expanded, setExpanded] = useState(false);
  // Either limit is enough: 181 characters in one line are long, and so are four lines of one word
  // each, while exactly 180 characters in three lines are not. A short quote is neither clamped
  // nor given the button.
  const long = text.length > LONG_TEXT || text.split('\n').length > SHORT_LINES;
  return (
    <div role="group" aria-label={strings.quoted} className="av-quotechip">
      <Icon name="reply" />
      <div className="av-grow">
        <blockquote dir={textDirection(text)} className={long && !expanded ? 'is-clamped' : undefined}>
          {text}
        </blockquote>
        {long && (
          <button type="button" className="av-textbtn" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
            {expanded ? strings.showLess : strings.showMore}
          </button>
        )}
      </div>
      {onRemove && <IconButton icon="x" label={strings.removeQuote} className="is-small" onClick={onRemove} />}
    </div>
  );
}
