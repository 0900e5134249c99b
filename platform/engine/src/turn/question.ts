/** The application's question about an answer: what the person reads of it is settled here, once. */
import { isNote, openQuestion, type Question, textOf } from '../model/messages';
import type { ChatLog } from '../store/chat-log';
import type { AssistantMessage, StoredMessage, UserMessage } from '../store/records';

const isAnswer = (message: StoredMessage): message is AssistantMessage => message.type === 'assistant';
const hasCalls = ({ content }: AssistantMessage) => content.some(({ type }) => type === 'tool');

/** The messages that hold the last words; several when they were cut off at their size limit. */
function lastWords(messages: readonly StoredMessage[]): AssistantMessage[] {
  const answers = messages.filter(isAnswer);
  const last = answers.findLastIndex((each) => textOf(each));
  let first = last;
  while (answers[first - 1]?.finish === 'length' && !hasCalls(answers[first - 1]!)) first--;
  return last < 0 ? [] : answers.slice(first, last + 1);
}

/** However it is marked up. */
const isWord = (text: string, word: string) => text.replace(/^[\s\p{P}\p{S}]+|[\s\p{P}\p{S}]+$/gu, '').toLowerCase() === word.toLowerCase();

/** The new answer: what stands below the word that says so, and the last words after it. Takes the word off. */
function answerAnew(log: ChatLog, replies: readonly AssistantMessage[], word: string): readonly AssistantMessage[] {
  // At the start of a line, but neither in a list or table nor in a file's name.
  const mark = new RegExp(`^(?:(?![ \\t]*(?:[-+*•]\\s|\\|))[^\\p{L}\\p{N}\\n]*${word}(?![-_./]?[\\p{L}\\p{N}])[\\p{P}\\p{S}]*\\s*)+`, 'mu');
  for (let at = replies.length - 1; at >= 0; at--) {
    const { id, content } = replies[at]!;
    for (const [index, part] of content.entries()) {
      const found = part.type === 'text' && mark.exec(part.text);
      const text = found ? found.input.slice(found.index + found[0].length) : '';
      if (!found || !(text || replies.slice(at + 1).some(textOf))) continue;
      log.setPart(id, index, { type: 'text', text });
      return [...(text ? [replies[at]!] : []), ...lastWords(replies.slice(at))];
    }
  }
  return [];
}

/** The question has become part of the history. */
export function ask(log: ChatLog, { id, question }: Question): void {
  const before = log.messages.slice(
    0,
    log.messages.findIndex((each) => each.id === id),
  );
  const job = before.slice(before.findLastIndex((each) => each.type === 'user' && !isNote(each.text)) + 1);
  const about = new Set(lastWords(job.filter((each) => isAnswer(each) && each.standing !== 'withheld')).map((each) => each.id));
  for (const each of about) log.update(each, { standing: 'stands' });
  // Asked again, the agent speaks of all that stands since the first question.
  const asked = before.findLastIndex((each) => each.type === 'user');
  const earlier = (before[asked] as UserMessage | undefined)?.question?.about ?? [];
  for (const [at, each] of before.entries()) if (isAnswer(each) && each.standing === 'stands' && (at > asked || earlier.includes(each.id))) about.add(each.id);
  log.update(id, { question: { ...question, about: [...about] } });
}

/** Nothing more is said to the open question: its turn has ended well, or the person writes on. */
export function settle(log: ChatLog): void {
  const asked = openQuestion(log.messages);
  if (!asked) return;
  const { id, question } = asked;
  const replies = log.messages.slice(log.messages.indexOf(asked) + 1).filter(isAnswer);
  // Unread, it would only be answered along with what the person wants.
  if (!replies.length) {
    log.drop(id);
    return;
  }
  const reply = hasCalls(replies.at(-1)!) ? [] : lastWords(replies);
  const isNew = reply.length > 0 && ![question.unchanged, question.anew].some((word) => isWord(reply.map(textOf).join(''), word));
  // Only what says that it is the whole answer takes the place of one: "Yes, all is done" is none.
  const anew = isNew ? answerAnew(log, replies, question.anew) : [];
  if (isNew) for (const each of anew.length ? anew : reply) log.update(each.id, { standing: 'stands' });
  log.update(id, { question: { ...question, outcome: isNew ? 'answered' : 'stands' } });
  if (anew.length) for (const each of question.about) log.update(each, { standing: 'withheld' });
}

/** The turn broke off. Answers whether nobody needs to know: it was to answer the question and had taken no step. */
export function breakOff(log: ChatLog): boolean {
  const asked = openQuestion(log.messages);
  if (!asked) return false;
  const replies = log.messages.slice(log.messages.indexOf(asked) + 1).filter(isAnswer);
  if (replies.some(hasCalls)) {
    log.update(asked.id, { question: { ...asked.question, outcome: 'failed' } });
    return false;
  }
  // Left open, it would be answered along with the person's next message.
  for (const each of [asked, ...replies]) log.drop(each.id);
  return true;
}
