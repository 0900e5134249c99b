/** What a repository's index holds for the next commit. */

const HEADER = 12;
/** Of an entry; times come before its mode, owners between that and the size. */
const [WRITTEN, MODE, SIZE, ID] = [8, 24, 36, 40];
const HAS_MORE_FLAGS = 0x40;

export interface Staged {
  file: string;
  id: string;
  mode: number;
  /** Tells two apart, without git's notes on the files that they were taken from. */
  version: string;
  /** Of the file when it was staged; in seconds. */
  size: number;
  time: number;
}

/** Null for an index that is damaged. */
export function stagedIn(index: Buffer, idLength: number): Staged[] | null {
  if (index.length < HEADER) return null;
  const [format, count] = [index.readUInt32BE(4), index.readUInt32BE(8)];
  const staged: Staged[] = [];
  let last = Buffer.alloc(0);
  for (let entry = HEADER; staged.length < count; ) {
    const flags = entry + ID + idLength;
    let name = flags + (index[flags]! & HAS_MORE_FLAGS ? 4 : 2);
    const flagged = name;
    // The fourth version tells first how much of the name before it an entry leaves out, in a number of any length.
    let left = 0;
    if (format === 4) {
      left = index[name]! & 0x7f;
      while (index[name++]! & 0x80) left = (left + 1) * 0x80 + (index[name]! & 0x7f);
    }
    const end = index.indexOf(0, name);
    if (end < 0) return null;
    const start = format === 4 ? last.subarray(0, last.length - left) : last.subarray(0, 0);
    last = Buffer.concat([start, index.subarray(name, end)]);
    const mode = index.readUInt32BE(entry + MODE);
    staged.push({
      file: last.toString(),
      id: index.toString('hex', entry + ID, flags),
      mode,
      version: `${mode} ${index.toString('latin1', entry + ID, flagged)}${last.toString('latin1')}`,
      size: index.readUInt32BE(entry + SIZE),
      time: index.readUInt32BE(entry + WRITTEN),
    });
    entry = format === 4 ? end + 1 : end + 8 - ((end - entry) % 8);
  }
  return staged;
}
