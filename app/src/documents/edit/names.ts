/** The names that a workbook gives to ranges, constants and formulas. The workbook library keeps only some of them, so they are carried over here. */
import type { Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { moveReferences, type RowChange, renameReferences, sameSheet } from '../formulas/references';
import { readXml } from '../office/package';
import { children, parseXml, serialize } from '../office/xml';

const WORKBOOK = 'xl/workbook.xml';
/** Print areas and the like, which the library writes itself. */
const BUILT_IN = /^_xlnm\./;

/**
 * A name that belongs to one sheet holds that sheet's name, not its position, which may differ in
 * the workbook that is written. Without `sheet` it belongs to the whole workbook.
 */
interface Name {
  attributes: [name: string, value: string][];
  sheet?: string;
  formula: string;
}

const named = (node: Element, name: string): Element[] => Array.from(node.getElementsByTagNameNS('*', name));

export async function readNames(zip: JSZip) {
  const root = (await readXml(zip, WORKBOOK)).documentElement!;
  // The order matters: `localSheetId` is a position in this list, counted from zero.
  const sheets = named(root, 'sheet').map((sheet) => sheet.getAttribute('name') ?? '');
  let names: Name[] = named(root, 'definedName')
    .filter((node) => !BUILT_IN.test(node.getAttribute('name') ?? ''))
    .map((node) => {
      const own = node.getAttribute('localSheetId');
      // The old position is dropped here and worked out anew in `write`. Other attributes, such as
      // a comment or the hidden mark, are kept as they are.
      const attributes = Array.from(node.attributes)
        .filter(({ name }) => name !== 'localSheetId')
        .map(({ name, value }): [string, string] => [name, value]);
      return { attributes, ...(own !== null && { sheet: sheets[Number(own)] }), formula: node.textContent ?? '' };
    });

  return {
    moveRows(change: RowChange): void {
      for (const name of names) name.formula = moveReferences(name.formula, '', change);
    },
    /** Without a new name the sheet is gone. */
    renameSheet(from: string, to?: string): void {
      // Names that belong to a removed sheet go with it. Names of the workbook or of other sheets
      // stay, and only their formulas are adjusted.
      names = names.flatMap((name) => {
        const own = name.sheet !== undefined && sameSheet(name.sheet, from);
        if (own && to === undefined) return [];
        return [{ ...name, ...(own && { sheet: to }), formula: renameReferences(name.formula, from, to) }];
      });
    },
    /** Puts the names into the workbook that the library wrote. */
    async write(target: JSZip): Promise<void> {
      const document = parseXml(await target.file(WORKBOOK)!.async('string'));
      const root = document.documentElement!;
      // Positions are taken from the sheets as they stand in the target, not as they stood when
      // the names were read.
      const order = named(root, 'sheet').map((sheet) => sheet.getAttribute('name') ?? '');
      let list = named(root, 'definedNames')[0];
      // Names that the library did keep are taken out first, or they would stand there twice. The
      // built-in ones stay as it wrote them.
      for (const node of list ? children(list) : []) if (!BUILT_IN.test(node.getAttribute('name') ?? '')) list!.removeChild(node);
      if (!list && names.length > 0) {
        list = document.createElementNS(root.namespaceURI, 'definedNames');
        root.insertBefore(list, named(root, 'sheets')[0]!.nextSibling);
      }
      for (const { attributes, sheet, formula } of names) {
        const node = document.createElementNS(root.namespaceURI, 'definedName');
        for (const [name, value] of attributes) node.setAttribute(name, value);
        // A name for the third sheet of the target gets 2 here.
        if (sheet !== undefined) node.setAttribute('localSheetId', String(order.findIndex((name) => sameSheet(name, sheet))));
        node.textContent = formula;
        list!.appendChild(node);
      }
      // When no name is left, neither built-in nor carried over, the empty list is removed as
      // well.
      if (list && children(list).length === 0) root.removeChild(list);
      target.file(WORKBOOK, serialize(document));
    },
  };
}
