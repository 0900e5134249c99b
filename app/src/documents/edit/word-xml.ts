/** Content blocks as the XML of a Word document, to be put into one that exists. */
import { blocksOf, type DocumentBlock, type DocumentContent } from '../blocks';
import { isRtl, plain, runs } from '../inline';
import { countedItems } from '../list-numbers';
import { DocError } from '../paths';
import { escapeXml } from '../xml-text';

const HEADING_SIZES = [36, 30, 26, 24, 22, 22];
const BORDERS = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
  .map((side) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="A6A6A6"/>`)
  .join('');

/** The styles that a document has for headings, by level. */
type HeadingStyles = Map<number, string>;

/** What new blocks take over from the document. */
export interface Surroundings {
  headings: HeadingStyles;
  /** The properties of an item of the list that they go into, which the program numbers by itself. */
  item?: string;
}

interface ParagraphLook {
  item?: string;
  style?: string;
  bold?: boolean;
  size?: number;
  prefix?: string;
  level?: number;
}

const wrapped = (name: string, inner: string): string => inner && `<w:${name}>${inner}</w:${name}>`;

function runXml({ text, bold, italic, code }: ReturnType<typeof runs>[number], rtl: boolean, own: string): string {
  const properties = wrapped(
    'rPr',
    [
      bold && !own.includes('<w:b/>') ? '<w:b/><w:bCs/>' : '',
      italic ? '<w:i/><w:iCs/>' : '',
      code ? '<w:rFonts w:ascii="Consolas" w:hAnsi="Consolas"/>' : '',
      rtl ? '<w:rtl/>' : '',
      own,
    ].join(''),
  );
  return text
    .split('\n')
    .map((line) => `<w:r>${properties}<w:t xml:space="preserve">${escapeXml(line)}</w:t></w:r>`)
    .join('<w:r><w:br/></w:r>');
}

function paragraphXml(text: string, { item, style, bold, size, prefix, level = 0 }: ParagraphLook = {}): string {
  const rtl = isRtl(plain(text));
  const own = `${bold ? '<w:b/><w:bCs/>' : ''}${size ? `<w:sz w:val="${size}"/><w:szCs w:val="${size}"/>` : ''}`;
  const properties = `${style ? `<w:pStyle w:val="${escapeXml(style)}"/>` : ''}${rtl ? '<w:bidi/>' : ''}${level > 0 ? `<w:ind w:left="${level * 360}"/>` : ''}`;
  const words = [...(prefix ? [{ text: prefix }] : []), ...runs(text)].map((run) => runXml(run, rtl, own));
  return `<w:p>${item ?? wrapped('pPr', properties)}${words.join('')}</w:p>`;
}

function tableXml({ rows, header }: Extract<DocumentBlock, { type: 'table' }>): string {
  const columns = Math.max(1, ...rows.map((row) => row.length));
  const places = Array.from({ length: columns }, (_, column) => column);
  const cell = (text = '', bold = false) => `<w:tc><w:tcPr><w:tcW w:w="0" w:type="auto"/></w:tcPr>${paragraphXml(text, { bold })}</w:tc>`;
  const body = rows.map((row, index) => `<w:tr>${places.map((column) => cell(row[column], header && index === 0)).join('')}</w:tr>`).join('');
  const direction = isRtl(rows.flat().join(' ')) ? '<w:bidiVisual/>' : '';
  return [
    `<w:tbl><w:tblPr>${direction}<w:tblW w:w="5000" w:type="pct"/><w:tblBorders>${BORDERS}</w:tblBorders></w:tblPr>`,
    `<w:tblGrid>${'<w:gridCol/>'.repeat(columns)}</w:tblGrid>${body}</w:tbl><w:p/>`,
  ].join('');
}

export function blocksXml(content: DocumentContent, { headings, item }: Surroundings): string {
  return blocksOf(content)
    .map((block) => {
      switch (block.type) {
        case 'heading': {
          const style = headings.get(block.level);
          return paragraphXml(block.text, style ? { style } : { style: `Heading${block.level}`, bold: true, size: HEADING_SIZES[block.level - 1]! });
        }
        case 'paragraph': {
          // One numbered line alone is taken for a paragraph.
          const alone = item && /^\d+\. +(.*)$/s.exec(block.text)?.[1];
          return alone ? paragraphXml(alone, { item }) : paragraphXml(block.text);
        }
        case 'code':
          return paragraphXml(block.text);
        case 'list':
          return countedItems(block)
            .map(({ text, level, ordered, count }) => paragraphXml(text, item && level === 0 ? { item } : { level, prefix: ordered ? `${count}. ` : '• ' }))
            .join('');
        case 'pagebreak':
          return '<w:p><w:r><w:br w:type="page"/></w:r></w:p>';
        case 'table':
          return block.rows.length > 0 ? tableXml(block) : '';
        default:
          throw new DocError('Images can be added when creating a Word document (document_create), not in an edit.');
      }
    })
    .join('');
}
