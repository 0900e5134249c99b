/** An existing workbook, held open for changes: its sheets, and what its formulas need to know. */
import { posix } from 'node:path';
import type { Document, Element } from '@xmldom/xmldom';
import { type Area, type Book, contains, LAYOUT, type Sheet, type Table } from '../formulas/book';
import { forgetTable, moveReferences, type RowChange, renameColumn, renameReferences, sameSheet } from '../formulas/references';
import { Cells } from '../formulas/stale';
import type { Scalar } from '../formulas/values';
import { named, openParts, type Parts, removeElement } from '../office/parts';
import { children, NS } from '../office/xml';
import { DocError } from '../paths';
import type { ZipLimits } from '../zip';
import { followFormulas, followRows, followSheet, moveRanges, type PartOfSheet, partsOf } from './follow';
import { areaOf, isUncertain, type Pivot, recalculate, runsOf } from './recalculate';
import { addressOf, openSheet, type SheetXml, stringItem, stringItems } from './sheet-xml';
import { openStyles } from './styles';

const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
const PLAIN_BOOK = `${TYPE}.sheet.main+xml`;
const MACRO_BOOK = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml';
/**
 * The least that a workbook without styles needs: style 0 and the parts it points to. The fills
 * `none` and `gray125` are there because the format reserves the first two places for them.
 */
const NO_STYLES = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><styleSheet xmlns="${MAIN}"><fonts count="1"><font><sz val="11"/><name val="Calibri"/></font></fonts><fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders><cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs><cellXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/></cellXfs></styleSheet>`;
/** What may stand before the settings for calculating. */
const BEFORE_CALC = /^(?:fileVersion|fileSharing|workbookPr|workbookProtection|bookViews|sheets|functionGroups|externalReferences|definedNames)$/;

/**
 * `node` is the sheet's entry in the workbook's list, `part` the path of its own XML, and `xml`
 * the cells in it.
 */
export interface OpenSheet extends Sheet {
  node: Element;
  part: string;
  xml: SheetXml;
}
export interface OpenTable extends Table {
  node: Element;
  sheet: OpenSheet;
  /** The columns that are filled by a formula of their own. */
  calculated: number[];
}

/**
 * `calculated` holds column numbers of the sheet, not of the table: if the table starts in column
 * 3 and its second column has a formula, it is [4].
 */
const findTables = (parts: Parts, sheets: readonly OpenSheet[]): OpenTable[] =>
  sheets.flatMap((sheet) =>
    parts.linked(sheet.part, 'table').map((part) => {
      const node = parts.xml(part).documentElement!;
      // A table that doesn't say has one header row and no totals row, which are the defaults of
      // the format.
      const count = (name: string, otherwise: number) => Number(node.getAttribute(name) ?? otherwise);
      const area = areaOf(sheet, node.getAttribute('ref') ?? 'A1');
      return {
        node,
        ...area,
        sheet,
        calculated: named(node, 'tableColumn').flatMap((column, index) => (named(column, 'calculatedColumnFormula').length ? [area.left + index] : [])),
        name: node.getAttribute('displayName') ?? node.getAttribute('name') ?? '',
        columns: named(node, 'tableColumn').map((column) => (column.getAttribute('name') ?? '').replace(/_x000[aA]_/g, '\n')),
        headerRows: count('headerRowCount', 1),
        totalsRows: count('totalsRowCount', 0),
      };
    }),
  );

const findPivots = (parts: Parts, sheets: readonly OpenSheet[]): Pivot[] =>
  sheets.flatMap((sheet) =>
    parts.linked(sheet.part, 'pivotTable').map((part) => {
      const node = parts.xml(part).documentElement!;
      return {
        name: node.getAttribute('name') ?? '',
        area: areaOf(sheet, named(node, 'location')[0]?.getAttribute('ref') ?? 'A1'),
        cache: parts.linked(part, 'pivotCacheDefinition')[0],
      };
    }),
  );

/**
 * Edits go straight into the open XML, while `changed` and `changedNames` collect what `calculate`
 * has to start from. `save` writes the sheets but doesn't calculate, so call `calculate` first if
 * the stored results should be up to date.
 */
export async function openBook(bytes: Uint8Array, limits?: ZipLimits) {
  const parts = await openParts(bytes, 'workbook', limits);
  const [main] = parts.linked('', 'officeDocument');
  if (!main) throw new DocError('This workbook is damaged or not an Office file.');
  const workbook = parts.xml(main);
  const root = workbook.documentElement!;
  // Looks among the children of the root each time, so it also finds settings that were added
  // meanwhile, whatever prefix the file uses.
  const first = (name: string): Element | undefined => children(root).find(({ localName }) => localName === name);
  const since1904 = /^(?:1|true)$/.test(first('workbookPr')?.getAttribute('date1904') ?? '');
  let strings: string[] | undefined;
  const sharedStrings = (): string[] => {
    const [part] = parts.linked(main, 'sharedStrings');
    strings ??= part ? stringItems(parts.text(part)).map(stringItem) : [];
    return strings;
  };
  // Cells whose content or formula was changed since opening. Their rows must be moved along
  // whenever rows move, or they point to the wrong cells.
  const changed = new Cells();
  const changedNames = new Set<string>();
  // Set by whatever adds, replaces or moves formulas; `save` then leaves out the stored order of
  // calculation.
  let chainIsWrong = false;
  let styles: ReturnType<typeof openStyles> | undefined;

  // One object for each entry, however often the sheets are listed. Tables, areas and callers
  // compare sheets with `===`, which would fail if they were made anew.
  const opened = new Map<Element, OpenSheet>();
  // Files may bind the relationship namespace to another address, so the one that the root gives
  // the prefix `r` is tried before the usual one.
  const linkOf = (node: Element) => {
    const id = node.getAttributeNS(root.lookupNamespaceURI('r') ?? NS.r, 'id') ?? node.getAttribute('r:id');
    return parts.links(main).find((link) => link.id === id);
  };
  /** All of them, with those that hold only a chart. */
  const nodes = (): Element[] => children(first('sheets')!);
  function sheetOf(node: Element): OpenSheet {
    const known = opened.get(node);
    if (known) return known;
    const part = linkOf(node)!.target!;
    let xml: SheetXml | undefined;
    const sheet: OpenSheet = {
      node,
      part,
      // Parsed at first use and then kept, so that all edits meet in the one object that `save`
      // asks for its text.
      get xml() {
        xml ??= openSheet(parts.text(part), sharedStrings);
        return xml;
      },
      // Read from the entry each time, so a new name shows at once; whoever needs the old one must
      // take it before renaming.
      get name() {
        return node.getAttribute('name') ?? '';
      },
      get rowCount() {
        return sheet.xml.rowCount;
      },
      get columnCount() {
        return sheet.xml.columnCount;
      },
      cell: (row, column) => sheet.xml.cell(row, column),
      hides: (row) => sheet.xml.hides(row),
    };
    opened.set(node, sheet);
    return sheet;
  }
  // Leaves out chart sheets and entries whose part is absent. Positions in this list can therefore
  // differ from those in `nodes()`, which the file's own numbers refer to.
  const sheets = (): OpenSheet[] =>
    nodes()
      .filter((node) => linkOf(node)?.type.endsWith('/worksheet') && parts.has(linkOf(node)!.target ?? ''))
      .map(sheetOf);

  /** What stands where, found once until rows or sheets move. */
  let found: { tables?: OpenTable[]; pivots?: Pivot[]; arrays?: Area[]; merged?: Area[] } = {};
  // Resetting `found` makes the next call read the XML again, but a table that someone already
  // holds keeps its old area.
  const tables = (): OpenTable[] => {
    found.tables ??= findTables(parts, sheets());
    return found.tables;
  };
  const pivots = (): Pivot[] => {
    found.pivots ??= findPivots(parts, sheets());
    return found.pivots;
  };
  /** Where one formula fills several cells. */
  const arrays = (): Area[] => {
    // A range of one cell, such as B2, is no array here; B2:B5 is.
    found.arrays ??= sheets().flatMap((sheet) => [...sheet.xml.formulas()].flatMap(({ range }) => (range?.includes(':') ? [areaOf(sheet, range)] : [])));
    return found.arrays;
  };
  const merged = (): Area[] => {
    found.merged ??= sheets().flatMap((sheet) => named(sheet.xml.around, 'mergeCell').map((node) => areaOf(sheet, node.getAttribute('ref') ?? 'A1')));
    return found.merged;
  };
  const names = (): Book['names'] =>
    children(first('definedNames') ?? workbook.createElement('none')).map((node) => {
      const own = node.getAttribute('localSheetId');
      const home = own === null ? undefined : nodes()[Number(own)];
      return { name: node.getAttribute('name') ?? '', formula: node.textContent ?? '', ...(home && { sheet: sheetOf(home) }) };
    });
  const formulaBook = (): Book => ({ sheets: sheets(), names: names(), tables: tables(), since1904 });

  // A worksheet has to be changed through the document that its open sheet holds, since `save`
  // puts that sheet's text in place of the part.
  const documentOf = (part: string): Document => sheets().find((sheet) => sheet.part === part)?.xml.around ?? parts.xml(part);
  const around = (): PartOfSheet[] => partsOf(parts, main, new Map(sheets().map(({ part, name }) => [part, name])));

  const order = (): string[] => nodes().map((node) => node.getAttribute('name') ?? '');
  /** What these formulas read is gone. */
  function rewriteDead(change: (formula: string) => string, except?: OpenSheet): void {
    // Only formulas whose text really changes are marked for calculating. `except` is the sheet
    // that is about to go.
    for (const sheet of sheets())
      if (sheet !== except)
        sheet.xml.rewrite((formula, row, column) => {
          const next = change(formula);
          if (next !== formula) changed.add({ sheet, row, column });
          return next;
        });
  }
  function removeTable(table: OpenTable): void {
    rewriteDead((formula) => forgetTable(formula, table.name));
    followFormulas(documentOf, around(), (formula) => forgetTable(formula, table.name));
    // The table knows only its XML node, so its link is found by comparing documents: the right
    // part is the one whose parsed document owns the node.
    const link = parts.links(table.sheet.part).find(({ target }) => target && parts.has(target) && parts.xml(target) === table.node.ownerDocument);
    if (!link) return;
    // The sheet lists its tables by link id; this entry has to go with the link, or it would point
    // to nothing. The attribute's prefix may vary, so only its local name counts.
    const entry = named(table.sheet.xml.around, 'tablePart').find((node) =>
      Array.from(node.attributes).some(({ localName, value }) => localName === 'id' && value === link.id),
    );
    if (entry) removeElement(entry);
    parts.unlink(table.sheet.part, link.id);
    found = {};
  }

  // The file asks for calculating when it is opened, so its stored results may be out of date.
  // `save` sets the same mark, so this is true from then on.
  const isCalculatedLater = (): boolean => /^(?:1|true)$/.test(first('calcPr')?.getAttribute('fullCalcOnLoad') ?? '');
  const hasUncertain = (): boolean => {
    const isLeft = isCalculatedLater();
    return sheets().some((sheet) => [...sheet.xml.formulas()].some(({ row, column }) => isUncertain(sheet.cell(row, column), isLeft)));
  };
  const calculate = () => recalculate({ parts, book: formulaBook(), sheets: sheets(), pivots: pivots(), changed, changedNames, isLeft: isCalculatedLater() });

  function calculateOnOpening(): void {
    const known = first('calcPr');
    // Takes the prefix of the root: in a file with `x:workbook` the new element is `x:calcPr`.
    const settings = known ?? workbook.createElementNS(root.namespaceURI, root.prefix ? `${root.prefix}:calcPr` : 'calcPr');
    settings.setAttribute('fullCalcOnLoad', '1');
    if (known) return;
    // The format fixes the order of these elements. With `sheets`, `definedNames` and `extLst`,
    // the settings go between the last two; if nothing follows, they go to the end.
    const next = children(root).findLast(({ localName }) => BEFORE_CALC.test(localName!))?.nextSibling ?? null;
    root.insertBefore(settings, next);
  }

  /** Only a file that says so may hold macros, and a program refuses one that says so in vain. */
  function fitKind(withMacros: boolean): boolean {
    const macros = parts.links(main).find(({ type }) => type.endsWith('/vbaProject'));
    if (!withMacros && macros) parts.unlink(main, macros.id);
    const type = parts.typeOf(main);
    // Only these two kinds are exchanged; a file of another kind, such as a template, keeps its
    // type.
    if ([PLAIN_BOOK, MACRO_BOOK].includes(type?.getAttribute('ContentType') ?? '')) type!.setAttribute('ContentType', withMacros ? MACRO_BOOK : PLAIN_BOOK);
    // True only if macros were there and have been taken out.
    return !withMacros && macros !== undefined;
  }

  return {
    parts,
    main,
    sheets,
    tables,
    pivots,
    arrays,
    merged,
    since1904,
    formulaBook,
    /** The names that a new sheet can't have. */
    takenNames: order,
    // Asks only about the others, and a chart sheet that isn't hidden counts as shown. A workbook
    // needs one visible sheet.
    isLastShown: (sheet: OpenSheet): boolean =>
      nodes().every((node) => node === sheet.node || /^(?:hidden|veryHidden)$/.test(node.getAttribute('state') ?? '')),
    get styles() {
      // Without a link, the styles are expected beside the workbook: `xl/workbook.xml` gives
      // `xl/styles.xml`. They are added only when first asked for.
      const [known = posix.join(posix.dirname(main), 'styles.xml')] = parts.linked(main, 'styles');
      if (!parts.has(known)) parts.add(main, known, NO_STYLES, 'styles', `${TYPE}.styles+xml`);
      styles ??= openStyles(parts.xml(known));
      return styles;
    },
    /** Empties what a formula filled. */
    clear(area: Area): void {
      // The area must belong to a sheet of this book that is still there, as it is found by
      // identity.
      const sheet = sheets().find((other) => other === area.sheet)!;
      for (let row = area.top; row <= area.bottom; row++) for (let column = area.left; column <= area.right; column++) this.setValue(sheet, row, column, null);
      found = {};
    },
    setValue(sheet: OpenSheet, row: number, column: number, value: Scalar): void {
      // Has to be asked before writing, when the old formula can still be seen.
      if (sheet.cell(row, column)?.formula !== undefined) chainIsWrong = true;
      sheet.xml.setValue(row, column, value);
      changed.add({ sheet, row, column });
    },
    setFormula(sheet: OpenSheet, row: number, column: number, formula: string, result?: Scalar): void {
      chainIsWrong = true;
      sheet.xml.setFormula(row, column, formula, result);
      changed.add({ sheet, row, column });
    },
    /** Replaces `removed` rows by empty ones; everything that points to the rows below follows. Answers what covers more or fewer cells now, and what reads a list from inside it and didn't grow. */
    moveRows(sheet: OpenSheet, change: RowChange): { resized: string[]; kept: string[] } {
      const { at, removed, inserted } = change;
      // Only a table that lies wholly in the removed rows goes. With `at` 5 and `removed` 3, one
      // on rows 5 to 7 is removed, and one on rows 5 to 8 stays.
      for (const table of tables()) if (table.sheet === sheet && table.top >= at && table.bottom < at + removed) removeTable(table);
      // Kept to compare heights at the end, when `tables()` reads the moved areas.
      const before = tables();
      const [resized, kept] = [new Cells(), new Cells()];
      const labels = new Set<string>();
      // Formulas are rewritten while the cells still stand in their old rows, so the places
      // collected here are old ones too and are translated further down.
      for (const home of sheets())
        home.xml.rewrite((formula, row, column) => {
          const place = { sheet: home, row, column };
          return moveReferences(formula, home.name, change, { cell: place, resized: () => void resized.add(place), kept: () => void kept.add(place) });
        });
      followRows(parts, documentOf, around(), change, (name, label) => {
        if (name) changedNames.add(name.toLowerCase());
        if (label) labels.add(label);
      });
      found = {};
      // Must come before `changed` is translated, so that these places move along with the earlier
      // ones.
      for (const place of resized) changed.add(place);
      if (inserted || removed) {
        chainIsWrong = true;
        changedNames.add(LAYOUT);
        sheet.xml.moveRows(change, (range) => moveRanges(range, { ...change, list: undefined }));
      }
      // With `at` 5, `removed` 2 and `inserted` 3, row 4 stays, rows 5 and 6 have no new place,
      // and row 7 becomes 8.
      const rowFor = (row: number) => (row < at ? row : row < at + removed ? undefined : row + inserted - removed);
      changed.moveRows(sheet, rowFor);
      resized.moveRows(sheet, rowFor);
      kept.moveRows(sheet, rowFor);
      // A table that only moved has the same height and isn't marked; one that became taller or
      // shorter is, under its name in lower case.
      for (const { name, top, bottom } of tables()) {
        const old = before.find((table) => table.name === name);
        if (old && old.bottom - old.top !== bottom - top) changedNames.add(name.toLowerCase());
      }
      return { resized: [...labels, ...runsOf(resized)], kept: runsOf(kept) };
    },
    /** Gives a table's column another heading; formulas name it so. */
    renameColumn(table: OpenTable, index: number, to: string): void {
      // The old heading is taken before anything is rewritten, as formulas are searched for it.
      const from = table.columns[index]!;
      const change = (formula: string, isInside: boolean) => renameColumn(formula, table.name, isInside, from, to);
      for (const sheet of sheets()) sheet.xml.rewrite((formula, row, column) => change(formula, contains(table, { sheet, row, column })));
      followFormulas(documentOf, around(), (formula, node) => change(formula, node.ownerDocument === table.node.ownerDocument));
      // A line break in a heading is stored as `_x000a_`, which `findTables` turns back.
      named(table.node, 'tableColumn')[index]!.setAttribute('name', to.replaceAll('\n', '_x000a_'));
      found = {};
    },
    // Changes only the area, not the cells: a table on rows 2 to 10 that grows by 3 ends in row
    // 13.
    grow(table: OpenTable, rows: number): void {
      const range = `${addressOf(table.top, table.left)}:${addressOf(table.bottom + rows, table.right)}`;
      table.node.setAttribute('ref', range);
      for (const filter of children(table.node)) if (filter.localName === 'autoFilter') filter.setAttribute('ref', range);
      changedNames.add(table.name.toLowerCase());
      found = {};
    },
    renameSheet(sheet: OpenSheet, to: string): void {
      // The old name, the order and the parts are taken first, because the sheet's name is read
      // live. The entry itself is renamed last.
      const change = { from: sheet.name, to, order: order() };
      const all = around();
      for (const home of sheets()) home.xml.rewrite((formula) => renameReferences(formula, change));
      followSheet(parts, documentOf, all, change, () => undefined);
      sheet.node.setAttribute('name', to);
    },
    removeSheet(sheet: OpenSheet): void {
      chainIsWrong = true;
      // Order and position are only known while the entry is still in the list; the position is
      // needed below for names and tabs.
      const change = { from: sheet.name, order: order() };
      const at = nodes().indexOf(sheet.node);
      for (const table of tables()) if (table.sheet === sheet) removeTable(table);
      // What belongs to the sheet itself goes with it, so only parts of other sheets and of the
      // whole workbook are rewritten.
      const others = around().filter((part) => part.sheet === undefined || !sameSheet(part.sheet, sheet.name));
      followSheet(parts, documentOf, others, change, (name) => changedNames.add(name.toLowerCase()));
      rewriteDead((formula) => renameReferences(formula, change), sheet);
      // No row has a new place, so the changed cells of this sheet are dropped and nothing is
      // calculated for it.
      changed.moveRows(sheet, () => undefined);
      const link = linkOf(sheet.node)!;
      sheet.node.parentNode!.removeChild(sheet.node);
      parts.unlink(main, link.id);
      found = {};
      // These numbers are positions, so they shift. If the sheet at 1 goes, names of 1 go with it,
      // 2 becomes 1 and 0 stays. Names for the whole workbook count as -1 and are left alone.
      for (const node of children(first('definedNames') ?? workbook.createElement('none'))) {
        const own = Number(node.getAttribute('localSheetId') ?? -1);
        if (own === at) node.parentNode!.removeChild(node);
        else if (own > at) node.setAttribute('localSheetId', String(own - 1));
      }
      const list = first('definedNames');
      if (list && children(list).length === 0) root.removeChild(list);
      for (const view of named(workbook, 'workbookView'))
        for (const name of ['activeTab', 'firstSheet']) {
          const tab = Number(view.getAttribute(name) ?? 0);
          // Of three sheets, removing the first turns tab 2 into 1. Removing the last while it is
          // active does the same, as only tabs 0 and 1 are left. A tab before the removed one
          // keeps its number.
          if (tab > at || tab >= nodes().length) view.setAttribute(name, String(Math.max(0, tab - 1)));
        }
    },
    /** Adds a sheet that was written in a workbook of its own. */
    async addSheet(name: string, bytes: Uint8Array): Promise<void> {
      chainIsWrong = true;
      // The given workbook must have its sheet, styles and texts under the usual paths; only
      // `sheet1.xml` is taken from it.
      const from = await openParts(bytes, 'workbook');
      const looks = this.styles.adopt(from.xml('xl/styles.xml'));
      const texts = from.has('xl/sharedStrings.xml') ? stringItems(from.text('xl/sharedStrings.xml')) : [];
      // Numbers in this XML point into the other workbook. If its style 2 became 17 here, `s="2"`
      // turns into `s="17"`, and shared texts are written into their cells. The mark for the
      // selected tab goes, so that two sheets aren't selected at once.
      const text = from
        .text('xl/worksheets/sheet1.xml')
        .replace(/(<(?:c|row|col)\b[^>]*?\s(?:s|style)=")(\d+)/g, (_, tag: string, style: string) => tag + looks[Number(style)])
        .replace(/ t="s"><v>(\d+)<\/v>/g, (_, index: string) => ` t="inlineStr"><is>${texts[Number(index)]}</is>`)
        .replace(/ tabSelected="1"/, '')
        .replaceAll(MAIN, root.namespaceURI!);
      const folder = posix.join(posix.dirname(main), 'worksheets');
      // File numbers can have gaps. With `sheet1.xml` and `sheet3.xml` the search starts at 3,
      // finds it taken and ends at 4.
      let number = nodes().length + 1;
      while (parts.has(`${folder}/sheet${number}.xml`)) number++;
      const id = parts.add(main, `${folder}/sheet${number}.xml`, text, 'worksheet', `${TYPE}.worksheet+xml`);
      // The first entry serves as a pattern for the namespace, prefix and id attribute, so the new
      // one is written as this file writes them.
      const model = nodes()[0]!;
      const node = workbook.createElementNS(model.namespaceURI, model.nodeName);
      node.setAttribute('name', name);
      // An id of its own, not a position: after 1, 2 and 5 comes 6.
      node.setAttribute('sheetId', String(Math.max(...nodes().map((other) => Number(other.getAttribute('sheetId')))) + 1));
      const reference = Array.from(model.attributes).find(({ localName, prefix }) => localName === 'id' && prefix)!;
      node.setAttributeNS(reference.namespaceURI, reference.name, id);
      model.parentNode!.appendChild(node);
    },
    hasUncertain,
    calculate,
    fitKind,
    async save(): Promise<Uint8Array> {
      calculateOnOpening();
      // A sheet that wasn't changed keeps its part as it was.
      for (const { part, xml } of sheets()) if (xml.changed) parts.put(part, xml.text());
      // The order in which formulas were last calculated; the program makes it anew.
      const chain = parts.links(main).find(({ type }) => type.endsWith('/calcChain'));
      // Excel may report a file as damaged if this list names a cell without a formula, while it
      // does without the list.
      if (chainIsWrong && chain) parts.unlink(main, chain.id);
      return parts.save();
    },
  };
}
