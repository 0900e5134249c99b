/*
 * Asks what to do with a message that was held back as a new topic. The hold in the store carries
 * the text, the files, the quote and the chat it came from, and HeldTopic shows the card only
 * while that chat is open. Either answer clears the hold first and then sends the message with
 * skipTopic, into a new chat or into the same one.
 */
import { Icon, textDirection } from '@agent-vantle/ui';
import { useEffect, useId, useRef } from 'react';
import { t } from '../../i18n';
import { newChat, send, setChat, setState, type TopicHold, useStore } from '../../store';

/** A message that was held back because it turns a long chat to another subject. */
function TopicCard({ text, onNew, onKeep }: { text: string; onNew(): void; onKeep(): void }) {
  // The title and the text are tied to the section by id, and useId keeps those ids apart from
  // others on the page.
  const id = useId();
  const first = useRef<HTMLButtonElement>(null);
  // Runs once, when the card appears. Focus moves to the first button unless a text area with
  // something in it has the focus; an empty one gives it up.
  useEffect(() => {
    const { activeElement: at } = document;
    // Not from under the fingers of someone who has begun the next message.
    if (!(at instanceof HTMLTextAreaElement && at.value)) first.current?.focus();
  }, []);
  return (
    <section role="alertdialog" aria-labelledby={`${id}-title`} aria-describedby={`${id}-text`} className="av-card av-topic">
      <div className="av-card__head">
        <span className="av-card__icon">
          <Icon name="plus" />
        </span>
        <div className="av-grow">
          <h3 id={`${id}-title`}>{t('This sounds like a new topic')}</h3>
          <p id={`${id}-text`} className="av-muted">
            {t('A fresh chat answers faster and uses less of your balance. This chat stays here, unchanged.')}
          </p>
        </div>
      </div>
      <blockquote dir={textDirection(text)}>{text}</blockquote>
      <div className="av-card__actions">
        <button ref={first} type="button" className="av-btn is-accent" onClick={onNew}>
          {t('Start a new chat')}
        </button>
        <button type="button" className="av-btn is-ghost" onClick={onKeep}>
          {t('Keep it in this chat')}
        </button>
      </div>
    </section>
  );
}

/** A held message that then can't be sent comes back into the composer by itself. */
function keepInChat({ sessionId, text, files, quote }: TopicHold): void {
  // Clearing the hold takes the card away at once, so the same message can't be sent twice from
  // it. The chat is then marked with topicSkip before the send.
  setState({ topicHold: null });
  setChat(sessionId, { topicSkip: true });
  void send(text, files, { skipTopic: true, ...(quote ? { quote } : {}) });
}

/**
 * send is given no chat id, so newChat has to come before it. The files go along, but the quote of
 * the hold is not passed on.
 */
function startNewChat({ text, files }: TopicHold): void {
  setState({ topicHold: null });
  newChat();
  void send(text, files, { skipTopic: true });
}

export function HeldTopic() {
  // The hold itself stays in the store when another chat is opened, and the card is back when its
  // own chat is.
  const hold = useStore((state) => (state.topicHold && state.topicHold.sessionId === state.activeId ? state.topicHold : null));
  return hold && <TopicCard text={hold.text} onNew={() => startNewChat(hold)} onKeep={() => keepInChat(hold)} />;
}
