/** Which words of an older workbook (.xls) are struck through, raised or set in a symbol font: the library that reads the cells doesn't tell. */

export interface OldFont {
  name: string;
  isStruck: boolean;
  isRaised: boolean;
}
/** From which letter of a cell on a font holds. */
export interface OldRun {
  from: number;
  font?: OldFont;
}
/** The kinds of records that matter here, by their numbers. */
const [FONT, LOOK, BEGIN, END, SEVERAL, STRINGS, MORE, STRING] = [0x31, 0xe0, 0x809, 0x0a, 0xbd, 0xfc, 0x3c, 0xfd];
const SINGLE = new Set([0x06, 0x203, 0x204, 0x205, 0x27e]);
/** The part before the sheets. */
const GLOBAL = 0x05;

/** For each text of a workbook where its fonts change, by their numbers. The list goes on in further records, wherever the first is full. */
function fontChanges(records: Buffer[]): [from: number, font: number][][] {
  let [record, at] = [0, 8];
  const next = (): boolean => {
    while (records[record] && at >= records[record]!.length) [record, at] = [record + 1, at - records[record]!.length];
    return records[record] !== undefined;
  };
  const number = (bytes: 1 | 2 | 4): number => {
    if (!next() || at + bytes > records[record]!.length) return 0;
    at += bytes;
    return records[record]!.readUIntLE(at - bytes, bytes);
  };
  const found: [number, number][][] = [];
  while (next()) {
    let letters = number(2);
    let flags = number(1);
    const changes = flags & 8 ? number(2) : 0;
    const beside = flags & 4 ? number(4) : 0;
    while (letters > 0 && records[record]) {
      const width = flags & 1 ? 2 : 1;
      const here = Math.min(letters, Math.floor((records[record]!.length - at) / width));
      at += here * width;
      letters -= here;
      // The rest of a text begins with its own flag.
      if (letters > 0) {
        [record, at] = [record + 1, 0];
        flags = number(1);
      }
    }
    found.push(Array.from({ length: changes }, () => [number(2), number(2)]));
    at += beside;
  }
  return found;
}

/** For each sheet, by "row column" from 0; only the cells with a remarkable font. */
export function oldFonts(stream: Buffer, isRemarkable: (font: OldFont) => boolean): Map<string, OldRun[]>[] {
  const fonts: OldFont[] = [];
  const looks: number[] = [];
  const sheets: Map<string, OldRun[]>[] = [];
  const strings: Buffer[] = [];
  let changes: ReturnType<typeof fontChanges> | undefined;
  let last = 0;
  /** Charts lie inside their sheet. */
  let depth = 0;
  // By tradition there is no font number 4.
  const fontOf = (number: number) => fonts[number > 4 ? number - 1 : number];
  const place = (row: number, column: number, look: number, text?: number): void => {
    if (text !== undefined) changes ??= fontChanges(strings);
    const inside = (text === undefined ? undefined : changes?.[text]) ?? [];
    const runs = [[0, looks[look] ?? 0] as const, ...inside].map(([from, font]) => ({ from, font: fontOf(font) }));
    if (depth === 1 && runs.some(({ font }) => font && isRemarkable(font))) sheets.at(-1)?.set(`${row} ${column}`, runs);
  };
  for (let at = 0; at + 4 <= stream.length; ) {
    const kind = stream.readUInt16LE(at);
    const body = stream.subarray(at + 4, at + 4 + stream.readUInt16LE(at + 2));
    at += 4 + body.length;
    if (kind === END) depth--;
    if (kind === STRINGS || (kind === MORE && last === STRINGS)) strings.push(body);
    if (kind !== MORE) last = kind;
    if (body.length < 4) continue;
    if (kind === BEGIN) {
      if (depth === 0 && body.readUInt16LE(2) !== GLOBAL) sheets.push(new Map());
      depth++;
    } else if (kind === FONT && body.length > 16) {
      const isWide = (body[15]! & 1) === 1;
      const letters = body.subarray(16, 16 + body[14]! * (isWide ? 2 : 1));
      fonts.push({ name: letters.toString(isWide ? 'utf16le' : 'latin1'), isStruck: (body.readUInt16LE(2) & 8) !== 0, isRaised: body.readUInt16LE(8) === 1 });
    } else if (kind === LOOK) looks.push(body.readUInt16LE(0));
    else if (kind === STRING && body.length >= 10) place(body.readUInt16LE(0), body.readUInt16LE(2), body.readUInt16LE(4), body.readUInt32LE(6));
    else if (SINGLE.has(kind) && body.length >= 6) place(body.readUInt16LE(0), body.readUInt16LE(2), body.readUInt16LE(4));
    else if (kind === SEVERAL)
      for (let cell = 0; 4 + cell * 6 + 6 <= body.length - 2; cell++) place(body.readUInt16LE(0), body.readUInt16LE(2) + cell, body.readUInt16LE(4 + cell * 6));
  }
  return sheets;
}
