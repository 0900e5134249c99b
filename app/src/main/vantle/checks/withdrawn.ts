/**
 * Answers that a check has sent the agent back for. The next answer takes the place of such a one, so that the person does not
 * read the same thing twice; one that is not made up for stays.
 */
import type { AssistantMessage, Message, Part } from '@agent-vantle/contract';
import { isHarnessNote, NOTE_CLOSE, NOTE_OPEN } from '../harness-notes';
import type { TurnVerdict } from '../host/options';
import { isAnswer, textOf, toolsOf } from './gates/job';

const OPENING = `${NOTE_OPEN}System note, not from the person: the turn cannot end yet.`;
const REWRITE = 'Then write the final reply whole, in the language of the chat, as if it were your first: the person sees no other.';
const LONGEST_NOTE = 200_000;

/** Takes the last answer back. What is `measured` loses its end when it is too long, never the closing marker. */
export function sendBack(job: Message[], open: string, measured = ''): TurnVerdict {
  const note = `${OPENING} ${open} ${REWRITE}${measured && `\n${measured}`}`.slice(0, LONGEST_NOTE - NOTE_CLOSE.length) + NOTE_CLOSE;
  const replaced = job.findLast(isAnswer)?.id;
  return { note, ...(replaced && { replaced }) };
}

const isSendingBack = (message: Message | undefined) => message?.role === 'user' && message.text.startsWith(OPENING);

/** The agent was sent back and did nothing: it means what it says. */
export function insists(job: Message[]): boolean {
  const last = job.findLastIndex(({ role }) => role === 'user');
  return isSendingBack(job[last]) && !toolsOf(job.slice(last + 1)).length;
}

const lengthOf = (message: Message) => textOf([message]).trim().length;

/** "All checks pass now" is no answer to what the person asked. */
const makesUpFor = (next: Message, old: Message) => lengthOf(next) * 2 >= lengthOf(old);

const isText = ({ kind }: Part) => kind === 'text';

/** The answers that follow in the same job. Words between two steps are none. */
function laterAnswers(messages: Message[], index: number): AssistantMessage[] {
  const later = messages.slice(index + 1).filter(({ role }) => role !== 'system');
  if (!isSendingBack(later[0])) return [];
  const nextJob = later.findIndex((message) => message.role === 'user' && !isHarnessNote(message.text));
  const job = nextJob < 0 ? later : later.slice(0, nextJob);
  return job.filter((message, place): message is AssistantMessage => isAnswer(message) && job[place + 1]?.role !== 'assistant' && lengthOf(message) > 0);
}

/** The messages as the person reads them. What no later answer makes up for opens the last one, where answers are read. */
export function withoutReplaced(messages: Message[]): Message[] {
  const kept = new Map<Message, Part[]>();
  return messages.flatMap((message, index): Message[] => {
    if (!isAnswer(message)) return [message];
    const opening = kept.get(message) ?? [];
    const later = laterAnswers(messages, index);
    const last = later.at(-1);
    if (!last || !lengthOf(message))
      return [
        opening.length ? { ...message, parts: [...message.parts.filter((part) => !isText(part)), ...opening, ...message.parts.filter(isText)] } : message,
      ];
    if (!later.some((next) => makesUpFor(next, message))) kept.set(last, [...(kept.get(last) ?? []), ...message.parts.filter(isText)]);
    const parts = message.parts.filter((part) => !isText(part));
    return parts.length ? [{ ...message, parts }] : [];
  });
}
