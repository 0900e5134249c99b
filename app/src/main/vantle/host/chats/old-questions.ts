/**
 * Older chats hold questions about answers without what came of them: that is read from their texts.
 */
import type { AssistantMessage, Message, Part } from '@agent-vantle/contract';
import { isAnswer, textOf, toolsOf } from '../../checks/gates/job';
import { isHarnessNote, NOTE_OPEN } from '../../harness-notes';

const OPENING = `${NOTE_OPEN}System note, not from the person, who has your answer already.`;
/** Some say it as a sentence. */
const STANDS = /\bSTANDS\b|^\W*(?:\S+ ){0,2}[Ss]tands\W*$/m;

const isUnsettled = (message: Message): boolean => message.role === 'user' && !message.question && message.text.startsWith(OPENING);

/** What the agent did upon the question at `index`; other notes of the application belong to it. */
function roundAfter(messages: Message[], index: number): Message[] {
  const after = messages.slice(index + 1);
  const end = after.findIndex((message) => message.role === 'user' && (!!message.question || isUnsettled(message) || !isHarnessNote(message.text)));
  return end < 0 ? after : after.slice(0, end);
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

/** The messages as the person reads them. */
export function withOldQuestions(messages: Message[]): Message[] {
  if (!messages.some(isUnsettled)) return messages;
  let shown: Message[] = [];
  let isOpen = false;
  for (let index = 0; index < messages.length; index += 1) {
    const message = messages[index]!;
    if (!isUnsettled(message)) {
      shown.push(isOpen ? withoutWord(message) : message);
      if (isAnswer(message)) isOpen = false;
      continue;
    }
    const round = roundAfter(messages, index);
    isOpen = !round.some(isAnswer);
    index += round.length;
    shown = settled([...shown, message], round);
  }
  return shown;
}
