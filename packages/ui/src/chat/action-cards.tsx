/*
 * Draws two cards for the chat: a notice with up to two buttons, and a form in which a picture
 * request can be reworded before it is searched for or generated. Neither acts by itself; clicks
 * go to handlers that the host passes in. The notice keeps no state, while the form holds the text
 * as typed, reports each edit through `onDescribe` and hands the same text over with the choice.
 * Its buttons also wait for `useSeenFirst`, whose ref has to sit on the card's section.
 */
import { useId, useState } from 'react';
import { Icon, type IconName } from '../icon';
import { isTooLong, TextLimit } from '../text-limit';
import { useSeenFirst } from './seen-first';

export interface CardAction {
  label: string;
  onClick(): void;
}

interface ActionCardProps {
  icon?: IconName;
  title: string;
  message: string;
  primary?: CardAction;
  secondary?: CardAction;
  tone?: 'warn' | 'info' | 'danger';
}

/** Tells of a situation that needs the person, with up to two ways on. */
export function ActionCard({ icon = 'gauge', title, message, primary, secondary, tone = 'warn' }: ActionCardProps) {
  // An id of its own for each card, so that several on one page are each labelled by their own
  // heading.
  const titleId = useId();
  return (
    <section role="status" aria-labelledby={titleId} className={`av-card is-${tone}`}>
      <div className="av-card__head">
        <span className="av-card__icon">
          <Icon name={icon} />
        </span>
        <div className="av-grow">
          <h3 id={titleId} dir="auto">
            {title}
          </h3>
          <p dir="auto">{message}</p>
        </div>
      </div>
      {(primary || secondary) && (
        <div className="av-card__actions">
          {primary && (
            <button type="button" className="av-btn is-accent" onClick={primary.onClick}>
              {primary.label}
            </button>
          )}
          {secondary && (
            <button type="button" className="av-btn" onClick={secondary.onClick}>
              {secondary.label}
            </button>
          )}
        </div>
      )}
    </section>
  );
}

interface ImageChoiceProps {
  /** The picture as the model described it; the person may rewrite it. */
  description: string;
  labels: { title: string; describe: string; search: string; generate: string; left?: string };
  busy?: boolean;
  onDescribe?(text: string): void;
  onChoose(choice: 'search' | 'generate', text: string): void;
}

const LONGEST_REQUEST = 2000;

export function ImageChoiceCard({ description, labels, busy, onDescribe, onChoose }: ImageChoiceProps) {
  const id = useId();
  // `description` only fills the first render. A later change of the prop does not reach the field
  // unless the card is mounted anew, so what the person typed is not overwritten.
  const [text, setText] = useState(description);
  const { card, unseen } = useSeenFirst<HTMLElement>();
  // Locks both choices alike. Trimming serves this check only: spaces alone cannot be sent, but '
  // sea ' goes out with its spaces.
  const disabled = busy || unseen || !text.trim() || isTooLong(text, LONGEST_REQUEST);
  return (
    <section ref={card} tabIndex={-1} role="group" aria-labelledby={`${id}-title`} dir="auto" className="av-card is-info">
      <div className="av-card__head">
        <span className="av-card__icon">
          <Icon name="image" />
        </span>
        <div className="av-grow">
          <h3 id={`${id}-title`}>{labels.title}</h3>
          {labels.left && <p className="av-hint">{labels.left}</p>}
        </div>
      </div>
      <div className="av-field">
        <label className="av-label" htmlFor={`${id}-text`}>
          {labels.describe}
        </label>
        <textarea
          id={`${id}-text`}
          className="av-input"
          dir="auto"
          rows={3}
          value={text}
          onChange={({ target }) => {
            // The field and the host get the same raw value, so a draft that the host keeps
            // matches what is shown.
            setText(target.value);
            onDescribe?.(target.value);
          }}
        />
        <TextLimit text={text} most={LONGEST_REQUEST} />
      </div>
      <div className="av-card__actions">
        <button type="button" className="av-btn" disabled={disabled} onClick={() => onChoose('search', text)}>
          {labels.search}
        </button>
        <button type="button" className="av-btn is-accent" disabled={disabled} onClick={() => onChoose('generate', text)}>
          {labels.generate}
        </button>
      </div>
    </section>
  );
}
