/*
 * Pins down which typed texts typedDecision takes as an answer to a card and which it leaves as a
 * message. The first suite calls it without the picture flag; the second passes true, which makes
 * a search a possible outcome too.
 */
import { describe, expect, it } from 'vitest';
import { typedDecision } from './typed-answers';

describe('a typed answer to an approval', () => {
  it.each(['yes', ' Yes, please! ', 'ok', 'go ahead', 'OK, thanks.', 'نعم', "d'accord", 'vas-y'])('%j allows', (text) => {
    expect(typedDecision(text)).toEqual({ kind: 'yes' });
  });

  // The last text is 199 characters once trimmed, so the limit of 160 turns it into a message
  // although every word in it is a yes.
  it.each(['ok what does this command do?', 'go back', 'yes, but not the src folder', 'yesterday', 'please explain', 'thanks', '', 'okay '.repeat(40)])(
    '%j is a message',
    (text) => {
      expect(typedDecision(text)).toBeNull();
    },
  );

  it.each([
    ['no', undefined],
    ['No, thanks', undefined],
    ['non merci', undefined],
    ['no, use npm instead', 'no, use npm instead'],
    ["don't touch that file", "don't touch that file"],
  ])('%j refuses and keeps what else was said', (text, message) => {
    expect(typedDecision(text)).toEqual(message ? { kind: 'no', message } : { kind: 'no' });
  });
});

describe('a typed answer to an image choice', () => {
  // In "no, search" the leading "no" is set aside before the rest is read, so the search wins over
  // the refusal.
  it.each([
    ['search for a real photo', 'search'],
    ['no, search', 'search'],
    ['generate a real photo', 'yes'],
    ['yes', 'yes'],
    ['no thanks', 'no'],
    ["don't generate it", 'no'],
    ['what does the ai see?', undefined],
    ['find the old invoice first', undefined],
  ])('%j', (text, kind) => {
    expect(typedDecision(text, true)?.kind).toBe(kind);
  });
});
