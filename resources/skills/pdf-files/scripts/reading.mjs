// Reads the objects of a PDF file. Names and references are objects of their own, strings stay as they are written.
import { inflateSync } from 'node:zlib';

export class PdfError extends Error {}

export class Name {
  constructor(text) {
    this.text = text;
  }
}
/**
 * Holds the object number alone. value() matches the generation too but drops it, so 12 0 R and 12
 * 1 R lead to the same object.
 */
export class Ref {
  constructor(number) {
    this.number = number;
  }
}
/** A string, number or word exactly as the file has it. */
export class Raw {
  constructor(text) {
    this.text = text;
  }
}
export class Stream {
  constructor(dict, bytes) {
    this.dict = dict;
    this.bytes = bytes;
  }
}

const SPACE = /[\0\t\n\f\r ]/;
const END = /[\0\t\n\f\r ()<>[\]{}/%]/;

/** `text` is the file as Latin-1, so that places in it are places in the bytes. */
class Parser {
  constructor(text, at = 0) {
    this.text = text;
    this.at = at;
  }

  skip() {
    for (;;) {
      const sign = this.text[this.at];
      if (sign === '%') while (this.at < this.text.length && !/[\r\n]/.test(this.text[this.at])) this.at++;
      else if (sign !== undefined && SPACE.test(sign)) this.at++;
      else return;
    }
  }

  word() {
    const start = this.at;
    while (this.at < this.text.length && !END.test(this.text[this.at])) this.at++;
    return this.text.slice(start, this.at);
  }

  /**
   * Inner pairs are counted, so (a(b)c) is one string: the depth goes 1, 2, 1, 0 and the loop
   * stops there. A string that never closes runs to the end of the text without an error here.
   */
  string() {
    const start = this.at;
    for (let depth = 0; this.at < this.text.length; this.at++) {
      const sign = this.text[this.at];
      // Together with the loop's own step this jumps over the escaped sign, so \) doesn't change
      // the depth.
      if (sign === '\\') this.at++;
      else if (sign === '(') depth++;
      else if (sign === ')' && --depth === 0) break;
    }
    return new Raw(this.text.slice(start, ++this.at));
  }

  until(close, add) {
    for (;;) {
      this.skip();
      if (this.at >= this.text.length) throw new PdfError('The file is damaged: an object never ends.');
      if (this.text.startsWith(close, this.at)) break;
      add();
    }
    this.at += close.length;
  }

  value() {
    this.skip();
    const sign = this.text[this.at];
    if (sign === '/') {
      this.at++;
      return new Name(this.word());
    }
    if (sign === '(') return this.string();
    if (sign === '[') {
      this.at++;
      const list = [];
      this.until(']', () => list.push(this.value()));
      return list;
    }
    // Must come before the test for a single <, which would take a dictionary for a hexadecimal
    // string.
    if (this.text.startsWith('<<', this.at)) {
      this.at += 2;
      const dict = new Map();
      this.until('>>', () => {
        const key = this.value();
        if (!(key instanceof Name)) throw new PdfError('The file is damaged: a key is missing.');
        dict.set(key.text, this.value());
      });
      return dict;
    }
    if (sign === '<') {
      const end = this.text.indexOf('>', this.at) + 1;
      const raw = new Raw(this.text.slice(this.at, end));
      this.at = end;
      return raw;
    }
    // Tried before plain words, because a reference starts like a number. The sticky flag ties the
    // match to the current place: 12 0 R gives object 12, while in [0 0 612 792] nothing matches
    // and each number becomes a Raw of its own.
    const reference = /(\d+)[\0\t\n\f\r ]+\d+[\0\t\n\f\r ]+R(?![A-Za-z])/y;
    reference.lastIndex = this.at;
    const found = reference.exec(this.text);
    if (found) {
      this.at = reference.lastIndex;
      return new Ref(Number(found[1]));
    }
    const word = this.word();
    // An empty word means the end of the text or a sign that can't begin a value, such as a stray
    // ]. The place hasn't moved, so going on would meet the same sign again.
    if (!word) throw new PdfError('The file is damaged: a value is missing.');
    return new Raw(word);
  }
}

export const numberOf = (value) => (value instanceof Raw ? Number(value.text) : Number.NaN);
export const nameOf = (value) => (value instanceof Name ? value.text : undefined);

/** Undoes the compression of the file's own tables; pictures and texts are copied as they are. */
function unpack({ dict, bytes }) {
  const filter = nameOf([dict.get('Filter')].flat()[0]);
  if (!filter) return bytes;
  if (filter !== 'FlateDecode') throw new PdfError(`The file's tables are packed in an unusual way (${filter}).`);
  const data = inflateSync(bytes, { finishFlush: 2 });
  const options = [dict.get('DecodeParms')].flat()[0];
  // The comparison is negated so that a missing Predictor, which gives NaN, also returns the data
  // as it is.
  if (!(options instanceof Map) || !(numberOf(options.get('Predictor')) >= 10)) return data;
  const width = numberOf(options.get('Columns')) || 1;
  // Each row has one byte for its filter kind before its data. With 5 columns, 18 bytes make 3
  // rows and 15 bytes of output; an incomplete last row is dropped.
  const rows = Math.floor(data.length / (width + 1));
  const out = Buffer.alloc(rows * width);
  for (let row = 0; row < rows; row++) {
    const kind = data[row * (width + 1)];
    for (let column = 0; column < width; column++) {
      const at = row * width + column;
      // The neighbours come from the output, so rows must be restored from the top and from left
      // to right. Beyond the edges they count as 0.
      const left = column > 0 ? out[at - 1] : 0;
      const up = row > 0 ? out[at - width] : 0;
      const corner = row > 0 && column > 0 ? out[at - width - 1] : 0;
      // The neighbour closest to left + up - corner. With 10, 20 and 12 that sum is 18, the
      // distances are 8, 2 and 6, and up wins. The sort is stable, so a tie goes to left, then up.
      const nearest = [left, up, corner].sort((a, b) => Math.abs(left + up - corner - a) - Math.abs(left + up - corner - b))[0];
      // Kinds 0 to 4 add nothing, left, up, their average or the nearest. The buffer keeps the
      // lowest 8 bits, so 250 + 10 is stored as 4.
      out[at] = data[row * (width + 1) + 1 + column] + [0, left, up, (left + up) >> 1, nearest][kind];
    }
  }
  return out;
}

/**
 * The constructor reads the tables and the page tree; other objects are read when get() first asks
 * for them. If the tables lead nowhere, rebuild() searches the whole text instead. A finished
 * instance has at least one page.
 */
export class PdfFile {
  constructor(bytes) {
    this.bytes = bytes;
    this.text = bytes.toString('latin1');
    if (!this.text.slice(0, 1024).includes('%PDF-')) throw new PdfError('This is no PDF file.');
    /** Where each object stands: a place in the file, or an object stream and the position in it. */
    this.places = new Map();
    this.known = new Map();
    this.trailer = new Map();
    try {
      // The lookahead picks the last startxref in the file. Without one the number is NaN,
      // readTables() skips it, the root stays unknown and the catch block takes over.
      this.readTables(Number(/startxref\s+(\d+)(?![\s\S]*startxref)/.exec(this.text)?.[1]));
      if (!(this.get(this.trailer.get('Root')) instanceof Map)) throw new PdfError('no root');
      this.pages = this.findPages();
    } catch (error) {
      if (this.trailer.has('Encrypt')) throw error;
      this.rebuild();
      this.pages = this.findPages();
    }
    if (this.trailer.has('Encrypt')) throw new PdfError('The file is protected by encryption: print it to a new PDF, or save it without its password first.');
    if (this.pages.length === 0) throw new PdfError('No pages were found: the file is damaged.');
  }

  readTables(start) {
    const seen = new Set();
    const next = [start];
    while (next.length > 0) {
      const at = next.shift();
      if (!Number.isFinite(at) || seen.has(at)) continue;
      seen.add(at);
      const parser = new Parser(this.text, at);
      parser.skip();
      const dict = this.text.startsWith('xref', parser.at) ? this.readTable(parser) : this.readTableStream(parser.at);
      for (const [key, value] of dict) if (!this.trailer.has(key)) this.trailer.set(key, value);
      // XRefStm goes into the queue first, so that entries of this companion stream win over those
      // of the older table at Prev.
      for (const key of ['XRefStm', 'Prev']) if (dict.has(key)) next.push(numberOf(dict.get(key)));
    }
  }

  readTable(parser) {
    parser.at += 4;
    for (;;) {
      parser.skip();
      if (this.text.startsWith('trailer', parser.at)) break;
      const [first, count] = [numberOf(parser.value()), numberOf(parser.value())];
      if (!Number.isInteger(first) || !Number.isInteger(count)) throw new PdfError('The table of objects is damaged.');
      for (let index = 0; index < count; index++) {
        const [at, , kind] = [parser.value(), parser.value(), parser.value()];
        // Free entries are recorded as null: place() then refuses the entry of an older table,
        // which would bring a deleted object back.
        if (kind.text === 'n') this.place(first + index, { at: numberOf(at) });
        else this.place(first + index, null);
      }
    }
    parser.at += 7;
    return parser.value();
  }

  readTableStream(at) {
    const stream = this.objectAt(at);
    if (!(stream instanceof Stream)) throw new PdfError('The table of objects is missing.');
    const data = unpack(stream);
    const widths = stream.dict.get('W').map(numberOf);
    const index = stream.dict.get('Index')?.map(numberOf) ?? [0, numberOf(stream.dict.get('Size'))];
    let place = 0;
    const field = (width, fallback) => {
      if (width === 0) return fallback;
      let value = 0;
      // Highest byte first. With widths 1, 2, 1 the bytes 1, 2, 16, 0 give kind 1, place 2 * 256 +
      // 16 = 528 and 0.
      for (let count = 0; count < width; count++) value = value * 256 + data[place++];
      return value;
    };
    for (let part = 0; part < index.length; part += 2) {
      for (let count = 0; count < index[part + 1]; count++) {
        const [kind, first, second] = [field(widths[0], 1), field(widths[1], 0), field(widths[2], 0)];
        const object = kind === 1 ? { at: first } : kind === 2 ? { inside: first, index: second } : null;
        this.place(index[part] + count, object);
      }
    }
    return stream.dict;
  }

  /** The newest table is read first, and it holds. */
  place(number, where) {
    if (!this.places.has(number)) this.places.set(number, where);
  }

  /** Finds the objects by their beginnings, where the table is wrong. */
  rebuild() {
    // Both maps may hold results of the wrong table. The trailer stays, and its Root is replaced
    // when a catalog turns up.
    this.places.clear();
    this.known.clear();
    // A number that occurs more than once ends up with its last place in the file, as each match
    // overwrites the one before.
    for (const { 1: number, index } of this.text.matchAll(/(?<![\d])(\d+)\s+\d+\s+obj\b/g)) this.places.set(Number(number), { at: index });
    // A copy of the keys, because place() adds objects from streams during the loop, and iterating
    // the Map itself would visit these too.
    for (const number of [...this.places.keys()]) {
      const object = this.tryGet(number);
      const dict = object instanceof Stream ? object.dict : object;
      if (!(dict instanceof Map)) continue;
      if (nameOf(dict.get('Type')) === 'Catalog') this.trailer.set('Root', new Ref(number));
      if (nameOf(dict.get('Type')) !== 'ObjStm') continue;
      this.numbersIn(object).forEach(([inner], index) => {
        this.place(inner, { inside: number, index });
        const found = this.tryGet(inner);
        if (found instanceof Map && nameOf(found.get('Type')) === 'Catalog') this.trailer.set('Root', new Ref(inner));
      });
    }
  }

  tryGet(number) {
    try {
      return this.get(new Ref(number));
    } catch {
      return null; // one broken object of many
    }
  }

  objectAt(at) {
    const parser = new Parser(this.text, at);
    parser.skip();
    const head = /\d+\s+\d+\s+obj/y;
    head.lastIndex = parser.at;
    if (!head.test(this.text)) throw new PdfError('The table of objects is wrong.');
    parser.at = head.lastIndex;
    const value = parser.value();
    parser.skip();
    if (!(value instanceof Map) || !this.text.startsWith('stream', parser.at)) return value;
    let start = parser.at + 6;
    if (this.text[start] === '\r') start++;
    if (this.text[start] === '\n') start++;
    const length = numberOf(this.get(value.get('Length')));
    // The length holds if endstream follows it with nothing but space between. Otherwise the first
    // endstream after the start marks the end, and a line break before it stays in the data.
    const fits = Number.isInteger(length) && /^\s*endstream/.test(this.text.slice(start + length, start + length + 20));
    const end = fits ? start + length : this.text.indexOf('endstream', start);
    if (end < 0) throw new PdfError('The file is cut off.');
    return new Stream(value, this.bytes.subarray(start, end));
  }

  /** Number and place of each object in an object stream. */
  numbersIn(stream) {
    const data = unpack(stream).toString('latin1');
    const parser = new Parser(data);
    const first = numberOf(stream.dict.get('First'));
    // The head lists number and offset in turn, and offsets count from First: with First 10, the
    // head 5 0 6 14 puts object 5 at 10 and object 6 at 24. Both calls move the same parser, so
    // their order matters.
    return Array.from({ length: numberOf(stream.dict.get('N')) }, () => [numberOf(parser.value()), first + numberOf(parser.value()), data]);
  }

  /**
   * Returns a direct value unchanged, so callers needn't know which kind an entry holds. It
   * resolves one step: references inside the result stay references. An unknown or free number
   * gives null.
   */
  get(value) {
    if (!(value instanceof Ref)) return value;
    const { number } = value;
    if (this.known.has(number)) return this.known.get(number);
    const place = this.places.get(number);
    let object = null;
    if (place?.inside !== undefined) {
      const container = this.get(new Ref(place.inside));
      container.inner ??= this.numbersIn(container);
      const [, at, data] = container.inner[place.index];
      object = new Parser(data, at).value();
    } else if (place) object = this.objectAt(place.at);
    this.known.set(number, object);
    return object;
  }

  /** Every page with what it inherits from the groups above it. */
  findPages() {
    const pages = [];
    const seen = new Set();
    const visit = (ref, above) => {
      const node = this.get(ref);
      // The check for seen nodes works because get() returns the same Map for the same number; it
      // stops a tree whose Kids lead back to a group above.
      if (!(node instanceof Map) || seen.has(node)) return;
      seen.add(node);
      const own = new Map(above);
      for (const key of ['Resources', 'MediaBox', 'CropBox', 'Rotate']) if (node.has(key)) own.set(key, node.get(key));
      const kids = this.get(node.get('Kids'));
      // A node without a list of Kids counts as a page. Its own entries go in last: a page with
      // Rotate 0 below a group with Rotate 90 keeps 0.
      if (Array.isArray(kids)) for (const kid of kids) visit(kid, own);
      else pages.push({ number: ref.number, dict: new Map([...own, ...node]) });
    };
    const root = this.get(this.trailer.get('Root'));
    if (root instanceof Map) visit(root.get('Pages'), new Map());
    return pages;
  }
}
