/*
 * Checks what the person gets to read in an older chat once the agent was asked about its answer.
 * Each case puts its messages after the same start, a request, a long answer and the question,
 * runs them through `withOldQuestions` and compares the visible texts and steps in order. The
 * cases cover an answer that stands, one that gives way to a newer one, and rounds that were cut
 * off or restarted.
 */
import type { Message, Part } from '@agent-vantle/contract';
import { expect, it } from 'vitest';
import { questionAbout } from '../../checks/question';
import { withOldQuestions } from './old-questions';

/**
 * Empty texts are dropped, so `agent()` without words is a reply with no parts at all.
 */
const agent = (...parts: Part[]): Message =>
  ({ id: 'a', role: 'assistant', createdAt: 1, completedAt: 2, parts: parts.filter((part) => part.kind === 'tool' || part.text) }) as unknown as Message;
const text = (words: string): Part => ({ kind: 'text', text: words, done: true });
const says = (words: string) => agent(text(words));
const works = (words = '') => agent(text(words), { kind: 'tool', id: 'c', tool: 'shell', status: 'completed', input: {} });
const person = (words: string): Message => ({ id: words, role: 'user', createdAt: 1, text: words, files: [], parts: [] });
const system = (kind: 'failed' | 'interrupted') => ({ id: kind, role: 'system', kind, createdAt: 1, text: '', parts: [] }) as Message;
/**
 * Has no `question` field and is recognised by its opening words alone, as in older chats.
 */
const asked = person(questionAbout(['page.html is not there']));
/**
 * A note of the application, not words of the person, so it does not end the round that the
 * question began.
 */
const resumed = person('<harness_note>The app restarted.</harness_note>');
const LONG = 'The page is in page.html. Put your address where the placeholder is.';
/**
 * Long enough to replace `LONG`: twice its 66 characters is more than 68. "All fixed." makes only
 * 20, so it is shown after the old answer instead.
 */
const NEW = 'The page is in page.html now, with a placeholder for your address.';
const STEP = '(step)';

/**
 * User messages yield nothing, so the question itself never appears in the expected lists.
 */
const read = (messages: Message[]) =>
  messages.flatMap((message): string[] => {
    if (message.role === 'system') return [message.kind];
    return message.role === 'assistant' ? message.parts.map((part) => (part.kind === 'tool' ? STEP : part.text)) : [];
  });

it.each<[string, Message[], string[]]>([
  ['stands when the agent says so', [says('STANDS')], [LONG]],
  ['stands however many words that takes', [says('I looked again, and the answer **STANDS**.')], [LONG]],
  ['stands when it comes once more', [says(LONG)], [LONG]],
  ['stands when that is a sentence', [says('My answer stands.')], [LONG]],
  ['stands after another look', [works('Let me see.'), says('STANDS')], ['Let me see.', STEP, LONG]],
  ['stands when the agent has no word for the question', [agent(), system('failed')], [LONG]],
  ['stands when the question is cut off', [agent(), system('interrupted')], [LONG]],
  ['gives way to a new one after new work', [works(), says(NEW)], [STEP, NEW]],
  ['stays before one that is only a remark', [works(), says('All fixed.')], [STEP, LONG, 'All fixed.']],
  ['stays before words without work', [says('I never made that page, sorry.')], [LONG, 'I never made that page, sorry.']],
  ['stays when the new work is stopped', [works('I write it.'), system('interrupted')], [STEP, LONG, 'interrupted']],
  ['gives way after a restart in the middle', [works(), system('interrupted'), resumed, works(), says(NEW)], [STEP, 'interrupted', STEP, NEW]],
  ['gives way to the last of several', [works(), says('Done, it is in page.html as you wanted it.'), asked, works(), says(NEW)], [STEP, STEP, NEW]],
  ['is nobody else’s: the next message has its own', [person('2 + 2?'), says('STANDS\n\n4')], [LONG, '4']],
])('an answer in an older chat %s', (_, after, shown) => expect(read(withOldQuestions([person('A page'), says(LONG), asked, ...after]))).toEqual(shown));
