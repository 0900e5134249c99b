/*
 * Runs editXlsx on small workbooks and checks both the saved file and the sentence it answers.
 * Tests on tables, pivot tables, notes, drawings and macros start from a package written by hand
 * as XML parts, which workbook() zips and edited() edits, unzips and compares part by part. Others
 * build their input with createXlsx or exceljs and read the output back through readDocument,
 * which shows values and formulas together. File names such as sums.xlsx recur, so a test writes
 * its own input before it edits. The expected numbers are sums that can be redone by hand from the
 * rows in the fixtures.
 */
import { readFileSync } from 'node:fs';
import excel from 'exceljs';
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { shiftFormula } from '../formulas/references';
import { readDocument } from '../read';
import { createXlsx } from '../sheets';
import { testProject } from '../testing/project';
import { editXlsx } from './workbook';

/**
 * at gives the path of a file name in the test project, and put writes bytes there and answers
 * that path, so a file that was put can be opened through at.
 */
const { at, put } = testProject();
/**
 * Namespaces and relationship types below are built on this base, so the parts of the fixture
 * agree with each other.
 */
const OFFICE = 'http://schemas.openxmlformats.org';
/**
 * Pasted into the root element of a part. The r prefix must be declared there because the sheets
 * point to their tables and drawings with r:id.
 */
const MAIN = `xmlns="${OFFICE}/spreadsheetml/2006/main" xmlns:r="${OFFICE}/officeDocument/2006/relationships"`;
/**
 * Declared on the sparkline group itself, as the root of the sheet doesn't know these two
 * prefixes.
 */
const X14 = 'xmlns:x14="http://schemas.microsoft.com/office/spreadsheetml/2009/9/main" xmlns:xm="http://schemas.microsoft.com/office/excel/2006/main"';

/**
 * Each target is a type and a path with a space between. Ids count from rId1 in the order given,
 * so the r:id values in the parts depend on that order: in sheet1, rId1 is the table and rId2 the
 * drawing. The list is put into the template as an array, which joins it with commas, and
 * replaceAll takes these out from between the tags again.
 */
const links = (...targets: string[]) =>
  `<Relationships xmlns="${OFFICE}/package/2006/relationships">${targets.map((target, index) => {
    const [type, path] = target.split(' ');
    return `<Relationship Id="rId${index + 1}" Type="${OFFICE}/officeDocument/2006/relationships/${type}" Target="${path}"/>`;
  })}</Relationships>`.replaceAll('/>,<', '/><');
/**
 * Writes cells from column A on, at most four, as the letters come from ABCD. A cell is a value,
 * or a result and its formula parted by a space and an equals sign: "180 =A1*2" becomes the
 * formula A1*2 with the stored result 180. A value that begins with a letter and has no formula
 * becomes an inline text, and others are stored as numbers.
 */
const row = (number: number, ...cells: string[]) =>
  `<row r="${number}">${cells
    .map((cell, column) => {
      const [value = '', formula] = cell.split(' =');
      const words = /^[A-Z]/i.test(value) && !formula;
      const address = `${'ABCD'[column]}${number}`;
      return words
        ? `<c r="${address}" t="inlineStr"><is><t>${value}</t></is></c>`
        : `<c r="${address}">${formula ? `<f>${formula}</f>` : ''}${value ? `<v>${value}</v>` : ''}</c>`;
    })
    .join('')}</row>`;

/** What offices have in their workbooks, each thing as small as it can be. */
const WORKBOOK: Record<string, string> = {
  '_rels/.rels': links('officeDocument xl/workbook.xml'),
  'xl/workbook.xml': `<workbook ${MAIN}><sheets><sheet name="Sales" sheetId="1" r:id="rId1"/><sheet name="Sums" sheetId="2" r:id="rId2"/></sheets><definedNames><definedName name="Counts">Sales!$B$2:$B$4</definedName><definedName name="_xlnm.Print_Titles" localSheetId="0">Sales!$1:$1</definedName></definedNames><calcPr calcId="1" fullCalcOnLoad="1"/><pivotCaches><pivotCache cacheId="1" r:id="rId3"/></pivotCaches></workbook>`,
  'xl/_rels/workbook.xml.rels': links(
    'worksheet worksheets/sheet1.xml',
    'worksheet worksheets/sheet2.xml',
    'pivotCacheDefinition pivotCache/pivotCacheDefinition1.xml',
    'vbaProject vbaProject.bin',
    'calcChain calcChain.xml',
  ),
  'xl/vbaProject.bin': 'macros',
  'xl/calcChain.xml': `<calcChain ${MAIN}><c r="C2" i="1"/></calcChain>`,
  'xl/worksheets/sheet1.xml': `<worksheet ${MAIN}><sheetData>${row(1, 'Region', 'Count', 'Net')}${row(2, 'North', '2', '20 =Inv[[#This Row],[Count]]*10')}${row(3, 'South', '3', '30 =Inv[[#This Row],[Count]]*10')}${row(4, 'East', '4', '40 =Inv[[#This Row],[Count]]*10')}</sheetData><dataValidations count="1"><dataValidation type="list" sqref="A2:A4"><formula1>Sums!$D$1:$D$3</formula1></dataValidation></dataValidations><drawing r:id="rId2"/><legacyDrawing r:id="rId4"/><tableParts count="1"><tablePart r:id="rId1"/></tableParts><extLst><ext><x14:sparklineGroups ${X14}><x14:sparklineGroup><x14:sparklines><x14:sparkline><xm:f>Sales!B3:C3</xm:f><xm:sqref>E3</xm:sqref></x14:sparkline></x14:sparklines></x14:sparklineGroup></x14:sparklineGroups></ext></extLst></worksheet>`,
  'xl/worksheets/_rels/sheet1.xml.rels': links(
    'table ../tables/table1.xml',
    'drawing ../drawings/drawing1.xml',
    'comments ../comments1.xml',
    'vmlDrawing ../drawings/notes.vml',
  ),
  'xl/tables/table1.xml': `<table ${MAIN} id="1" name="Inv" displayName="Inv" ref="A1:C4"><autoFilter ref="A1:C4"/><tableColumns count="3"><tableColumn id="1" name="Region"/><tableColumn id="2" name="Count"/><tableColumn id="3" name="Net"><calculatedColumnFormula>Inv[[#This Row],[Count]]*10</calculatedColumnFormula></tableColumn></tableColumns></table>`,
  'xl/drawings/drawing1.xml': `<xdr:wsDr xmlns:xdr="${OFFICE}/drawingml/2006/spreadsheetDrawing"><xdr:twoCellAnchor><xdr:from><xdr:col>5</xdr:col><xdr:row>2</xdr:row></xdr:from><xdr:to><xdr:col>6</xdr:col><xdr:row>5</xdr:row></xdr:to><xdr:sp textlink="Sales!$B$4"/><xdr:clientData/></xdr:twoCellAnchor></xdr:wsDr>`,
  'xl/comments1.xml': `<comments ${MAIN}><authors><author/></authors><commentList><comment ref="A3" authorId="0"><text><t>Ask</t></text></comment></commentList></comments>`,
  'xl/drawings/notes.vml':
    '<xml><v:shape id="a"><x:ClientData><x:Anchor>1, 15, 2, 2, 3, 15, 5, 4</x:Anchor><x:Row>2</x:Row><x:Column>0</x:Column></x:ClientData><br></v:shape></xml>',
  'xl/worksheets/sheet2.xml': `<worksheet ${MAIN}><sheetData>${row(1, '90 =SUM(Inv[Net])', '9 =SUM(Counts)', '180 =A1*2', 'North')}${row(2, '7 =CUBEVALUE("x","y")', '1 =CUBEVALUE("x",Sales!B2)', '8 =A2+1', 'South')}${row(8, 'Region', 'Sum')}${row(9, 'North', '20')}${row(10, '21 =B9+1')}${row(12, '2', '6 =A12*3')}<row r="13"><c r="A13"><v>5</v></c><c r="B13"><f t="dataTable" ref="B13:B14" dt2D="0" dtr="0" r1="A12"/><v>15</v></c></row>${row(14, '7', '21')}</sheetData></worksheet>`,
  'xl/worksheets/_rels/sheet2.xml.rels': links('pivotTable ../pivotTables/pivotTable1.xml'),
  'xl/pivotTables/pivotTable1.xml': `<pivotTableDefinition ${MAIN} name="By region"><location ref="A8:B9"/></pivotTableDefinition>`,
  'xl/pivotTables/_rels/pivotTable1.xml.rels': links('pivotCacheDefinition ../pivotCache/pivotCacheDefinition1.xml'),
  'xl/pivotCache/pivotCacheDefinition1.xml': `<pivotCacheDefinition ${MAIN}><cacheSource type="worksheet"><worksheetSource ref="A1:C4" sheet="Sales"/></cacheSource></pivotCacheDefinition>`,
};
/**
 * The main part is declared as macro-enabled here. The test that saves as .xlsx expects this type
 * to be exchanged, and the one that deletes a sheet expects calcChain.xml to go.
 */
const TYPES = `<Types xmlns="${OFFICE}/package/2006/content-types"><Default Extension="xml" ContentType="application/xml"/><Override PartName="/xl/workbook.xml" ContentType="application/vnd.ms-excel.sheet.macroEnabled.main+xml"/><Override PartName="/xl/calcChain.xml" ContentType="application/xml"/></Types>`;

/**
 * Zips the parts into in.xlsm anew on each call, from constants that no test changes.
 */
async function workbook(): Promise<string> {
  const zip = new JSZip();
  for (const [name, text] of Object.entries({ '[Content_Types].xml': TYPES, ...WORKBOOK })) zip.file(name, text);
  return put('in.xlsm', await zip.generateAsync({ type: 'uint8array' }));
}
/** The edited workbook: its parts that changed, came or went, and the texts of all. */
async function edited(operations: object[], output = 'out.xlsm') {
  // The input is rebuilt first, so two calls in one test both start from the untouched fixture and
  // the second doesn't see the edits of the first.
  const answer = await editXlsx(await workbook(), at(output), operations);
  const zip = await JSZip.loadAsync(readFileSync(at(output)));
  const parts: Record<string, string> = {};
  // Entries for folders are skipped, since they hold no text to compare.
  for (const entry of Object.values(zip.files)) if (!entry.dir) parts[entry.name] = await entry.async('string');
  const before: Record<string, string> = { '[Content_Types].xml': TYPES, ...WORKBOOK };
  // Names from before and after are joined, so a part that came or went counts as changed: its
  // text is undefined on one side.
  const changed = [...new Set([...Object.keys(before), ...Object.keys(parts)])].filter((name) => before[name] !== parts[name]).sort();
  // Gives what stands inside the cell element, formula and value alike. It is undefined both for a
  // cell that closes itself and for one that isn't there.
  const cell = (sheet: number, address: string) => new RegExp(`<c r="${address}"[^>]*?(?:/>|>(.*?)</c>)`).exec(parts[`xl/worksheets/sheet${sheet}.xml`]!)?.[1];
  return { answer, parts, changed, cell };
}

// B2 is read through a table column, a defined name and a plain reference, so the new value must
// travel along all three.
test('one changed cell leaves every other part byte for byte, and brings the totals up to date', async () => {
  const { answer, changed, cell } = await edited([{ op: 'set', cell: 'B2', value: 5 }]);
  expect(changed).toEqual(['xl/pivotCache/pivotCacheDefinition1.xml', 'xl/worksheets/sheet1.xml', 'xl/worksheets/sheet2.xml']);
  // With B2 at 5, C2 is 5*10 = 50. The column Net then adds up to 50+30+40 = 120, Counts to 5+3+4
  // = 12, and C1 doubles A1 to 240.
  expect([cell(1, 'C2'), cell(2, 'A1'), cell(2, 'B1'), cell(2, 'C1')]).toEqual([
    '<f>Inv[[#This Row],[Count]]*10</f><v>50</v>',
    '<f>SUM(Inv[Net])</f><v>120</v>',
    '<f>SUM(Counts)</f><v>12</v>',
    '<f>A1*2</f><v>240</v>',
  ]);
  // What can't be calculated keeps its result only while nothing that it reads has changed.
  expect([cell(2, 'A2'), cell(2, 'C2')]).toEqual(['<f>CUBEVALUE("x","y")</f><v>7</v>', '<f>A2+1</f><v>8</v>']);
  // B2 of Sums reads the changed Sales!B2 through a function that isn't calculated here, and A10
  // reads B9 inside the pivot table, whose numbers are out of date. Both lose their stored result
  // rather than show an old one.
  expect([cell(2, 'B2'), cell(2, 'A10')]).toEqual(['<f>CUBEVALUE("x",Sales!B2)</f>', '<f>B9+1</f>']);
  expect(answer).toMatch(
    /^set B2\. These formulas have no result yet.*: Sums!B2, Sums!A10\. Don't state their values\. The pivot table\(s\) "By region" show their old numbers/,
  );
  // H9 lies outside the table and nothing reads it, so neither Sums nor the pivot cache may
  // change. The text holds a sign that must be escaped in XML.
  expect((await edited([{ op: 'set', cell: 'H9', value: 'a < b' }])).changed).toEqual(['xl/worksheets/sheet1.xml']);
  // Five rows are rows 1 to 4 and row 9, as the empty ones between don't count. Eight columns
  // reach to H.
  expect(await readDocument(at('out.xlsm'), { from: 9 })).toContain('"Sales" (5 rows x 8 columns)');
});

// A new row 3 pushes the old rows 3 and 4 down by one. References to them must move, ranges around
// them must grow, and what lies above row 3 or on another sheet must stay.
test('everything that points to a row follows it', async () => {
  const { parts, cell } = await edited([{ op: 'insertRows', at: 3, rows: [['West', 1]] }]);
  // Only two values were given. The third comes from the calculated column of the table: 1*10 =
  // 10.
  expect(cell(1, 'C3')).toBe('<f>Inv[[#This Row],[Count]]*10</f><v>10</v>');
  // 20+10+30+40 = 100, so the new row is counted in Inv[Net].
  expect(cell(2, 'A1')).toContain('<v>100</v>');
  const sheet = parts['xl/worksheets/sheet1.xml'];
  // The validated range grows and the sparkline moves with its row, while the source of the
  // choices is on Sums and keeps its rows.
  for (const part of ['sqref="A2:A5"', 'Sums!$D$1:$D$3', '<xm:f>Sales!B4:C4</xm:f><xm:sqref>E4</xm:sqref>']) expect(sheet).toContain(part);
  // Counts spans the new row and grows to B5. The print titles are row 1, above the insertion, and
  // stay.
  expect(parts['xl/workbook.xml']).toMatch(/Sales!\$B\$2:\$B\$5.*Sales!\$1:\$1/);
  expect(parts['xl/tables/table1.xml']).toMatch(/ref="A1:C5".*ref="A1:C5"/);
  expect(parts['xl/comments1.xml']).toContain('ref="A4"');
  // In the anchor the third and seventh numbers are rows, counted from 0: 2 becomes 3 and 5
  // becomes 6. The column numbers and offsets between them must not change.
  expect(parts['xl/drawings/notes.vml']).toMatch(/1, 15, 3, 2, 3, 15, 6, 4.*<x:Row>3</);
  // Rows of a drawing count from 0 as well, while its textlink is an ordinary reference that goes
  // from B4 to B5.
  expect(parts['xl/drawings/drawing1.xml']).toMatch(/<xdr:row>3<.*<xdr:row>6<.*textlink="Sales!\$B\$5"/);
  expect(parts['xl/pivotCache/pivotCacheDefinition1.xml']).toContain('ref="A1:C5"');
  // Deleting the row takes away the note on A3 and the sparkline that stood in it.
  const gone = await edited([{ op: 'deleteRows', at: 3 }]);
  expect(gone.parts['xl/comments1.xml']).not.toContain('Ask');
  // The shape goes with its note. The part has an unclosed br tag, so it isn't well-formed XML and
  // must still be handled.
  expect(gone.parts['xl/drawings/notes.vml']).toBe('<xml></xml>');
  expect(gone.parts['xl/worksheets/sheet1.xml']).not.toContain('sparkline');
  // Without the 30 of the deleted row, 20+40 = 60 is left.
  expect(gone.cell(2, 'A1')).toContain('<v>60</v>');
});

// The table ends in row 4, so an appended row lands in row 5, directly below it.
test('a table grows with the rows below it, but not with its own total', async () => {
  const grown = await edited([{ op: 'appendRows', rows: [['West', 1]] }]);
  expect(grown.parts['xl/tables/table1.xml']).toContain('ref="A1:C5"');
  // What covers the table by its place grows, too, and the answer names it.
  expect(grown.parts['xl/worksheets/sheet1.xml']).toContain('sqref="A2:A5"');
  expect(grown.parts['xl/workbook.xml']).toContain('Sales!$B$2:$B$5');
  expect(grown.parts['xl/pivotCache/pivotCacheDefinition1.xml']).toContain('ref="A1:C5"');
  // Counts now covers B2:B5, so its sum is 2+3+4+1 = 10.
  expect(grown.cell(2, 'B1')).toBe('<f>SUM(Counts)</f><v>10</v>');
  expect(grown.answer).toContain('(widened with the list: the name Counts, the validation of Sales!A2:A5, the source Sales!A1:C5 of a pivot table)');
  // The appended row had no value for Net, so the formula of the row above is carried on and gives
  // 1*10. The total over the column becomes 100.
  expect([grown.cell(1, 'C5'), grown.cell(2, 'A1')]).toEqual(['<f>Inv[[#This Row],[Count]]*10</f><v>10</v>', '<f>SUM(Inv[Net])</f><v>100</v>']);
  // A first row that adds up the list is its total and not a member of it. The table keeps its
  // four rows, and the sum is 20+30+40 = 90.
  const summed = await edited([{ op: 'appendRows', rows: [['Total', null, '=SUM(C2:C4)']] }]);
  expect(summed.parts['xl/tables/table1.xml']).toContain('ref="A1:C4"');
  expect(summed.cell(1, 'C5')).toBe('<f>SUM(C2:C4)</f><v>90</v>');
});

// In Sums, B13:B14 is filled by a data table that puts trial values into the input cell A12.
test('a table of trials follows its input cell, and shows no old results', async () => {
  // The range and its input cell both move down by one. Nothing that it reads has changed, so the
  // stored 15 is kept.
  const moved = await edited([{ op: 'insertRows', sheet: 'Sums', at: 3, rows: [[1]] }]);
  expect(moved.cell(2, 'B14')).toMatch(/^<f t="dataTable" ref="B14:B15"[^>]* r1="A13"><\/f><v>15<\/v>$/);
  // B12 is the formula that the trials repeat. Once it changes, the stored results in B13 and B14
  // are out of date and both are removed.
  const { answer, cell } = await edited([{ op: 'set', sheet: 'Sums', cell: 'B12', value: '=A12*4' }]);
  expect([cell(2, 'B13'), cell(2, 'B14')]).toEqual(['<f t="dataTable" ref="B13:B14" dt2D="0" dtr="0" r1="A12"/>', undefined]);
  expect(answer).toContain('no result yet');
  // With row 12 the input cell is gone. The data table moves up to B12 and is marked with del1 as
  // having lost it.
  const gone = await edited([{ op: 'deleteRows', sheet: 'Sums', at: 12 }]);
  expect(gone.cell(2, 'B12')).toMatch(/ del1="1"><\/f>$/);
});

// Rows 3 and 4 are the whole range of the sum, so a row put at either end lies just outside what a
// plain shift of references would cover.
test('a list that is added up below takes in new rows at both ends, in the look of its own', async () => {
  const rows = [['Stock'], ['Item', 'Cost'], ['Ink', 5], ['Pens', 6], ['Total', '=SUM(B3:B4)']];
  await createXlsx(at('list.xlsx'), { sheets: [{ rows, numberFormats: { 'B3:B5': '0.00' } }] });
  // The second operation counts rows as the first one left them: after Glue went in, the total
  // stands in row 6, and Tape goes directly above it.
  await editXlsx(at('list.xlsx'), at('longer.xlsx'), [
    { op: 'insertRows', at: 3, rows: [['Glue', 1]] },
    { op: 'insertRows', at: 6, rows: [['Tape', 2]] },
  ]);
  // 1+5+6+2 = 14 over B3:B6.
  expect(await readDocument(at('longer.xlsx'))).toContain('7: | Total | 14 (=SUM(B3:B6)) |');
  const sheet = await (await JSZip.loadAsync(readFileSync(at('longer.xlsx')))).file('xl/worksheets/sheet1.xml')!.async('string');
  // The new first row must share the style of the row below it, because the row above holds the
  // headings.
  const styles = ['B3', 'B4'].map((address) => new RegExp(`<c r="${address}" s="(\\d+)"`).exec(sheet)?.[1]);
  expect(styles[0]).toBe(styles[1]);
});

// Spreadsheet programs show a number of thirteen digits in scientific notation under the format
// General, so such a cell needs the format 0. The 5 in C2 is short and gets none.
test("an article's number is shown with all its digits, whether it was there before or not", async () => {
  await createXlsx(at('ean.xlsx'), { rows: [['Name', 'EAN'], ['Ink'], ['Pen', 4_006_381_333_931]] });
  await editXlsx(at('ean.xlsx'), at('ean2.xlsx'), [{ op: 'set', cells: { B2: 4_006_381_333_948, C2: 5 } }]);
  const workbook = new excel.Workbook();
  await workbook.xlsx.readFile(at('ean2.xlsx'));
  const sheet = workbook.worksheets[0]!;
  expect(['B2', 'B3', 'C2'].map((address) => sheet.getCell(address).numFmt)).toEqual(['0', '0', undefined]);
  expect(sheet.getCell('B1').alignment?.horizontal).toBe('right');
});

// Three cases of formulas in appended rows, told apart by what they read.
test('new rows of a list go above its total', async () => {
  await createXlsx(at('sum.xlsx'), {
    sheets: [
      {
        rows: [
          ['Item', 'Cost'],
          ['Ink', 5],
          ['Pens', 6],
          ['Total', '=SUM(B2:B3)'],
        ],
      },
    ],
  });
  // The agent counts from below the total, so Tape would stand in row 6 and reads A6. The rows go
  // in from row 4 instead, Tape lands in row 5, and its formula must be shifted to A5. LEN of
  // "Tape" is 4, and half of it is 2.
  const answer = await editXlsx(at('sum.xlsx'), at('sum2.xlsx'), [
    {
      op: 'appendRows',
      rows: [
        ['Glue', 1],
        ['Tape', '=LEN(A6)/2'],
      ],
    },
  ]);
  expect(answer).toBe('added 2 row(s) to "Sheet1" above its total, from row 4 on (widened with the list: Sheet1!B6)');
  expect(await readDocument(at('sum2.xlsx'))).toContain('5: | Tape | 2 (=LEN(A5)/2) |\n6: | Total | 14 (=SUM(B2:B5)) |');
  // Here the formula already reads A4, the row where Tape ends up, so it is written as given. The
  // total is 5+6+2 = 13.
  await editXlsx(at('sum.xlsx'), at('sum4.xlsx'), [{ op: 'appendRows', rows: [['Tape', '=LEN(A4)/2']] }]);
  expect(await readDocument(at('sum4.xlsx'))).toContain('4: | Tape | 2 (=LEN(A4)/2) |\n5: | Total | 13 (=SUM(B2:B4)) |');
  // This one reads other rows than its own, so it isn't a member of the list. It stays below the
  // total in row 5, and the sum doesn't grow.
  await editXlsx(at('sum.xlsx'), at('sum3.xlsx'), [{ op: 'appendRows', rows: [['Mean', '=AVERAGE(B2:B3)']] }]);
  expect(await readDocument(at('sum3.xlsx'))).toContain('5: | Mean | 5.5 (=AVERAGE(B2:B3)) |');
});

/**
 * Title in row 1, headings in row 2 and three days in rows 3 to 5 with costs of 100, 200 and 300.
 * Hours are parts of a day, so day/3 is 8 hours on the first day. Share divides by the whole
 * column, while So far ends at its own row.
 */
const LIST = {
  name: 'Costs',
  rows: [
    ['Costs of the year'],
    ['Day', 'Team', 'Hours', 'Cost', 'Share', 'So far'],
    ...[1, 2, 3].map((day) => [{ date: `2026-01-0${day}` }, day === 2 ? 'B' : 'A', day / 3, day * 100, `=D${day + 2}/SUM($D$3:$D$5)`, `=SUM(D$3:D${day + 2})`]),
  ],
  numberFormats: { 'A3:A5': 'dd.mm.yyyy', 'C3:C5': '[h]:mm' },
};
/**
 * B1 covers the whole list and must grow. C1 covers only its last two rows and D1 a single cell,
 * so these only follow the cells they read.
 */
const SUMMARY = { name: 'Summary', rows: [['A', '=SUMIFS(Costs!D3:D5,Costs!B3:B5,A1)', '=SUM(Costs!D4:D5)', '=Costs!D5']] };

// The new row adds 400 to team A in both cases: 100+300+400 = 800. The sum over two rows stays at
// 200+300 = 500 wherever these rows now stand.
test.each([
  ['appended', { op: 'appendRows' }, 6, '| A | 800 (=SUMIFS(Costs!D3:D6,Costs!B3:B6,A1)) | 500 (=SUM(Costs!D4:D5)) | 300 (=Costs!D5) |'],
  ['put first', { op: 'insertRows', at: 3 }, 3, '| A | 800 (=SUMIFS(Costs!D3:D6,Costs!B3:B6,A1)) | 500 (=SUM(Costs!D5:D6)) | 300 (=Costs!D6) |'],
])('a summary on another sheet counts a row that is %s, which looks like its neighbours', async (_, operation, row, summary) => {
  await createXlsx(at('costs.xlsx'), { sheets: [LIST, SUMMARY] });
  // Date and time are given as texts on purpose of the check: they must take on the formats of the
  // neighbouring rows.
  const answer = await editXlsx(at('costs.xlsx'), at('more.xlsx'), [{ ...operation, rows: [['2026-01-09', 'A', '40:00', 400]] }]);
  expect(answer).toMatch(/widened with the list: Costs!E\d:E\d, Summary!B1[);]/);
  expect(await readDocument(at('more.xlsx'), { sheet: 'Summary' })).toContain(summary);
  const text = await readDocument(at('more.xlsx'));
  expect(text).toContain(`${row}: | 2026-01-09 | A | 40:00 | 400 |`);
  // The share of the first day is 100/1000 = 0.1, which proves that the divisor took in the new
  // 400. Its running sum is still 100.
  expect(text).toMatch(/\| 08:00 \| 100 \| 0\.1 \(=D\d\/SUM\(\$D\$3:\$D\$6\)\) \| 100 /);
  // The running sum of the third day stays 100+200+300 = 600, so it wasn't widened over the new
  // row.
  expect(text).toMatch(/\| 600 \(=SUM\(D\$\d:D\d\)\)/);
});

// "9. 1." is no date that can be read here, so it is stored as the text it is and the answer says
// so.
test('a text that stays one among dates or numbers is named', async () => {
  await createXlsx(at('costs.xlsx'), { sheets: [LIST] });
  expect(await editXlsx(at('costs.xlsx'), at('stray.xlsx'), [{ op: 'set', cell: 'A5', value: '9. 1.' }])).toBe(
    'set A5. These cells stand among numbers, dates or times but hold texts now: Costs!A5. Give numbers as 1234.5, dates as 2026-01-31, times as 08:30.',
  );
  // "402,50" is named because it begins with a digit and the cell above holds a number. "2 B"
  // isn't, as its column holds texts.
  expect(await editXlsx(at('costs.xlsx'), at('stray.xlsx'), [{ op: 'appendRows', rows: [[null, '2 B', null, '402,50']] }])).toContain('texts now: Costs!D6.');
});

// Three rows of totals build on each other below a free row. The new line takes row 4, the free
// row moves along with the totals, and the results are 5+6+9 = 20, a tax of 4 and 24.
test('new lines of an invoice go above its sum, tax and total', async () => {
  const rows = [['Item', 'Net'], ['Ink', 5], ['Pens', 6], [], ['Sum', '=SUM(B2:B3)'], ['Tax', '=B5*0.2'], ['Total', '=B5+B6']];
  await createXlsx(at('invoice.xlsx'), { rows });
  await editXlsx(at('invoice.xlsx'), at('invoice2.xlsx'), [{ op: 'appendRows', rows: [['Glue', 9]] }]);
  expect(await readDocument(at('invoice2.xlsx'))).toContain(
    '4: | Glue | 9 |\n5: |  |  |\n6: | Sum | 20 (=SUM(B2:B4)) |\n7: | Tax | 4 (=B6*0.2) |\n8: | Total | 24 ',
  );
});

// Rows 3 and 4 have formulas that show an empty text, so row 3 still counts as free. The null
// given for the third column must not wipe the formula there, which then gives 6*2 = 12.
test('a form is filled on its next free line, where its formulas wait', async () => {
  const waiting = [2, 3, 4].map((row) => [null, null, `=IF(A${row}="","",B${row}*2)`]);
  await createXlsx(at('form.xlsx'), { sheets: [{ rows: [['Item', 'Cost', 'Twice'], ['Ink', 5, waiting[0]![2]], ...waiting.slice(1)] }] });
  await editXlsx(at('form.xlsx'), at('filled.xlsx'), [{ op: 'appendRows', rows: [['Pens', 6, null]] }]);
  expect(await readDocument(at('filled.xlsx'))).toContain('3: | Pens | 6 | 12 (=IF(A3="","",B3*2)) |');
});

// The heading is renamed before D2 is put, so the new formula can use the new name at once. The
// short form with the at sign is stored as [#This Row], and D2 is 2+1 = 3.
test('a heading of a table is also its name in formulas', async () => {
  const { parts, cell } = await edited([{ op: 'set', cells: { B1: 'Pieces', D2: '=Inv[@Pieces]+1' } }]);
  expect(parts['xl/tables/table1.xml']).toMatch(/name="Pieces".*<calculatedColumnFormula>Inv\[\[#This Row\],\[Pieces\]\]\*10</);
  expect([cell(1, 'C3'), cell(1, 'D2')]).toEqual(['<f>Inv[[#This Row],[Pieces]]*10</f><v>30</v>', '<f>Inv[[#This Row],[Pieces]]+1</f><v>3</v>']);
});

// The table, drawing and notes belong to Sales alone and must leave no parts behind, while
// references to them turn into #REF!.
test('a sheet goes with what only it had, and comes with looks of its own', async () => {
  const { parts, answer } = await edited([
    { op: 'deleteSheet', name: 'Sales' },
    { op: 'addSheet', name: 'New', rows: [['Day'], [{ date: '2026-05-01' }]] },
  ]);
  expect(answer).toMatch(/^deleted sheet "Sales"; added sheet "New"\. .*: Sums!B2\. /);
  expect(Object.keys(parts).filter((name) => /table1|drawing|comments|notes|calcChain|sheet1/.test(name))).toEqual([]);
  expect(parts['xl/workbook.xml']).toContain('<definedName name="Counts">#REF!</definedName>');
  expect(parts['xl/worksheets/sheet2.xml']).toContain('<f>SUM(#REF!)</f><v>#REF!</v>');
  // 46143 is the serial number of 2026-05-01. The style index must point into the styles of this
  // workbook, not those the new sheet was built with.
  const style = /<c r="A2" s="(\d+)"><v>46143<\/v>/.exec(parts['xl/worksheets/sheet3.xml']!)?.[1];
  // Only cell formats carry an xfId, so the matches line up with the style index. Ids of custom
  // number formats begin at 164.
  expect(parts['xl/styles.xml']!.match(/<xf [^>]*xfId="0"[^>]*>/g)![Number(style)]).toContain('numFmtId="164"');
});

// The name of the output decides, not that of the input, which is .xlsm in both cases.
test('macros stay in a file that can hold them, and are named where they are lost', async () => {
  expect((await edited([{ op: 'set', cell: 'H9', value: 1 }])).parts['xl/vbaProject.bin']).toBe('macros');
  const plain = await edited([{ op: 'set', cell: 'H9', value: 1 }], 'out.xlsx');
  expect(plain.answer).toBe('set H9. The macros are left out: only an .xlsm file can hold them.');
  expect(plain.parts['xl/vbaProject.bin']).toBeUndefined();
  expect(plain.parts['[Content_Types].xml']).toContain('spreadsheetml.sheet.main+xml');
});

// Each operation is paired with a part of the sentence that refuses it. The last one stands in F1,
// outside the table, so there is no table whose name could be added to the column.
test.each([
  [{ op: 'set', sheet: 'Sums', cell: 'B9', value: 1 }, 'B9 belongs to the pivot table "By region"'],
  [{ op: 'insertRows', sheet: 'Sums', at: 9, rows: [[1]] }, 'these rows go through the pivot table "By region"'],
  [{ op: 'set', cell: 'B1', value: 'Net' }, 'a heading of the table "Inv" must be a text that no other column has.'],
  [{ op: 'deleteRows', at: 1 }, 'the table "Inv" needs its headings'],
  [{ op: 'set', cell: 'F1', value: '=[@Count]' }, 'names a column without its table'],
])('%j would break the workbook', async (operation, sentence) => {
  // The refusal comes as a thrown error, before anything is written to the output.
  await expect(edited([operation])).rejects.toThrow(sentence);
});

/**
 * Twelve equal months of 100 make it easy to see how many rows a sum has counted.
 */
const MONTHS = Array.from({ length: 12 }, (_, index) => [`Month ${index + 1}`, 100]);
/** Of a year with figures beside some of its months, and its sums on a sheet of their own. */
const YEAR = {
  sheets: [
    {
      name: 'Year',
      rows: [
        ['Month', 'Net'],
        ...MONTHS.map((row, index) => [...row, ...(index % 3 === 0 && index > 0 ? ['Quarter', `=SUM(B${index - 1}:B${index + 1})`] : [])]).slice(0, -1),
        [...MONTHS[11]!, 'Year', '=SUM(B2:B13)'],
      ],
    },
    { name: 'Sums', header: false, rows: [['=SUM(Year!B2:B13)', '=SUM(Year!B11:B13)']] },
  ],
};
/**
 * One sum over two items and a tax that builds on it, so both a range and a single reference are
 * at stake.
 */
const INVOICE = {
  rows: [
    ['Item', 'Net'],
    ['Ink', 100],
    ['Pens', 50],
    ['Sum', '=SUM(B2:B3)'],
    ['Tax', '=B4*0.2'],
  ],
};
/**
 * Two regions below each other, each with its own total, and a grand total that adds only these
 * two.
 */
const REGIONS = {
  rows: [
    ['Place', 'Net'],
    ['Bonn', 30],
    ['North', '=SUM(B2:B2)'],
    ['Nice', 30],
    ['Bari', 40],
    ['South', '=SUM(B4:B5)'],
    ['All', '=B3+B6'],
  ],
};
/**
 * Together 100, so a sum that missed one of them shows at once.
 */
const TWO = [
  ['Glue', 40],
  ['Tape', 60],
];
// Deleting Pens and inserting both rows gives 100+40+60 = 200. Deleting Ink and appending them
// gives 50+40+60 = 150. A thirteenth month raises the sum on the other sheet to 2100, but the
// year's own stays at 1200. Rome raises the South to 5+30+40 = 75 and leaves the North at 30. West
// brings its own total, so the South stays at 70.
test.each<[string, object, object[], string, string[]]>([
  [
    'a sum of two items whose one is replaced by two',
    INVOICE,
    [
      { op: 'deleteRows', at: 3 },
      { op: 'insertRows', at: 3, rows: TWO },
    ],
    'Sheet1',
    ['200 (=SUM(B2:B4))'],
  ],
  [
    'the same above its total',
    INVOICE,
    [
      { op: 'deleteRows', at: 2 },
      { op: 'appendRows', rows: TWO },
    ],
    'Sheet1',
    ['150 (=SUM(B2:B4))'],
  ],
  ['a month after the year', YEAR, [{ op: 'appendRows', rows: [['Next', 900]] }], 'Year', ['300 (=SUM(B8:B10))', '1200 (=SUM(B2:B13))']],
  ['its sums elsewhere', YEAR, [{ op: 'appendRows', rows: [['Next', 900]] }], 'Sums', ['2100 (=SUM(Year!B2:B14))', '300 (=SUM(Year!B11:B13))']],
  ['a row put first below another total', REGIONS, [{ op: 'insertRows', at: 4, rows: [['Rome', 5]] }], 'Sheet1', ['75 (=SUM(B4:B6))', '105 (=B3+B7)']],
  [
    'a list with a total of its own put first',
    REGIONS,
    [
      {
        op: 'insertRows',
        at: 4,
        rows: [
          ['Oslo', 5],
          ['West', '=SUM(B4:B4)'],
        ],
      },
    ],
    'Sheet1',
    ['5 (=SUM(B4:B4))', '70 (=SUM(B6:B7))'],
  ],
])('%s: only what sums up the whole list from outside grows', async (_, content, operations, sheet, sums) => {
  await createXlsx(at('sums.xlsx'), content);
  const answer = await editXlsx(at('sums.xlsx'), at('sums2.xlsx'), operations);
  const text = await readDocument(at('sums2.xlsx'), { sheet });
  for (const sum of sums) expect(text).toContain(sum);
  // The quarter in Sums!B1 ends at the last row as well, but covers only part of the list. It
  // isn't widened, and the answer names it so that the agent can decide.
  if (content === YEAR) expect(answer).toContain('(widened with the list: Sums!A1; without the new rows, as before: Year!D13, Sums!B1. Change');
});

// The old row 3 becomes row 4 but still reads the balance in B2, so it passes over the new row
// between them.
test('a balance that goes on from the row above the new one is named', async () => {
  await createXlsx(at('cash.xlsx'), {
    rows: [
      ['In', 'Balance'],
      [9, '=A2'],
      [5, '=B2+A3'],
      [1, '=B3+A4'],
    ],
  });
  const answer = await editXlsx(at('cash.xlsx'), at('cash2.xlsx'), [{ op: 'insertRows', at: 3, rows: [[2, '=B2+A3']] }]);
  expect(answer).toBe('inserted 1 row(s) at 3 (without the new rows, as before: Sheet1!B4. Change those that should have them)');
});

// The sum loses its whole range, and the tax fails because it reads the sum. After the deletion
// they stand in B2 and B3, and the answer names them at these places.
test('formulas that lose what they read are named, with those that build on them', async () => {
  await createXlsx(at('sums.xlsx'), INVOICE);
  const answer = await editXlsx(at('sums.xlsx'), at('sums2.xlsx'), [{ op: 'deleteRows', at: 2, count: 2 }]);
  expect(answer).toBe('deleted 2 row(s) at 2. These formulas show an error now: Sheet1!B2:B3. Mend them or tell the person.');
});

// Two rows down and one column right: B2 becomes C4, F$1 becomes G$1, $F1 becomes $F3, and $F$1
// stays. The range shows that its two ends are treated apart.
test('in a copied formula only references without a dollar sign go along', () => {
  expect(shiftFormula('B2*$F$1+F$1+$F1+SUM(Rates!$A$1:A1)', 2, 1)).toBe('C4*$F$1+G$1+$F3+SUM(Rates!$A$1:B3)');
});

test('a new row looks like the one above it, but is not crossed out with it', async () => {
  const book = new excel.Workbook();
  const sheet = book.addWorksheet('Prices');
  sheet.addRows([
    ['Item', 'Price'],
    ['Chair', 45],
    ['Lamp', 19],
  ]);
  // Bold and the number format should pass on to the new row, but not the strike, which says
  // something about the lamp alone.
  sheet.getCell('B3').style = { font: { strike: true, bold: true }, numFmt: '0.00 "€"' };
  put('prices.xlsx', new Uint8Array(await book.xlsx.writeBuffer()));
  await editXlsx(at('prices.xlsx'), at('prices-2.xlsx'), [{ op: 'appendRows', rows: [['Desk', 99]] }]);
  expect(await readDocument(at('prices-2.xlsx'))).toContain('3: | Lamp | ⟦struck through: 19 €⟧ |\n4: | Desk | 99 € |');
  await book.xlsx.readFile(at('prices-2.xlsx'));
  expect(book.worksheets[0]!.getCell('B4').font).toMatchObject({ bold: true });
});
