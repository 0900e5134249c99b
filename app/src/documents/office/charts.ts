/** The charts of Office files: what they show, and how to change it. A chart keeps a copy of the cells it was drawn from. */
import { parseA1Ref, stringifyA1Ref } from '@borgar/fx';
import type { Document, Element } from '@xmldom/xmldom';
import { isDateFormat } from 'numfmt';
import { sureNumber } from '../sure-number';
import { xmlText } from '../xml-text';
import { named } from './parts';
import { children, els } from './xml';

const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart';
const DAY = 86_400_000;
const EPOCH = Date.UTC(1899, 11, 30);

export interface ChartSeries {
  name: string;
  labels: string[];
  /** As written in the chart, empty where it has a gap. */
  values: string[];
  sizes?: string[];
}
export interface ChartData {
  /** "column", "line", "pie" ...; several joined by a plus sign. */
  kind: string;
  title: string;
  /** Other words on it, such as the names of its axes. */
  texts: string[];
  data: ChartSeries[];
}
/** A cell of the workbook behind a chart. */
export interface ChartCell {
  sheet: string;
  /** From 1. */
  row: number;
  column: number;
  value: string | number | null;
  /** The chart did not read it before. */
  isNew: boolean;
}
/** What can't be done with a chart, as the end of a sentence. */
export class ChartRefusal extends Error {}

const child = (node: Element | undefined, ...names: string[]): Element | undefined =>
  node && children(node).find(({ localName }) => names.includes(localName!));

const inside = (node: Element | undefined, name: string): Element[] => (node ? named(node, name) : []);

/** A kind of chart that came later than the others and is stored in another way. */
export const isNewKind = (chart: Document): boolean => chart.documentElement?.namespaceURI !== CHART;

const plotsOf = (chart: Document): Element[] =>
  named(chart, 'plotArea').flatMap((area) => children(area).filter(({ localName }) => localName?.endsWith('Chart')));
const seriesOf = (chart: Document): Element[] => plotsOf(chart).flatMap((plot) => children(plot).filter(({ localName }) => localName === 'ser'));

function kindOf(plot: Element): string {
  const kind = plot.localName!.replace(/(?:3D)?Chart$/, '');
  const upright = child(plot, 'barDir')?.getAttribute('val') !== 'bar';
  const grouping = child(plot, 'grouping')?.getAttribute('val') ?? '';
  return `${/stacked/i.test(grouping) ? 'stacked ' : ''}${kind === 'bar' && upright ? 'column' : kind}`;
}

/** The lists of points in a reference: one, or the levels of nested labels with the innermost first. */
const listsOf = (reference: Element): Element[] => {
  const cache = /Ref$/.test(reference.localName!) ? child(reference, 'strCache', 'numCache', 'multiLvlStrCache') : reference;
  const levels = cache ? children(cache).filter(({ localName }) => localName === 'lvl') : [];
  return levels.length > 0 ? levels : cache ? [cache] : [];
};
const countOf = (reference: Element): number => Number(named(reference, 'ptCount')[0]?.getAttribute('val')) || 0;

const isDates = (list: Element): boolean => isDateFormat(child(list, 'formatCode')?.textContent ?? '');
const dateText = (serial: number): string => new Date(EPOCH + Math.round(serial * DAY)).toISOString().replace(/T00:00:00\.000Z$/, '');

function textsIn(list: Element, count: number): string[] {
  const texts = new Array<string>(count).fill('');
  for (const point of children(list).filter(({ localName }) => localName === 'pt')) {
    const text = child(point, 'v')?.textContent ?? '';
    const number = Number(text);
    // Programs write 0.3 as 0.30000000000000004.
    const plain = list.localName === 'numCache' && text && Number.isFinite(number);
    texts[Number(point.getAttribute('idx'))] = plain ? (isDates(list) ? dateText(number) : String(Number(number.toPrecision(15)))) : text;
  }
  return Array.from(texts, (text) => text ?? '');
}

function pointsOf(dimension: Element | undefined): string[] {
  const [reference] = dimension ? children(dimension) : [];
  if (!reference) return [];
  if (reference.localName === 'v') return [reference.textContent ?? ''];
  const levels = listsOf(reference).map((list) => textsIn(list, countOf(reference)));
  // Of nested labels, the outer ones are written only where they begin.
  for (const outer of levels.slice(1)) for (const [index, text] of outer.entries()) if (!text && index > 0) outer[index] = outer[index - 1]!;
  return (levels[0] ?? []).map((_, index) =>
    levels
      .map((level) => level[index])
      .reverse()
      .join(' '),
  );
}

/** Funnels, waterfalls and the like. */
function readNewKind(chart: Document): ChartData {
  const data = named(chart, 'series').map((series): ChartSeries => {
    const source = named(chart, 'data').find((node) => node.getAttribute('id') === named(series, 'dataId')[0]?.getAttribute('val'));
    const points = (kind: string) => inside(inside(source, kind)[0], 'pt').map(({ textContent }) => textContent ?? '');
    return { name: named(series, 'tx').flatMap((name) => named(name, 'v'))[0]?.textContent ?? '', labels: points('strDim'), values: points('numDim') };
  });
  const texts = wordsOn(chart);
  return { kind: named(chart, 'series')[0]?.getAttribute('layoutId') ?? 'unknown kind', title: texts[0] ?? '', texts: texts.slice(1), data };
}

const wordsOn = (node: Document | Element): string[] =>
  els(node, 'a', 'p')
    .map((paragraph) =>
      els(paragraph, 'a', 't')
        .map(({ textContent }) => textContent ?? '')
        .join(''),
    )
    .filter((text) => text.trim());

export function readChart(chart: Document): ChartData {
  if (isNewKind(chart)) return readNewKind(chart);
  const title = child(named(chart, 'chart')[0], 'title');
  const own = title ? [...wordsOn(title), ...named(title, 'v').map(({ textContent }) => textContent ?? '')] : [];
  return {
    kind: [...new Set(plotsOf(chart).map(kindOf))].join(' + '),
    title: own.join(' '),
    texts: [...new Set(named(chart, 'plotArea').flatMap(wordsOn))],
    data: seriesOf(chart).map((series) => {
      const sizes = child(series, 'bubbleSize');
      return {
        name: pointsOf(child(series, 'tx')).join(' '),
        labels: pointsOf(child(series, 'cat', 'xVal')),
        values: pointsOf(child(series, 'val', 'yVal')),
        ...(sizes && { sizes: pointsOf(sizes) }),
      };
    }),
  };
}

/** A chart as lines for the agent, who may name it by its number. */
export function chartLines({ kind, title, texts, data }: ChartData, number: number): string[] {
  return [
    `Chart ${number}, ${kind}${title && `, "${title}"`}:`,
    ...rowsOf(data).map((row) => `| ${row.join(' | ')} |`),
    ...(texts.length > 0 ? [`On the chart: ${texts.join('; ')}`] : []),
  ];
}

/** A chart's data as a table with the names of its series on top. Labels that several series share stand there once. */
function rowsOf(data: ChartSeries[]): string[][] {
  const columns: string[][] = [];
  for (const [index, { name, labels, values, sizes }] of data.entries()) {
    if (labels.length > 0 && labels.join('\n') !== data[index - 1]?.labels.join('\n')) columns.push(['', ...labels]);
    columns.push([name, ...values], ...(sizes ? [[`${name} (size)`, ...sizes]] : []));
  }
  const height = Math.max(0, ...columns.map(({ length }) => length));
  return Array.from({ length: height }, (_, row) => columns.map((column) => column[row] ?? ''));
}

/** Puts new points into a list, and keeps those that stay. */
function fill(list: Element, values: (string | number | null)[]): void {
  const old = children(list).filter(({ localName }) => localName === 'pt');
  const before = old.at(-1)?.nextSibling ?? child(list, 'extLst') ?? null;
  const make = (name: string) => list.ownerDocument!.createElementNS(list.namespaceURI, list.prefix ? `${list.prefix}:${name}` : name);
  for (const point of old) list.removeChild(point);
  for (const [index, value] of values.entries()) {
    if (value === null || value === '') continue;
    const point = old.find((node) => Number(node.getAttribute('idx')) === index) ?? make('pt');
    point.setAttribute('idx', String(index));
    const text = child(point, 'v') ?? point.appendChild(make('v'));
    if (text.textContent !== String(value)) text.textContent = xmlText(String(value));
    list.insertBefore(point, before);
  }
}

/** The cells behind one list of a reference, with the reference fitted to `count` points. */
function cellsBehind(reference: Element, level: number, count: number): Omit<ChartCell, 'value'>[] {
  const formula = child(reference, 'f');
  const found = formula?.textContent ? parseA1Ref(formula.textContent) : undefined;
  const sheet = found?.context?.at(-1);
  // A name, or a note of a program that keeps no workbook: no sheet is called so.
  const elsewhere = [{ sheet: formula?.textContent ?? '', row: 0, column: 0, isNew: false }];
  if (!formula || !found || !('range' in found) || !found.range || !sheet) return elsewhere;
  const { top, left, bottom, right } = found.range;
  if (typeof top !== 'number' || typeof left !== 'number' || typeof bottom !== 'number' || typeof right !== 'number') return elsewhere;
  const levels = listsOf(reference).length;
  const isColumn = right - left + 1 === levels && (levels > 1 || bottom > top || countOf(reference) === 1);
  const [from, to] = isColumn ? [top, bottom] : [left, right];
  const before = countOf(reference);
  // Cells that are hidden are not in the chart, so it can't be told which point is which cell.
  if (to - from + 1 !== before) throw new ChartRefusal('reads rows of which some are hidden');
  if (count !== before) {
    const range = isColumn ? { ...found.range, bottom: top + count - 1 } : { ...found.range, right: left + count - 1 };
    formula.textContent = stringifyA1Ref({ ...found, range } as Parameters<typeof stringifyA1Ref>[0]);
  }
  return Array.from({ length: Math.max(count, before) }, (_, index) => ({
    sheet,
    isNew: index >= before,
    ...(isColumn ? { row: top + index + 1, column: right - level + 1 } : { row: bottom - level + 1, column: left + index + 1 }),
  }));
}

/** Replaces one list of points; answers the cells that must follow. */
function write(reference: Element, level: number, values: (string | number | null)[]): ChartCell[] {
  const list = listsOf(reference)[level];
  if (!list) throw new ChartRefusal('holds no data of its own');
  const before = textsIn(list, countOf(reference));
  const cells = /Ref$/.test(reference.localName!) ? cellsBehind(reference, level, values.length) : [];
  fill(list, values);
  named(reference, 'ptCount')[0]?.setAttribute('val', String(values.length));
  const after = textsIn(list, values.length);
  // What stays may be worked out by a formula, which stays with it.
  return cells.flatMap((cell, index) => (cell.isNew || after[index] !== before[index] ? [{ ...cell, value: values[index] ?? null }] : []));
}

function numbered(values: unknown[], what: string): (number | null)[] {
  return values.map((value) => {
    if (value === null || value === undefined || value === '') return null;
    const number = typeof value === 'number' ? value : sureNumber(String(value));
    if (number === undefined || !Number.isFinite(number)) throw new ChartRefusal(`takes numbers for its ${what}, not "${String(value)}"`);
    return number;
  });
}

/** New labels for a series. Dates stay dates, and numbers become words where words are given. */
function writeLabels(dimension: Element, values: unknown[]): ChartCell[] {
  const [reference] = children(dimension);
  const [list, ...outer] = reference ? listsOf(reference) : [];
  if (!reference || !list) throw new ChartRefusal('has no labels to change');
  if (outer.length > 0) throw new ChartRefusal('has labels on several levels, of which only the words can be replaced');
  const texts = values.map((value) => String(value ?? ''));
  if (!/^num/.test(reference.localName!)) return write(reference, 0, texts);
  if (isDates(list)) {
    const days = texts.map((text) => (/^\d{4}-\d\d-\d\d/.test(text) ? (Date.parse(text) - EPOCH) / DAY : Number.NaN));
    if (days.some(Number.isNaN)) throw new ChartRefusal('has dates for labels: give them as "2026-01-31"');
    return write(reference, 0, days);
  }
  if (dimension.localName === 'xVal' || texts.every((text) => text.trim() && Number.isFinite(Number(text))))
    return write(reference, 0, numbered(texts, 'labels'));
  return write(asWords(reference), 0, texts);
}

/** The same reference for words instead of numbers. */
function asWords(reference: Element): Element {
  const copy = (node: Element, name: string): Element => {
    const made = node.ownerDocument!.createElementNS(node.namespaceURI, node.prefix ? `${node.prefix}:${name}` : name);
    for (const inner of children(node)) {
      if (inner.localName === 'numCache') made.appendChild(copy(inner, 'strCache'));
      else if (inner.localName !== 'formatCode') made.appendChild(inner);
    }
    return made;
  };
  const made = copy(reference, reference.localName!.replace('num', 'str'));
  reference.parentNode!.replaceChild(made, reference);
  return made;
}

export interface ChartChange {
  labels?: unknown[];
  series?: { name?: unknown; labels?: unknown[]; values?: unknown[]; sizes?: unknown[] }[];
}

/** For each series of a chart what is given for it: names decide, the order only for series that have none or get new ones. */
function inOrder(all: Element[], given: NonNullable<ChartChange['series']>): NonNullable<ChartChange['series']> {
  if (given.length > all.length) throw new ChartRefusal(`has ${all.length} series, and none can be added`);
  const key = (name: unknown) =>
    String(name ?? '')
      .trim()
      .toLowerCase();
  const names = all.map((series) => pointsOf(child(series, 'tx')).join(' '));
  const places = given.map(({ name }, index) => (key(name) ? names.findIndex((other) => key(other) === key(name)) : index));
  const stranger = given.find((_, index) => places[index] === -1);
  if (!stranger && new Set(places).size === places.length) return all.map((_, index) => given[places.indexOf(index)] ?? {});
  // New names are clear when there is one for each series.
  if (given.length === all.length) return given;
  const known = names.map((name) => `"${name}"`).join(', ');
  throw new ChartRefusal(
    stranger ? `has no series "${String(stranger.name)}" (it has ${known})` : `needs the names of the series that change (it has ${known})`,
  );
}

/** How many labels on a chart were written by hand: they don't follow its data. */
export const handwritten = (chart: Document): number => named(chart, 'dLbl').filter((label) => child(label, 'tx')).length;

/** Gives a chart new data; answers the cells of its workbook that must follow. */
export function changeChart(chart: Document, { labels, series = [] }: ChartChange): ChartCell[] {
  if (isNewKind(chart)) throw new ChartRefusal('is of a kind whose data can only be changed in the office program');
  const all = seriesOf(chart);
  const wanted = inOrder(all, series);
  const cells: ChartCell[] = [];
  const limits = limitsOf(chart).filter(({ isPassed }) => !isPassed());
  for (const [index, node] of all.entries()) {
    const given = wanted[index]!;
    const parts = [
      [given.labels ?? labels, child(node, 'cat', 'xVal'), 'labels'],
      [given.values, child(node, 'val', 'yVal'), 'values'],
      [given.sizes, child(node, 'bubbleSize'), 'sizes'],
    ] as const;
    const counts = new Set(parts.flatMap(([values, dimension]) => (dimension || values ? [values?.length ?? pointsOf(dimension).length] : [])));
    if (counts.size > 1) throw new ChartRefusal(`needs as many values as labels in each series (series ${index + 1} would have ${[...counts].join(' and ')})`);
    if (given.name !== undefined && String(given.name) !== pointsOf(child(node, 'tx')).join(' ')) {
      const name = child(child(node, 'tx'), 'strRef', 'v');
      if (!name) throw new ChartRefusal(`has no name for series ${index + 1}`);
      if (name.localName === 'v') name.textContent = xmlText(String(given.name));
      else cells.push(...write(name, 0, [String(given.name)]));
    }
    for (const [values, dimension, what] of parts) {
      if (!values) continue;
      const [reference] = dimension ? children(dimension) : [];
      if (!dimension || !reference) throw new ChartRefusal(`has no ${what} to change`);
      cells.push(...(what === 'labels' ? writeLabels(dimension, values) : write(reference, 0, numbered(values, what))));
    }
  }
  for (const { limit, isPassed } of limits) if (isPassed()) limit.parentNode!.removeChild(limit);
  return cells;
}

/** The values at which axes were made to end. New numbers beyond one would be cut off. */
function limitsOf(chart: Document): { limit: Element; isPassed: () => boolean }[] {
  return named(chart, 'valAx').flatMap((axis) => {
    const id = child(axis, 'axId')?.getAttribute('val');
    const plots = plotsOf(chart).filter((plot) => children(plot).some((node) => node.localName === 'axId' && node.getAttribute('val') === id));
    if (plots.some((plot) => child(plot, 'ser')?.getElementsByTagNameNS('*', 'xVal').length)) return [];
    const shown = () =>
      plots.flatMap((plot) => {
        const rows = children(plot).flatMap((node) => (node.localName === 'ser' ? [pointsOf(child(node, 'val')).map(Number)] : []));
        const isStacked = child(plot, 'grouping')?.getAttribute('val') === 'stacked';
        return isStacked ? (rows[0] ?? []).map((_, index) => rows.reduce((sum, row) => sum + (row[index] || 0), 0)) : rows.flat();
      });
    return children(child(axis, 'scaling') ?? axis).flatMap((limit) => {
      const end = Number(limit.getAttribute('val'));
      if (limit.localName === 'max') return [{ limit, isPassed: () => shown().some((value) => value > end) }];
      return limit.localName === 'min' ? [{ limit, isPassed: () => shown().some((value) => value < end) }] : [];
    });
  });
}

/** Replaces words in the names and labels that a chart keeps of its cells; answers how often, and the cells that must follow. */
export function replaceInChart(chart: Document, find: string, replacement: string): { count: number; cells: ChartCell[] } {
  const seen = new Set<string>();
  const cells: ChartCell[] = [];
  let count = 0;
  if (isNewKind(chart)) return { count, cells };
  const references = ['strRef', 'strLit', 'multiLvlStrRef', 'numRef', 'numLit'].flatMap((name) => named(chart, name));
  for (const reference of references) {
    const dimension = reference.parentNode as Element;
    const isNumbers = /^num/.test(reference.localName!);
    if (isNumbers && dimension.localName !== 'cat') continue;
    const formula = child(reference, 'f')?.textContent ?? '';
    for (const [level, list] of listsOf(reference).entries()) {
      const texts = textsIn(list, countOf(reference));
      if (isDates(list) || !texts.some((text) => text.includes(find))) continue;
      // Every series has its own copy of the labels.
      if (!formula || !seen.has(`${formula} ${level}`)) count += texts.reduce((sum, text) => sum + text.split(find).length - 1, 0);
      seen.add(`${formula} ${level}`);
      const next = texts.map((text) => text.replaceAll(find, () => replacement));
      cells.push(...(isNumbers ? writeLabels(dimension, next) : write(reference, level, next)));
    }
  }
  return { count, cells };
}
