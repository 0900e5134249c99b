/** A workbook's charts. The workbook library drops them, so the parts that make them up are carried over as they are. */
import { posix } from 'node:path';
import type { Document, Element } from '@xmldom/xmldom';
import type JSZip from 'jszip';
import { movedRows, moveReferences, type RowChange, renameReferences, sameSheet } from '../formulas/references';
import { CONTENT_TYPES, readXml, relationships, relsName } from '../office/package';
import { els, NS, serialize } from '../office/xml';
import { escapeXml } from '../xml-text';

const WORKBOOK = 'xl/workbook.xml';
const DRAWING = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/drawing';
/** What stands behind a sheet's drawing. */
const AFTER_DRAWING =
  /<(?:\w+:)?(?:legacyDrawing|legacyDrawingHF|drawingHF|picture|oleObjects|controls|webPublishItems|tableParts|extLst)\b|<\/(?:\w+:)?worksheet>/;

const named = (node: Document | Element, name: string): Element[] => Array.from(node.getElementsByTagNameNS('*', name));

/** Each sheet's part, by the sheet's name. */
async function sheetParts(zip: JSZip): Promise<[sheet: string, part: string][]> {
  // The workbook lists its sheets by relationship id and the relationships say which part each id
  // means. A sheet whose id leads nowhere is left out.
  const { list } = await relationships(zip, WORKBOOK);
  return named(await readXml(zip, WORKBOOK), 'sheet').flatMap((sheet): [string, string][] => {
    const part = list.find(({ id }) => id === sheet.getAttributeNS(NS.r, 'id'))?.target;
    return part ? [[sheet.getAttribute('name') ?? '', part]] : [];
  });
}

/**
 * Collects the charts of `source` and returns an object that keeps them up to date. The two change
 * methods work in memory on the shared `drawings` and `parts`, and `write` puts the result into
 * another package. `source` must stay readable until then, because bytes and relationships are
 * fetched from it again while writing.
 */
export async function readCharts(source: JSZip) {
  // A drawing whose sheet was removed stays here with `sheet` undefined; moving rows and writing
  // then pass over it.
  const drawings: { sheet: string | undefined; part: string }[] = [];
  /** The parts to carry over; those that name cells are kept open. */
  const parts = new Map<string, Document | undefined>();

  async function collect(part: string): Promise<void> {
    if (parts.has(part) || !source.file(part)) return;
    // XML directly in a drawings or charts folder is parsed, since its formulas and rows may have
    // to change. Anything else, such as a picture, is only noted here and copied as bytes later.
    const speaksOfCells = /(?:drawings|charts)\/[^/]+\.xml$/.test(part);
    // Entered before its links are followed, so parts that lead to each other don't send the
    // recursion round forever.
    parts.set(part, speaksOfCells ? await readXml(source, part) : undefined);
    for (const { target } of (await relationships(source, part)).list) if (target) await collect(target);
  }

  for (const [sheet, sheetPart] of await sheetParts(source)) {
    const part = (await relationships(source, sheetPart)).list.find(({ type }) => type === DRAWING)?.target;
    // Drawings with only pictures are passed over; at least one chart must hang on the drawing.
    const hasChart = part && (await relationships(source, part)).list.some(({ type }) => /\/chart(?:Ex)?$/.test(type));
    if (!hasChart) continue;
    drawings.push({ sheet, part });
    await collect(part);
  }

  function changeFormulas(change: (formula: string) => string): void {
    for (const document of parts.values()) for (const node of document ? named(document, 'f') : []) node.textContent = change(node.textContent ?? '');
  }

  return {
    moveRows(change: RowChange): void {
      changeFormulas((formula) => moveReferences(formula, '', change));
      for (const { sheet, part } of drawings) {
        if (sheet === undefined || !sameSheet(sheet, change.sheet)) continue;
        for (const node of named(parts.get(part)!, 'row')) {
          const row = Number(node.textContent) + 1;
          // Drawings count rows from zero and `movedRows` from one, hence the shift both ways: a
          // corner stored as 9 is row 10, and if that becomes row 12, 11 is stored. A corner whose
          // row is gone goes to the row at `change.at`.
          node.textContent = String((movedRows(row, row, change)?.[0] ?? change.at) - 1);
        }
      }
    },
    /** Without a new name the sheet is gone. */
    renameSheet(from: string, to?: string): void {
      changeFormulas((formula) => renameReferences(formula, from, to));
      for (const drawing of drawings) if (drawing.sheet !== undefined && sameSheet(drawing.sheet, from)) drawing.sheet = to;
    },
    /** Puts the charts into the workbook that the library wrote; false when there are none. */
    async write(target: JSZip): Promise<boolean> {
      // The sheets are looked up in the target by name, since their parts may be called something
      // else there.
      const sheets = new Map(await sheetParts(target));
      const standing = drawings.flatMap(({ sheet, part }) => {
        const home = sheet === undefined ? undefined : sheets.get(sheet);
        return home ? [{ home, part }] : [];
      });
      if (!standing.length) return false;

      // The library numbers its own parts anew.
      const places = new Map<string, string>();
      // All names are settled before anything is written, because the parts' relationships refer
      // to one another. The set of names already given keeps two carried parts from getting the
      // same one.
      for (const part of parts.keys()) places.set(part, freeName(target, part, new Set(places.values())));
      for (const [part, document] of parts) {
        const place = places.get(part)!;
        target.file(place, document ? serialize(document) : await source.file(part)!.async('uint8array'));
        const { doc, list } = await relationships(source, part);
        // Links among the carried parts get their new names, written from the package root with a
        // leading slash. Links to anything else keep their target.
        for (const { node, target: to } of list) if (to && places.has(to)) node.setAttribute('Target', `/${places.get(to)}`);
        if (doc) target.file(relsName(place), serialize(doc));
      }
      await addTypes(target, places);
      for (const { home, part } of standing) await link(target, home, places.get(part)!);
      return true;
    },
  };

  async function addTypes(target: JSZip, places: Map<string, string>): Promise<void> {
    const [from, to] = [await readXml(source, CONTENT_TYPES), await readXml(target, CONTENT_TYPES)];
    // Content types name parts with a leading slash, and the case of letters doesn't count when
    // they are compared.
    const own = (name: string) => `/${name}`.toLowerCase();
    const root = to.documentElement!;
    // An extension that the target already knows keeps the type it has there; only unknown ones
    // are brought over.
    const known = new Set(els(to, 'ct', 'Default').map((node) => node.getAttribute('Extension')?.toLowerCase()));
    for (const node of els(from, 'ct', 'Default'))
      if (!known.has(node.getAttribute('Extension')?.toLowerCase())) root.insertBefore(to.importNode(node, true), root.firstChild);
    for (const node of els(from, 'ct', 'Override')) {
      // Only types of carried parts are copied. The rest of the source's list describes parts that
      // the target has its own versions of or lacks.
      const part = [...parts.keys()].find((name) => own(name) === node.getAttribute('PartName')?.toLowerCase());
      if (!part) continue;
      const copy = to.importNode(node, true);
      copy.setAttribute('PartName', `/${places.get(part)}`);
      root.appendChild(copy);
    }
    target.file(CONTENT_TYPES, serialize(to));
  }
}

/**
 * Keeps the part's name if it is free, else counts up from one in place of its number: if
 * xl/charts/chart1.xml and chart2.xml are taken, the result is xl/charts/chart3.xml.
 */
function freeName(zip: JSZip, part: string, taken: Set<string>): string {
  const [, stem = part, extension = ''] = /^(.*?)\d*(\.[^./]+)$/.exec(part) ?? [];
  let name = part;
  for (let number = 1; zip.file(name) || taken.has(name); number++) name = `${stem}${number}${extension}`;
  return name;
}

/** Gives a sheet its drawing. One that the library wrote has only the pictures of the old one, which has them too. */
async function link(zip: JSZip, sheet: string, drawing: string): Promise<void> {
  const { name, doc, list } = await relationships(zip, sheet);
  // The target is given relative to the sheet's folder: from xl/worksheets/sheet1.xml to
  // xl/drawings/drawing2.xml it is ../drawings/drawing2.xml.
  const path = posix.relative(posix.dirname(sheet), drawing);
  const written = list.find(({ type }) => type === DRAWING);
  // The sheet already points to this relationship, so a new target is enough and its XML stays
  // untouched.
  if (doc && written) {
    written.node.setAttribute('Target', path);
    zip.file(name, serialize(doc));
    return;
  }
  const id = 'rIdCharts';
  const relationship = `<Relationship Id="${id}" Type="${DRAWING}" Target="${escapeXml(path)}"/>`;
  const links = doc ? serialize(doc) : `<?xml version="1.0" encoding="UTF-8" standalone="yes"?><Relationships xmlns="${NS.rel}"></Relationships>`;
  // An empty list may be a single self-closing tag. It is opened up first, so that there is an end
  // tag to put the relationship in front of.
  zip.file(name, links.replace(/<Relationships([^>]*)\/>/, '<Relationships$1></Relationships>').replace('</Relationships>', `${relationship}</Relationships>`));
  // As text: a sheet may have a hundred thousand rows.
  const xml = await zip.file(sheet)!.async('string');
  // The search starts behind the cells, which spares it the long part of the text. If no sheet
  // data are found, the -1 becomes 0 and the whole text is searched.
  const data = Math.max(0, xml.search(/<\/(?:\w+:)?sheetData>|<(?:\w+:)?sheetData\/>/));
  // The elements of a worksheet have a fixed order, so the drawing goes before the first one that
  // must follow it, or before the end tag when there is none.
  const at = data + xml.slice(data).search(AFTER_DRAWING);
  // The prefix is declared on the element itself, so it holds even when the sheet's root doesn't
  // declare it.
  zip.file(sheet, `${xml.slice(0, at)}<drawing xmlns:r="${NS.r}" r:id="${id}"/>${xml.slice(at)}`);
}
