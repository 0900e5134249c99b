/** How a chart's numbers are written, the same in both renderings. */

import { contrast } from '@agent-vantle/contract/contrast';
import { textWidth } from './measure';
import type { Chart } from './outline';

export const isCircular = ({ type }: Pick<Chart, 'type'>) => type === 'pie' || type === 'doughnut';

const valuesOf = ({ series }: Chart): number[] => series.flatMap(({ values }) => values);

/** From ten thousand on, digits in groups of three are easier to read: in all of a chart's numbers, or they would not look alike. */
const isGrouped = (chart: Chart) => valuesOf(chart).some((value) => Math.abs(value) >= 10_000);

/** The decimals to keep of numbers that come out of a division; nothing for numbers that are short as they are. */
function decimals(chart: Chart): number | undefined {
  const values = valuesOf(chart);
  const largest = Math.max(...values.map(Math.abs)) || 1;
  const kept = Math.min(10, Math.max(2, 2 - Math.floor(Math.log10(largest))));
  return values.some((value) => Number(value.toFixed(kept)) !== value) ? kept : undefined;
}

const grouped = (value: number) => value.toLocaleString('en-US', { maximumFractionDigits: 0 });

/** How the round values along an axis are written. */
export const axisWriter = (chart: Chart): ((value: number) => string) => (isGrouped(chart) ? grouped : String);
export const axisFormat = (chart: Chart): string => (isGrouped(chart) ? '#,##0' : 'General');

export function valueWriter(chart: Chart): (value: number) => string {
  const kept = isGrouped(chart) ? undefined : decimals(chart);
  return kept === undefined ? axisWriter(chart) : (value) => value.toFixed(kept);
}

export function valueFormat(chart: Chart): string {
  const kept = isGrouped(chart) ? undefined : decimals(chart);
  return kept === undefined ? axisFormat(chart) : `0.${'0'.repeat(kept)}`;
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
export function valueLabels(chart: Chart, box: { w: number; h: number }): ValueLabels {
  const { type, labels, series } = chart;
  const write = valueWriter(chart);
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
  const highest = Math.max(...labels.map((_, index) => series.reduce((sum, { values }) => sum + Math.max(0, values[index]), 0)));
  // The axis may end a quarter above the highest column.
  const tall = (value: number) => (value / highest) * height * 0.8 >= (size * 1.2) / 72;
  return { size, isShown: (order, index) => size > 0 && (type !== 'stacked_column' || tall(series[order].values[index])) };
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
