/** How a chart's numbers are written, the same in both renderings. */

import { contrast } from '@agent-vantle/contract/contrast';
import { textWidth } from './measure';
import type { Chart } from './outline';

export const isCircular = ({ type }: Pick<Chart, 'type'>) => type === 'pie' || type === 'doughnut';

export const valuesOf = ({ series }: Pick<Chart, 'series'>): number[] => series.flatMap(({ values }) => values.filter((value) => value !== null));

/** From ten thousand on, digits in groups of three are easier to read: in all of a chart's numbers, or they would not look alike. */
const isGrouped = (chart: Chart) => valuesOf(chart).some((value) => Math.abs(value) >= 10_000);

/** The decimals that all of a chart's numbers get; nothing where each is short as it is. */
function decimals(chart: Chart): number | undefined {
  const values = valuesOf(chart);
  const sizes = values.map(Math.abs);
  const largest = Math.max(...sizes);
  // What is left of a sum such as 0.1 + 0.2 - 0.3 is no number of its own.
  const smallest = Math.min(...sizes.filter((size) => size > largest / 1e9));
  const most = smallest >= 1000 ? 0 : Math.min(10, Math.max(2, 1 - Math.floor(Math.log10(smallest))));
  // Cents are shown as they stand; of what has no end, thousands need none.
  const needed = Array.from({ length: Math.max(2, most) + 1 }, (_, count) => count).find((count) =>
    values.every((value) => Number(value.toFixed(count)) === value),
  );
  return needed !== undefined && !isGrouped(chart) ? undefined : (needed ?? most);
}

type Writer = (value: number) => string;
const writer = (chart: Chart, language: string, settings: Intl.NumberFormatOptions): Writer => {
  // A comma for decimals is the language's, western digits are the chart's.
  const format = new Intl.NumberFormat(language, { useGrouping: isGrouped(chart), numberingSystem: 'latn', ...settings });
  return (value) =>
    format
      .format(value === 0 ? 0 : value)
      .replace('\u2212', '-')
      .replace(/\u202f/g, '\u00a0');
};

/** How the round values along an axis are written. */
export const axisWriter = (chart: Chart, language: string): Writer => writer(chart, language, { maximumFractionDigits: 10 });

export function valueWriter(chart: Chart, language: string): Writer {
  const count = decimals(chart);
  return count === undefined ? axisWriter(chart, language) : writer(chart, language, { minimumFractionDigits: count, maximumFractionDigits: count });
}

/** The numbers by which number formats know the languages that write 1.5 in another way. */
const LANGUAGES: Record<string, string> = {
  ...{ bg: '402', ca: '403', cs: '405', da: '406', de: '407', el: '408', es: 'C0A', et: '425', fi: '40B', fr: '40C', hr: '41A', hu: '40E', id: '421' },
  ...{ it: '410', lt: '427', lv: '426', nl: '413', no: '414', pl: '415', pt: '416', ro: '418', ru: '419', sk: '41B', sl: '424', sv: '41D', tr: '41F' },
  ...{ uk: '422', vi: '42A' },
};

/** Office programs write numbers as the computer's language has it, unless the format names another. */
const inLanguage = (language: string, format: string) => (language in LANGUAGES ? `[$-${LANGUAGES[language]}]${format}` : format);

export const axisFormat = (chart: Chart, language: string): string => inLanguage(language, isGrouped(chart) ? '#,##0' : 'General');

export function valueFormat(chart: Chart, language: string): string {
  const count = decimals(chart);
  if (count === undefined) return axisFormat(chart, language);
  return inLanguage(language, `${isGrouped(chart) ? '#,##0' : '0'}${count > 0 ? `.${'0'.repeat(count)}` : ''}`);
}

const LABEL_SIZES = [12, 11, 10];
/** Of a chart's box, what its axes, names and legend take, in inches. */
const AROUND = { across: 0.8, down: 1.1 };
/** The least share of a category that its bars take together. */
const BARS = 0.58;

export interface ValueLabels {
  /** In points, the same for the whole chart; 0 where the numbers would run into each other. */
  size: number;
  isShown(series: number, label: number): boolean;
}

/** Which numbers a chart of this size, in inches, has room for beside its bars and points. The axis tells the others. */
export function valueLabels(chart: Chart, language: string, box: { w: number; h: number }): ValueLabels {
  const { type, labels, series } = chart;
  const write = valueWriter(chart, language);
  const [width, height] = [Math.max(0, box.w - AROUND.across), Math.max(0, box.h - AROUND.down)];
  const widest = (size: number) => Math.max(...valuesOf(chart).map((value) => textWidth(write(value), 'Arial', size))) + 0.04;
  const slot = width / labels.length;
  const bar = ((type === 'bar' ? height : width) * BARS) / labels.length / (type === 'stacked_column' ? 1 : series.length);
  const fits = (size: number): boolean => {
    if (type === 'bar') return size / 72 <= bar;
    if (type === 'stacked_column') return widest(size) <= bar;
    // Numbers on several lines or areas belong to none of them.
    if (type === 'line' || type === 'area') return series.length === 1 && widest(size) <= slot;
    return widest(size) <= (series.length === 1 ? slot : bar);
  };
  const size = LABEL_SIZES.find(fits) ?? 0;
  const [least, most] = reach(chart);
  // The axis may end a quarter above the highest column.
  const tall = (value: number) => (Math.abs(value) / (most - least)) * height * 0.8 >= (size * 1.2) / 72;
  const isShown = (order: number, index: number) => {
    const value = series[order].values[index];
    return size > 0 && value !== null && (type !== 'stacked_column' || tall(value));
  };
  return { size, isShown };
}

/** The lowest and the highest place that a chart's columns, points or piles reach, and zero. */
export function reach(chart: Pick<Chart, 'type' | 'labels' | 'series'>): [least: number, most: number] {
  const { type, labels, series } = chart;
  const pile = (index: number, sign: number) => series.reduce((sum, { values }) => sum + Math.max(0, sign * (values[index] ?? 0)), 0) * sign;
  const ends = type === 'stacked_column' ? labels.flatMap((_, index) => [pile(index, 1), pile(index, -1)]) : valuesOf(chart);
  return [Math.min(0, ...ends), Math.max(0, ...ends)];
}

/** What the axis covers: below losses, or beside them, there is room for their numbers. */
export function axisReach(chart: Chart): [least: number, most: number] {
  const [least, most] = reach(chart);
  const room = chart.type === 'bar' ? 0.25 : 0.08;
  return [least < 0 ? least - (most - least) * room : 0, most];
}

/** A thinner slice has no room for its percentage. */
export const LEAST_SHARE = 0.04;

/** The percentage on a slice: white as on most charts, dark on a pale slice. */
export const sliceText = (slice: string): string => (contrast('FFFFFF', slice) >= 3 ? 'FFFFFF' : '111111');

const STEPS = [1, 1.25, 1.5, 2, 2.5, 3, 4, 5, 6, 7.5, 8, 10, 12.5, 15, 20];

/** Five gridlines at round values, from at most `least` to at least `most`. */
export function gridValues(least: number, most: number): number[] {
  const range = most - least || 1;
  const power = 10 ** Math.floor(Math.log10(range / 4));
  for (const step of STEPS.map((factor) => factor * power)) {
    const lowest = Math.floor(least / step + 1e-9) * step;
    if (lowest + 4 * step >= least + range * (1 - 1e-9)) return [0, 1, 2, 3, 4].map((index) => Number((lowest + index * step).toPrecision(12)));
  }
  return [0, 1, 2, 3, 4].map((index) => least + (range * index) / 4);
}
