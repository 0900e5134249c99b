/*
 * Checks that a text for a business is faulted for what its request does not give, and for nothing
 * else. Each kind of fact goes through the same three steps: found without a backing request,
 * accepted with one, accepted with a label. Reviews and places follow with cases of their own, and
 * the last test guards the running time of the patterns.
 */
import { describe, expect, it } from 'vitest';
import { inventions } from './inventions';
import { places } from './places';

describe('a text for a business', () => {
  // Each row holds a text, its one finding and a request that gives the fact in other words or
  // digits, such as a phone number in Arabic digits.
  it.each([
    ['Founded in 2012', 'a founding year "Founded in 2012"', 'We opened in 2012'],
    ['Over 500 happy customers', 'a customer or project count "500 happy customers"', '500 customers'],
    ['Visit us at 12 Baker Hill Street', 'a street address "12 Baker Hill Street"', 'we are at 12 baker hill street'],
    ['Call 06 12 34 56 78', 'a phone number "06 12 34 56 78"', 'tel ٠٦١٢٣٤٥٦٧٨'],
    ['Write to hi@bakery.com', 'an e-mail address "hi@bakery.com"', 'hi@bakery.com'],
    ["I've coached hundreds of runners", 'a credential in your voice "I\'ve coached hundreds"', "i've coached hundreds"],
    ['Open from Monday to Friday', 'opening days or hours "Open from Monday"', 'from monday on'],
    ['Free delivery', 'a booking or offer condition "Free delivery"', 'delivery is free'],
    ['A 20-minute workout', 'a duration the brief does not give "20-minute workout"', '20 minutes'],
    ['Only $19 off', 'a price or discount "$19 off"', 'it costs 19'],
    ['Gluten-free bread', 'a product claim "Gluten-free"', 'all glutenfree'],
  ])('%j is an invention until the request gives it', (text, finding, request) => {
    // The exact list also shows that no second kind of fact claims the same words.
    expect(inventions(text, 'Make a page')).toEqual([finding]);
    expect(inventions(text, request)).toEqual([]);
    expect(inventions(`${text} [PLACEHOLDER]`, 'Make a page')).toEqual([]);
  });

  it('marks its reviews as samples and names only places of the request', () => {
    const review = 'What our clients say: “The best bread in the whole wide town!” and so on.';
    expect(inventions(review, '')).toEqual(['reviews or testimonials ("“The best bread in the whole wide town!”") without a placeholder or sample label']);
    expect(inventions(`${review} (sample review)`, '')).toEqual([]);
    // The request names Doha in Arabic with a prefix, so a place is known there, but not this one.
    expect(inventions('Our shop in Dubai', 'مخبز بالدوحة')).toEqual(['the place "dubai", which the request does not name']);
    expect([...places('نحن بالدوحة وفي باريس')]).toEqual(['doha', 'paris']);
  });

  it('is looked through quickly, whatever it holds', () => {
    // Long runs of near matches are where a pattern that backtracks badly would take far too long;
    // the limit of ten seconds turns that into a failure.
    for (const piece of ['1 ', 'a.', 'open ', '0612345678', '+1 ']) inventions(piece.repeat(100_000), '');
  }, 10_000);
});
