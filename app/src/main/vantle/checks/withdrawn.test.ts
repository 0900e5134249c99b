/*
 * Checks how a chat reads after answers were sent back: each case is a list of messages, and
 * `withoutReplaced` must leave exactly the given texts in their order.
 */
import type { Message } from '@agent-vantle/contract';
import { expect, it } from 'vitest';
import { sendBack, withoutReplaced } from './withdrawn';

const says = (text: string): Message => ({ id: text, role: 'assistant', createdAt: 1, parts: [{ kind: 'text', text, done: true }] }) as unknown as Message;
const person = (text: string): Message => ({ id: text, role: 'user', createdAt: 1, text, files: [], parts: [] });
/**
 * Made by `sendBack` itself, since a note is recognised by its opening words.
 */
const note = person(sendBack([], 'Check the page.').note!);
/**
 * 69 characters long. An answer makes up for it from half that length on: "All checks pass." has
 * 16, and 16 * 2 is less than 69, so the old text is kept.
 */
const LONG = 'The page is in index.html. Put your address where the placeholder is.';

it.each([
  ['gives way to the next', [says(LONG), note, says(`${LONG} I checked it.`)], [`${LONG} I checked it.`]],
  ['that is only repeated stands once', [says(LONG), note, says(LONG)], [LONG]],
  ['opens the next when that is no answer', [says(LONG), note, says('Looking.'), says('All checks pass.')], ['Looking.', LONG, 'All checks pass.']],
  ['stays when no other came', [says(LONG), note], [LONG]],
  ['is not made up for by the answer to another message', [says(LONG), note, person('Thanks'), says(`${LONG} Yes.`)], [LONG, `${LONG} Yes.`]],
  ['gives way to the last of several', [says(LONG), note, says('Fixed.'), note, says(LONG)], [LONG]],
])('an answer that was sent back %s', (_, messages, left) => {
  const shown = withoutReplaced([person('A page'), ...messages]).flatMap(({ parts }) => parts.flatMap((part) => (part.kind === 'text' ? part.text : [])));
  expect(shown).toEqual(left);
});
