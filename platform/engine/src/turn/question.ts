/** The application's question about an answer: what the person reads of it is settled here, once. */
import { isNote, openQuestion, type Question, textOf } from '../model/messages';
import type { ChatLog } from '../store/chat-log';
import type { AssistantMessage, StoredMessage } from '../store/records';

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

const FIRST_WORDS = /^[^\p{L}\p{N}\n]*([\p{L}\p{N}]+)[\p{P}\p{S}]*\s*/gmu;

/** Takes the word that says so off a new answer, along with remarks before it. Answers whether a line began with it. */
function takeWord(log: ChatLog, { id, content }: AssistantMessage, word: string): boolean {
  for (const [index, part] of content.entries()) {
    const line = part.type === 'text' && [...part.text.matchAll(FIRST_WORDS)].find((found) => found[1] === word);
    const text = line ? line.input.slice(line.index + line[0].length) : '';
    if (!text) continue;
    log.setPart(id, index, { type: 'text', text });
    return true;
  }
  return false;
}

/** The question has become part of the history. */
export function ask(log: ChatLog, { id, question }: Question): void {
  const before = log.messages.slice(
    0,
    log.messages.findIndex((each) => each.id === id),
  );
  const job = before.slice(before.findLastIndex((each) => each.type === 'user' && !isNote(each.text)) + 1);
  const answer = lastWords(job.filter((each) => isAnswer(each) && each.standing !== 'withheld'));
  for (const each of answer) log.update(each.id, { standing: 'stands' });
  log.update(id, { question: { ...question, about: answer.map((each) => each.id) } });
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
  const replaces = isNew && takeWord(log, reply[0]!, question.anew);
  if (isNew) for (const each of reply) log.update(each.id, { standing: 'stands' });
  log.update(id, { question: { ...question, outcome: isNew ? 'answered' : 'stands' } });
  if (replaces) for (const each of question.about) log.update(each, { standing: 'withheld' });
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
