/**
 * Answers that a check has sent the agent back for. The next answer takes the place of such a one, so that the person does not
 * read the same thing twice; one that is not made up for stays.
 */
import type { Message } from '@agent-vantle/contract';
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
const makesUpFor = (next: number, old: number) => next > 0 && next * 2 >= old;

/** The messages as the person reads them. */
export function withoutReplaced(messages: Message[]): Message[] {
  function isReplaced(index: number): boolean {
    const later = messages.slice(index + 1).filter(({ role }) => role !== 'system');
    if (!isSendingBack(later[0])) return false;
    const nextJob = later.findIndex((message) => message.role === 'user' && !isHarnessNote(message.text));
    const job = nextJob < 0 ? later : later.slice(0, nextJob);
    const length = lengthOf(messages[index]!);
    return job.some((message, place) => {
      const after = job[place + 1];
      // Words between two steps are no answer.
      const ends = !after || after.role === 'user';
      return isAnswer(message) && ends && makesUpFor(lengthOf(message), length);
    });
  }
  return messages.flatMap((message, index) => {
    if (!isAnswer(message) || !isReplaced(index)) return [message];
    const parts = message.parts.filter(({ kind }) => kind !== 'text');
    return parts.length ? [{ ...message, parts }] : [];
  });
}
