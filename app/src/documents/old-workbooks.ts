/** Opens the workbooks of older programs, and OpenDocument ones. */
import type { CellObject } from '@e965/xlsx';
import { isDateFormat } from 'numfmt';
import { cellText, dayText, figureText, numberText, shownNumber, withSign } from './cells';
import { mark, signed } from './office/marks';
import { type OldRun, oldFonts } from './office/old-fonts';
import { readOds } from './office/open-document';
import { openParts } from './office/parts';
import { raisedText, SYMBOL_FONT, symbolText } from './office/symbols';
import { DocError } from './paths';
import { counted, dated, gridSheet, type WorkbookSheet } from './sheet-grid';
import { checkProtection, type ZipLimits } from './zip';

/**
 * Only such a container can hold the "Workbook" stream from which the fonts are read.
 */
const startsAsContainer = (bytes: Buffer): boolean => bytes.toString('hex', 0, 4) === 'd0cf11e0';

export async function openOldWorkbook(bytes: Buffer): Promise<WorkbookSheet[]> {
  checkProtection(bytes, 'workbook');
  // Loaded here, so that the library costs nothing until a workbook of this kind is opened.
  const { default: xlsx } = await import('@e965/xlsx');
  const workbook = (() => {
    try {
      return xlsx.read(bytes, { type: 'buffer', cellNF: true, cellStyles: true, raw: true });
    } catch (error) {
      // The library tells a password from damage only in the words of its message, so these decide
      // which sentence the person gets.
      const isProtected = /password|encrypt/i.test((error as Error).message);
      throw new DocError(
        isProtected ? 'This workbook is protected by a password. Ask for a copy without one.' : 'This workbook is damaged or not an Office file.',
      );
    }
  })();
  const stream = startsAsContainer(bytes) ? xlsx.CFB.find(xlsx.CFB.read(bytes, { type: 'buffer' }), 'Workbook')?.content : undefined;
  // Without the stream the list is empty and each cell is read as one run without a font.
  const fonts = stream ? oldFonts(Buffer.from(stream), ({ name, isStruck, isRaised }) => isStruck || isRaised || SYMBOL_FONT.test(name)) : [];
  const since1904 = workbook.Workbook?.WBProps?.date1904 === true;
  const codeOf = ({ z = 'General' }: CellObject): string => String(z);
  type OldCell = CellObject & { runs?: OldRun[] };
  // Gives the text twice, since the marks for struck words belong in the reading but not in the
  // plain value. Without runs, one run from 0 covers the whole text.
  const wordsOf = ({ t, v, w, runs = [{ from: 0 }] }: OldCell): { plain: string; marked: string } => {
    // An error cell holds a code as its value; the text that is shown for it is in `w`.
    const all = t === 'e' ? (w ?? String(v)) : cellText(v);
    let [plain, marked] = ['', ''];
    for (const [index, { from, font }] of runs.entries()) {
      // A run ends where the next begins, and the last goes to the end: runs from 0 and 4 cut
      // "abcdef" into "abcd" and "ef".
      const part = symbolText(all.slice(from, runs[index + 1]?.from), font?.name);
      // Gets the plain text so far, without marks, as what stands before the raised part.
      const words = font?.isRaised ? raisedText(plain, part) : part;
      plain += words;
      marked += font?.isStruck && words ? mark('struck through', words) : words;
    }
    return { plain, marked };
  };
  return workbook.SheetNames.map((name, index) => {
    const sheet = workbook.Sheets[name]!;
    // Rows and columns count from 1 here, so place 0 stays empty. Missing rows become empty lists
    // when the grid is made.
    const rows: (OldCell | undefined)[][] = [];
    for (const [address, cell] of Object.entries(sheet) as [string, CellObject][]) {
      // Keys with "!" hold settings of the sheet, not cells. An empty cell is kept only if it has
      // a comment.
      if (address.startsWith('!') || ((cell.v ?? '') === '' && !cell.c?.length)) continue;
      const { r, c } = xlsx.utils.decode_cell(address);
      rows[r + 1] ??= [];
      // Fonts are looked up by the sheet's place in the workbook, with row and column from 0: B3
      // is "2 1" here but `rows[3][2]`.
      const runs = fonts[index]?.get(`${r} ${c}`);
      rows[r + 1]![c + 1] = runs ? { ...cell, runs } : cell;
    }
    return gridSheet(
      {
        name,
        hidden: Boolean(workbook.Workbook?.Sheets?.[index]?.Hidden),
        hides: (row) => sheet['!rows']?.[row - 1]?.hidden === true,
        rows: Array.from(rows, (row) => row ?? []),
      },
      {
        text(cell) {
          const amount = typeof cell.v === 'number' && cell.t === 'n' ? numberText(cell.v, codeOf(cell), since1904) : undefined;
          // A number has no runs of its own to mark one by one, so the font of its first run
          // decides for the whole amount.
          const text = amount === undefined ? wordsOf(cell).marked : cell.runs?.[0]?.font?.isStruck ? mark('struck through', amount) : amount;
          const address = cell.l?.Target ?? '';
          // Only web and mail addresses are told, not places within the workbook, and not when the
          // cell already shows the same address.
          const link = /^(?:\w+:\/\/|mailto:)/.test(address) && address.replace(/^mailto:/, '') !== text ? mark('link', address) : '';
          // Dropping empty parts keeps a note on an empty cell from starting with a blank.
          return [text + link, ...(cell.c ?? []).map(({ a, t }) => mark(signed('note', a), t))].filter(Boolean).join(' ');
        },
        shown: (cell) => (typeof cell.v === 'number' && cell.t === 'n' ? shownNumber(cell.v, codeOf(cell), since1904) : wordsOf(cell).plain),
        // Empty cells become null. A date keeps its text as its value, while other numbers go on
        // with both amount and text.
        value(cell) {
          if (typeof cell.v !== 'number' || cell.t !== 'n') return wordsOf(cell).plain || null;
          const text = numberText(cell.v, codeOf(cell), since1904);
          return isDateFormat(codeOf(cell)) ? dated(text) : counted(cell.v, text);
        },
      },
    );
  });
}

/** "PT38H30M00S" is 38:30. */
function hoursText(time: string): string {
  // "-PT1H30M" is 5400 seconds, divided by -86,400 to give -0.0625 days. A text of another form,
  // such as one with days, counts as 0.
  const [, minus, hours = 0, minutes = 0, seconds = 0] = /^(-?)PT(?:(\d+)H)?(?:(\d+)M)?(?:([\d.]+)S)?$/.exec(time) ?? [];
  return dayText(((Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds)) / (minus ? -86_400 : 86_400), '[h]:mm:ss');
}
/**
 * Fractions go first, so that the seconds stand at the end: "T14:30:00" becomes " 14:30" and
 * "T00:00:00" disappears. Seconds other than 00 stay.
 */
const dateText = (date: string): string =>
  date
    .replace('T', ' ')
    .replace(/\.\d+$/, '')
    .replace(/ 00:00:00$|:00$/, '');
/**
 * Parsing stops after the number, so an ending "time" may follow it and choose hours instead of a
 * date.
 */
const serialText = (value: string): string => dayText(Number.parseFloat(value), value.endsWith('time') ? '[h]:mm' : 'yyyy-mm-dd');

/**
 * The keys are the cell types other than text and number; a new type needs its reader here.
 */
const READ = { date: dateText, time: hoursText, serial: serialText };

export async function openOds(bytes: Buffer, limits?: ZipLimits): Promise<WorkbookSheet[]> {
  const parts = await openParts(bytes, 'workbook', limits);
  return readOds(parts).map(({ name, isHidden, hiddenRows, rows }) =>
    gridSheet(
      { name, hidden: isHidden, hides: (row) => hiddenRows.has(row), rows: Array.from(rows, (row) => row ?? []) },
      {
        text({ type, value, shown, marked, isStruck, remarks }) {
          const read = type === 'text' ? marked : type === 'number' ? figureText(Number(value), shown) : READ[type](value);
          // Remarks are added after the mark, so a note on a struck cell is not struck itself.
          return (isStruck && read ? mark('struck through', read) : read) + remarks;
        },
        shown: ({ type, value, shown }) => (type === 'number' ? withSign(Number(value), shown) : shown),
        value({ type, value, shown }) {
          if (type === 'text') return shown || null;
          // Dates come from the stored value, not from the text that the file shows.
          return type === 'number' ? counted(Number(value), shown) : dated(READ[type](value));
        },
      },
    ),
  );
}
