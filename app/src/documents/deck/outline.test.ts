/*
 * Feeds loose outlines through normalizeOutline and compares what comes out: points, text, chart
 * values, tables, pictures and whole slides. The later tests take such cleaned outlines as input
 * for applyEdits and pickTheme, so a break in the cleaning can show up there too. One deck of five
 * slides, named by single letters, is shared by the edit tests, where the joined titles tell the
 * order at a glance. Refusals are matched by their wording, because the agent reads those
 * sentences.
 */
import { expect, test } from 'vitest';
import { applyEdits } from './edits';
import { chartNumber, normalizeOutline, num, str } from './outline';
import { darker, lighter, pickTheme } from './themes';

/**
 * Wraps one slide in an outline without a deck title, so a slide with nothing to show would come
 * back as "Untitled".
 */
const slide = (given: unknown) => normalizeOutline({ slides: [given] }).slides[0];
const point = (given: unknown) => slide({ points: [given] }).points[0];

// A lead-in needs two to 48 characters before the colon, so "A: b" stays whole, while the single
// character 宿 passes by its script. A plain colon needs a blank behind it; a full-width one
// doesn't.
test.each([
  ['Growth: 24% in Q3', { title: 'Growth', text: '24% in Q3' }],
  ['宿：駅の近く', { title: '宿', text: '駅の近く' }],
  ['常連客：二年間で増えた', { title: '常連客', text: '二年間で増えた' }],
  ['A: b', { title: '', text: 'A: b' }],
  ['Note:no space', { title: '', text: 'Note:no space' }],
  ['https: example', { title: '', text: 'https: example' }],
  [
    { heading: 'Care', detail: 'Every day', icon: 'Health' },
    { title: 'Care', text: 'Every day', icon: 'health' },
  ],
])('the point %j', (given, expected) => expect(point(given)).toEqual(expected));

// Cutting "ab 😀" at 4 leaves the first half of the emoji, which is dropped together with the blank
// before it. num reads empty text as 0 and gives null just for what it can't read.
test('text loses marks, long dashes and what no file can hold, never half a character', () => {
  expect(str('**Bold** claim — now\u0000\uffff')).toBe('Bold claim - now');
  expect(str('ab 😀', 4)).toBe('ab');
  expect([num('1,234.5 €'), num(''), num('n/a')]).toEqual([1234.5, 0, null]);
});

test.each([
  ['2**10 is 1024', '2**10 is 1024'],
  ['__init__ and __main__', '__init__ and __main__'],
  ['120*60*75, **kwargs and **more', '120*60*75, **kwargs and **more'],
  ['a **big** and __very big__ word', 'a big and very big word'],
  ['**重要**です', '重要です'],
])('%s is read as %s', (given, expected) => expect(str(given)).toBe(expected));

// Text without a digit is a gap and gives null; the rest must come out as the number a person
// would read, whichever sign marks its decimals.
test.each([
  ['12,5', 12.5],
  ['1.234,5', 1234.5],
  ['1,234,567', 1234567],
  ['−3.25 €', -3.25],
  ['40 %', 40],
  ['12 500', 12500],
  ['0.125', 0.125],
  ['n/a', null],
  ['', null],
])('the chart value "%s" is %s', (given, expected) => expect(chartNumber(given)).toBe(expected));

test.each(['1,250', '1.250', '12-15', '5k', '<3', '(120)', '2026-01'])('the chart value "%s" is refused, as it is not surely one number', (given) =>
  expect(() => chartNumber(given)).toThrow('not surely one number'),
);

// Three labels set the length: the fourth value, 40, is cut and the lone 1 is filled up with
// nulls.
test('charts and tables come out whole, whatever shape they came in', () => {
  const chart = (given: object) => slide({ chart: { labels: ['Q1', 'Q2', 'Q3'], series: [{ values: [10, 'n/a', 30, 40] }, { data: [1] }], ...given } }).chart;
  expect(chart({ type: 'stacked-column' })).toMatchObject({
    type: 'stacked_column',
    series: [
      { name: 'Value', values: [10, null, 30] },
      { name: 'Series 2', values: [1, null, null] },
    ],
  });
  expect(chart({ type: 'Donut' })).toMatchObject({ type: 'doughnut', series: [{ name: 'Value' }, { name: 'Series 2' }] });
  expect(chart({ labels: [] })).toBeUndefined();
  expect(slide({ table: [['Name', 'Score'], ['A', 1], ['B']] }).table).toEqual({
    columns: ['Name', 'Score'],
    rows: [
      ['A', '1'],
      ['B', ''],
    ],
  });
});

// The prompt beside a path goes through str and becomes the query, but the path keeps its double
// blank and underscores.
test('an address or path keeps every character that names it', () => {
  const url = 'https://pictures.example/a__b**c–d.png';
  expect(slide({ image: url }).image).toEqual({ url });
  expect(slide({ image: { path: 'my  photos/a__b.png', prompt: 'bread' } }).image).toEqual({ path: 'my  photos/a__b.png', query: 'bread' });
});

const RICH = {
  title: 'Deck',
  theme: 'Ocean',
  rtl: false,
  slides: [
    {},
    'Revenue: up 20%',
    { layout: 'image-left', text: 'One\n\nTwo: things', image: 'a sunny bakery' },
    { kpis: [{ value: 24, label: 'Growth' }], kicker: 'Small', notes: 'Say it' },
    { columns: [{ heading: 'A', items: ['x'] }, { heading: 'B' }, { heading: 'C' }] },
    { milestones: ['Start', { label: 'End', when: 'May' }], quote: 'Well said', icon: 'gear' },
  ],
};

test('a cleaned outline passes through unchanged, so a stored deck stays what it was', () => {
  const outline = normalizeOutline(RICH);
  // An empty first slide takes the deck's title. The bare string stays one title, without being
  // split at its colon, and a slide with nothing but columns is called "Untitled".
  expect(outline.slides.map(({ title }) => title)).toEqual(['Deck', 'Revenue: up 20%', '', '', 'Untitled', '']);
  expect(outline.slides[2]).toMatchObject({ intent: 'image', points: [{ text: 'One' }, { title: 'Two', text: 'things' }], image: { query: 'a sunny bakery' } });
  expect(normalizeOutline(JSON.parse(JSON.stringify(outline)))).toEqual(outline);
});

test('outlines without slides, or with too many, are refused in plain words', () => {
  expect(() => normalizeOutline('x')).toThrow('Give the presentation as an outline: {title, slides: [...]}.');
  expect(() => normalizeOutline({ slides: [] })).toThrow('Add at least one slide to the outline.');
  expect(() => normalizeOutline({ slides: Array(61).fill('x') })).toThrow('Keep a presentation to 60 slides or fewer.');
});

/**
 * The cases below share this deck, so their expected strings hold only while applyEdits leaves its
 * input as it was.
 */
const deck = normalizeOutline({ title: 'T', slides: ['A', 'B', 'C', 'D', 'E'] });
const titles = (edits: unknown) =>
  applyEdits(deck, edits)
    .slides.map(({ title }) => title)
    .join('');

// Edits work on the result of the one before: deleting slide 2 twice takes B and then C. Slide 0
// stands for the place before the first.
test.each([
  [
    [
      { slide: 2, action: 'delete' },
      { slide: 2, action: 'delete' },
    ],
    'ADE',
  ],
  [[{ slide: 0, action: 'insert_after', content: { title: 'X' } }], 'XABCDE'],
  [[{ action: 'add', content: { title: 'X' } }], 'ABCDEX'],
  [[{ slide: 1, action: 'move', to: 3 }], 'BCADE'],
  [[{ slide: 5, action: 'replace', content: { title: 'Z' } }], 'ABCDZ'],
])('%j', (edits, expected) => expect(titles(edits)).toBe(expected));

test('edits that point nowhere say how many slides there are', () => {
  expect(() => titles([{ slide: 9, content: {} }])).toThrow('There is no slide 9. The deck has 5 slides.');
  expect(() => titles([{ slide: 1, action: 'move', to: 8 }])).toThrow('Cannot move to slide 8.');
});

// The table goes because a chart slide doesn't show one; the notes stay.
test('an update changes what it names, under any of its names, and keeps what the new kind of slide shows', () => {
  const chart = { type: 'column', labels: ['a'], series: [{ values: [1] }] };
  const [before] = [normalizeOutline({ slides: [{ title: 'Numbers', points: ['old'], chart, table: [['a'], ['b']], notes: 'N' }] })];
  const [after] = applyEdits(before, [{ slide: 1, content: { intent: 'chart', bullets: ['new'] } }]).slides;
  expect(after).toMatchObject({ title: 'Numbers', intent: 'chart', points: [{ text: 'new' }], chart: { labels: ['a'] }, notes: 'N' });
  expect(after.table).toBeUndefined();
});

test.each([
  ['Q3 revenue review', 'ocean'],
  ['AI in healthcare', 'charcoal'],
  ['Greenhouse emissions', 'forest'],
  ['Evergreen database design', 'ink'],
  ['The data platform', 'midnight'],
  ['خطة زراعية', 'forest'],
])('%s is set in %s', (title, theme) => expect(pickTheme(normalizeOutline({ title, slides: ['x'] }))).toBe(theme));

// A theme that is already on the wanted side comes back as itself, as midnight and ocean do.
test('every theme has a dark and a light counterpart', () => {
  expect([darker('ivory'), darker('midnight'), lighter('royal'), lighter('ocean')]).toEqual(['royal', 'midnight', 'ivory', 'ocean']);
});
