/*
 * Feeds loosely written outlines through normalizeOutline and planDeck and checks the finished
 * plan: which layouts were chosen, where slides were split, which sentences ended up in fixes and
 * issues, and whether any content got lost. Smaller groups call the parts the planner leans on
 * directly, such as text fitting, layout choice, gridlines, number labels and colours. Most
 * expectations are exact slide counts or strings, so a changed measure or limit elsewhere shows up
 * here as another split. The tests share constants but no changing state, and can run in any
 * order.
 */
import { contrast } from '@agent-vantle/contract/contrast';
import { describe, expect, test } from 'vitest';
import { unplaced } from './account';
import { gridValues, valueLabels, valueWriter } from './chart-values';
import { chooseLayout, type DeckPicture } from './elements';
import { soundLook } from './look';
import { fitText, textEl, textWidth, wrap } from './measure';
import { INTENTS, type LayoutName, normalizeOutline } from './outline';
import { planDeck } from './plan';
import { tableSetting } from './tables';
import { chartColors, THEME_NAMES, THEMES } from './themes';

/**
 * The first slide of a deck is laid out as its title whatever it holds, so "Start" takes that
 * place and the slides under test are chosen on their own merits.
 */
const plan = (...slides: unknown[]) => planDeck(normalizeOutline({ title: 'Deck', slides: ['Start', ...slides] }));
const numbered = (count: number) => Array.from({ length: count }, (_, index) => `Item ${index + 1}`);
/**
 * Drops "Start" from the slides only. Sentences in fixes and issues keep the numbers of the whole
 * deck, so the first slide given here is "slide 2" in them.
 */
const after = (...slides: unknown[]) => {
  const planned = plan(...slides);
  return { ...planned, slides: planned.slides.slice(1) };
};
/**
 * Gives undefined for a slide without a title element, so a missing title shows up in the
 * comparison instead of being skipped.
 */
const titles = ({ slides }: ReturnType<typeof plan>) =>
  slides.map(({ els }) => {
    const title = els.find(({ role }) => role === 'title');
    return title?.t === 'text' ? title.text : undefined;
  });

describe('text', () => {
  // A box 2 wide and 1 high in which the size may run from 30 down to 16. Anything in given
  // replaces these values.
  const box = (text: string, given = {}) =>
    fitText(textEl({ x: 0, y: 0, w: 2, h: 1, role: 'body', face: 'Calibri', color: '000000', max: 30, min: 16, text, ...given }));

  // The numbers are exact to five and six decimals, so any change to the stored widths fails here
  // before it shifts line breaks and splits elsewhere.
  test('is measured without a font', () => {
    expect(textWidth('M', 'Calibri', 72)).toBeCloseTo(0.77469, 5);
    expect(textWidth('Hello world', 'Calibri', 24, true)).toBeCloseTo(1.655586, 6);
  });

  test('breaks at blanks, inside words only when it must, and between characters where no blanks are written', () => {
    // The empty line between two line breaks stays as a line of its own, and "one two" is not
    // broken because both words fit a width of 1.
    expect(wrap('one two\n\nthree', 1, 'Calibri', 20)).toEqual({ lines: ['one two', '', 'three'], broken: false });
    expect(wrap('x'.repeat(40), 1, 'Calibri', 20).broken).toBe(true);
    // Text without blanks has to wrap between characters, and that must not count as a broken
    // word. The planner could otherwise not tell it from the forty x's above.
    const { lines, broken } = wrap('売上が伸びた、三つの理由。', 1.2, 'Calibri', 20);
    expect(broken).toBe(false);
    expect(lines.length).toBeGreaterThan(1);
    // A comma or full stop may not open a line; it has to stay with the character before it.
    expect(lines.every((line) => !/^[、。]/.test(line))).toBe(true);
  });

  // Both ends of the range: a short word gets the full 30, while forty words stop at 16 and report
  // the overflow instead of shrinking further.
  test('is as large as fits, and says when nothing does', () => {
    expect(box('Short')).toMatchObject({ size: 30, overflow: false });
    expect(box('word '.repeat(40))).toMatchObject({ size: 16, overflow: true });
  });
});

// Each row is a position, a slide and the layout expected among three slides. The same bare title
// is a section in the middle and the closing at the end. Four points of the form "Speed: fast"
// become cards and four plain ones bullets. An intent that the content cannot serve, a chart
// without data, gives way to what the points suggest.
test.each([
  [0, { title: 'x', points: ['one'] }, 'title'],
  [1, { points: ['Speed: fast', 'Cost: low', 'Risk: small', 'Scale: wide'] }, 'cards'],
  [1, { points: ['fast', 'low', 'small', 'wide'] }, 'bullets'],
  [1, { intent: 'chart', points: ['a', 'b'] }, 'cards'],
  [1, { steps: [{ title: 'a' }, { title: 'b', date: 'May' }] }, 'timeline'],
  [1, { steps: ['a', 'b'] }, 'process'],
  [1, { title: 'x' }, 'section'],
  [2, { title: 'x' }, 'closing'],
])('slide %i of three with %j is laid out as %s', (index, given, layout) =>
  expect(chooseLayout(normalizeOutline({ slides: [given] }).slides[0], index, 3)).toBe(layout),
);

describe('splitting', () => {
  // Cells of a few characters keep each row to one line, so only the number of rows decides where
  // the table is split.
  const rows = (count: number) => ({ title: 'T', table: { columns: ['a', 'b'], rows: Array.from({ length: count }, (_, index) => [`r${index}`, '1']) } });
  // Counts the body rows on each slide. A slide without a table gives 0 and so cannot go
  // unnoticed.
  const rowsOf = ({ slides }: ReturnType<typeof plan>) => slides.map(({ els }) => els.flatMap((el) => (el.t === 'table' ? el.rows : [])).length);

  test('more points than a slide holds go on evenly', () => {
    // Fixes is taken out for its own check and put back for titles, which takes a whole plan.
    const { fixes, ...split } = after({ title: 'Plan', intent: 'bullets', points: Array(7).fill('x') });
    expect(titles({ ...split, fixes })).toEqual(['Plan (1/2)', 'Plan (2/2)']);
    expect(fixes).toEqual(['slide 2: split into 2 slides to keep the text readable']);
  });

  // Twelve rows still fit on one slide. Fifteen go on as 8 and 7, not as 12 and a leftover 3.
  test.each([
    [12, [12]],
    [15, [8, 7]],
    [30, [11, 11, 8]],
  ])('a table of %i rows takes slides of %j', (count, expected) => expect(rowsOf(after(rows(count)))).toEqual(expected));

  test('text that does not fit is halved, a long headline is no reason to', () => {
    // Each of the four cards gets 75 words, too many for a quarter of a slide, so the planner has
    // to halve the list of cards.
    const long = 'word '.repeat(75);
    expect(after({ title: 'T', intent: 'cards', points: Array(4).fill(long) }).slides.length).toBeGreaterThan(1);
    // Moving points to another slide would not shorten the headline, so the planner disregards
    // overflow in titles when it decides on a split. 32 words over three short points must stay
    // one slide, without an issue.
    const headline = after({ title: 'word '.repeat(32), intent: 'bullets', points: ['a', 'b', 'c'] });
    expect(headline.slides).toHaveLength(1);
    expect(headline.issues).toEqual([]);
  });
});

// No pictures are handed in, so both image slides have to change: the one with a point becomes
// bullets, the one without becomes a section. The agenda has nothing to list and turns into a
// section only after it was built and found empty. The sentences come in slide order, counted from
// "Start".
test('a slide that cannot be filled becomes another one, and says so', () => {
  const { slides, fixes } = after({ title: 'a', image: 'x' }, { title: 'b', image: 'x', points: ['1'] }, { title: 'c', intent: 'agenda' }, 'end');
  expect(slides.map(({ layout }) => layout)).toEqual(['section', 'bullets', 'section', 'closing']);
  expect(fixes).toEqual([
    'slide 2: no image was available, used a section layout',
    'slide 3: no image was available, used a bullets layout',
    'slide 4: had no content, shown as a section title',
  ]);
});

/**
 * The credit goes into the slide's notes as "Image: By Ana". The picture isn't marked as whole,
 * because the planner would then turn full_image into image and the list of layouts below would no
 * longer match.
 */
const picture: DeckPicture = { data: Buffer.alloc(1), mime: 'image/png', width: 3, height: 2, credit: 'By Ana', alt: '' };
/**
 * A value for each kind of content, short enough that a slide showing its share of it needs no
 * split. One test picks from it through SHOWS, another gives all of it to a single slide.
 */
const FULL = {
  subtitle: 'What it means',
  points: ['Retail: two new shops opened', 'Online: orders doubled after the relaunch', 'Prices: a small rise was accepted'],
  columns: [
    { heading: 'Open a shop', points: ['Nine months', 'One manager'] },
    { heading: 'Supply others', points: ['Three months'] },
  ],
  stats: [
    { value: '€1,250,000', label: 'Revenue', detail: 'More than last year' },
    { value: '42%', label: 'Margin' },
    { value: '31', label: 'People' },
  ],
  steps: [{ title: 'Order', detail: 'By ten', date: 'May' }, { title: 'Bake', detail: 'Overnight' }, { title: 'Deliver' }],
  quote: { text: 'People come for the bread.', by: 'Ines' },
  chart: { labels: ['a', 'b'], series: [{ values: [1, 2] }], source: 'Books' },
  table: [
    ['Product', 'Units'],
    ['Bread', '12'],
  ],
  image: 'bread',
};

/** What a slide of each kind shows. */
const SHOWS: Record<LayoutName, (keyof typeof FULL)[]> = {
  title: ['subtitle'],
  agenda: ['points'],
  section: ['subtitle'],
  bullets: ['points'],
  cards: ['points'],
  two_column: ['columns'],
  comparison: ['columns'],
  image: ['points', 'image'],
  full_image: ['subtitle', 'image'],
  kpi: ['stats'],
  timeline: ['steps'],
  process: ['steps'],
  quote: ['quote'],
  chart: ['chart', 'points'],
  table: ['table'],
  closing: ['points'],
};

// Runs each theme in both directions, since mirroring moves and realigns the elements after they
// were laid out.
test.each(THEME_NAMES.flatMap((theme) => [[theme, 'ltr'] as const, [theme, 'rtl'] as const]))('all sixteen layouts are sound in %s, %s', (theme, direction) => {
  // One slide for each intent, in the order of INTENTS, with only the fields that its layout
  // shows. More content would go on to further slides and upset the comparison by position.
  const slides = INTENTS.map((intent) => ({
    ...Object.fromEntries(SHOWS[intent].map((field) => [field, FULL[field]])),
    intent,
    title: 'A headline that says what the slide is about',
  }));
  // Keyed by the position in the outline, which is how the planner looks pictures up. It hands
  // them to a layout only where the slide has an image field, so giving one to all of them does no
  // harm.
  const images = new Map(slides.map((_, index) => [index, picture]));
  const planned = planDeck(normalizeOutline({ title: 'Deck', theme, direction, slides }), { images });
  // Equal lists mean that no slide was split, dropped or given another layout.
  expect(planned.slides.map(({ layout }) => layout)).toEqual(INTENTS);
  expect([planned.issues, planned.fixes]).toEqual([[], []]);
  for (const { els } of planned.slides) {
    // The last opaque rectangle across the full width covers those drawn before it, so it is the
    // ground that text stands on. The background itself is such a rectangle.
    const field = els.findLast((el) => el.t === 'rect' && el.w > 13 && !el.transparency);
    for (const el of els) {
      if (el.t !== 'text') continue;
      // Text on a smaller panel has to name its ground in "on", because the search above finds
      // full-width rectangles only.
      const behind = el.on ?? (field?.t === 'rect' ? field.fill : planned.t.bg);
      // A run without a colour of its own takes that of its element, so the colours checked are
      // those that will be seen.
      for (const color of [el.color, ...el.paras.flatMap(({ runs }) => runs.map((run) => run.color ?? el.color))]) {
        // Text of size 14 or more needs a contrast of 3, smaller text 4.5. A caption of size 12
        // with a contrast of 4 would fail.
        expect(contrast(color, behind)).toBeGreaterThanOrEqual(el.size >= 14 ? 3 : 4.5);
      }
    }
  }
});

describe('whatever an outline holds is on a slide', () => {
  // Compares the plan with the outline as it was given, before normalizeOutline has cleaned it.
  // Content that the cleaning throws away is therefore reported as well.
  const missing = (...slides: object[]) => {
    const given = { title: 'Deck', slides: ['Start', ...slides] };
    return unplaced(given, planDeck(normalizeOutline(given)));
  };
  // Ends in a blank, so that repeats remain separate words that can wrap.
  const words = 'Every word of this sentence matters to somebody who reads it. ';
  // numbers(3) is 1, 8, 15. The values of one list differ, so a lost one cannot hide behind its
  // neighbour.
  const numbers = (count: number) => Array.from({ length: count }, (_, index) => index * 7 + 1);

  // The intent decides only which content comes first. What its layout has no place for must go on
  // to further slides, and the notes have to survive too.
  test.each(INTENTS)('when a slide of the kind "%s" is given everything at once', (intent) =>
    expect(missing({ ...FULL, intent, title: 'All', notes: 'Say it' })).toEqual([]),
  );

  // Each case is too much for one slide in its own way: 13 columns with rows from "Shop 1" to
  // "Shop 204", eight series over 31 days, two rings of data in a pie, five columns of 14 points.
  // "END" and "End 15" stand last in the long texts, so text that is cut off at the tail is
  // noticed.
  test.each([
    ['a year in columns', { table: [['', ...numbers(12)], ...numbers(30).map((number) => [`Shop ${number}`, ...numbers(12)])] }],
    ['a month in days', { chart: { labels: numbers(31).map(String), series: numbers(8).map((number) => ({ name: `S${number}`, values: numbers(31) })) } }],
    ['two circles', { chart: { type: 'pie', unit: 'seats', labels: ['a', 'b'], series: ['Old', 'New'].map((name) => ({ name, values: [1, 2] })) } }],
    [
      'long figures',
      { stats: numbers(7).map((number) => ({ value: `USD 1,250,000,00${number}`, label: `Sum ${number}`, detail: 'NOT included' })), points: ['a', 'b', 'c'] },
    ],
    [
      'many columns',
      { columns: numbers(5).map((number) => ({ heading: `Plan ${number}`, points: numbers(14).map((point) => `${number}.${point} ${words}`) })) },
    ],
    ['long steps', { steps: numbers(3).map((number) => ({ date: `Day ${number}`, title: `Do ${number}`, detail: `${words.repeat(30)} End ${number}` })) }],
    [
      'a long cell',
      {
        table: [
          ['Clause', 'Text'],
          ['1', `${words.repeat(60)}END`],
          ['2', 'x'],
        ],
      },
    ],
    ['one long text', { text: `${words.repeat(90)}END` }],
    ['a long quote', { quote: { text: `${words.repeat(20)}END`, by: 'Ines' } }],
    ['many last words', { intent: 'closing', points: numbers(15).map((number) => `Contact ${number}: ${words}`) }],
  ])('%s', (_, slide) => expect(missing({ title: 'T', ...slide })).toEqual([]));

  test('or is named', () => {
    const rows = [
      ['a', '5'],
      ['b', '5'],
      ['c', '15'],
    ];
    // This slide is planned without the row that the outline below has in addition, so exactly
    // that row should be found missing.
    const [table] = planDeck(normalizeOutline({ slides: [{ title: 'T', table: [['Name', 'Sold'], ...rows] }] })).slides;
    const given = { slides: [{ title: 'T', table: [['Name', 'Sold'], ...rows, ['non-stop (x)', '5']] }] };
    // Two cells with "5" are on the slide, but the outline has three. The third is reported, so
    // each find is used up once and the 5 inside "15" does not count.
    expect(unplaced(given, { slides: [table] })).toEqual(['Not on any slide: "non-stop (x)" of slide 1, "5" of slide 1']);
    // normalizeOutline has no field called body, so its text reaches no slide and has to be named.
    expect(missing({ title: 'T', points: ['a'], body: 'Nobody knows this field' })).toEqual(['Not on any slide: "Nobody knows this field" of slide 2']);
    // The second value has no label to stand at and isn't drawn. The sentence makes up for that.
    expect(missing({ title: 'T', chart: { labels: ['a'], series: [{ values: [1, 42] }] } })).toEqual(['Not on any slide: "42" of slide 2']);
  });
});

test('slides that go on keep their numbers when one of them goes', () => {
  const { slides } = after({ title: 'Plan', intent: 'agenda', points: numbered(25) });
  // Each slide's content carries the id of its run but a title without "(1/3)". The planner counts
  // the parts that are left, so the third of three becomes 2/2.
  const rest = planDeck(normalizeOutline({ slides: ['Start', ...slides.filter((_, index) => index !== 1).map(({ content }) => content)] }));
  expect(titles(rest)).toEqual(['Start', 'Plan (1/2)', 'Plan (2/2)']);
});

test('a deck that is drawn again has the same slides', () => {
  // Every third point is short and the others are five times as long, so the parts come out
  // uneven, and planning them anew could easily divide them differently.
  const points = Array.from({ length: 14 }, (_, index) => `${index}: ${'some words for the end '.repeat(index % 3 ? 5 : 1)}`);
  const first = planDeck(normalizeOutline({ slides: [{ title: 'Last', intent: 'closing', points }] }));
  // The content of a planned slide is a valid outline slide, and planning it again must neither
  // split nor merge it.
  expect(titles(planDeck(normalizeOutline({ slides: first.slides.map(({ content }) => content) })))).toEqual(titles(first));
});

// A pie has no slice for -2, and an area has no edge where a value is missing. Only the type
// changes, and an area chart with all its values stays as it is.
test.each([
  ['pie', [5, -2], 'column'],
  ['area', [5, null], 'line'],
  ['area', [5, 2], 'area'],
])('a %s chart of %j is drawn as a %s chart', (type, values, expected) => {
  const { slides } = after({ title: 'T', chart: { type, labels: ['a', 'b'], series: [{ values }] } });
  // Comparing with a list of one also proves that there is exactly one chart on the slide.
  expect(slides[0].els.flatMap((el) => (el.t === 'chart' ? [el.chart.type] : []))).toEqual([expected]);
});

test('as many slices, as many colours, also for a brand with one', () => {
  // A brand gives a single accent, so the other eleven colours have to be derived without any two
  // coinciding.
  for (const t of [THEMES.ink, soundLook('x', { bg: 'FFFFFF', text: '111111', accent: 'FFE14D' }, {})]) expect(new Set(chartColors(t, 12)).size).toBe(12);
});

// There are always five lines at equal steps, and they enclose both ends: 437 gets steps of 125 up
// to 500, and -42 to 74 gets steps of 40 with a line on zero. The chart file takes the first and
// fifth as the limits of its axis. Values that are all zero still get a range, from 0 to 1.
test.each([
  [0, 500, [0, 125, 250, 375, 500]],
  [0, 10, [0, 2.5, 5, 7.5, 10]],
  [45, 70, [45, 52.5, 60, 67.5, 75]],
  [-42, 74, [-80, -40, 0, 40, 80]],
  [0, 437, [0, 125, 250, 375, 500]],
  [0, 0, [0, 0.25, 0.5, 0.75, 1]],
])('gridlines from %f to %f', (least, most, expected) => expect(gridValues(least, most)).toEqual(expected));

describe('the numbers in a chart', () => {
  // The labels are the first series' own numbers, written as text, so each series needs as many
  // values as the first.
  const chart = (type: string, ...series: number[][]) =>
    normalizeOutline({ slides: [{ chart: { type, labels: series[0].map(String), series: series.map((values) => ({ values })) } }] }).slides[0].chart!;
  const millions = [3_120_000, 2_810_000, 2_500_000, 2_190_000];

  // A size of 0 means that no numbers are shown. Four columns have room for seven figures each,
  // eight do not, though eight do for two figures. Lying bars write the number beside the bar, so
  // there two series of millions fit.
  test.each([
    ['column', [millions], true],
    ['column', [millions, millions], false],
    [
      'column',
      [
        [31, 28, 25, 21],
        [30, 27, 24, 20],
      ],
      true,
    ],
    ['bar', [millions, millions], true],
    ['line', [millions, millions], false],
    ['column', [Array(24).fill(12_000)], false],
  ])('%s %j: stand there only if they fit', (type, series, shown) =>
    expect(valueLabels(chart(type, ...series), 'en', { w: 7.2, h: 4.5 }).size > 0).toBe(shown),
  );

  test('leave out a thin slice of a column, and decimals that say nothing', () => {
    // The first column is 100 and 1, the second 50 and 40. A slice of 1 in 101 is too thin to hold
    // its number, while its neighbours keep theirs.
    const stacked = chart('stacked_column', [100, 50], [1, 40]);
    const { isShown } = valueLabels(stacked, 'en', { w: 7.2, h: 4.5 });
    expect([isShown(0, 0), isShown(1, 0), isShown(1, 1)]).toEqual([true, false, true]);
    // The chart's values settle the decimals together, so 12 beside a third is written 12.00.
    expect([1 / 3, 12].map(valueWriter(chart('column', [1 / 3, 12]), 'en'))).toEqual(['0.33', '12.00']);
    // Small values get as many decimals as it takes to tell them apart; two would turn both into
    // 0.00.
    expect([0.001, 0.0021].map(valueWriter(chart('column', [0.001, 0.0021]), 'en'))).toEqual(['0.001', '0.0021']);
    // German puts a comma before the decimals, and a number of four figures gets no point for its
    // thousands.
    expect([1250.5, 1000].map(valueWriter(chart('column', [1250.5, 1000]), 'de'))).toEqual(['1250,5', '1000']);
    // Beside thousands a third says nothing, so 3333.33 loses its decimals.
    expect([10_000 / 3, 9000].map(valueWriter(chart('column', [10_000 / 3, 9000]), 'en'))).toEqual(['3333', '9000']);
    // From five figures on the thousands are set apart: 12.000,0 here, but 1250,5 above.
    expect([0.4, 12_000].map(valueWriter(chart('column', [0.4, 12_000]), 'de'))).toEqual(['0,4', '12.000,0']);
  });
});

test('four key figures with their texts and a note share a slide', () => {
  const stats = ['€4.2M', '38%', '1,240', '97%'].map((value) => ({ value, label: 'Active customers', detail: 'Up 12% on last year, ahead of the plan' }));
  // Only the number of slides is compared. Empty fixes show that nothing had to be split or
  // replaced to get there.
  expect(after({ title: 'The year', stats, points: ['All beat the plan'] })).toMatchObject({ slides: { length: 1 }, fixes: [], issues: [] });
});

test('a chart has no more bars than it has room for names', () => {
  const { slides } = after({ title: 'T', chart: { type: 'bar', labels: numbered(22), series: [{ values: numbered(22).map((_, index) => index) }] } });
  // Reads the content, which holds just the part of the data that its slide shows: 22 names are
  // shared evenly.
  expect(slides.map(({ content }) => content.chart?.labels.length)).toEqual([11, 11]);
});

test.each([2, 3].flatMap((count) => ['two_column', 'comparison'].map((intent) => [count, intent] as const)))(
  '%i columns with names of several lines stay beside each other: %s',
  (count, intent) => {
    // Headings this long wrap in a narrow column and push the points down, which must not lead to
    // a split.
    const columns = numbered(count).map((name) => ({ heading: `${name} of the joiner Huber in Passau, with delivery`, points: ['€12,400', '4 weeks'] }));
    const { slides, issues } = after({ title: 'T', intent, columns });
    expect([slides.map(({ layout }) => layout), issues]).toEqual([[intent], []]);
  },
);

test('a remark stays with the last part of what it belongs to', () => {
  const detail = 'The team works in Berlin, Lyon and Osaka '.repeat(2);
  // Label and detail are both long, so four figures cannot share a slide. The values differ in
  // their last digit.
  const stats = numbered(4).map((label, index) => ({ value: `12,000,000,00${index}`, label: `${label}: ${detail}`, detail }));
  const { slides } = after({ title: 'T', stats, points: ['Dates can move'] });
  // The point belongs to all four figures. It may appear once only, on the slide that ends them.
  expect(slides.map(({ layout, content }) => [layout, content.points.length])).toEqual([
    ['kpi', 0],
    ['kpi', 1],
  ]);
});

test('no word of a table breaks where a wider typeface stands in', () => {
  const columns = ['Wohnung', 'Fläche', 'Verbrauch', 'Kosten', 'Vorauszahlung', 'Saldo'];
  const { slides } = after({ title: 'T', table: { columns, rows: numbered(7).map((name) => [name, '1', '2', '3', '4', '5']) } });
  const table = slides[0].els.find((el) => el.t === 'table')!;
  const { size } = tableSetting(table);
  // Dividing by 1.15 allows for letters 15% wider than those measured: a column 2 wide leaves 2 /
  // 1.15 - 0.2, about 1.54, for its heading. A long word such as "Vorauszahlung" has no blank to
  // break at, so it must fit whole at the size the table is set in.
  for (const [index, column] of columns.entries()) expect(wrap(column, table.widths[index] / 1.15 - 0.2, table.face, size, true).broken).toBe(false);
});

test('key figures stay on one slide in every theme', () => {
  // Only the first value has more than six characters and gets a detail, so one figure is taller
  // than the other three.
  const stats = ['€ 5,77 mln', '+8%', '12.400', '31'].map((value) => ({ value, label: 'Omzet', detail: value.length > 6 ? 'inclusief webshop' : '' }));
  const counts = THEME_NAMES.map((theme) => planDeck(normalizeOutline({ theme, slides: [{ title: 'Cijfers', stats }] })).slides.length);
  // The set holds each count once, so it equals {1} only if no theme needs a second slide.
  expect(new Set(counts)).toEqual(new Set([1]));
});

// The language is worked out from the slide's own words. The Arabic and English sources get their
// word for "source" in front; the German and Japanese ones are expected exactly as given, whether
// or not they bring such a word along.
test.each([
  ['المبيعات', 'سجلات الشركة', 'المصدر: سجلات الشركة'],
  ['Sales', 'Books', 'Source: Books'],
  ['Umsatz', 'Quelle: Bundesamt', 'Quelle: Bundesamt'],
  ['Der Umsatz ist in diesem Jahr gestiegen', 'Buchhaltung', 'Buchhaltung'],
  ['売上', '総務省', '総務省'],
])('the source under the chart "%s" is in its language', (title, source, expected) => {
  const { slides } = planDeck(normalizeOutline({ slides: [{ title, chart: { labels: ['a'], series: [{ values: [1] }], source } }] }));
  expect(slides[0].els.flatMap((el) => (el.role === 'meta' && el.t === 'text' ? [el.text] : []))).toEqual([expected]);
});
