/** Writes a new Word document from content blocks. */
import { basename, extname } from 'node:path';
import {
  AlignmentType,
  BorderStyle,
  Document,
  ExternalHyperlink,
  Footer,
  HeadingLevel,
  ImageRun,
  type IParagraphOptions,
  type IRunOptions,
  type ISectionOptions,
  LevelFormat,
  LineRuleType,
  Packer,
  PageBreak,
  PageNumber,
  PageOrientation,
  Paragraph,
  type ParagraphChild,
  ShadingType,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from 'docx';
import { blocksOf, type DocumentBlock, type DocumentContent, directionOf, isListRtl, withoutTitle } from './blocks';
import { loadPicture } from './drawings';
import { fit } from './images';
import { type Direction, isRtl, plain, runs } from './inline';
import { countedItems } from './list-numbers';
import { writeInProject } from './paths';
import { columnWidths, fitTable, numberColumns, pagesFor, wholeNumbers } from './tables';
import { xmlText } from './xml-text';

/**
 * Word takes the `cs` font for complex scripts such as Arabic and Hebrew, and the others for the
 * remaining letters.
 */
const FONT = { ascii: 'Calibri', hAnsi: 'Calibri', eastAsia: 'Calibri', cs: 'Arial' };
const CODE_FONT = { ascii: 'Consolas', hAnsi: 'Consolas', cs: 'Arial' };
const INK = '1F1E1C';
const QUIET = '57534A';
const RULE = 'CFC9BC';
const HEADER_FILL = 'EDEBE7';
/**
 * Looked up with a block's level less one, so the order matters.
 */
const HEADINGS = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
];
/**
 * A list definition in Word has nine levels at most.
 */
const LIST_LEVELS = 9;
/** In twentieths of a point: a page's sides and margins. */
const [SHORT, LONG, MARGIN] = [11_906, 16_838, 1440];

/**
 * Takes points and turns them into Word's units: letters in half points, spacing in twentieths,
 * line height in 240ths of a line. `headingStyle(18, 20)` gives size 36 and 400 before it.
 * `keepNext` holds a heading on the page of what follows.
 */
const headingStyle = (points: number, before: number) => ({
  run: { font: FONT, size: points * 2, bold: true, color: INK },
  paragraph: { spacing: { before: before * 20, after: 80, line: 259, lineRule: LineRuleType.AUTO }, keepNext: true, keepLines: true },
});

/**
 * The 22 half points of the body are the 11 points that `table` compares with, so the two have to
 * change together.
 */
const styles = {
  default: {
    document: { run: { font: FONT, size: 22 }, paragraph: { spacing: { after: 140, line: 276, lineRule: LineRuleType.AUTO } } },
    title: {
      run: { font: FONT, size: 52, bold: true, color: INK },
      paragraph: { spacing: { after: 240, line: 240, lineRule: LineRuleType.AUTO }, keepNext: true },
    },
    heading1: headingStyle(18, 20),
    heading2: headingStyle(14, 16),
    heading3: headingStyle(12, 12),
    heading4: headingStyle(11, 10),
    heading5: headingStyle(11, 8),
    heading6: headingStyle(11, 8),
  },
};

/** A number of three digits needs more than the usual room before its text. */
const hanging = (count: number): number => Math.max(360, 120 * (String(count).length + 1));

/**
 * `start` holds for the outermost level only; deeper ones begin at 1. `last` is the highest number
 * to expect and sets the room before the text: up to 99 it stays at 360, from 100 on it is 480.
 */
const levels = (format: (typeof LevelFormat)[keyof typeof LevelFormat], text: (level: number) => string, { start = 1, last = 1 } = {}) =>
  Array.from({ length: LIST_LEVELS }, (_, level) => ({
    level,
    format,
    text: text(level),
    start: level === 0 ? start : 1,
    alignment: AlignmentType.START,
    style: { paragraph: { indent: { left: 720 + level * 360, hanging: hanging(last) } } },
  }));

/**
 * Ties a list's items to their definition in `numbering`, so both sides must take the name from
 * here. A list without a start gets the same name as one that starts at 1.
 */
const numbersFrom = (start = 1): string => `av-numbers-${start}`;

/** Lists that begin with the same number share a definition. */
const numbering = (blocks: DocumentBlock[]) => {
  const lists = blocks.filter((block) => block.type === 'list');
  // The highest number in any ordered list of the document. All numbered definitions share it, so
  // that their texts are indented alike. The leading 1 covers documents without lists.
  const last = Math.max(1, ...lists.flatMap((list) => countedItems(list).map(({ ordered, count }) => (ordered ? count : 1))));
  return {
    config: [
      { reference: 'av-bullets', levels: levels(LevelFormat.BULLET, (level) => (level % 2 ? '◦' : '•')) },
      ...[...new Set(lists.map((list) => list.start ?? 1))].map((start) => ({
        reference: numbersFrom(start),
        levels: levels(LevelFormat.DECIMAL, (level) => `%${level + 1}.`, { start, last }),
      })),
    ],
  };
};

/** One run for each line, the later ones after a line break. */
const lineRuns = (text: string, options: IRunOptions): TextRun[] =>
  text.split('\n').map((line, index) => new TextRun({ ...options, text: line, ...(index > 0 && { break: 1 }) }));

/**
 * `bold` and `size` belong to runs in Word, not to paragraphs, so they are taken out of the
 * options and put on every run. `size` is in points here.
 */
function paragraph(
  text: string,
  direction: Direction | undefined,
  { bold, size, ...options }: IParagraphOptions & { bold?: boolean; size?: number } = {},
): Paragraph {
  // Judged by the text without its inline marks. Right-to-left text then needs both settings:
  // `bidirectional` for the paragraph and `rightToLeft` for each run.
  const rtl = isRtl(plain(text), direction);
  return new Paragraph({
    ...options,
    ...(rtl && { bidirectional: true }),
    children: runs(text).flatMap((run): ParagraphChild[] => {
      const words = lineRuns(run.text, {
        ...(size && { size: size * 2 }),
        ...((bold || run.bold) && { bold: true }),
        ...(run.italic && { italics: true }),
        ...(run.struck && { strike: true }),
        ...(run.code && { font: CODE_FONT }),
        ...(run.link && { style: 'Hyperlink' }),
        ...(rtl && { rightToLeft: true }),
      });
      // All lines of a linked text go into one hyperlink, so that a line break doesn't cut it in
      // two.
      return run.link ? [new ExternalHyperlink({ link: run.link, children: words })] : words;
    }),
  });
}

/**
 * `room` is in twentieths of a point, while fitTable counts in points. A standing page leaves
 * 11906 - 2880 = 9026, which is about 451 points, the same room that pagesFor reckons with.
 */
function table({ rows: given, header }: Extract<DocumentBlock, { type: 'table' }>, direction: Direction | undefined, room: number): (Table | Paragraph)[] {
  // Done before anything is measured, so that the widths are worked out for the very text that is
  // written.
  const rows = given.map((row) => row.map(wholeNumbers));
  const { size, padding } = fitTable(rows, room / 20);
  const columns = Math.max(1, ...rows.map((row) => row.length));
  const border = { style: BorderStyle.SINGLE, size: 4, color: RULE };
  const rtl = isRtl(rows.flat().join(' '), direction);
  const numbers = numberColumns(rows, header);
  // The same estimate as in fitTable, but in twentieths: 12.4 is 0.62 of a letter's size times 20,
  // and 44 is twice the 22 that the cell margins below take for each point of padding. Five
  // letters at size 11 with padding 5 need 682 + 220 + 20 = 922. If one of these numbers changes,
  // the others have to follow.
  const widths = columnWidths(
    rows.map((row) => row.map((text) => plain(text))),
    room,
    (text) => text.length * size * 12.4 + padding * 44 + 20,
  ).map(Math.round);
  // Letters get a size of their own only below the document's 11 points. The spacing of 0 takes
  // away the 140 that the default style puts after paragraphs, which would leave a gap at the foot
  // of each cell.
  const cell = (text: string, column: number, head: boolean) =>
    new TableCell({
      width: { size: widths[column]!, type: WidthType.DXA },
      ...(head && { shading: { type: ShadingType.CLEAR, color: 'auto', fill: HEADER_FILL } }),
      // A cell without letters follows its table.
      children: [
        paragraph(text, /\p{L}/u.test(text) ? direction : rtl, {
          bold: head,
          ...(size < 11 && { size }),
          spacing: { after: 0 },
          ...(numbers[column] && { alignment: AlignmentType.END }),
        }),
      ],
    });
  if (rows.length === 0) return [];
  // The empty paragraph after the table keeps Word from joining it with a table that follows
  // directly. createDocx takes it away again where a section ends with a table.
  return [
    new Table({
      width: { size: 100, type: WidthType.PERCENTAGE },
      columnWidths: widths,
      margins: { top: 70, bottom: 70, left: padding * 22, right: padding * 22 },
      borders: { top: border, bottom: border, left: border, right: border, insideHorizontal: border, insideVertical: border },
      visuallyRightToLeft: rtl,
      rows: rows.map((row, index) => {
        // Word repeats a row marked as header on each page that the table reaches.
        const head = header && index === 0;
        return new TableRow({
          ...(head && { tableHeader: true }),
          cantSplit: true,
          children: Array.from({ length: columns }, (_, column) => cell(row[column] ?? '', column, head)),
        });
      }),
    }),
    new Paragraph({}),
  ];
}

async function image({ path, width, caption }: Extract<DocumentBlock, { type: 'image' }>, direction: Direction | undefined): Promise<Paragraph[]> {
  const picture = await loadPicture(path);
  // Fits into 600 by 800, with the width that the block asks for, if it gives one.
  const transformation = fit(picture, { maxWidth: 600, maxHeight: 800, width });
  const name = plain(caption);
  const run = new ImageRun({
    type: picture.type,
    data: picture.data,
    transformation,
    altText: { name: name || basename(path), description: name, title: name },
  });
  // With a caption, the picture is held on the same page as the line below it.
  return [
    new Paragraph({ alignment: AlignmentType.CENTER, ...(caption && { keepNext: true }), children: [run] }),
    ...(caption ? [paragraph(caption, direction, { alignment: AlignmentType.CENTER })] : []),
  ];
}

/**
 * Blocks are first grouped into stretches of standing or lying pages; each stretch becomes a
 * section and each block one or more paragraphs or tables in it. The title is set on its own above
 * the first section, which is why withoutTitle goes over the blocks before that.
 */
export async function createDocx(output: string, { title, rtl, ...content }: DocumentContent & { title?: unknown; rtl?: unknown }): Promise<string> {
  const blocks = blocksOf(content);
  const heading = xmlText(String(title ?? ''));
  const direction = directionOf(blocks, heading, rtl);
  const { stretches, note } = pagesFor(withoutTitle(blocks, heading));
  // How many list instances are taken so far, over all sections.
  let instance = 0;

  const wordOf = async (block: DocumentBlock, lies: boolean): Promise<(Paragraph | Table)[]> => {
    switch (block.type) {
      case 'heading':
        return [paragraph(block.text, direction, { heading: HEADINGS[block.level - 1] })];
      case 'paragraph':
        return [paragraph(block.text, direction)];
      case 'code': {
        // Built without `paragraph`, so that signs in code aren't read as inline marks. Each line
        // is a paragraph, and only the last has space after it, which makes them look like one
        // block.
        const lines = block.text.split('\n');
        return lines.map(
          (text, index) =>
            new Paragraph({
              spacing: { after: index === lines.length - 1 ? 140 : 0, line: 252, lineRule: LineRuleType.AUTO },
              shading: { type: ShadingType.CLEAR, color: 'auto', fill: 'F6F4EF' },
              children: [new TextRun({ text, font: { ascii: 'Consolas', hAnsi: 'Consolas' }, size: 20 })],
            }),
        );
      }
      case 'list': {
        const items = countedItems(block);
        // Lists with the same start share a definition, and Word would count on from one to the
        // next without a new instance. Items whose `list` is 0, 0 and 1 take instances 1, 1 and 2
        // in the first block, so the next block begins at 3.
        const first = instance + 1;
        instance += Math.max(1, ...items.map(({ list }) => list + 1));
        const right = isListRtl(blocks, block, direction);
        return items.map(({ text, level, ordered, list }) =>
          paragraph(text, right, {
            spacing: { after: 60 },
            numbering: { reference: ordered ? numbersFrom(block.start) : 'av-bullets', level, instance: first + list },
          }),
        );
      }
      case 'table':
        // Must match the page size of the section, or the columns are measured for another page
        // than they stand on.
        return table(block, direction, (lies ? LONG : SHORT) - 2 * MARGIN);
      case 'image':
        return image(block, direction);
      case 'pagebreak':
        return [new Paragraph({ children: [new PageBreak()] })];
    }
  };

  // The first page goes without a number, so that a letter stays a letter.
  const footer = new Footer({
    children: [new Paragraph({ alignment: AlignmentType.CENTER, children: [new TextRun({ children: [PageNumber.CURRENT], size: 18, color: QUIET })] })],
  });
  // Only the first section names a footer; in Word, later sections without one take over that of
  // the section before. `titlePage` gives the first page a footer of its own, which is left empty.
  const sections: ISectionOptions[] = [];
  for (const [index, { lies, blocks: own }] of stretches.entries()) {
    const children: (Paragraph | Table)[] = heading && index === 0 ? [paragraph(heading, direction, { heading: HeadingLevel.TITLE })] : [];
    for (const block of own) children.push(...(await wordOf(block, lies)));
    // The section ends with a line of its own, which a full page has no room for after another one.
    if (index < stretches.length - 1 && own.at(-1)?.type === 'table') children.pop();
    const orientation = lies ? PageOrientation.LANDSCAPE : PageOrientation.PORTRAIT;
    // The short side is given as the width even for lying pages, because the docx library swaps
    // the two for landscape.
    sections.push({
      properties: { titlePage: index === 0, page: { size: { width: SHORT, height: LONG, orientation } } },
      ...(index === 0 && { footers: { default: footer } }),
      children,
    });
  }
  // Without a title, the file's name without its extension stands in: "plan.docx" gives "plan".
  const document = new Document({
    creator: 'Agent Vantle',
    title: heading || basename(output, extname(output)),
    styles,
    numbering: numbering(blocks),
    sections,
  });
  writeInProject(output, await Packer.toBuffer(document));
  return `${blocks.length} block(s)${note}`;
}
