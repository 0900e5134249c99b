/*
 * Runs the workbook code end to end: files are made with createXlsx, createCsv, exceljs or
 * hand-written zip parts, changed with editXlsx, and read back through readDocument, exceljs or
 * JSZip. All of them lie in one test project, and names such as calc.xlsx and budget.xlsx are
 * written again by each case that needs them. budget() builds the workbook that the editing tests
 * start from, and charted() adds a chart to it. Expected values are exact texts or numbers, so a
 * change in wording, rounding or the order of operations shows up here.
 */
import { readFileSync } from 'node:fs';
import excel, { type Workbook } from 'exceljs';
import JSZip from 'jszip';
import { expect, test } from 'vitest';
import { cellText, numberText, shownNumber } from './cells';
import { editXlsx } from './edit/workbook';
import { isFormula, toFile } from './formulas/text';
import { readDocument } from './read';
import { cellValue, createCsv, createXlsx, sheetName } from './sheets';
import { testProject } from './testing/project';

const { at } = testProject();

/**
 * Reads with exceljs rather than the project's own reader, so that styles, widths and stored
 * results are checked by a second implementation.
 */
async function open(file: string): Promise<Workbook> {
  const workbook = new excel.Workbook();
  await workbook.xlsx.readFile(file);
  return workbook;
}
/**
 * Keeps only lines that begin with a row number and a colon, which drops headings and remarks
 * around the grid. Without a sheet name the tests get the rows of the first sheet.
 */
async function rowsOf(file: string, sheet?: string): Promise<string[]> {
  const text = await readDocument(file, { sheet });
  return text.split('\n').filter((line) => /^\d+: /.test(line));
}

test('cells take what the agent may give', () => {
  // A formula loses its leading "=", a lone "=" stays a text, and a value wrapped twice is
  // unwrapped down to 12. A result that comes with a formula is kept beside it.
  expect(['=SUM(B2:B9)', '=', { formula: '=A1*2', result: 4 }, { value: { value: 12 } }, null, true].map(cellValue)).toEqual([
    { formula: 'SUM(B2:B9)' },
    '=',
    { formula: 'A1*2', result: 4 },
    12,
    null,
    true,
  ]);
  expect(cellText(cellValue({ date: '2026-01-31' }))).toBe('2026-01-31');
  expect(cellText(cellValue({ date: '2026-01-31T08:30' }))).toBe('2026-01-31 08:30');
  // XML cannot hold a NUL character, so it has to go before the text reaches a sheet.
  expect(cellValue('a\u0000b')).toBe('ab');
  // The second date has the right shape but names a day that does not exist, so checking the
  // pattern alone would let it through.
  for (const date of ['09.01.2026', '2026-02-30']) expect(() => cellValue({ date })).toThrow('is not a date');
  // One broken formula keeps Excel from opening the whole file.
  for (const broken of ['=SUM(A1:A3', '=A1;B1', '== Total ==']) expect(() => cellValue(broken)).toThrow('is not a formula that Excel can read');
  // Table references, quoted sheet names and a trailing percent sign are valid formula syntax and
  // must not be refused along with the broken ones.
  expect(isFormula("SUM(Table1[Price])+'My sheet'!A1%")).toBe(true);
  // The file format stores newer functions with the prefix _xlfn., and nested calls need it as
  // much as the outer one. Excel shows #NAME? for such a function without it.
  expect(toFile('IFS(A1>1,XLOOKUP(1,A:A,B:B))')).toBe('_xlfn.IFS(A1>1,_xlfn.XLOOKUP(1,A:A,B:B))');
});

test.each(['xls', 'ods'] as const)('dates and times of an .%s file are read as such', async (bookType) => {
  const { default: xlsx } = await import('@e965/xlsx');
  const book = xlsx.utils.book_new();
  // The type is a plain number in all three cells, so only the format z tells the reader that a
  // date or time is meant.
  const cell = (v: number, z: string) => ({ t: 'n', v, z });
  // Serial 46031 is 2026-01-09, a third of a day is 08:00, and 40/24 days under [h] must stay
  // 40:00 instead of wrapping to 16:00.
  xlsx.utils.book_append_sheet(book, { '!ref': 'A1:C1', A1: cell(46031, 'yyyy-mm-dd'), B1: cell(1 / 3, 'hh:mm'), C1: cell(40 / 24, '[h]:mm') });
  const { writeInProject } = await import('./paths');
  writeInProject(at(`old.${bookType}`), xlsx.write(book, { type: 'buffer', bookType }));
  expect(await rowsOf(at(`old.${bookType}`))).toEqual(['1: | 2026-01-09 | 08:00 | 40:00 |']);
});

test('amounts that were given as texts are named, since totals leave them out', async () => {
  // Column A has the text format "@", so post codes such as 01234 are texts on purpose and must
  // not be counted.
  const made = (rows: unknown[][]) =>
    createXlsx(at('bank.xlsx'), { sheets: [{ name: 'Bank', rows, numberFormats: { A: '@', B: '#,##0.00', C: 'yyyy-mm-dd' } }] });
  // Only B2 and B3 count. The header "2026" in B1 looks like a number and has the same number
  // format, yet it is left out.
  expect(
    await made([
      ['Post code', '2026'],
      ['01234', '-1.200,00'],
      ['20457', '714,00'],
    ]),
  ).toContain('2 cell(s) with a number format hold a text, from Bank!B2 on');
  // The whole answer is compared, which proves that no warning follows: "open" is a word rather
  // than an amount, and the date text becomes a real date.
  expect(
    await made([
      ['Post code', '2026', 'Day'],
      ['01234', -1200, '2026-11-16'],
      ['20457', 'open'],
    ]),
  ).toBe('1 sheet(s), 3 row(s)');
});

// map passes the index as second argument, and a name with nothing usable left is numbered from
// it: "***" at index 2 becomes Sheet3. Slash and colon each turn into a space, hence the two
// spaces before "results", and 31 characters is Excel's limit.
test('sheet names are cleaned', () =>
  expect(['Q1/Q2: results', 'x'.repeat(40), '***', undefined].map(sheetName)).toEqual(['Q1 Q2  results', 'x'.repeat(31), 'Sheet3', 'Sheet4']));

/** The results were checked against a spreadsheet program. */
test.each<[formula: string, result: unknown]>([
  ['SUM(B1:B6)', 9.25],
  ['SUM(B:B)/0', { error: '#DIV/0!' }],
  ['AVERAGE(B1:B6)', 2.3125],
  ['COUNTA(A1:A6)', 5],
  ['COUNTIF(B1:B6,">0")', 2],
  ['COUNTIF(B1:B6,0)', 1],
  ['COUNTIF(A1:A6,"<>a")', 4],
  ['SUMIF(A1:A6,"A",B1:B6)', 2],
  ['SUMIFS(B1:B6,A1:A6,"a",B1:B6,">0")', 5],
  ['SUMPRODUCT((A1:A6="a")*(B1:B6>0))', 1],
  ['SUMPRODUCT((MONTH(B1:B3+46027)=1)*1)', 3],
  ['INDEX(B1:B6,MATCH("C",A1:A6,0))', 7.25],
  ['IFERROR(VLOOKUP("zz",A1:B6,2,FALSE),"none")', 'none'],
  ['VLOOKUP("zz",A1:B6,2,FALSE)', { error: '#N/A' }],
  ['IF(B2="",0,1)', 0],
  ['B5+1', { error: '#VALUE!' }],
  ['-2^2&"|"&10%', '4|0.1'],
  ['ROUND(1.005,2)', 1.01],
  ['MOD(-7,3)', 2],
  ['TEXT(1234.5,"#,##0.00")', '1,234.50'],
  ['TEXT(EOMONTH(DATE(2026,1,31),1),"yyyy-mm-dd")', '2026-02-28'],
  ['ROUND(PMT(0.05/12,60,-10000),2)', 188.71],
  ['E1+1', undefined],
  ['RANK(B1,B1:B6)', 2],
  ['ROUND(STDEV(B1:B6),4)', 4.6609],
  ['ROUND(NPV(0.1,B1:B3),4)', 10.5372],
  ['VLOOKUP(6,{1,"a";5,"b";9,"c"},2)', 'b'],
  ['SUM(OFFSET(B1,1,0,2,1))', 7.25],
  ['ISNUMBER(MATCH("zz",A1:A6,0))', false],
  ['COUNT(B1:B6,1/0)', { error: '#DIV/0!' }],
  ['B1*C1', 0],
  ['SUM(ROWS(A1:A6),COLUMN(C9))', 9],
  ['FREQUENCY(B1:B6,5)', undefined],
])('%s is calculated', async (formula, result) => {
  // B1:B6 holds four numbers, a blank and a text. SUM gives 5 + 7.25 - 3 + 0 = 9.25, and AVERAGE
  // divides that by 4, not 6, to 2.3125. The blank in A6 is skipped by COUNTA but does count as
  // "<>a", which makes 4 with b, c and d.
  const rows = [
    ['a', 5],
    ['b', null],
    ['c', 7.25],
    ['a', -3],
    ['d', 'text'],
    [null, 0],
  ];
  // The formula lands in E1, so the case E1+1 refers to itself and can have no result.
  await createXlsx(at('calc.xlsx'), { rows: rows.map((row, index) => (index === 0 ? [...row, '', null, `=${formula}`] : row)) });
  // An undefined result means that the file holds the formula without a stored value, as for the
  // circular case and FREQUENCY.
  expect((await open(at('calc.xlsx'))).worksheets[0]!.getCell('E1').result).toEqual(result);
});

// numberText favours the value over its look. Padding zeros, units and percent signs stay, but
// where the format would hide digits the number comes first: 7.4 under "00" reads 7.4 (shown as
// "07"). A minus that the negative section omits is put back, and numbers outside the range of
// dates stay plain numbers.
test.each([
  ['#,##0.00 "€"', 120.5, '120.5 €'],
  ['[$EUR] #,##0.00', 5, 'EUR 5'],
  ['_-* "-"??\\ "€"_-', 0, '0 €'],
  ['00000', 1067, '01067'],
  ['0.00%', 0.0825, '8.25%'],
  ['0.0,,"M"', 1_250_000, '1250000 (shown as "1.3M")'],
  ['0.00" H";0.00" S"', -5, '-5 S'],
  ['"yes";;"no"', 1, '1 (shown as "yes")'],
  ['#,##0;▲#,##0', -5000, '-5000'],
  ['0.00E+00', 123_456, '123456'],
  ['[hh]:mm', 38.5 / 24, '38:30'],
  ['00', 7.4, '7.4 (shown as "07")'],
  ['yyyy-mm-dd', 4_006_381_333_931, '4006381333931'],
  ['yyyy-mm-dd', -5, '-5'],
])('a number in the format %s keeps what only the format says', (format, value, text) => expect(numberText(value, format)).toBe(text));

// shownNumber gives what the cell displays, so decimals stay: -5.00. A negative section that
// differs only by colour gets its minus back, while brackets or a unit of its own stand as they
// are: (5) and 5 S, where numberText gives -5 S.
test.each([
  ['0.00;[Red]0.00', -5, '-5.00'],
  ['0;(0)', -5, '(5)'],
  ['0" H";0" S"', -5, '5 S'],
  ['[h]:mm;@', -7.75 / 24, '-7:45'],
  ['[h]:mm;[Red]-[h]:mm', -1.5, '-36:00'],
  ['General', 4_006_381_333_931, '4006381333931'],
])('a number in the format %s is shown with its sign and all its digits', (format, value, text) => expect(shownNumber(value, format)).toBe(text));

test('a new workbook has its header, formats, widths and results', async () => {
  // The keys of numberFormats cover whole columns in either case of letter as well as cell ranges.
  // The second sheet has no header and starts with Arabic text, which is what turns it right to
  // left.
  const sheets = [
    {
      name: 'Budget',
      rows: [
        ['Item', 'Cost'],
        ['Rent', 12000],
        ['Total', '=SUM(B2:B2)'],
      ],
      numberFormats: { 'b:C': '#,##0.00 "€"', 'A2:A3': '@' },
    },
    { rows: [['البند', 'x']], header: false, columnWidths: [12, 0, 300] },
  ];
  expect(await createXlsx(at('new.xlsx'), { sheets })).toBe('2 sheet(s), 4 row(s)');
  const [budget, second] = (await open(at('new.xlsx'))).worksheets;
  expect(budget!.views[0]).toMatchObject({ state: 'frozen', ySplit: 1 });
  expect(budget!.getCell('A1').font?.bold).toBe(true);
  // The width must fit the formatted amount, which is longer than the bare 12000; a column that is
  // too narrow shows ##### in Excel.
  expect(budget!.getColumn(2).width).toBeGreaterThanOrEqual('12,000.00 €'.length);
  expect([budget!.getCell('B3').numFmt, budget!.getCell('A3').numFmt]).toEqual(['#,##0.00 "€"', '@']);
  // A width of 300 is cut to 255, the widest column Excel allows. Without a header, the first row
  // is not bold.
  expect([second!.views[0]?.rightToLeft, second!.getCell('A1').font?.bold, second!.getColumn(1).width, second!.getColumn(3).width]).toEqual([
    true,
    undefined,
    12,
    255,
  ]);
  expect(await rowsOf(at('new.xlsx'))).toContain('3: | Total | 12000 € (=SUM(B2:B2)) |');
  // Rows are counted from 1 in messages, so the bad second entry is row 2. The next two calls mix
  // a cell with a column in one range and go one row over the limit.
  await expect(createXlsx(at('no.xlsx'), { sheets: [{ name: 'A', rows: [[1], 2] }] })).rejects.toThrow('Row 2 of "A" must be an array.');
  await expect(createXlsx(at('no.xlsx'), { sheets: [{ rows: [[1]], numberFormats: { 'B2:C': '0' } }] })).rejects.toThrow('"B2:C" is no range');
  await expect(createXlsx(at('no.xlsx'), { rows: Array(100_001).fill([]) })).rejects.toThrow('Keep a sheet to 100 000 rows or fewer per call.');
});

test('running totals go to the end of a long list', async () => {
  // Each total reads one cell more than the one before, about 24.5 million reads if every range is
  // added up afresh. The last one is 7000 × 2 = 14000.
  const rows = Array.from({ length: 7000 }, (_, index) => [2, `=SUM(A$1:A${index + 1})`]);
  await createXlsx(at('running.xlsx'), { sheets: [{ rows, header: false }] });
  expect(await readDocument(at('running.xlsx'), { from: 7000 })).toContain('7000: | 2 | 14000 (=SUM(A$1:A7000)) |');
});

test('a CSV file is one that Excel opens', async () => {
  await createCsv(at('a.tsv'), {
    sheets: [
      {
        rows: [
          ['a', 'b "c"'],
          [1, null],
          [{ formula: 'SUM(A1)' }, { date: '2026-01-31' }],
        ],
      },
    ],
  });
  // The byte order mark lets Excel recognise UTF-8. Quotes inside a field are doubled and the
  // field is quoted, null leaves an empty field, and a formula is written as its text.
  expect(readFileSync(at('a.tsv'), 'utf8')).toBe('\ufeffa\t"b ""c"""\r\n1\t\r\n=SUM(A1)\t2026-01-31\r\n');
});

/**
 * Data has its total in B5 and a merged note in A6:B6, and Other refers to it by cell and by whole
 * column. The formulas are given without results, so amounts that are read back must have been
 * calculated.
 */
async function budget(): Promise<string> {
  const workbook = new excel.Workbook();
  const data = workbook.addWorksheet('Data');
  data.addRows([['Item', 'Qty'], ['a', 1], ['b', 2], ['c', 3], ['Total', { formula: 'SUM(B2:B4)' }], ['note']]);
  data.mergeCells('A6:B6');
  // The validation and the conditional format below carry references of their own, which have to
  // follow edits just as cell formulas do.
  data.getCell('A3').dataValidation = { type: 'list', formulae: ['$A$2:$A$4'] };
  data.addConditionalFormatting({ ref: 'B2:B4', rules: [{ type: 'expression', formulae: ['B2>2'], priority: 1, style: { font: { bold: true } } }] });
  workbook.addWorksheet('Other').addRows([[{ formula: 'Data!B5' }], [{ formula: 'SUM(Data!B:B)' }]]);
  const zip = await JSZip.loadAsync(await workbook.xlsx.writeBuffer());
  const part = await zip.file('xl/workbook.xml')!.async('string');
  // One name is a constant and the other a cell, so an edit has to tell them apart. They go right
  // after the sheets because the schema fixes the order of elements there.
  const names = '<definedNames><definedName name="Rate">0.19</definedName><definedName name="Sum">Data!$B$5</definedName></definedNames>';
  zip.file('xl/workbook.xml', part.replace('</sheets>', `</sheets>${names}`));
  const { writeInProject } = await import('./paths');
  writeInProject(at('budget.xlsx'), await zip.generateAsync({ type: 'uint8array' }));
  return at('budget.xlsx');
}

test('references follow when rows move, and totals take in what is added above them', async () => {
  // Operations run in order, each on the result of the one before. The insert moves the total to
  // B6 and widens its range to B2:B5; deleting row 2 brings both back by one, so SUM(B2:B4) now
  // adds 2 + 3 + 10 = 15.
  const answer = await editXlsx(await budget(), at('moved.xlsx'), [
    { op: 'insertRows', at: 5, rows: [['d', 10]] },
    { op: 'deleteRows', at: 2 },
    { op: 'renameSheet', name: 'Data', to: "Year's data" },
  ]);
  // Addresses in the answer are those right after the insert, before the deletion and the new
  // name: the total is still Data!B6.
  expect(answer).toBe(
    'inserted 1 row(s) at 5 (widened with the list: the formula in the validation of Data!A3, the conditional format of Data!B2:B5, Data!B6); ' +
      'deleted 1 row(s) at 2; renamed "Data" to "Year\'s data"',
  );
  expect(await rowsOf(at('moved.xlsx'))).toEqual([
    '1: | Item | Qty |',
    '2: | b | 2 |',
    '3: | c | 3 |',
    '4: | d | 10 |',
    '5: | Total | 15 (=SUM(B2:B4)) |',
    '6: | note |  |',
  ]);
  // The whole column includes the total itself: 2 + 3 + 10 + 15 = 30. An apostrophe in a quoted
  // sheet name is doubled.
  expect(await rowsOf(at('moved.xlsx'), 'Other')).toEqual(["1: | 15 (='Year''s data'!B5) |", "2: | 30 (=SUM('Year''s data'!B:B)) |"]);
  const [sheet] = (await open(at('moved.xlsx'))).worksheets;
  // The merged cells went down one row and up again, so they are back at row 6.
  expect(sheet!.getCell('B6').master.address).toBe('A6');
  // The validation moved from A3 to A2, and its list grew to row 5 and shrank to row 4.
  expect(sheet!.getCell('A2').dataValidation.formulae).toEqual(['$A$2:$A$4']);
  const zip = await JSZip.loadAsync(readFileSync(at('moved.xlsx')));
  const part = await zip.file('xl/workbook.xml')!.async('string');
  expect(part).toContain('<definedName name="Rate">0.19</definedName>');
  expect(part).toContain("<definedName name=\"Sum\">'Year''s data'!$B$5</definedName>");
});

/** The budget with a column chart over its amounts, as Excel stores one. */
async function charted(): Promise<string> {
  const zip = await JSZip.loadAsync(readFileSync(await budget()));
  const main = 'http://schemas.openxmlformats.org/drawingml/2006';
  const links = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
  // Each relationship part made here holds a single entry, so rId1 can be used in all of them. The
  // chain runs from sheet to drawing to chart.
  const relationship = (type: string, target: string) =>
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${links}/${type}" Target="${target}"/></Relationships>`;
  // The replacement is a function because a plain string would have its dollar signs read as
  // patterns.
  const add = async (part: string, before: RegExp, text: string) =>
    zip.file(
      part,
      (await zip.file(part)!.async('string')).replace(before, (found) => text + found),
    );
  await add('xl/worksheets/sheet1.xml', /<\/worksheet>/, `<drawing xmlns:r="${links}" r:id="rId1"/>`);
  zip.file('xl/worksheets/_rels/sheet1.xml.rels', relationship('drawing', '../drawings/drawing1.xml'));
  // Rows and columns of an anchor count from 0, so row 6 here is the seventh row of the sheet.
  const corner = (name: string, column: number, row: number) =>
    `<xdr:${name}><xdr:col>${column}</xdr:col><xdr:colOff>0</xdr:colOff><xdr:row>${row}</xdr:row><xdr:rowOff>0</xdr:rowOff></xdr:${name}>`;
  zip.file(
    'xl/drawings/drawing1.xml',
    `<xdr:wsDr xmlns:xdr="${main}/spreadsheetDrawing" xmlns:a="${main}/main"><xdr:twoCellAnchor>${corner('from', 3, 6)}${corner('to', 10, 20)}<xdr:graphicFrame macro=""><xdr:nvGraphicFramePr><xdr:cNvPr id="2" name="Chart"/><xdr:cNvGraphicFramePr/></xdr:nvGraphicFramePr><xdr:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/></xdr:xfrm><a:graphic><a:graphicData uri="${main}/chart"><c:chart xmlns:c="${main}/chart" xmlns:r="${links}" r:id="rId1"/></a:graphicData></a:graphic></xdr:graphicFrame><xdr:clientData/></xdr:twoCellAnchor></xdr:wsDr>`,
  );
  // This target is absolute and the drawing's is relative; both forms are allowed in a package and
  // have to be resolved.
  zip.file('xl/drawings/_rels/drawing1.xml.rels', relationship('chart', '/xl/charts/chart1.xml'));
  zip.file(
    'xl/charts/chart1.xml',
    `<c:chartSpace xmlns:c="${main}/chart"><c:chart><c:plotArea><c:layout/><c:barChart><c:barDir val="col"/><c:grouping val="clustered"/><c:ser><c:idx val="0"/><c:order val="0"/><c:cat><c:strRef><c:f>Data!$A$2:$A$4</c:f></c:strRef></c:cat><c:val><c:numRef><c:f>Data!$B$2:$B$4</c:f></c:numRef></c:val></c:ser><c:axId val="1"/><c:axId val="2"/></c:barChart><c:catAx><c:axId val="1"/><c:scaling/><c:delete val="0"/><c:axPos val="b"/><c:crossAx val="2"/></c:catAx><c:valAx><c:axId val="2"/><c:scaling/><c:delete val="0"/><c:axPos val="l"/><c:crossAx val="1"/></c:valAx></c:plotArea><c:plotVisOnly val="1"/></c:chart></c:chartSpace>`,
  );
  // Each new part needs its content type declared, or Excel treats the package as damaged.
  const type = (part: string, kind: string) => `<Override PartName="/xl/${part}" ContentType="application/vnd.openxmlformats-officedocument.${kind}+xml"/>`;
  await add('[Content_Types].xml', /<\/Types>/, type('drawings/drawing1.xml', 'drawing') + type('charts/chart1.xml', 'drawingml.chart'));
  const { writeInProject } = await import('./paths');
  writeInProject(at('charted.xlsx'), await zip.generateAsync({ type: 'uint8array' }));
  return at('charted.xlsx');
}

test('charts stay, and follow their cells', async () => {
  await editXlsx(await charted(), at('kept.xlsx'), [
    { op: 'insertRows', at: 3, rows: [['new', 10]] },
    { op: 'renameSheet', name: 'Data', to: 'Sums' },
  ]);
  const zip = await JSZip.loadAsync(readFileSync(at('kept.xlsx')));
  const part = (name: string) => zip.file(name)!.async('string');
  // The new row 3 lies inside rows 2 to 4, so both ranges grow to row 5. The anchor lies below and
  // moves from rows 6 and 20 to 7 and 21.
  expect(await part('xl/charts/chart1.xml')).toMatch(/Sums!\$A\$2:\$A\$5.*Sums!\$B\$2:\$B\$5/);
  expect(await part('xl/drawings/drawing1.xml')).toMatch(/<xdr:row>7<.*<xdr:row>21</);
  await editXlsx(at('kept.xlsx'), at('without.xlsx'), [{ op: 'deleteSheet', name: 'Sums' }]);
  const left = await JSZip.loadAsync(readFileSync(at('without.xlsx')));
  // The pattern also matches the relationship parts of the drawing, so no orphan of either kind
  // may stay in the package.
  expect(Object.keys(left.files).filter((name) => /(?:chart|drawing).*xml/.test(name))).toEqual([]);
});

test('one changed cell leaves the others as they are', async () => {
  const source = await budget();
  const before = readFileSync(source);
  // Without a sheet name an operation goes to Data, and addresses may carry dollar signs. B3
  // becomes 5 × 2 = 10, so the total is 5 + 10 + 3 = 18.
  await editXlsx(source, at('set.xlsm'), [
    { op: 'set', cells: { B2: 5, $B$3: '=B2*2' } },
    { op: 'appendRows', sheet: 'Other', rows: [[{ date: '2026-05-01' }]] },
    { op: 'set', cell: 'B6', value: 'in merged cells' },
  ]);
  expect(readFileSync(source)).toEqual(before);
  expect((await rowsOf(at('set.xlsm'))).slice(1, 5)).toEqual(['2: | a | 5 |', '3: | b | 10 (=B2*2) |', '4: | c | 3 |', '5: | Total | 18 (=SUM(B2:B4)) |']);
  // B6 is covered by the merge, so the value has to go to A6, the cell that shows.
  expect(await rowsOf(at('set.xlsm'))).toContain('6: | in merged cells |  |');
  // Excel refuses a file whose content type does not fit its extension, so saving as .xlsm has to
  // change the type too.
  const types = await (await JSZip.loadAsync(readFileSync(at('set.xlsm')))).file('[Content_Types].xml')!.async('string');
  expect(types).toContain('application/vnd.ms-excel.sheet.macroEnabled.main+xml');
});

test('a removed sheet leaves errors, not references to nothing', async () => {
  // With no name given, the first sheet goes, and Data!B5 in the remaining one has lost its
  // target.
  await editXlsx(await budget(), at('gone.xlsx'), [{ op: 'deleteSheet' }]);
  const value = (await open(at('gone.xlsx'))).worksheets[0]!.getCell('A1').formula;
  expect(value).toBe('#REF!');
});

// A sheet is looked up by its exact name, so "data" is not found, but a new name clashes
// regardless of case, as in Excel. Numbers in messages count from 1, and the second deletion fails
// because the first has already left Other alone.
test.each([
  [[], 'Give operations: [{ op, ... }].'],
  [Array(501).fill({}), 'Send at most 500 operations per call.'],
  [[{ op: 'set', sheet: 'data', cell: 'A1' }], 'Operation 1: no sheet named "data". Sheets: Data, Other'],
  [[{ op: 'set' }], 'Operation 1: set needs cell and value, or cells: { "A1": value }.'],
  [[{ op: 'set', cell: 'here', value: 1 }], 'Operation 1: "here" is not a cell'],
  [[{ op: 'addSheet', name: 'other' }], 'Operation 1: a sheet named "other" already exists.'],
  [[{ op: 'renameSheet', to: 'Other' }], 'Operation 1: a sheet named "Other" already exists.'],
  [[{ op: 'deleteSheet' }, { op: 'deleteSheet' }], 'Operation 2: "Other" is the only sheet, and a workbook needs one.'],
  [[{ op: 'dance' }], 'Operation 1: unknown op "dance" (set, '],
])('a workbook edit is refused: %#', async (operations, sentence) => {
  // toThrow with a string looks for a part of the message, so a case may give only its beginning.
  await expect(editXlsx(await budget(), at('refused.xlsx'), operations)).rejects.toThrow(sentence);
});
