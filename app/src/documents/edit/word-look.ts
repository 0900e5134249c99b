/** What new blocks take over from the document that they go into, so that they look as if they had always stood there. */
import type { Element } from '@xmldom/xmldom';
import type { Parts } from '../office/parts';
import { stylesOf, type WordBlock } from '../office/word-blocks';
import { childOf, isWord, type ListPlaceInFile } from '../office/word-styles';
import { children, els, NS, parseXml, serialize } from '../office/xml';
import { escapeXml } from '../xml-text';

/** A text's own settings, as the XML inside its properties. */
export interface TextLook {
  paragraph: string;
  run: string;
}
export interface TableLook {
  properties: string;
  /** Of the header row and of a usual one, by column. */
  cells: (TextLook & { cell: string })[][];
  widths: number[];
}

const PLACED = ['sectPr', 'rPr', 'pPrChange', 'keepNext', 'pageBreakBefore', 'framePr', 'outlineLvl'];
const EMPHASIS = [
  'rStyle',
  'b',
  'bCs',
  'i',
  'iCs',
  'u',
  'strike',
  'dstrike',
  'vanish',
  'highlight',
  'vertAlign',
  'rtl',
  'cs',
  'lang',
  'ins',
  'del',
  'rPrChange',
  'noProof',
];

function inner(properties: Element | undefined, without: string[]): string {
  const kept = properties ? children(properties).filter(({ localName }) => !without.includes(localName!)) : [];
  return kept.map((child) => serialize(child).replaceAll(` xmlns:w="${NS.w}"`, '')).join('');
}
const runOf = (paragraph: Element): Element | undefined => els(paragraph, 'w', 'r').find((run) => els(run, 'w', 't').length > 0);

/** The look of one paragraph; an empty one keeps that of the letters to come. Words that are written anew are neither crossed out nor raised. */
export const ownLook = (paragraph: Element | undefined): TextLook => ({
  paragraph: inner(childOf(paragraph, 'pPr'), PLACED),
  run: inner(childOf((paragraph && runOf(paragraph)) ?? childOf(paragraph, 'pPr'), 'rPr'), [
    'rStyle',
    'strike',
    'dstrike',
    'vertAlign',
    'position',
    'ins',
    'del',
    'rPrChange',
    'rtl',
  ]),
});

/** The look that most letters of the text have: neighbours may be captions or signatures. */
export function usualLook(blocks: WordBlock[]): TextLook {
  const letters = new Map<string, { look: TextLook; count: number }>();
  for (const { kind, element, text, list, isContents } of blocks) {
    if (kind !== 'paragraph' || list || isContents || !text || element.parentNode?.localName === 'tc') continue;
    const look = { paragraph: inner(childOf(element, 'pPr'), PLACED), run: inner(childOf(runOf(element), 'rPr'), EMPHASIS) };
    const key = JSON.stringify(look);
    letters.set(key, { look, count: (letters.get(key)?.count ?? 0) + text.length });
  }
  return [...letters.values()].sort((a, b) => b.count - a.count)[0]?.look ?? { paragraph: '', run: '' };
}

export function lookOf(parts: Parts, main: string) {
  const styles = stylesOf(parts, main);

  /** A list of its own that looks like another; with the same definition, the two would be counted on. */
  function likeList(numId: string, start: number): string {
    const part = parts.xml(parts.linked(main, 'numbering')[0]!);
    const root = part.documentElement!;
    const free = (tag: string, name: string) => String(Math.max(0, ...els(part, 'w', tag).map((node) => Number(node.getAttributeNS(NS.w, name)))) + 1);
    const definition = styles.abstractOf(numId)!.cloneNode(true) as Element;
    const own = free('abstractNum', 'abstractNumId');
    definition.setAttributeNS(NS.w, 'w:abstractNumId', own);
    // These tie a definition to styles, which have theirs.
    for (const name of ['nsid', 'tmpl', 'styleLink', 'pStyle']) for (const node of els(definition, 'w', name)) node.parentNode!.removeChild(node);
    childOf(childOf(definition, 'lvl'), 'start')?.setAttributeNS(NS.w, 'w:val', String(start));
    root.insertBefore(definition, els(part, 'w', 'num')[0]!);
    const id = free('num', 'numId');
    const num = parseXml(`<w:num xmlns:w="${NS.w}" w:numId="${id}"><w:abstractNumId w:val="${own}"/></w:num>`);
    root.insertBefore(part.importNode(num.documentElement!, true), els(part, 'w', 'num').at(-1)!.nextSibling);
    return id;
  }
  const inList = (properties: string, { numId, level }: Pick<ListPlaceInFile, 'numId' | 'level'>): string => {
    const place = `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="${numId}"/></w:numPr>`;
    if (/<w:numPr\b/.test(properties)) return properties.replace(/<w:numPr\b.*?<\/w:numPr>/s, place);
    return properties.replace(/^(?:<w:(?:pStyle|keepLines|widowControl)\b[^>]*>)*/, (first) => first + place);
  };

  /**
   * The look of a new list's items by level: that of the list it goes into, else of the nearest one of its kind, else of the
   * document's style for lists. Nothing for a document that has none of these.
   */
  function list(blocks: WordBlock[], at: number, ordered: boolean, start: number, continues: boolean): ((level: number) => TextLook) | undefined {
    const own = continues ? blocks[at] : undefined;
    const [near] = blocks
      .map((block, index) => ({ block, distance: Math.abs(index - at) }))
      .filter(({ block }) => block.kind === 'paragraph' && block.list?.ordered === ordered && !block.isContents)
      .sort((a, b) => a.distance - b.distance);
    const name = ordered ? 'list number' : 'list bullet';
    const styled = (level: number): Element | undefined => {
      const style = (level > 0 && styles.named(`${name} ${level + 1}`)) || styles.named(name);
      return style ? parseXml(`<w:p xmlns:w="${NS.w}"><w:pPr><w:pStyle w:val="${escapeXml(style)}"/></w:pPr></w:p>`).documentElement! : undefined;
    };
    const model = own?.element ?? near?.block.element ?? styled(0);
    const place = model && styles.listOf(model);
    if (!place) return undefined;
    const first = own ? place.level : 0;
    const numId = own || !ordered ? place.numId : likeList(place.numId, start);
    return (level) => {
      // Some lists are defined for their first level only.
      const deeper = level > 0 && !styles.levelOf(numId, first + level) ? styled(level) : undefined;
      const look = { paragraph: inner(childOf(deeper ?? model, 'pPr'), PLACED), run: inner(childOf(runOf(model), 'rPr'), EMPHASIS) };
      return deeper ? look : { ...look, paragraph: inList(look.paragraph, { numId, level: first + level }) };
    };
  }

  /** The look of the nearest table, which may stand in the style, in the table or in each cell. */
  function table(blocks: WordBlock[], at: number): TableLook | undefined {
    const tables = blocks.map((block, index) => ({ block, distance: Math.abs(index - at) })).filter(({ block }) => block.kind === 'table');
    const [near] = tables.sort((a, b) => a.distance - b.distance);
    if (!near) return undefined;
    const model = near.block.element;
    const rows = els(model, 'w', 'tr').filter((row) => row.parentNode === model);
    const cells = [rows[0], rows[1] ?? rows[0]].map((row) =>
      (row ? children(row) : [])
        .filter((cell) => isWord(cell, 'tc'))
        .map((cell) => {
          const [paragraph] = els(cell, 'w', 'p');
          return {
            cell: inner(childOf(cell, 'tcPr'), ['tcW', 'gridSpan', 'vMerge', 'hMerge', 'cellIns', 'cellDel', 'tcPrChange']),
            paragraph: inner(childOf(paragraph, 'pPr'), [...PLACED, 'numPr']),
            run: inner(
              childOf(paragraph && runOf(paragraph), 'rPr'),
              EMPHASIS.filter((name) => !['b', 'bCs'].includes(name)),
            ),
          };
        }),
    );
    return {
      properties: inner(childOf(model, 'tblPr'), ['tblpPr', 'tblOverlap', 'tblCaption', 'tblDescription', 'tblPrChange', 'bidiVisual']),
      cells,
      widths: els(childOf(model, 'tblGrid') ?? model, 'w', 'gridCol').map((column) => Number(column.getAttributeNS(NS.w, 'w'))),
    };
  }

  return {
    list,
    table,
    heading: (level: number) => styles.named(`heading ${level}`),
    link: styles.named('hyperlink'),
    grid: styles.named('table grid'),
  };
}
export type Look = ReturnType<typeof lookOf>;
