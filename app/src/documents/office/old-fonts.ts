/** Which cells of an older workbook (.xls) are struck through or set in a symbol font: the library that reads the cells doesn't tell. */

export interface OldFont {
  name: string;
  isStruck: boolean;
}
/** The kinds of records that matter here, by their numbers. */
const [FONT, LOOK, BEGIN, END, SEVERAL] = [0x31, 0xe0, 0x809, 0x0a, 0xbd];
const SINGLE = new Set([0x06, 0xfd, 0x203, 0x204, 0x205, 0x27e]);
/** The part before the sheets. */
const GLOBAL = 0x05;

/** For each sheet, by "row column" from 0; only the cells whose font is a remarkable one. */
export function oldFonts(stream: Buffer, isRemarkable: (font: OldFont) => boolean): Map<string, OldFont>[] {
  const fonts: OldFont[] = [];
  const looks: number[] = [];
  const sheets: Map<string, OldFont>[] = [];
  /** Charts lie inside their sheet. */
  let depth = 0;
  const place = (row: number, column: number, look: number): void => {
    // By tradition there is no font number 4.
    const number = looks[look] ?? 0;
    const font = fonts[number > 4 ? number - 1 : number];
    if (depth === 1 && font && isRemarkable(font)) sheets.at(-1)?.set(`${row} ${column}`, font);
  };
  for (let at = 0; at + 4 <= stream.length; ) {
    const kind = stream.readUInt16LE(at);
    const body = stream.subarray(at + 4, at + 4 + stream.readUInt16LE(at + 2));
    at += 4 + body.length;
    if (kind === END) depth--;
    if (body.length < 4) continue;
    if (kind === BEGIN) {
      if (depth === 0 && body.readUInt16LE(2) !== GLOBAL) sheets.push(new Map());
      depth++;
    } else if (kind === FONT && body.length > 16) {
      const isWide = (body[15]! & 1) === 1;
      const letters = body.subarray(16, 16 + body[14]! * (isWide ? 2 : 1));
      fonts.push({ name: letters.toString(isWide ? 'utf16le' : 'latin1'), isStruck: (body.readUInt16LE(2) & 8) !== 0 });
    } else if (kind === LOOK) looks.push(body.readUInt16LE(0));
    else if (SINGLE.has(kind) && body.length >= 6) place(body.readUInt16LE(0), body.readUInt16LE(2), body.readUInt16LE(4));
    else if (kind === SEVERAL)
      for (let cell = 0; 4 + cell * 6 + 6 <= body.length - 2; cell++) place(body.readUInt16LE(0), body.readUInt16LE(2) + cell, body.readUInt16LE(4 + cell * 6));
  }
  return sheets;
}
