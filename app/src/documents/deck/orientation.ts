/** Cameras store a photo as the sensor saw it and note how to turn it; office programs and PDF readers pass over the note. */

const ORIENTATION = 0x0112;
const TURNS: Record<number, 90 | 180 | 270> = { 3: 180, 6: 90, 8: 270 };

/** Where the note's value stands in a JPEG file, and whether its low byte comes first. */
function findNote(bytes: Buffer): { at: number; little: boolean } | undefined {
  let at = 2;
  while (at + 4 <= bytes.length && bytes[at] === 0xff && bytes[at + 1] !== 0xda) {
    const length = bytes.readUInt16BE(at + 2);
    if (bytes[at + 1] === 0xe1 && bytes.toString('latin1', at + 4, at + 10) === 'Exif\0\0') {
      const start = at + 10;
      const little = bytes.toString('latin1', start, start + 2) === 'II';
      const short = (from: number) => (little ? bytes.readUInt16LE(from) : bytes.readUInt16BE(from));
      const list = start + (little ? bytes.readUInt32LE(start + 4) : bytes.readUInt32BE(start + 4));
      for (let entry = list + 2, left = short(list); left > 0; entry += 12, left--) {
        if (short(entry) === ORIENTATION) return { at: entry + 8, little };
      }
      return undefined;
    }
    at += 2 + length;
  }
  return undefined;
}

/** The photo without the note, and the degrees by which it must be turned clockwise. */
export function turnOf(data: Buffer): { data: Buffer; turn: 0 | 90 | 180 | 270 } {
  try {
    const note = findNote(data);
    const turn = note && TURNS[note.little ? data.readUInt16LE(note.at) : data.readUInt16BE(note.at)];
    if (!turn) return { data, turn: 0 };
    const copy = Buffer.from(data);
    if (note.little) copy.writeUInt16LE(1, note.at);
    else copy.writeUInt16BE(1, note.at);
    return { data: copy, turn };
  } catch {
    return { data, turn: 0 }; // a note that points outside the file says nothing
  }
}
