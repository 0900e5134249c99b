/**
 * The application's question about a finished answer, and the chat as the person reads it: their answer stands until the agent
 * has written another one, and of the question itself they see nothing but the steps that it led to.
 */
import type { AssistantMessage, Message, Part } from '@agent-vantle/contract';
import { isHarnessNote, NOTE_CLOSE, NOTE_OPEN } from '../harness-notes';
import { isAnswer, textOf, toolsOf } from './gates/job';

const OPENING = `${NOTE_OPEN}System note, not from the person, who has your answer already.`;
const LONGEST_NOTE = 200_000;
/** Some say it as a sentence. */
const STANDS = /\bSTANDS\b|^\W*(?:\S+ ){0,2}[Ss]tands\W*$/m;

/** What is `measured` loses its end when it is too long, never the closing marker. */
export function questionAbout(doubts: string[], measured = ''): string {
  const note = [
    `${OPENING} The application is not sure that everything is done:`,
    ...doubts.map((doubt) => `- ${doubt}`),
    'Either all is well: then reply with the single word STANDS, and nothing changes for the person. ' +
      'Or something is missing or wrong: then do it now, and write the whole answer anew in the language of the chat. It takes the place of the old one, so say nothing of this note. ' +
      'What cannot be done, the new answer says plainly.',
    measured,
  ].join('\n');
  return note.slice(0, LONGEST_NOTE - NOTE_CLOSE.length) + NOTE_CLOSE;
}

export const asksAgent = (note: string): boolean => note.startsWith(OPENING);
export const isQuestion = (message: Message): boolean => message.role === 'user' && asksAgent(message.text);

/** What the agent did upon the question at `index`; other notes of the application belong to it. */
function roundAfter(messages: Message[], index: number): Message[] {
  const after = messages.slice(index + 1);
  const end = after.findIndex((message) => isQuestion(message) || (message.role === 'user' && !isHarnessNote(message.text)));
  return end < 0 ? after : after.slice(0, end);
}

/** The agent was asked and took no step, or says that all is well: its word is taken. */
export function hasAnswered(job: Message[]): boolean {
  const asked = job.findLastIndex(isQuestion);
  const round = job.slice(asked + 1);
  return asked >= 0 && (!toolsOf(round).length || STANDS.test(textOf(round)));
}

const isText = ({ kind }: Part) => kind === 'text';
const hasText = (message: Message): message is AssistantMessage => isAnswer(message) && textOf([message]).trim() !== '';
const without = (message: AssistantMessage, drop: (part: Part) => boolean) => ({ ...message, parts: message.parts.filter((part) => !drop(part)) });

/** The chat with what came of one question. */
function settled(before: Message[], round: Message[]): Message[] {
  const last = round.findLastIndex(isAnswer);
  const reply = round[last] as AssistantMessage | undefined;
  const old = before.findLastIndex((message) => hasText(message) || (message.role === 'user' && !isHarnessNote(message.text)));
  const answer = before[old];
  const repeats = !!reply && !!answer && textOf([answer]).includes(textOf([reply]).trim());
  const stands = repeats || STANDS.test(textOf(round));
  const isOver = !!reply?.completedAt && !round.slice(last).some(({ role }) => role === 'system');
  const isNew = isOver && !stands && hasText(reply) && !toolsOf([reply]).length;
  const hasWorked = toolsOf(round).length > 0;
  // That the agent could not say more is nothing to the person, who has their answer.
  const told = round.filter((message) => message.role !== 'system' || (message.kind !== 'failed' && (hasWorked || message.kind !== 'interrupted')));
  // Words in place of the one that was asked for may be news.
  if (!hasWorked) return [...before, ...told.filter((message) => isNew || !isAnswer(message))];
  if (!reply || !answer || !isAnswer(answer)) return [...before, ...told];
  // "All is fixed now" is no answer to what the person asked.
  const isWhole = isNew && textOf([reply]).length * 2 >= textOf([answer]).length;
  const texts = [...(isWhole ? [] : answer.parts.filter(isText)), ...(isNew ? reply.parts.filter(isText) : [])];
  // The answer is what comes last, after the steps.
  const closing = { ...reply, parts: [...reply.parts.filter((part) => !isText(part)), ...texts] };
  const rest = without(answer, isText);
  return [
    ...before.slice(0, old),
    ...(rest.parts.length ? [rest] : []),
    ...before.slice(old + 1),
    ...told.map((message) => (message === reply ? closing : message)),
  ];
}

/** The person wrote before the agent had answered the question: its reply is to both. */
function withoutWord(message: Message): Message {
  if (!isAnswer(message)) return message;
  return { ...message, parts: message.parts.map((part) => (part.kind === 'text' ? { ...part, text: part.text.replace(/^\W*STANDS\b\W*/, '') } : part)) };
}

/** While the chat works, what it says to the last question waits. */
export function asShown(messages: Message[], isBusy = false): Message[] {
  let shown: Message[] = [];
  let isOpen = false;
  for (let index = 0; index < messages.length; index += 1) {
    const message = messages[index]!;
    if (!isQuestion(message)) {
      shown.push(isOpen ? withoutWord(message) : message);
      if (isAnswer(message)) isOpen = false;
      continue;
    }
    const round = roundAfter(messages, index);
    isOpen = !round.some(isAnswer);
    index += round.length;
    const isRunning = isBusy && index === messages.length - 1;
    if (isRunning) {
      const answer = shown.findLastIndex(hasText);
      shown = shown.map((other, at) => (at === answer ? { ...other, stands: true } : other));
      shown.push(message, ...round.flatMap((reply) => (isAnswer(reply) && toolsOf([reply]).length ? without(reply, isText) : [])));
    } else shown = settled([...shown, message], round);
  }
  return shown;
}
