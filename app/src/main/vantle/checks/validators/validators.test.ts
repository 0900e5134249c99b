import { describe, expect, it } from 'vitest';
import { inventions } from './inventions';
import { places } from './places';
import { currencyOnCounts, shortScripts, unmeasured, unmeasuredCounts, unprovenAbsence, unverifiedPercents } from './replies';

describe('a text for a business', () => {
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
    expect(inventions(text, 'Make a page')).toEqual([finding]);
    expect(inventions(text, request)).toEqual([]);
    expect(inventions(`${text} [PLACEHOLDER]`, 'Make a page')).toEqual([]);
  });

  it('marks its reviews as samples and names only places of the request', () => {
    const review = 'What our clients say: “The best bread in the whole wide town!” and so on.';
    expect(inventions(review, '')).toEqual(['reviews or testimonials ("“The best bread in the whole wide town!”") without a placeholder or sample label']);
    expect(inventions(`${review} (sample review)`, '')).toEqual([]);
    expect(inventions('Our shop in Dubai', 'مخبز بالدوحة')).toEqual(['the place "dubai", which the request does not name']);
    expect([...places('نحن بالدوحة وفي باريس')]).toEqual(['doha', 'paris']);
  });

  it('is looked through quickly, whatever it holds', () => {
    for (const piece of ['1 ', 'a.', 'open ', '0612345678', '+1 ']) inventions(piece.repeat(100_000), '');
  }, 10_000);
});

describe('a reply', () => {
  it('shows the counts that were measured, of the text that is delivered', () => {
    const row = { label: 'Post 1', pass: true, text: 'Fresh bread every single morning', chars: 32, words: 5 };
    expect(unmeasured([{ ...row, pass: false, problem: 'old' }, row], 'Post 1 | 32 | 5\nFresh  bread every single morning')).toEqual([]);
    expect(unmeasured([row], 'Post 1: 40 characters\nStale bread')).toEqual([
      'Post 1: the measured text is not the text in the final file; measure the final text',
      'Post 1: the table shows 40 but the measured counts are 32 characters, 5 words; copy the measured numbers',
    ]);
    expect(unmeasuredCounts('120 characters and 20 words', 0)).toHaveLength(1);
    expect(unmeasuredCounts('120 characters and 20 words', 2)).toEqual([]);
  });

  it.each([
    ['0:45', 1],
    ['0:58', 0],
    ['0:15', 0],
  ])('with a 60-second reel that ends at %s has %i findings', (last, count) => {
    expect(shortScripts('Write a 60-second reel', `0:00 Hook, ${last} End`)).toHaveLength(count);
  });

  it('states only percentages that were computed', () => {
    expect(unverifiedPercents('Costs are 12.5% higher.', 'rate 0.125')).toEqual([]);
    expect(unverifiedPercents('Costs are 12.5% higher: 25 / 200 = 12.5%', '')).toEqual([]);
    expect(unverifiedPercents('Costs are 13% higher. 40% of people.', '')[0]).toMatch(
      /^these percentages were not computed: 13% \("Costs are 13% higher\."\)\./,
    );
  });

  it('puts no currency on a count, and proves what it says is missing', () => {
    expect(currencyOnCounts('The plan has USD 5 users')).toHaveLength(1);
    expect(currencyOnCounts('USD 5 for 5 users')).toEqual([]);
    expect(unprovenAbsence('The price is not published.', 'Plans and prices')).toHaveLength(1);
    expect(unprovenAbsence('The price is not published.', 'Prices are not listed')).toEqual([]);
  });
});
