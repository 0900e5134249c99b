/** How what was given as one slide goes on over several: nothing of it is dropped, and each part is a slide of its own. */
import { isCircular, valuesOf } from './chart-values';
import { CAPACITY, itemsOf, type SlideItem } from './elements';
import { type Chart, type LayoutName, type OutlineSlide, type Point, type Stat, type Step, UNNAMED, written } from './outline';
import { tableChunks } from './tables';

/** As many as one chart or table can hold side by side. */
const MOST = { labels: 24, bars: 15, series: 6, columns: 8, besides: 3 };
/** The most points that go below what else the slide shows. */
const BELOW = 2;

/** Parts of nearly equal size. */
export function chunk<T>(items: T[], capacity: number): T[][] {
  const size = Math.ceil(items.length / Math.max(1, Math.ceil(items.length / capacity)));
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) => items.slice(index * size, (index + 1) * size));
}

const FIELDS = ['chart', 'table', 'stats', 'quote', 'steps', 'columns'] as const;
const SHOWN: Partial<Record<LayoutName, (typeof FIELDS)[number]>> = {
  chart: 'chart',
  table: 'table',
  kpi: 'stats',
  quote: 'quote',
  timeline: 'steps',
  process: 'steps',
  two_column: 'columns',
  comparison: 'columns',
};

/** Whether points only go along with something else. */
const hasRemarks = (layout: LayoutName) => layout in SHOWN && layout !== 'chart' && layout !== 'quote';

function showsPoints(layout: LayoutName, { points }: OutlineSlide): boolean {
  if (layout === 'title') return points.length <= 1;
  if (hasRemarks(layout)) return points.length <= BELOW;
  return layout in CAPACITY || layout === 'closing' || layout === 'full_image';
}

/** What the layout shows of a slide, and a slide with the rest when there is any. */
export function divide(layout: LayoutName, slide: OutlineSlide): [OutlineSlide, OutlineSlide?] {
  const own = { ...slide };
  const rest: OutlineSlide = { intent: 'auto', title: slide.title, subtitle: '', points: [], notes: slide.notes };
  for (const field of FIELDS) {
    if (field === SHOWN[layout] || !slide[field]) continue;
    Object.assign(rest, { [field]: slide[field] });
    delete own[field];
  }
  if (!showsPoints(layout, slide)) {
    rest.points = slide.points;
    own.points = [];
  }
  return rest.points.length || FIELDS.some((field) => rest[field]) ? [own, rest] : [own];
}

/** The slide with these of its items. */
function withItems(layout: LayoutName, slide: OutlineSlide, items: SlideItem[], isLast: boolean): OutlineSlide {
  const points = isLast ? slide.points : [];
  if (layout === 'kpi') return { ...slide, points, stats: items as Stat[] };
  if (layout === 'timeline' || layout === 'process') return { ...slide, points, steps: items as Step[] };
  if (layout === 'table') return { ...slide, points, table: { columns: slide.table!.columns, rows: items as string[][] } };
  return { ...slide, points: items as Point[] };
}

/** The kind of chart that can show these values: a circle has no losses, and an area falls to zero where it has a gap. */
export function soundType(chart: Chart): Chart['type'] {
  const { type, labels, series } = chart;
  if (isCircular(chart) && (valuesOf(chart).some((value) => value < 0) || labels.length > MOST.labels)) return 'column';
  return type === 'area' && series.some(({ values }) => values.includes(null)) ? 'line' : type;
}

function chartParts(chart: Chart): Chart[] {
  const { labels, series } = chart;
  if (isCircular(chart)) {
    // Without a legend of series, each circle says which one it is.
    const titled = (name: string) => (series.length > 1 && name !== UNNAMED ? [chart.title, name].filter(Boolean).join(': ') : chart.title);
    return series.map((one) => ({ ...chart, series: [one], title: titled(one.name) }));
  }
  return chunk(series, MOST.series).flatMap((some) =>
    chunk([...labels.keys()], chart.type === 'bar' ? MOST.bars : MOST.labels).map((places) => ({
      ...chart,
      labels: places.map((index) => labels[index]!),
      series: some.map(({ name, values }) => ({ name, values: places.map((index) => values[index] ?? null) })),
    })),
  );
}

/** By the limits of the layout: how many items a slide has room for. */
export function partsOf(layout: LayoutName, slide: OutlineSlide, face: string): OutlineSlide[] {
  if (layout === 'table' && slide.table) {
    const { columns, rows } = slide.table;
    // Each part begins with the column that says what the rows are.
    const others = chunk([...columns.keys()].slice(1), MOST.columns - 1);
    const tables = columns.length > MOST.columns ? others.map((some) => [0, ...some]) : [[...columns.keys()]];
    return tables.flatMap((places, index) => {
      const pick = (row: string[]) => places.map((index) => row[index]!);
      const part = { ...slide, table: { columns: pick(columns), rows: rows.map(pick) } };
      return tableChunks(part, slide.subtitle ? 2.15 : 1.8, face).map((some, number, all) =>
        withItems(layout, part, some, index === tables.length - 1 && number === all.length - 1),
      );
    });
  }
  if (layout === 'two_column' || layout === 'comparison') {
    const parts = chunk(slide.columns ?? [], MOST.besides);
    return parts.map((columns, index) => ({ ...slide, columns, points: index === parts.length - 1 ? slide.points : [] }));
  }
  const items = itemsOf(layout, slide);
  const capacity = CAPACITY[layout];
  const parts = capacity && items.length > capacity ? chunk(items, capacity) : [items];
  if (layout !== 'chart' || !slide.chart) {
    return parts.length > 1 ? parts.map((some, index) => withItems(layout, slide, some, index === parts.length - 1)) : [slide];
  }
  const charts = chartParts(slide.chart);
  return Array.from({ length: Math.max(charts.length, parts.length) }, (_, index) => ({
    ...slide,
    chart: charts[index] ?? charts.at(-1)!,
    points: (parts[index] ?? []) as Point[],
  }));
}

const joined = (...texts: string[]) => texts.filter(Boolean).join(' - ');

/** Everything on the slide as points, which can go on wherever they must. */
function inWords({ points, stats = [], steps = [], columns = [], quote, table }: OutlineSlide): Point[] {
  return [
    ...stats.map(({ value, label, detail }) => ({ title: value, text: joined(label, detail) })),
    ...steps.map(({ title, detail, date }) => ({ title: joined(date, title), text: detail })),
    ...columns.flatMap(({ heading, points: own }) => [...(heading ? [{ title: heading, text: '' }] : []), ...own]),
    ...(quote ? [quote.text, quote.by].filter(Boolean).map((text) => ({ title: '', text })) : []),
    ...(table?.rows ?? []).flatMap((row) => row.map((text, index) => ({ title: table!.columns[index]!, text })).filter(({ text }) => text)),
    ...points,
  ];
}

/** The place nearest to the middle at which a sentence ends, or else a word. */
export function middleOf(text: string): number {
  const half = text.length / 2;
  const nearest = (ends: RegExp) =>
    Array.from(text.matchAll(ends), (found) => found.index + found[0].length).reduce(
      (best, at) => (Math.abs(at - half) < Math.abs(best - half) ? at : best),
      0,
    );
  const sentence = nearest(/[.!?;:]\s+|[。！？；]|\n+/g);
  return sentence > half / 2 && sentence < half * 1.5 ? sentence : nearest(/\s+|[\u3000-\u9fff\uac00-\ud7a3]/g);
}

/** A slide whose text doesn't fit, as two or as one of another layout; nothing when it can't be divided. `fitsAlone`: it would fit without its remarks. */
export function halves(layout: LayoutName, given: OutlineSlide, fitsAlone: boolean): OutlineSlide[] | undefined {
  // A part of a list is no list of its own that could be laid out in another way.
  const slide = { ...given, intent: layout };
  const aside = layout === 'chart' || hasRemarks(layout);
  const items = itemsOf(layout, slide);
  if (aside && slide.points.length && fitsAlone)
    return [
      { ...slide, points: [] },
      { intent: 'auto', title: slide.title, subtitle: '', points: slide.points, notes: slide.notes },
    ];
  if (items.length > 1) {
    const half = Math.ceil(items.length / 2);
    return [withItems(layout, slide, items.slice(0, half), false), withItems(layout, slide, items.slice(half), true)];
  }
  const longest = Math.max(0, ...(slide.columns ?? []).map(({ points }) => points.length));
  if (SHOWN[layout] === 'columns' && longest > 1) {
    const half = Math.ceil(longest / 2);
    const some = (from: number, to?: number) => ({
      ...slide,
      points: to ? [] : slide.points,
      columns: slide.columns!.map(({ heading, points }) => ({ heading, points: points.slice(from, to) })).filter(({ points }) => points.length || from === 0),
    });
    return [some(0, half), some(half)];
  }
  if (layout === 'chart') return undefined;
  if (layout === 'full_image')
    return [{ ...slide, intent: 'image', subtitle: '', points: [...(slide.subtitle ? [{ title: '', text: slide.subtitle }] : []), ...slide.points] }];
  const [only] = items as Point[];
  if (layout !== 'bullets' && layout !== 'image') {
    const { title, subtitle, image, icon, notes } = slide;
    const points = inWords(slide);
    return points.length ? [{ intent: 'bullets', title, subtitle, points, notes, ...(image && { image }), ...(icon && { icon }) }] : undefined;
  }
  if (!only) return undefined;
  const point = only.text.length > only.title.length ? only : { ...only, title: '', text: written(only) };
  const at = middleOf(point.text);
  if (!at || at >= point.text.length) return undefined;
  const parts = [
    { ...point, text: point.text.slice(0, at).trim() },
    { title: '', text: point.text.slice(at).trim() },
  ];
  return parts.map((part, index) => withItems(layout, slide, [part], index === 1));
}
