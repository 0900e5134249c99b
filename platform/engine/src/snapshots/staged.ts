/** What a repository's index holds for the next commit, without git's notes on the files that it was taken from. */

const HEADER = 12;
/** Of an entry; times and sizes come before its mode, owners and the size again between that and the id. */
const [MODE, ID] = [24, 40];
const HAS_MORE_FLAGS = 0x40;

/** All of an index that is damaged. */
export function stagedIn(index: Buffer, idLength: number): string {
  if (index.length < HEADER) return index.toString('latin1');
  const [version, count] = [index.readUInt32BE(4), index.readUInt32BE(8)];
  const staged: string[] = [];
  for (let entry = HEADER, left = count; left > 0; left--) {
    const flags = entry + ID + idLength;
    let name = flags + (index[flags]! & HAS_MORE_FLAGS ? 4 : 2);
    // The fourth version tells first how much of the name before it an entry leaves out, in a number of any length.
    if (version === 4) while (index[name++]! & 0x80);
    const end = index.indexOf(0, name);
    if (end < 0) return index.toString('latin1');
    staged.push(index.toString('latin1', entry + MODE, entry + MODE + 4) + index.toString('latin1', entry + ID, end));
    entry = version === 4 ? end + 1 : end + 8 - ((end - entry) % 8);
  }
  return staged.join('\0');
}
