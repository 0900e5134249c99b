/** How a chart's numbers are written, the same in both renderings. */

import { contrast } from '@agent-vantle/contract/contrast';
import type { Chart } from './outline';

export const isCircular = ({ type }: Pick<Chart, 'type'>) => type === 'pie' || type === 'doughnut';

/** From ten thousand on, digits in groups of three are easier to read: in all of a chart's numbers, or they would not look alike. */
const isGrouped = ({ series }: Chart) => series.some(({ values }) => values.some((value) => Math.abs(value) >= 10_000));

export const valueWriter = (chart: Chart): ((value: number) => string) =>
  isGrouped(chart) ? (value) => value.toLocaleString('en-US', { maximumFractionDigits: 0 }) : String;

export const valueFormat = (chart: Chart): string => (isGrouped(chart) ? '#,##0' : 'General');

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
