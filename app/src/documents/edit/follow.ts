/** Keeps everything in a workbook pointed at the same cells when rows move, and when sheets go or get another name. */
import type { Document, Element } from '@xmldom/xmldom';
import { movedRows, moveReferences, type RowChange, renameReferences, type SheetChange, sameSheet } from '../formulas/references';
import { named, type Parts, removeElement } from '../office/parts';
import { children } from '../office/xml';

/** Where a formula stands outside the cells: checks, formats, charts, names, links, controls. */
const FORMULA_ELEMENTS = /^(?:f|formula[12]?|definedName|calculatedColumnFormula|totalsRowFormula)$/;
const FORMULA_ATTRIBUTES = ['textlink', 'location', 'fmlaLink', 'fmlaRange', 'fmlaTxbx', 'fmlaGroup', 'cellRange'];
const HAS_FORMULAS = /\/(?:worksheet|chartsheet|table|chart|chartEx|drawing|chartUserShapes|ctrlProp)$/;
const HAS_RANGES = /\/(?:worksheet|table|comments|threadedComment|pivotTable)$/;
const RULES: Record<string, string> = { conditionalFormatting: 'the conditional format', dataValidation: 'the validation' };
/** What holds for the rows of a list, and so for its new ones. */
const COVERS: Record<string, string> = { ...RULES, protectedRange: 'the protected range', autoFilter: 'the filter' };

export interface PartOfSheet {
  part: string;
  type: string;
  sheet: string | undefined;
}

/** Every part that the workbook leads to, with the sheet that it belongs to. */
export function partsOf(parts: Parts, workbook: string, sheets: Map<string, string>): PartOfSheet[] {
  const found = new Map<string, PartOfSheet>([[workbook, { part: workbook, type: '/workbook', sheet: undefined }]]);
  for (const [part, { sheet }] of found)
    for (const { target, type } of parts.links(part))
      if (target && parts.has(target) && !found.has(target)) found.set(target, { part: target, type, sheet: sheets.get(target) ?? sheet });
  return [...found.values()];
}

/** The element whose range says from which cell a rule's formulas count. */
function ruleAround(node: Element): Element | undefined {
  for (let parent = node.parentNode as Element | null; parent?.nodeType === 1; parent = parent.parentNode as Element | null)
    if (parent.localName! in RULES) return parent;
  return undefined;
}
const rangeOf = (rule: Element): string => rule.getAttribute('sqref') ?? children(rule).find(({ localName }) => localName === 'sqref')?.textContent ?? '';

const write = (node: Element, text: string): void => {
  node.textContent = text;
};

function changeFormulas(document: Document, change: (formula: string, node: Element) => string): void {
  const put = (node: Element, old: string | null, write: (next: string) => void) => {
    const next = old && change(old, node);
    if (next && next !== old) write(next);
  };
  for (const node of named(document, '*')) {
    if (FORMULA_ELEMENTS.test(node.localName!) && children(node).length === 0) put(node, node.textContent, (next) => write(node, next));
    for (const name of FORMULA_ATTRIBUTES) if (node.hasAttribute(name)) put(node, node.getAttribute(name), (next) => node.setAttribute(name, next));
    if (node.localName === 'cfvo' && node.getAttribute('type') === 'formula') put(node, node.getAttribute('val'), (next) => node.setAttribute('val', next));
  }
}

const ROWS = /(\$?[A-Z]+\$?)(\d+)(?::(\$?[A-Z]+\$?)(\d+))?/g;
/** Moves plain ranges such as "A1:B9 D2"; those that are gone are left out. */
export function moveRanges(ranges: string, change: RowChange): string {
  return ranges
    .replace(ROWS, (_, from: string, first: string, to: string | undefined, last: string | undefined) => {
      const rows = movedRows(Number(first), Number(last ?? first), change);
      return rows ? `${from}${rows[0]}${to ? `:${to}${rows[1]}` : ''}` : '';
    })
    .replace(/\s+/g, ' ')
    .trim();
}
/** How many rows these ranges cover together. */
const heightOf = (ranges: string): number =>
  [...ranges.matchAll(ROWS)].reduce((height, [, , first, , last = first]) => height + Number(last) - Number(first) + 1, 0);
const topRow = (ranges: string): number => Number(/\d+/.exec(ranges)?.[0]);

function place(node: Element, ranges: string, write: (next: string) => void): void {
  const gone = node.localName === 'mergeCell' && /^(\w+):\1$/.test(ranges);
  if (ranges && !gone) {
    write(ranges);
    return;
  }
  const list = node.localName === 'sparkline' ? (node.parentNode as Element) : undefined;
  const last = list && children(list).length === 1 ? (list.parentNode as Element) : node;
  if (last.parentNode) removeElement(last);
}

function moveOwnRanges(document: Document, change: RowChange, resized: (label: string) => void): void {
  const { list, ...plain } = change;
  const moved = (owner: Element, ranges: string): string => {
    // A table takes in new rows by itself.
    const label = (owner.parentNode as Element).localName === 'table' ? undefined : COVERS[owner.localName!];
    const next = moveRanges(ranges, label ? change : plain);
    if (label && heightOf(next) !== heightOf(ranges)) resized(`${label} of ${change.sheet}!${next}`);
    return next;
  };
  for (const node of named(document, '*')) {
    if (!node.parentNode || node.localName === 'selection') continue;
    for (const name of ['ref', 'sqref', ...(/^(?:cellWatch|inputCells)$/.test(node.localName!) ? ['r'] : [])]) {
      const old = node.getAttribute(name);
      if (old) place(node, moved(node, old), (next) => node.setAttribute(name, next));
    }
    if (node.localName === 'sqref') place(node.parentNode as Element, moved(node.parentNode as Element, node.textContent ?? ''), (next) => write(node, next));
    const isBreak = node.localName === 'brk' && (node.parentNode as Element | null)?.localName === 'rowBreaks';
    const row = isBreak ? Number(node.getAttribute('id')) : 0;
    if (row) place(node, String(movedRows(row, row, change)?.[0] ?? ''), (next) => node.setAttribute('id', next));
  }
  moveAnchors(document, change);
}

/** The row on which a corner of a drawing stands, counted from zero. */
const movedCorner = (row: number, change: RowChange): number => (movedRows(row + 1, row + 1, change)?.[0] ?? change.at) - 1;

/** Pictures, charts, text boxes and buttons move with their cells, and grow with them unless they are set not to. */
function moveAnchors(document: Document, change: RowChange): void {
  for (const from of named(document, 'from')) {
    const anchor = from.parentNode as Element;
    const [to] = children(anchor).filter(({ localName }) => localName === 'to');
    const [first, last] = [from, to].map((corner) => corner && named(corner, 'row')[0]);
    if (!first || anchor.getAttribute('editAs') === 'absolute') continue;
    const old = Number(first.textContent);
    const next = movedCorner(old, change);
    if (last) {
      const end = Number(last.textContent);
      last.textContent = String(anchor.getAttribute('editAs') === 'oneCell' ? end + next - old : Math.max(next, movedCorner(end, change)));
    }
    first.textContent = String(next);
  }
}

/** Notes are drawn in an old format that not every program writes as sound XML. */
function moveNotes(text: string, change: RowChange): string {
  return text.replace(/<v:shape\b[\s\S]*?<\/v:shape>/g, (shape) => {
    const row = /<x:Row>\s*(\d+)\s*<\/x:Row>/.exec(shape)?.[1];
    const rows = row === undefined ? undefined : movedRows(Number(row) + 1, Number(row) + 1, change);
    if (row !== undefined && !rows) return '';
    return shape
      .replace(/(<x:Row>\s*)\d+/, (_, tag: string) => `${tag}${rows![0] - 1}`)
      .replace(/(<x:Anchor>)([^<]*)/, (_, tag: string, places: string) => {
        const list = places.split(',');
        if (list.length !== 8) return tag + places;
        // A note keeps its size beside its cell; a button lies over cells of its own.
        for (const corner of [2, 6]) list[corner] = ` ${rows ? Number(list[corner]) + rows[0] - 1 - Number(row) : movedCorner(Number(list[corner]), change)}`;
        return tag + list.join(',');
      });
  });
}

/** A pivot table names the cells that it adds up by sheet and range. */
function eachSource(parts: Parts, all: PartOfSheet[], change: (source: Element, part: string) => void): void {
  for (const { part, type } of all)
    if (type.endsWith('/pivotCacheDefinition')) for (const source of named(parts.xml(part), 'worksheetSource')) change(source, part);
}

type Documents = (part: string) => Document;

export function followFormulas(documents: Documents, all: PartOfSheet[], change: (formula: string, node: Element, sheet: string) => string): void {
  for (const { part, type, sheet = '' } of all)
    if (HAS_FORMULAS.test(type) || type === '/workbook') changeFormulas(documents(part), (formula, node) => change(formula, node, sheet));
}

/** `resized` is told of everything that covers more or fewer cells now, by the name that formulas know it by and one for people. */
export function followRows(parts: Parts, documents: Documents, all: PartOfSheet[], change: RowChange, resized: (name: string, label: string) => void): void {
  followFormulas(documents, all, (formula, node, sheet) => {
    const rule = ruleAround(node);
    const ranges = rule && rangeOf(rule);
    const moved = ranges && sameSheet(sheet, change.sheet) ? moveRanges(ranges, change) : ranges;
    // A rule for one cell is written for just that cell.
    const ruleMoved = ranges && moved && /[: ]/.test(ranges) ? { ruleMoved: topRow(moved) - topRow(ranges) } : {};
    const name = node.localName === 'definedName' ? (node.getAttribute('name') ?? '') : '';
    const isHidden = /^(?:1|true)$/.test(node.getAttribute('hidden') ?? '');
    const label = name
      ? `the name ${name.replace('_xlnm.', '')}`
      : rule
        ? `the formula in ${RULES[rule.localName!]} of ${sheet}!${moved}`
        : `a chart or control on ${sheet}`;
    return moveReferences(formula, sheet, change, { ...ruleMoved, resized: () => resized(name, isHidden ? '' : label) });
  });
  for (const { part, type, sheet } of all) {
    if (sheet === undefined || !sameSheet(sheet, change.sheet)) continue;
    if (HAS_RANGES.test(type)) moveOwnRanges(documents(part), change, (label) => resized('', label));
    else if (type.endsWith('/drawing')) moveAnchors(parts.xml(part), change);
    else if (type.endsWith('/vmlDrawing')) {
      const old = parts.text(part);
      const next = moveNotes(old, change);
      if (next !== old) parts.put(part, next);
    }
  }
  eachSource(parts, all, (source, part) => {
    const range = source.getAttribute('ref');
    if (!range || !sameSheet(source.getAttribute('sheet') ?? '', change.sheet)) return;
    const moved = moveRanges(range, change) || range;
    if (heightOf(moved) !== heightOf(range)) resized(part, `the source ${change.sheet}!${moved} of a pivot table`);
    source.setAttribute('ref', moved);
  });
}

export function followSheet(parts: Parts, documents: Documents, all: PartOfSheet[], change: SheetChange, resized: (name: string) => void): void {
  followFormulas(documents, all, (formula, node) => {
    const next = renameReferences(formula, change);
    if (next !== formula && change.to === undefined) resized(node.getAttribute('name') ?? '');
    return next;
  });
  eachSource(parts, all, (source) => {
    if (change.to !== undefined && sameSheet(source.getAttribute('sheet') ?? '', change.from)) source.setAttribute('sheet', change.to);
  });
}
