/** Content blocks as the XML of a Word document, in the look of the one that they are put into. */
import { blocksOf, type DocumentBlock, type DocumentContent } from '../blocks';
import { isRtl, runs, type TextRun } from '../inline';
import { countedItems } from '../list-numbers';
import type { WordBlock } from '../office/word-blocks';
import { DocError } from '../paths';
import { escapeXml } from '../xml-text';
import type { Look, TextLook } from './word-look';

/**
 * Half-points by heading level, for documents that have no style for that level: level 2 takes 30,
 * which Word shows as 15 points.
 */
const HEADING_SIZES = [36, 30, 26, 24, 22, 22];
const BORDERS = `<w:tblBorders>${['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
  .map((side) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="A6A6A6"/>`)
  .join('')}</w:tblBorders>`;
const PLAIN: TextLook = { paragraph: '', run: '' };
const BOLD = '<w:b/><w:bCs/>';
/** What may only come after the direction in a paragraph's properties. */
const AFTER_DIRECTION =
  /<w:(?:adjustRightInd|snapToGrid|spacing|ind|contextualSpacing|mirrorIndents|suppressOverlap|jc|textDirection|textAlignment|textboxTightWrap|outlineLvl)\b|$/;

/** Where the new blocks go: the document's blocks, and the index of the one beside them. */
export interface Place {
  look: Look;
  body: TextLook;
  blocks: WordBlock[];
  /**
   * The nearest list and the nearest table are measured from this index. For appended content it
   * is the last block's.
   */
  at: number;
  /** Items that are put beside one of a list go into that list. */
  inList: boolean;
}

/**
 * Empty content gives an empty string, so that no hollow pPr or rPr is written.
 */
const wrapped = (name: string, inner: string): string => inner && `<w:${name}>${inner}</w:${name}>`;

/**
 * Word's schema fixes the order of a run's settings: style, fonts, bold, italic, struck, the rest,
 * underline, direction. So the fonts are cut out of the look's own XML and put in front again, and
 * code can swap them for its own without a second rFonts.
 */
function runXml({ text, bold, italic, struck, code: isCode, link }: TextRun, rtl: boolean, own: string, linkStyle: string | undefined): string {
  const fonts = isCode ? '<w:rFonts w:ascii="Consolas" w:hAnsi="Consolas"/>' : (/<w:rFonts\b[^>]*\/>/.exec(own)?.[0] ?? '');
  const rest = own.replace(/<w:rFonts\b[^>]*\/>/, '');
  const linked = link && linkStyle ? `<w:rStyle w:val="${escapeXml(linkStyle)}"/>` : '';
  const underlined = link && !linkStyle ? '<w:u w:val="single"/>' : '';
  // A look that is bold already, such as that of a header cell, must not get the setting twice.
  const strong = bold && !rest.includes('<w:b/>') ? BOLD : '';
  const properties = wrapped(
    'rPr',
    `${linked}${fonts}${strong}${italic ? '<w:i/><w:iCs/>' : ''}${struck ? '<w:strike/>' : ''}${rest}${underlined}${rtl ? '<w:rtl/>' : ''}`,
  );
  // A line break has an element of its own: "a\nb" becomes two text runs with a w:br run between
  // them. Without xml:space, the blanks at the edges of a piece could be lost.
  const words = text
    .split('\n')
    .map((line) => `<w:r>${properties}<w:t xml:space="preserve">${escapeXml(line)}</w:t></w:r>`)
    .join('<w:r><w:br/></w:r>');
  // The address stands in quotation marks inside the field's code, where a quotation mark would
  // end it and a backslash begins an escape.
  const address = link?.replaceAll('"', '%22').replaceAll('\\', '\\\\');
  const at = (edge: string) => `<w:r><w:fldChar w:fldCharType="${edge}"/></w:r>`;
  const code = `<w:r><w:instrText xml:space="preserve">${escapeXml(` HYPERLINK "${address}" `)}</w:instrText></w:r>`;
  return address ? at('begin') + code + at('separate') + words + at('end') : words;
}

/** A text is read as Markdown, pieces are written as they are. */
export function paragraphXml(content: string | TextRun[], { paragraph, run }: TextLook, linkStyle?: string, prefix = ''): string {
  const pieces = typeof content === 'string' ? runs(content) : content;
  const rtl = isRtl(pieces.map(({ text }) => text).join(''));
  // The schema wants w:bidi before spacing, indents and alignment, so it goes in front of the
  // first of these: keepLines, jc becomes keepLines, bidi, jc. If none is there, the pattern
  // matches the end and it is added last.
  const properties = rtl && !paragraph.includes('<w:bidi') ? paragraph.replace(AFTER_DIRECTION, (next) => `<w:bidi/>${next}`) : paragraph;
  const words = [...(prefix ? [{ text: prefix }] : []), ...pieces].map((piece) => runXml(piece, rtl, run, linkStyle));
  return `<w:p>${wrapped('pPr', properties)}${words.join('')}</w:p>`;
}

function tableXml({ rows, header }: Extract<DocumentBlock, { type: 'table' }>, { look, blocks, at }: Place): string {
  const model = look.table(blocks, at);
  // The longest row sets the number of columns; shorter rows are filled up with empty cells.
  const columns = Math.max(1, ...rows.map((row) => row.length));
  const total = model?.widths.reduce((sum, width) => sum + width, 0) ?? 0;
  // The model's widths are taken over when it has as many columns. Otherwise its total is shared
  // out evenly, 9000 over 4 columns giving 2250 each. Without a model the total is 0, and the
  // cells below get an automatic width.
  const widths = Array.from({ length: columns }, (_, column) => (model?.widths.length === columns ? model.widths[column]! : Math.floor(total / columns)));
  const cell = (text = '', column: number, isHead: boolean) => {
    // The last column copies the model's last cell, and the others stop at the one before it: 5
    // columns after a model of 3 take its cells 0, 1, 1, 1, 2. A model with a single cell lends
    // that one to all columns.
    const likes = model?.cells[isHead ? 0 : 1] ?? [];
    // The cells at the right edge may have a border of their own.
    const like = (column === columns - 1 ? undefined : likes[Math.min(column, likes.length - 2)]) ??
      likes.at(-1) ?? { ...PLAIN, cell: '', run: isHead ? BOLD : '' };
    const width = widths[column] ? `<w:tcW w:w="${widths[column]}" w:type="dxa"/>` : '<w:tcW w:w="0" w:type="auto"/>';
    return `<w:tc><w:tcPr>${width}${like.cell}</w:tcPr>${paragraphXml(text, like, look.link)}</w:tc>`;
  };
  const lines = rows.map((row, index) => `<w:tr>${widths.map((_, column) => cell(row[column], column, header && index === 0)).join('')}</w:tr>`).join('');
  const own = look.grid ? `<w:tblStyle w:val="${escapeXml(look.grid)}"/><w:tblW w:w="5000" w:type="pct"/>` : `<w:tblW w:w="5000" w:type="pct"/>${BORDERS}`;
  const direction = isRtl(rows.flat().join(' ')) ? '<w:bidiVisual/>' : '';
  // The direction has to follow the table's style directly, or come first if there is none. The
  // model's own direction was left out by the look, so it can't stand twice.
  const properties = (model?.properties ?? own).replace(/^(?:<w:tblStyle\b[^>]*>)?/, (style) => style + direction);
  const grid = widths.map((width) => (width ? `<w:gridCol w:w="${width}"/>` : '<w:gridCol/>')).join('');
  // The empty paragraph keeps a table that follows from growing into this one, and gives the end
  // of a section a paragraph to hold its layout.
  return `<w:tbl><w:tblPr>${properties}</w:tblPr><w:tblGrid>${grid}</w:tblGrid>${lines}</w:tbl><w:p/>`;
}

export function blocksXml(content: DocumentContent, place: Place): string {
  const { look, body, blocks, at, inList } = place;
  return blocksOf(content)
    .map((block) => {
      switch (block.type) {
        case 'heading': {
          const style = look.heading(block.level);
          if (style) return paragraphXml(block.text, { paragraph: `<w:pStyle w:val="${escapeXml(style)}"/>`, run: '' }, look.link);
          // Without a style, the outline level (counted from 0, so 1 for level 2) is what still
          // marks the paragraph as a heading.
          const size = HEADING_SIZES[block.level - 1]!;
          const run = `${BOLD}<w:sz w:val="${size}"/><w:szCs w:val="${size}"/>`;
          return paragraphXml(block.text, { paragraph: `<w:outlineLvl w:val="${block.level - 1}"/>`, run }, look.link);
        }
        case 'paragraph': {
          // One numbered line alone is taken for a paragraph.
          const alone = inList && /^\d+\\?\. +(.*)$/s.exec(block.text)?.[1];
          // The typed number is dropped, because the list counts by itself: "3. Check" beside a
          // list item becomes an item "Check".
          return alone ? paragraphXml(alone, look.list(blocks, at, true, 1, true)!(0), look.link) : paragraphXml(block.text, body, look.link);
        }
        case 'code':
          // Passed as a piece and not as a string, so that signs in the code aren't read as
          // Markdown.
          return paragraphXml([{ text: block.text, code: true }], body);
        case 'list': {
          // Asking for a numbered look may add a new list definition to the document. It is asked
          // for once per kind, or each item would start a list of its own at the first number.
          const looks = new Map<boolean, ReturnType<Look['list']>>();
          const lookFor = (ordered: boolean) => {
            if (!looks.has(ordered)) looks.set(ordered, look.list(blocks, at, ordered, block.start ?? 1, inList));
            return looks.get(ordered);
          };
          return countedItems(block)
            .map(({ text, level, ordered, count }) => {
              // Beside a list item, all items join that one list, so the outer kind decides for
              // nested ones too.
              const item = lookFor(inList ? block.ordered : ordered)?.(level);
              if (item) return paragraphXml(text, item, look.link);
              const style = /^<w:pStyle\b[^>]*>/.exec(body.paragraph)?.[0] ?? '';
              // With no list to imitate, the marker is written as text. Just the style of the
              // body's paragraph settings is kept, and level 2 is indented by 720, which is 36
              // points.
              const indented = { ...body, paragraph: `${style}${level > 0 ? `<w:ind w:left="${level * 360}"/>` : ''}` };
              return paragraphXml(text, indented, look.link, ordered ? `${count}. ` : '• ');
            })
            .join('');
        }
        case 'pagebreak':
          return '<w:p><w:r><w:br w:type="page"/></w:r></w:p>';
        case 'table':
          return block.rows.length > 0 ? tableXml(block, place) : '';
        default:
          throw new DocError('Images can be added when creating a Word document (document_create), not in an edit.');
      }
    })
    .join('');
}
