import { LONGEST_ANSWER } from '@agent-vantle/contract';
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { Icon } from '../icon';
import type { AskedQuestion } from '../rows';
import { useUiStrings } from '../strings';
import { isTooLong, TextLimit } from '../text-limit';

export interface AskedItem extends AskedQuestion {
  header?: string;
  /** False hides the field for an answer of one's own. */
  custom?: boolean;
  optional?: boolean;
}

/** What the person has done on a card: the question they are at, their choices and their words, by question. */
export interface BegunAnswer {
  step: number;
  picks: string[][];
  typed: string[];
}

interface QuestionCardProps {
  request: { questions: AskedItem[] };
  busy?: boolean;
  /** May answer with a promise: when it fails or gives false, the card can be answered again. */
  onAnswer?(answers: string[][]): unknown;
  /** The card leaves the screen; null when nothing was begun on it, or all was sent or skipped. */
  onLeave?(begun: BegunAnswer | null): void;
  /** Taken from there when the card is back. */
  begun?: BegunAnswer;
  onDismiss?(): void;
  /** How long the task had run when it asked. */
  elapsed?: string;
  /** An answer already given: the card only shows it. */
  answered?: string;
  /** It was given without the person. */
  automatic?: boolean;
}

/** The pause that lets a choice be seen before the card goes on by itself. */
const GO_ON_MS = 250;

/** Which options the words of an answer name, and whether they name nothing else. A label may hold a comma itself. */
function namedOptions(words: string, options: AskedQuestion['options']): { labels: string[]; only: boolean } {
  const longestFirst = options.map(({ label }) => label).sort((a, b) => b.length - a.length);
  const labels: string[] = [];
  let only = words !== '';
  for (let rest = words; rest; ) {
    const label = longestFirst.find((one) => one && `${rest}, `.startsWith(`${one}, `));
    if (label) labels.push(label);
    else only = false;
    const end = label?.length ?? rest.indexOf(', ');
    rest = end < 0 ? '' : rest.slice(end + 2);
  }
  return { labels, only };
}

export function QuestionCard({ request, busy, onAnswer, onLeave, begun, onDismiss, elapsed, answered, automatic }: QuestionCardProps) {
  const strings = useUiStrings();
  const titleId = useId();
  const card = useRef<HTMLElement>(null);
  const { questions } = request;
  const [step, setStep] = useState(begun?.step ?? 0);
  const [picks, setPicks] = useState<string[][]>(begun?.picks ?? []);
  const [typed, setTyped] = useState<string[]>(begun?.typed ?? []);
  const [sent, setSent] = useState(false);
  const firstStop = (index: number) => Math.max(0, questions[index]?.options.findIndex(({ label }) => picks[index]?.includes(label)) ?? 0);
  const [tabStop, setTabStop] = useState(() => firstStop(step));
  const goOn = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(goOn.current), []);
  const leave = useRef(() => {});
  const isDone = useRef(false);
  leave.current = () => {
    const isBegun = picks.some((labels) => labels?.length) || typed.some((text) => text?.trim());
    onLeave?.(isBegun && !isDone.current ? { step, picks, typed } : null);
  };
  useEffect(() => {
    const onEnd = () => leave.current();
    window.addEventListener('beforeunload', onEnd);
    return () => {
      window.removeEventListener('beforeunload', onEnd);
      onEnd();
    };
  }, []);

  const isAnswered = answered !== undefined;
  const locked = Boolean(busy) || sent || isAnswered;
  const single = questions.length === 1;
  const reviewing = !single && step >= questions.length;
  const question = questions[step];
  const answerOf = (index: number) => {
    const own = (typed[index] ?? '').trim();
    return [...(picks[index] ?? []), ...(own ? [own] : [])];
  };
  const isOver = (index: number) => isTooLong(typed[index] ?? '', LONGEST_ANSWER);
  const isReady = (index: number) => !isOver(index) && (Boolean(questions[index]?.optional) || answerOf(index).length > 0);
  const allReady = questions.every((_, index) => isReady(index));

  const reopen = () => {
    isDone.current = false;
    setSent(false);
  };
  const deliver = (answers: string[][]) => {
    isDone.current = true;
    return Promise.resolve()
      .then(() => onAnswer!(answers))
      .then((taken) => taken === false && reopen(), reopen); // Whoever sends the answer tells why it failed; here it can be sent again.
  };
  const send = (answers = questions.map((_, index) => answerOf(index))) => {
    if (locked || !onAnswer) return;
    setSent(true);
    void deliver(answers);
  };
  const skip = () => {
    isDone.current = true;
    onDismiss?.();
  };
  const sendOwn = () => {
    if (!typed[0]?.trim() || isOver(0)) return;
    send(question?.multiple ? undefined : [[typed[0].trim()]]);
  };

  const choose = (label: string) => {
    clearTimeout(goOn.current);
    const before = picks[step] ?? [];
    const picked = question?.multiple ? (before.includes(label) ? before.filter((one) => one !== label) : [...before, label]) : [label];
    setPicks(Object.assign([...picks], { [step]: picked }));
    if (question?.multiple || !onAnswer) return;
    if (!single) {
      // One click is the whole answer, unless words of one's own are there too.
      if (!typed[step]?.trim()) goOn.current = setTimeout(() => goTo(step + 1), GO_ON_MS);
      return;
    }
    if (isOver(0)) return;
    const own = (typed[0] ?? '').trim();
    // The pause shows the choice; the answer goes out even when the card has left the screen by then.
    setSent(true);
    isDone.current = true;
    setTimeout(() => void deliver([[label, ...(own ? [own] : [])]]), GO_ON_MS);
  };

  const goTo = (next: number) => {
    clearTimeout(goOn.current);
    setStep(next);
    // On the answer that is there, so that Enter keeps it.
    setTabStop(firstStop(next));
  };
  const shownStep = useRef(step);
  // At once: the option that had the focus has just gone, and a lost focus would be put elsewhere first.
  useLayoutEffect(() => {
    if (shownStep.current === step) return;
    shownStep.current = step;
    card.current!.querySelector<HTMLElement>('.av-option[tabindex="0"], .av-own-answer input, .av-btn.is-accent')?.focus();
  }, [step]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const target = event.target as HTMLElement;
    const own = card.current?.querySelector<HTMLInputElement>('.av-own-answer input');
    const handled = (action: () => void) => {
      event.preventDefault();
      event.stopPropagation();
      action();
    };
    if (event.nativeEvent.isComposing || locked) return;
    if (event.key === 'Escape') {
      if (own && document.activeElement !== own) handled(() => own.focus());
      else if (step > 0) handled(() => goTo(step - 1));
    } else if (event.key === 'Enter' && target === own) {
      handled(() => isReady(step) && (single ? send() : goTo(step + 1)));
    } else if (target.classList.contains('av-option') && event.key.startsWith('Arrow')) {
      const options = [...card.current!.querySelectorAll<HTMLElement>('.av-option')];
      const by = event.key === 'ArrowUp' || event.key === 'ArrowLeft' ? -1 : 1;
      const next = (options.indexOf(target) + by + options.length) % options.length;
      handled(() => {
        setTabStop(next);
        options[next]!.focus();
      });
    }
  };

  const named = isAnswered && question ? namedOptions(answered, question.options).labels : [];
  const isMarked = (label: string) => named.includes(label) || (picks[step] ?? []).includes(label);

  return (
    <section ref={card} role="group" aria-labelledby={titleId} className="av-card av-ask" onKeyDown={onKeyDown}>
      <p className="av-ask__status">
        <Icon name="clock" />
        <span className="av-grow">
          {!isAnswered ? strings.activityNeedsYou : automatic ? strings.answeredAlone(answered) : `${strings.youChose} ${answered}`}
        </span>
        {!single && !isAnswered && (
          <span aria-live="polite" className="av-number">
            {strings.stepOf(Math.min(step + 1, questions.length), questions.length)}
          </span>
        )}
        {elapsed && <span className="av-number">{elapsed}</span>}
      </p>

      {reviewing && (
        <>
          <p id={titleId} className="av-ask__title">
            {strings.reviewAnswers}
          </p>
          <dl className="av-review">
            {questions.map((one, index) => (
              <div key={`${index}`}>
                <dt dir="auto">{one.header || one.question}</dt>
                <dd dir="auto">{answerOf(index).join(', ') || strings.noAnswer}</dd>
              </div>
            ))}
          </dl>
        </>
      )}

      {question && (
        <>
          <p id={titleId} className="av-ask__title" dir="auto">
            {question.question}
          </p>
          <div {...{ role: question.multiple ? 'group' : 'radiogroup', 'aria-labelledby': titleId }} className="av-options">
            {question.options.map((option, index) => (
              <button
                key={option.label}
                type="button"
                {...{ role: question.multiple ? 'checkbox' : 'radio', 'aria-checked': isMarked(option.label) }}
                tabIndex={index === tabStop ? 0 : -1}
                disabled={locked}
                className={option.recommended ? 'av-option is-recommended' : 'av-option'}
                onFocus={() => setTabStop(index)}
                // The next question takes this one's place: the second half of a double click is not for it.
                onClick={(event) => event.detail > 1 || choose(option.label)}
              >
                {question.multiple && <span className="av-option__box">{isMarked(option.label) && <Icon name="check" />}</span>}
                <span className="av-grow" dir="auto">
                  <b>{option.label}</b>
                  {option.description && <small>{option.description}</small>}
                </span>
                {option.recommended && <span className="av-badge is-accent">{strings.recommended}</span>}
              </button>
            ))}
          </div>
          {question.custom !== false && !isAnswered && (
            <div className="av-own-answer">
              <input
                className="av-input"
                dir="auto"
                placeholder={strings.orTypeAnswer}
                aria-label={strings.orTypeAnswer}
                disabled={locked}
                value={typed[step] ?? ''}
                onFocus={() => clearTimeout(goOn.current)}
                onChange={(event) => setTyped(Object.assign([...typed], { [step]: event.target.value }))}
              />
              {single && (
                <button type="button" className="av-btn" disabled={locked || !typed[0]?.trim() || isOver(0)} onClick={sendOwn}>
                  {strings.sendTyped}
                </button>
              )}
              <TextLimit text={typed[step] ?? ''} most={LONGEST_ANSWER} />
            </div>
          )}
        </>
      )}

      {!isAnswered && (
        <div className="av-card__actions">
          {step > 0 && (
            <button type="button" className="av-btn" disabled={locked} onClick={() => goTo(step - 1)}>
              {strings.back}
            </button>
          )}
          {single && question?.multiple && (
            <button type="button" className="av-btn is-accent" disabled={locked || !isReady(0)} onClick={() => send()}>
              {strings.confirmChoice}
            </button>
          )}
          {reviewing && (
            <button type="button" className="av-btn is-accent" disabled={locked || !allReady} onClick={() => send()}>
              {strings.submit}
            </button>
          )}
          {!single && question && (
            <button type="button" className="av-btn is-accent" disabled={locked || !isReady(step)} onClick={() => goTo(step + 1)}>
              {strings.next}
            </button>
          )}
          {onDismiss && (
            <button type="button" className="av-btn is-ghost" disabled={locked} onClick={skip}>
              {strings.skipQuestion}
            </button>
          )}
        </div>
      )}
    </section>
  );
}

interface AnsweredProps {
  question: AskedQuestion;
  words: string;
  /** Nobody answered in time, or everything was accepted: these words are not the person's. */
  automatic?: boolean;
}

/** A question that was answered, folded to one line; it opens to the card with the answer marked. */
export function AnsweredQuestion({ question, words, automatic }: AnsweredProps) {
  const strings = useUiStrings();
  const [open, setOpen] = useState(false);
  const opened = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (open) opened.current?.focus({ preventScroll: true });
  }, [open]);

  if (open) {
    return (
      <div ref={opened} tabIndex={-1} className="av-answered__card">
        <QuestionCard request={{ questions: [question] }} answered={words} automatic={automatic} />
      </div>
    );
  }
  return (
    <button type="button" className="av-answered" aria-expanded={false} onClick={() => setOpen(true)}>
      {question.question && (
        <span className="av-answered__question" dir="auto">
          {question.question}
        </span>
      )}
      {automatic ? (
        <span dir="auto">{strings.answeredAlone(words)}</span>
      ) : (
        <span>
          {namedOptions(words, question.options).only ? strings.youChose : strings.youAnswered} <b dir="auto">{words}</b>
        </span>
      )}
      <Icon name="chev-right" className="av-fold" />
    </button>
  );
}
