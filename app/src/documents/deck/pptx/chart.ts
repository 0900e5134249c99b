/** A native chart and the workbook behind it, which opens when the person chooses to edit the data. */
import ExcelJS from 'exceljs';
import { escapeXml } from '../../xml-text';
import { axisFormat, axisReach, gridValues, isCircular, LEAST_SHARE, sliceText, valueFormat, valueLabels } from '../chart-values';
import type { ChartElement } from '../elements';
import type { Chart } from '../outline';
import { chartColors, type DeckTheme } from '../themes';
import { type Paint, typeface } from './colors';

/**
 * The two ids are free to choose but must differ. The plot names both, and each axis names the
 * other as the one it crosses.
 */
const CATEGORY_AXIS = 111_111_111;
const VALUE_AXIS = 222_222_222;

/**
 * Makes a single letter, so the index runs from 0 for A to 25 for Z.
 */
const column = (index: number) => String.fromCharCode('A'.charCodeAt(0) + index);
/**
 * Row 1 holds the names, so span(1, 4) is Sheet1!$B$2:$B$5. This has to match the rows that
 * chartWorkbook writes.
 */
const span = (index: number, count: number) => `Sheet1!$${column(index)}$2:$${column(index)}$${count + 1}`;

/**
 * A null is counted but gets no point: [5, null, 7] gives a count of 3 with points 0 and 2. The
 * later values keep their places, and the chart shows a gap.
 */
const cache = (values: (string | number | null)[]) =>
  `<c:ptCount val="${values.length}"/>${values.map((value, index) => (value === null ? '' : `<c:pt idx="${index}"><c:v>${escapeXml(String(value))}</c:v></c:pt>`)).join('')}`;

const noLine = '<a:ln><a:noFill/></a:ln>';
/**
 * Widths are given in points and written in units of 12,700 to the point, so 0.75 becomes 9525.
 */
const line = (width: number, fill: string) => `<a:ln w="${Math.round(width * 12_700)}" cap="rnd">${fill}<a:round/></a:ln>`;

/**
 * Builds the pieces first and joins them at the end. The format prescribes the order of elements
 * within each parent, so pieces can't be swapped freely even where the result would look the same.
 * The element's span is renamed because a function here has that name.
 */
export function chartXml({ chart, language, span: shown, ...box }: ChartElement, { t, rtl, paint }: { t: DeckTheme; rtl: boolean; paint: Paint }): string {
  const { type, labels, series, unit, title } = chart;
  const circular = isCircular(chart);
  const stacked = type === 'stacked_column';
  // In a pie or doughnut each label has its colour, elsewhere each series.
  const colors = chartColors(t, circular ? labels.length : series.length);
  const colorOf = (index: number) => colors[index]!;
  // Escaped once here, because it is put into an attribute as well as between tags.
  const format = escapeXml(valueFormat(chart, language));
  const face = typeface(rtl ? 'Arial' : t.body);

  // Sizes are written in hundredths of a point: 14 becomes 1400.
  const look = (size: number, color: string, bold = false) => `<a:defRPr sz="${size * 100}" b="${bold ? 1 : 0}">${paint(color)}${face}</a:defRPr>`;
  const textStyle = (size: number, color: string, bold = false) =>
    `<c:txPr><a:bodyPr/><a:lstStyle/><a:p><a:pPr>${look(size, color, bold)}</a:pPr><a:endParaRPr lang="en-US"/></a:p></c:txPr>`;
  const heading = (text: string, size: number, color: string) =>
    `<c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/><a:p><a:pPr>${look(size, color)}</a:pPr><a:r><a:rPr sz="${size * 100}" b="0">${paint(color)}${face}</a:rPr><a:t>${escapeXml(text)}</a:t></a:r></a:p></c:rich></c:tx><c:overlay val="0"/></c:title>`;

  // Areas and doughnuts have no choice of place.
  const position = { pie: 'ctr', stacked_column: 'ctr', line: 't', column: 'outEnd', bar: 'outEnd', area: '', doughnut: '' }[type];
  const show = ({ value = false, share = false }) =>
    `<c:showLegendKey val="0"/><c:showVal val="${value ? 1 : 0}"/><c:showCatName val="0"/><c:showSerName val="0"/><c:showPercent val="${share ? 1 : 0}"/><c:showBubbleSize val="0"/>`;
  // Circles show bold shares in percent, the others their values in the chart's own format. The
  // place is left out where the type allows none.
  const mark = (color: string, size = 12) =>
    `<c:numFmt formatCode="${circular ? '0%' : format}" sourceLinked="0"/><c:spPr><a:noFill/>${noLine}</c:spPr>${textStyle(size, color, circular)}${position && `<c:dLblPos val="${position}"/>`}${show({ value: !circular, share: circular })}`;
  // Negative and missing values count as nothing. If nothing is left, the total is 1, so that the
  // shares become 0 instead of a division by zero.
  const total = series[0].values.reduce<number>((sum, value) => sum + Math.max(0, value ?? 0), 0) || 1;
  const sliceMarks = () =>
    labels.map((_, index) => {
      // With values of 60, 30 and 10 the last share is 0.1. A slice gets its label only above
      // LEAST_SHARE, in a colour chosen to suit the slice; otherwise the label is deleted.
      const look = (series[0].values[index] ?? 0) / total > LEAST_SHARE ? mark(sliceText(colorOf(index))) : '<c:delete val="1"/>';
      return `<c:dLbl><c:idx val="${index}"/>${look}</c:dLbl>`;
    });
  const marks = valueLabels(chart, language, box);
  // Circles label each slice on its own. Others either switch all labels off or delete single
  // ones, and the deletions have to come before the settings for the rest.
  const valueMarks = (order: number) => {
    if (circular) return `<c:dLbls>${sliceMarks().join('')}${mark('FFFFFF')}<c:showLeaderLines val="0"/></c:dLbls>`;
    if (!marks.size) return `<c:dLbls>${show({})}</c:dLbls>`;
    const hidden = labels.map((_, index) => (marks.isShown(order, index) ? '' : `<c:dLbl><c:idx val="${index}"/><c:delete val="1"/></c:dLbl>`));
    return `<c:dLbls>${hidden.join('')}${mark(stacked ? sliceText(colorOf(order)) : t.text, marks.size)}</c:dLbls>`;
  };

  const categories = `<c:cat><c:strRef><c:f>${span(0, labels.length)}</c:f><c:strCache>${cache(labels)}</c:strCache></c:strRef></c:cat>`;
  // The outline in the background colour separates neighbouring slices.
  const slices = labels
    .map((_, index) => `<c:dPt><c:idx val="${index}"/><c:bubble3D val="0"/><c:spPr>${paint(colorOf(index))}${line(1.5, paint(t.bg))}</c:spPr></c:dPt>`)
    .join('');
  // Without this switch, bars below zero could lose their fill and appear white.
  const styles = {
    pie: slices,
    doughnut: slices,
    line: '',
    area: '',
    bar: '<c:invertIfNegative val="0"/>',
    column: '<c:invertIfNegative val="0"/>',
    stacked_column: '<c:invertIfNegative val="0"/>',
  };
  const drawn = series.map(({ name, values }, index) => {
    const fill = paint(colorOf(index));
    // Circles get no fill here, because each slice brings its own.
    const shape = type === 'line' ? line(3, fill) : type === 'area' ? `${paint(colorOf(index), 65)}${line(3, fill)}` : circular ? '' : fill;
    const dots = type === 'line' ? `<c:marker><c:symbol val="circle"/><c:size val="9"/><c:spPr>${fill}${noLine}</c:spPr></c:marker>` : '';
    return [
      `<c:ser><c:idx val="${index}"/><c:order val="${index}"/>`,
      `<c:tx><c:strRef><c:f>Sheet1!$${column(index + 1)}$1</c:f><c:strCache>${cache([name])}</c:strCache></c:strRef></c:tx>`,
      shape && `<c:spPr>${shape}</c:spPr>`,
      dots,
      styles[type],
      valueMarks(index),
      categories,
      `<c:val><c:numRef><c:f>${span(index + 1, labels.length)}</c:f><c:numCache><c:formatCode>${format}</c:formatCode>${cache(values)}</c:numCache></c:numRef></c:val>`,
      type === 'line' && '<c:smooth val="0"/>',
      '</c:ser>',
    ]
      .filter(Boolean)
      .join('');
  });

  const axisIds = `<c:axId val="${CATEGORY_AXIS}"/><c:axId val="${VALUE_AXIS}"/>`;
  // An overlap of 100 puts the stacked series exactly above each other; without it they would
  // stand side by side.
  const bars = `<c:barChart><c:barDir val="${type === 'bar' ? 'bar' : 'col'}"/><c:grouping val="${stacked ? 'stacked' : 'clustered'}"/><c:varyColors val="0"/>${drawn.join('')}<c:gapWidth val="70"/>${stacked ? '<c:overlap val="100"/>' : ''}${axisIds}</c:barChart>`;
  // Functions, so that only the chosen type is put together.
  const plot = {
    pie: () => `<c:pieChart><c:varyColors val="1"/>${drawn.join('')}<c:firstSliceAng val="0"/></c:pieChart>`,
    doughnut: () => `<c:doughnutChart><c:varyColors val="1"/>${drawn.join('')}<c:firstSliceAng val="0"/><c:holeSize val="58"/></c:doughnutChart>`,
    line: () => `<c:lineChart><c:grouping val="standard"/><c:varyColors val="0"/>${drawn.join('')}<c:marker val="1"/>${axisIds}</c:lineChart>`,
    area: () => `<c:areaChart><c:grouping val="standard"/><c:varyColors val="0"/>${drawn.join('')}${axisIds}</c:areaChart>`,
    bar: () => bars,
    column: () => bars,
    stacked_column: () => bars,
  }[type]();

  const lying = type === 'bar';
  const [least] = axisReach(chart);
  // The first and last of the five gridlines become the ends of the axis. Without a given span
  // both stay undefined, and the program that opens the chart picks them.
  const [lowest, , , , highest] = shown ? gridValues(...shown) : [];
  // The numbers of losses would stand on the names beside the bars.
  const low = lowest ?? (lying && marks.size > 0 && least < 0 ? least : undefined);
  // The maximum has to stand before the minimum.
  const limits = `${highest === undefined ? '' : `<c:max val="${highest}"/>`}${low === undefined ? '' : `<c:min val="${low}"/>`}`;
  // Returns three pieces, cut at the bars, because each axis puts its own elements between them.
  // Names stay at the low edge even when values fall below zero. Lying bars that carry their
  // numbers need no numbers on the axis.
  const axis = (id: number, other: number, place: string, reversed: boolean) =>
    `<c:axId val="${id}"/><c:scaling><c:orientation val="${reversed ? 'maxMin' : 'minMax'}"/>${id === VALUE_AXIS ? limits : ''}</c:scaling><c:delete val="0"/><c:axPos val="${place}"/>|<c:majorTickMark val="none"/><c:minorTickMark val="none"/><c:tickLblPos val="${id === CATEGORY_AXIS ? 'low' : lying && marks.size ? 'none' : 'nextTo'}"/>|<c:crossAx val="${other}"/>`.split(
      '|',
    );
  // Lying bars would otherwise count upwards from the bottom, with the first name last.
  const [nameStart, nameTicks, nameEnd] = axis(CATEGORY_AXIS, VALUE_AXIS, lying ? 'l' : 'b', lying);
  const [valueStart, valueTicks, valueEnd] = axis(VALUE_AXIS, CATEGORY_AXIS, lying ? 'b' : 'l', false);
  const grid = `<c:majorGridlines><c:spPr>${line(0.75, paint(t.muted, 70))}</c:spPr></c:majorGridlines>`;
  // Circles have no axes, and their plots accordingly name no axis ids.
  const axes = circular
    ? ''
    : [
        `<c:catAx>${nameStart}<c:numFmt formatCode="General" sourceLinked="0"/>${nameTicks}<c:spPr>${line(1, paint(t.muted))}</c:spPr>`,
        `${textStyle(14, t.text)}${nameEnd}<c:crosses val="autoZero"/><c:auto val="0"/><c:lblAlgn val="ctr"/><c:lblOffset val="100"/><c:tickLblSkip val="1"/><c:noMultiLvlLbl val="1"/></c:catAx>`,
        `<c:valAx>${valueStart}${lying && marks.size ? '' : grid}${unit ? heading(unit, 12, t.muted) : ''}<c:numFmt formatCode="${escapeXml(axisFormat(chart, language))}" sourceLinked="0"/>${valueTicks}<c:spPr>${noLine}</c:spPr>`,
        // The first bar stands at the top, and the values still below the last.
        `${textStyle(12, t.muted)}${valueEnd}<c:crosses val="${lying ? 'max' : 'autoZero'}"/><c:crossBetween val="between"/></c:valAx>`,
      ].join('');
  // A single series needs no legend, but slices do, as their names stand nowhere else.
  const legend = circular || series.length > 1 ? `<c:legend><c:legendPos val="b"/><c:overlay val="0"/>${textStyle(14, t.text)}</c:legend>` : '';
  const ground = `<c:spPr>${paint(t.bg)}${noLine}</c:spPr>`;
  // The id rId1 must be the chart's relationship to its workbook, or the data cannot be opened for
  // editing. Without a title, the automatic one is switched off, since a single series would
  // otherwise lend its name.
  return [
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>',
    '<c:chartSpace xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart" xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships">',
    `<c:date1904 val="0"/><c:roundedCorners val="0"/><c:chart>${title ? heading(title, 16, t.text) : ''}<c:autoTitleDeleted val="${title ? 0 : 1}"/>`,
    `<c:plotArea><c:layout/>${plot}${axes}${ground}</c:plotArea>${legend}<c:plotVisOnly val="1"/><c:dispBlanksAs val="gap"/></c:chart>`,
    `${ground}<c:externalData r:id="rId1"><c:autoUpdate val="0"/></c:externalData></c:chartSpace>`,
  ].join('');
}

/**
 * Writes the same data that chartXml caches, in the cells its references name. If the two
 * differed, the chart would change as soon as somebody edited the data.
 */
export async function chartWorkbook({ labels, series }: Chart): Promise<Buffer> {
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet('Sheet1');
  // The empty first cell moves the series names to B1 and onwards, above their values.
  sheet.addRow([null, ...series.map(({ name }) => name)]);
  // One row for each label, with the value of every series at that position; a null leaves its
  // cell empty.
  for (const [index, label] of labels.entries()) sheet.addRow([label, ...series.map(({ values }) => values[index])]);
  return Buffer.from(await workbook.xlsx.writeBuffer());
}
