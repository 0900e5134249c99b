#!/usr/bin/env node
// Draws one chart as SVG:  node chart.mjs CHART.json OUT.svg
// CHART.json: {
//   "type": "bar" (long names, ranking) | "column" (few periods) | "line" (many periods) | "scatter",
//   "title": the finding in one sentence, "subtitle": what is measured, unit and period, "source": ...,
//   "labels": ["Jan", ...], "series": [{ "name": "2026", "values": [1, null, 3] }],    scatter: "points": [{ "x": 1, "y": 2, "name": "Ulm" }]
//   "highlight": ["Jan"] or ["2026"]: these in colour, the rest grey, "unit": "€" or "%", "locale": "en", "accent": "#1f6f5c"
// }
import { randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

const WIDTH = 800;
const EDGE = 24;
const INK = '#22262b';
const SOFT = '#5d656e';
const GREY = '#b4bac1';
/**
 * For the second to the fifth series; the first takes the accent.
 */
const OTHERS = ['#8a5a00', '#3f5fa8', '#8d3f6d', '#5b6b2f'];

/**
 * A mistake in the chart's description or the arguments. At the end of the script its message is
 * printed without a stack.
 */
class ChartError extends Error {}

/**
 * All signs are replaced in one pass, so the `&` of a new `&lt;` is not escaped again.
 */
const escapeXml = (text) => String(text).replace(/[<>&"]/g, (sign) => ({ '<': '&lt;', '>': '&gt;', '&': '&amp;', '"': '&quot;' })[sign]);

/** Wide enough in any common typeface. */
const widthOf = (text, size) =>
  [...String(text)].reduce(
    (sum, sign) => sum + (/[\u1100-\u9fff\uac00-\uffef]/.test(sign) ? 1 : /[ijl.,:;'|!ftr ()]/.test(sign) ? 0.34 : /[mwMW@A-Z%]/.test(sign) ? 0.76 : 0.57),
    0,
  ) * size;

/**
 * Fills each line until the next word would pass the width. A word wider than that stays whole on
 * a line of its own, and empty text still gives one empty line.
 */
function wrap(text, size, width) {
  const lines = [''];
  for (const word of String(text).split(/\s+/)) {
    const longer = lines.at(-1) ? `${lines.at(-1)} ${word}` : word;
    if (lines.at(-1) && widthOf(longer, size) > width) lines.push(word);
    else lines[lines.length - 1] = longer;
  }
  return lines;
}

/**
 * `y` is the baseline of the writing. The words are escaped here, so callers pass them as they
 * are; escaping before would show the entities.
 */
const text = (x, y, words, { size = 13, fill = INK, weight = 400, anchor = 'start' } = {}) =>
  `<text x="${x.toFixed(1)}" y="${y.toFixed(1)}" font-size="${size}" fill="${fill}" font-weight="${weight}" text-anchor="${anchor}">${escapeXml(words)}</text>`;
const rule = (x1, y1, x2, y2, colour = '#e3e6e9') => `<path d="M${x1.toFixed(1)} ${y1.toFixed(1)}L${x2.toFixed(1)} ${y2.toFixed(1)}" stroke="${colour}"/>`;

/** Round steps that cover the values; bars always start at zero, because their length is what one compares. */
function scale(values, { fromZero, steps = 5 }) {
  let [low, high] = [Math.min(...values), Math.max(...values)];
  // Other charts include zero only when it lies near enough: 30 to 100 starts at 0, while 60 to
  // 100 does not, as 60 is more than half of 100.
  if (fromZero || (low >= 0 && low < high / 2)) [low, high] = [Math.min(0, low), Math.max(0, high)];
  // Equal values would give a range of zero, and with it no step and a division by zero.
  if (low === high) high = low + 1;
  const rough = (high - low) / steps;
  const power = 10 ** Math.floor(Math.log10(rough));
  // The smallest round step that is not below the rough one. For 0 to 87, `rough` is 17.4 and
  // `power` 10, so the step is 20 and the ticks run from 0 to 100. As `rough / power` is below 10,
  // one always fits.
  const step = [1, 2, 2.5, 5, 10].find((each) => each * power >= rough) * power;
  const first = Math.floor(low / step + 1e-9);
  // The 1e-9 keeps a rounding error from adding a tick, and `toPrecision` cuts tails such as
  // 0.30000000000000004.
  const ticks = Array.from({ length: Math.ceil(high / step - 1e-9) - first + 1 }, (_, index) => Number(((first + index) * step).toPrecision(12)));
  // `place` gives 0 at the first tick and 1 at the last, not at the lowest and highest value.
  return { ticks, place: (value) => (value - ticks[0]) / (ticks.at(-1) - ticks[0]) };
}

function numberFormat({ unit = '', locale = 'en' }, values) {
  const most = Math.max(...values.map(Math.abs));
  // The largest value decides for all: whole numbers or 1000 and more get no decimals, from 10 on
  // one, below that two. So 12.34 reads 12.3 in English.
  const decimals = values.every(Number.isInteger) || most >= 1000 ? 0 : most >= 10 ? 1 : 2;
  const short = most >= 10_000_000 ? { notation: 'compact', maximumSignificantDigits: 3 } : { maximumFractionDigits: decimals, useGrouping: 'always' };
  const format = new Intl.NumberFormat(locale, short);
  // Beside large values small ones need digits of their own, or 0.004 would read "0".
  const exact = new Intl.NumberFormat(locale, { maximumSignificantDigits: 3, useGrouping: 'always' });
  // True where rounding shifts a value by more than a hundredth of itself. With one decimal 0.004
  // becomes 0 and is lost, but 12.34 is only 0.04 off and stays.
  const isLost = (value) => !short.notation && Math.abs(Number(value.toFixed(decimals)) - value) > Math.abs(value) / 100;
  return (value) => {
    // Formatted without its sign, so that the minus can stand before the currency: −$5, not $−5.
    const number = (isLost(value) ? exact : format).format(Math.abs(value));
    const amount = unit ? (/^[$£¥₹]$/.test(unit) ? unit + number : `${number}\u00a0${unit}`) : number;
    return value < 0 ? `−${amount}` : amount;
  };
}

function colourOf({ highlight, accent = '#1f6f5c', series = [] }) {
  // A highlight may be one name or a list and matches a label or a series; everything else turns
  // grey. Without one, several series take the accent and then `OTHERS`, starting over at the
  // sixth.
  return (label, name, index) => {
    if (highlight?.length) return [highlight].flat().some((each) => each === label || each === name) ? accent : GREY;
    return series.length > 1 ? [accent, ...OTHERS][index % 5] : accent;
  };
}

/** The names of the series in a row above the bars, in their colours. */
function legend(series, colour, top) {
  // One series needs no key; with height 0 the chart moves up into its place.
  if (series.length < 2) return { svg: '', height: 0 };
  let x = EDGE;
  const svg = series.map(({ name }, index) => {
    const at = x;
    x += widthOf(name, 13) + 40;
    return `<rect x="${at}" y="${top}" width="12" height="12" fill="${colour(null, name, index)}"/>${text(at + 18, top + 11, name)}`;
  });
  return { svg: svg.join(''), height: 28 };
}

function bars(chart, top, format, colour) {
  const { labels, series } = chart;
  const key = legend(series, colour, top);
  // Bars get thinner as series are added, within limits: 24 for one series, 22 for two, about 14.7
  // for three and 10 from five on. The 12 added to `slot` separates the groups.
  const size = Math.max(10, Math.min(24, 44 / series.length));
  const slot = size * series.length + 12;
  // Labels get at most 40 % of the width, 320, and longer ones are wrapped to it.
  const room = Math.min(WIDTH * 0.4, Math.max(...labels.map((label) => widthOf(label, 13))) + 12);
  const values = series.flatMap((each) => each.values).filter((value) => value !== null);
  const { place } = scale(values, { fromZero: true });
  const ends = Math.max(...values.map((value) => widthOf(format(value), 13))) + 10;
  // The number of a negative bar stands to its left, so space for it is kept between labels and
  // bars.
  const below = values.some((value) => value < 0) ? ends : 0;
  const left = EDGE + room + below;
  // Stretches the values together with zero over the free width, so the ticks play no part: with
  // -50 to 100, zero lies a third of the way along.
  const x = (value) =>
    left + ((place(value) - place(Math.min(0, ...values))) / (place(Math.max(0, ...values)) - place(Math.min(0, ...values)))) * (WIDTH - EDGE - ends - left);
  const start = top + key.height;
  const rows = labels.map((label, row) => {
    const y = start + row * slot;
    const lines = wrap(label, 13, room - 12);
    // The wrapped lines are centred on the middle of their group of bars.
    const name = lines.map((line, at) =>
      text(EDGE + room - 12, y + (size * series.length) / 2 + 4.5 + (at - (lines.length - 1) / 2) * 15, line, { anchor: 'end' }),
    );
    const drawn = series.map(({ name: of, values: numbers }, index) => {
      const value = numbers[row];
      if (value === null || value === undefined) return '';
      const [from, to] = [x(Math.min(0, value)), x(Math.max(0, value))];
      const at = value < 0 ? { x: from - 6, anchor: 'end' } : { x: to + 6, anchor: 'start' };
      // A zero still shows as a sliver one unit wide, and `size - 1` leaves a gap between
      // neighbours.
      const bar = `<rect x="${from.toFixed(1)}" y="${(y + index * size).toFixed(1)}" width="${Math.max(1, to - from).toFixed(1)}" height="${size - 1}" fill="${colour(label, of, index)}"/>`;
      return bar + text(at.x, y + index * size + size / 2 + 4, format(value), { anchor: at.anchor });
    });
    return name.join('') + drawn.join('');
  });
  return { svg: key.svg + rows.join(''), bottom: start + labels.length * slot };
}

function grid(ticks, y, format, left) {
  return ticks
    .map(
      (tick) =>
        rule(left, y(tick), WIDTH - EDGE, y(tick), tick === 0 ? SOFT : undefined) +
        text(left - 8, y(tick) + 4, format(tick), { fill: SOFT, anchor: 'end', size: 12 }),
    )
    .join('');
}

/** As many labels as fit beside each other, always the last one too. */
function labelsBelow(labels, x, y, slot) {
  const widest = Math.max(...labels.map((label) => widthOf(label, 12))) + 10;
  // With labels up to 45 wide and 20 between them, every third is shown. Counting runs back from
  // the last, so of 12 labels those at index 11, 8, 5 and 2 remain.
  const every = Math.max(1, Math.ceil(widest / slot));
  return labels
    .map((label, index) => ((labels.length - 1 - index) % every === 0 ? text(x(index), y, label, { fill: SOFT, anchor: 'middle', size: 12 }) : ''))
    .join('');
}

function columns(chart, top, format, colour) {
  const { labels, series } = chart;
  const key = legend(series, colour, top);
  const values = series.flatMap((each) => each.values).filter((value) => value !== null);
  const { ticks, place } = scale(values, { fromZero: true });
  // The 16 leave room for the number above the tallest column.
  const [above, below] = [top + key.height + 16, top + key.height + 330];
  const y = (value) => below - place(value) * (below - above);
  const left = EDGE + Math.max(...ticks.map((tick) => widthOf(format(tick), 12))) + 8;
  const slot = (WIDTH - EDGE - left) / labels.length;
  const size = Math.min(64, (slot * 0.72) / series.length);
  // All or nothing: if the widest number fits on a column, each column carries its own and only
  // the zero line is drawn; otherwise none does and the grid gives the scale.
  const fits = size >= Math.max(...values.map((value) => widthOf(format(value), 12))) + 2;
  const drawn = labels.flatMap((label, at) =>
    series.map(({ name, values: numbers }, index) => {
      const value = numbers[at];
      if (value === null || value === undefined) return '';
      // Centres the group in its slot: two series begin one column width left of the middle and at
      // the middle.
      const x = left + slot * (at + 0.5) + (index - series.length / 2) * size;
      const [high, low] = [y(Math.max(0, value)), y(Math.min(0, value))];
      const bar = `<rect x="${x.toFixed(1)}" y="${high.toFixed(1)}" width="${(size - 1).toFixed(1)}" height="${Math.max(1, low - high).toFixed(1)}" fill="${colour(label, name, index)}"/>`;
      return bar + (fits ? text(x + size / 2, value < 0 ? low + 15 : high - 6, format(value), { anchor: 'middle', size: 12 }) : '');
    }),
  );
  const axis = fits ? rule(left, y(0), WIDTH - EDGE, y(0), SOFT) : grid(ticks, y, format, left);
  return { svg: key.svg + axis + drawn.join('') + labelsBelow(labels, (at) => left + slot * (at + 0.5), below + 22, slot), bottom: below + 34 };
}

/** Moves labels apart that would lie on each other. */
function spread(places, gap) {
  // Works through neighbours in order of height but returns the places in the order given, as
  // callers look them up by series.
  const order = places.map((_, index) => index).sort((a, b) => places[a] - places[b]);
  const moved = [...places];
  // Pushing one pair apart may bring another too close, hence the rounds. With a gap of 17, places
  // 100 and 105 lack 12, so each moves 6, to 94 and 111.
  for (let round = 0; round < 50; round++) {
    for (let at = 1; at < order.length; at++) {
      const short = gap - (moved[order[at]] - moved[order[at - 1]]);
      if (short <= 0) continue;
      moved[order[at]] += short / 2;
      moved[order[at - 1]] -= short / 2;
    }
  }
  return moved;
}

function lines(chart, top, format, colour) {
  const { labels, series } = chart;
  const values = series.flatMap((each) => each.values).filter((value) => value !== null);
  const { ticks, place } = scale(values, { fromZero: false });
  const [above, below] = [top + 10, top + 340];
  const y = (value) => below - place(value) * (below - above);
  const left = EDGE + Math.max(...ticks.map((tick) => widthOf(format(tick), 12))) + 8;
  // A series may end in nulls, so its dot and name belong to its last real value. `check` refuses
  // series without any, so there always is one.
  const last = series.map(({ values: numbers }) => numbers.findLastIndex((value) => value !== null && value !== undefined));
  const ends = series.map(({ name, values: numbers }, index) => `${series.length > 1 ? `${name} ` : ''}${format(numbers[last[index]])}`);
  // The names stand at the right end of the lines instead of a key, so the widest sets where the
  // plot stops.
  const right = WIDTH - EDGE - Math.max(...ends.map((words) => widthOf(words, 13))) - 10;
  // The `max` avoids a division by zero when there is only one label.
  const step = (right - left - 12) / Math.max(1, labels.length - 1);
  const x = (at) => left + 12 + at * step;
  const names = spread(
    series.map(({ values: numbers }, index) => y(numbers[last[index]]) + 4),
    17,
  );
  // Grey lines are drawn first, so that highlighted ones lie on top. `index` keeps the original
  // position, by which `last`, `names` and `ends` are looked up.
  const order = series
    .map((each, index) => ({ ...each, index, fill: colour(null, each.name, index) }))
    .sort((a, b) => Number(b.fill === GREY) - Number(a.fill === GREY));
  const drawn = order.map(({ values: numbers, index, fill }) => {
    // After a null the path starts anew with `M`, so a missing value leaves a gap instead of being
    // bridged by a line.
    const path = numbers
      .map((value, at) =>
        value === null || value === undefined ? '' : `${at === 0 || numbers[at - 1] === null ? 'M' : 'L'}${x(at).toFixed(1)} ${y(value).toFixed(1)}`,
      )
      .join('');
    const end = `<circle cx="${x(last[index]).toFixed(1)}" cy="${y(numbers[last[index]]).toFixed(1)}" r="3.5" fill="${fill}"/>`;
    const name = text(right + 8, names[index], ends[index], { fill: fill === GREY ? SOFT : fill, weight: fill === GREY ? 400 : 600 });
    return `<path d="${path}" fill="none" stroke="${fill}" stroke-width="2.5" stroke-linejoin="round"/>${end}${name}`;
  });
  return { svg: grid(ticks, y, format, left) + drawn.join('') + labelsBelow(labels, x, below + 22, step), bottom: below + 34 };
}

function scatter(chart, top, format, colour) {
  const { points, xTitle = '', yTitle = '' } = chart;
  const [across, up] = [
    scale(
      points.map((point) => point.x),
      {},
    ),
    scale(
      points.map((point) => point.y),
      {},
    ),
  ];
  // The unit belongs to y alone, so the x axis gets a format without it.
  const plain = numberFormat({ locale: chart.locale }, across.ticks);
  const [above, below] = [top + 26, top + 400];
  const left = EDGE + Math.max(...up.ticks.map((tick) => widthOf(format(tick), 12))) + 8;
  const y = (value) => below - up.place(value) * (below - above);
  const x = (value) => left + 8 + across.place(value) * (WIDTH - EDGE - 24 - left);
  const drawn = points.map(({ x: a, y: b, name }) => {
    const fill = colour(name, name, 0);
    // Up to 12 points are all named; beyond that only highlighted ones, or the names would cover
    // each other.
    const named = name && (points.length <= 12 || (chart.highlight ?? []).includes(name));
    // A name that would run past the right edge is put to the left of its point.
    const atEnd = x(a) + widthOf(name ?? '', 12) + 10 > WIDTH - EDGE;
    const words = named ? text(x(a) + (atEnd ? -8 : 8), y(b) + 4, name, { size: 12, anchor: atEnd ? 'end' : 'start' }) : '';
    return `<circle cx="${x(a).toFixed(1)}" cy="${y(b).toFixed(1)}" r="4.5" fill="${fill}" fill-opacity=".8"/>${words}`;
  });
  const axis = across.ticks.map((tick) => text(x(tick), below + 20, plain(tick), { fill: SOFT, anchor: 'middle', size: 12 }));
  const titles = text(EDGE, top + 8, yTitle, { fill: SOFT, size: 12 }) + text(WIDTH - EDGE, below + 40, xTitle, { fill: SOFT, size: 12, anchor: 'end' });
  return { svg: grid(up.ticks, y, format, left) + axis.join('') + titles + drawn.join(''), bottom: below + 50 };
}

/**
 * The keys are the values allowed for `type`. Each function takes the chart, its top edge, the
 * number format and the colour function, and returns its SVG and where it ends; a new kind must do
 * the same.
 */
const DRAW = { bar: bars, column: columns, line: lines, scatter };

function check({ type, labels, series, points }) {
  if (!DRAW[type]) throw new ChartError(`"type" must be one of ${Object.keys(DRAW).join(', ')}.`);
  if (type === 'scatter') {
    if (!points?.length || !points.every((point) => Number.isFinite(point.x) && Number.isFinite(point.y)))
      throw new ChartError('"points" must hold numbers x and y.');
    return;
  }
  if (!labels?.length || !series?.length) throw new ChartError('"labels" and "series" are needed.');
  for (const { name, values } of series) {
    // Values are matched to labels by position alone, so a missing one must be written as null.
    if (values?.length !== labels.length) throw new ChartError(`Series "${name ?? ''}" has ${values?.length ?? 0} values for ${labels.length} labels.`);
    if (!values.every((value) => value === null || Number.isFinite(value)))
      throw new ChartError(`Series "${name ?? ''}" holds something else than numbers and null.`);
    if (values.every((value) => value === null)) throw new ChartError(`Series "${name ?? ''}" has no value.`);
  }
}

/**
 * Builds the picture from the top down: the heading lines push `y` on, the chart starts below
 * them, and the `bottom` it returns sets the total height. Thus the order of these steps matters.
 */
export function draw(chart) {
  check(chart);
  const numbers = chart.points?.map((point) => point.y) ?? chart.series.flatMap(({ values }) => values).filter((value) => value !== null);
  const { title = '', subtitle = '', source } = chart;
  const head = [
    ...(title ? wrap(title, 20, WIDTH - 2 * EDGE).map((line) => ({ line, size: 20, weight: 700, fill: INK, height: 26 })) : []),
    ...(subtitle ? wrap(subtitle, 14, WIDTH - 2 * EDGE).map((line) => ({ line, size: 14, weight: 400, fill: SOFT, height: 20 })) : []),
  ];
  let y = EDGE;
  // `style` holds what is left of each line, its size, weight and fill, and goes to `text`
  // unchanged.
  const heading = head.map(({ line, height, ...style }) => {
    y += height;
    return text(EDGE, y - 6, line, style);
  });
  const { svg, bottom } = DRAW[chart.type](chart, y + 18, numberFormat(chart, numbers), colourOf(chart));
  const height = Math.ceil(bottom + (source ? 30 : 8));
  const foot = source ? text(EDGE, height - 14, source, { size: 11, fill: SOFT }) : '';
  const font = "Inter,'Segoe UI','Helvetica Neue',Arial,'Noto Sans',sans-serif";
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDTH} ${height}" width="${WIDTH}" height="${height}" font-family="${font}" role="img" aria-label="${escapeXml(title || subtitle || 'Chart')}"><rect width="100%" height="100%" fill="#fff"/>${heading.join('')}${svg}${foot}</svg>\n`;
}

/** Beside its place first, then renamed: a failure leaves what was there before as it was. */
function put(file, text) {
  // Renaming asks for rights to the folder, not to the file, and would replace even a
  // write-protected one; this check stops that.
  if (existsSync(file)) accessSync(file, constants.W_OK);
  // In the same folder, because a rename cannot cross file systems.
  const draft = join(dirname(file), `.${randomUUID()}`);
  try {
    writeFileSync(draft, text, { flag: 'wx' });
    renameSync(draft, file);
  } finally {
    // After a successful rename the draft is gone already, which `force` tolerates.
    rmSync(draft, { force: true });
  }
}

const [from, to] = process.argv.slice(2);
try {
  if (!from || !to?.endsWith('.svg')) throw new ChartError('Usage: chart.mjs CHART.json OUT.svg');
  // The chart is read and drawn completely before `put` touches the disk.
  put(to, draw(JSON.parse(readFileSync(from, 'utf8'))));
  console.log(`Saved ${to}`);
} catch (error) {
  // Faulty input, broken JSON and errors with a code, such as a missing file, end in a short
  // message and exit code 1. Anything else is thrown on with its stack.
  if (!(error instanceof ChartError) && !(error instanceof SyntaxError) && !error.code) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
