/*
 * Checks the functions that clean a model's title, cut one from the request and tell a reply or a
 * placeholder from a real name. All of them are called directly with plain values, so the tests
 * share no state and can run in any order.
 */
import { describe, expect, it } from 'vitest';
import { cleanTitle, fallbackTitle, isUntitled, looksLikeReply, promptText } from './titles';

describe('chat titles', () => {
  it.each([
    ['Title: Plan a trip to Doha!', 'Plan a trip to Doha'],
    ['“Quarterly sales report” 📊', 'Quarterly sales report'],
    ['> Title: Launch plan', 'Title: Launch plan'],
    ['\n\nLaunch plan\nBecause it is short.', 'Launch plan'],
    ['one two three four five six seven eight nine', 'one two three four five six seven'],
    ['**Bold — move…**', 'Bold - move'],
    ['العنوان: خطة السفر؟', 'خطة السفر'],
    ['x'.repeat(100), 'x'.repeat(80)],
    [`Fix this log ${'-'.repeat(300_000)}x`, 'Fix this log'],
    ['???', null],
    ['🎉', null],
    [undefined, null],
  ])('clean %j to %j', (answer, title) => {
    // '> Title: Launch plan' keeps its label because labels are removed before leading marks. The
    // row with 300,000 dashes relies on the cut to 4000 characters, after which the remaining
    // dashes fall away as trailing marks.
    expect(cleanTitle(answer)).toBe(title);
  });

  it('are cut from the request alone', () => {
    const prompt = 'Compare   these\nthree reports for the board please\n\nAttached private workspace files (a.pdf)';
    expect(promptText(prompt)).toBe('Compare   these\nthree reports for the board please');
    // Line breaks count as spaces here, and the cut comes after six words, not the seven of
    // cleanTitle.
    expect(fallbackTitle(prompt)).toBe('Compare these three reports for the');
    expect(fallbackTitle('\n\nAttached private workspace files (a.pdf)')).toBeNull();
  });

  it('are not answers to the message', () => {
    expect(['Sure, here is a title', "I can't help with that", 'I’m on it', 'No-code landing page', 'We cannot do that'].every(looksLikeReply)).toBe(true);
    // These begin with the letters of an opening word, as "Notebook" does with "no", but the word
    // goes on.
    expect(['Ideas for lunch', 'Notebook review', 'Herein lies the plan', 'Noël en famille'].some(looksLikeReply)).toBe(false);
  });

  it('are missing while the engine names the chat', () => {
    expect(['New session - 2026-01-05T09:30:00.000Z', ' ', null].every(isUntitled)).toBe(true);
    expect(isUntitled('New session')).toBe(false);
  });
});
