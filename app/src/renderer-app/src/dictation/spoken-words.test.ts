/*
 * Runs `withSpoken` over rows of text, earlier words, newer words and result: words are appended,
 * replaced at their last place, or, after an edit, only the additional ones are added.
 */
import { expect, it } from 'vitest';
import { withSpoken } from './spoken-words';

it.each([
  ['Tell me, ', '', 'what is', 'Tell me, what is'],
  ['', '', '', ''],
  ['Tell me, what is', 'what is', 'what is the time', 'Tell me, what is the time'],
  ['Sam, tell me, what is now', 'what is', 'what is it', 'Sam, tell me, what is it now'],
  ['Tell me: What IS', 'what is', 'what is the time', 'Tell me: What IS the time'],
  ['Tell me, what is', 'what is', '', 'Tell me,'],
  ['Mended', 'what is', '', 'Mended'],
])('in %j %j becomes %j', (text, before, now, result) => expect(withSpoken(text, before, now)).toBe(result));
