// Values between the main process and a page keep what a structured clone keeps; they travel as JSON text.
// Ordinary JSON stays as it is. Everything else becomes an object with the key below.

const TAG = '$av';
/**
 * Encoding checks a view's type name against these keys, and decoding finds the constructor by the
 * same name. Each is called with a whole buffer, so that buffer may hold nothing but the view's
 * own bytes.
 */
const typedArrays: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = {
  Int8Array,
  Uint8Array,
  Uint8ClampedArray,
  Int16Array,
  Uint16Array,
  Int32Array,
  Uint32Array,
  Float32Array,
  Float64Array,
  BigInt64Array,
  BigUint64Array,
  DataView,
};
/**
 * An error whose name is listed comes back as an instance of that class; others become an Error
 * that carries their name.
 */
const errors = { Error, EvalError, RangeError, ReferenceError, SyntaxError, TypeError, URIError };

// Node and the page each have their own quick way between bytes and Base64.
type WithBase64 = { toBase64(): string };
type FromBase64 = { fromBase64(text: string): Uint8Array<ArrayBuffer> };

function bytesToText(bytes: Uint8Array): string {
  // Offset and length matter here: a view may cover only part of its buffer, and the rest must not
  // be sent.
  return typeof Buffer === 'undefined'
    ? (bytes as unknown as WithBase64).toBase64()
    : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64');
}

function textToBytes(text: string): Uint8Array<ArrayBuffer> {
  if (typeof Buffer === 'undefined') return (Uint8Array as unknown as FromBase64).fromBase64(text);
  // Allocated at the exact decoded size, because callers go on to use the whole underlying buffer.
  // A small Buffer made by Node directly from the text can lie in a shared pool, and its buffer
  // would then hold foreign bytes too.
  const bytes = new Uint8Array(Buffer.byteLength(text, 'base64'));
  Buffer.from(bytes.buffer).write(text, 'base64');
  return bytes;
}

const refuse = (value: unknown) => new TypeError(`An object could not be cloned: ${typeof value === 'function' ? 'a function' : String(value)}.`);
const tagged = (type: string, value?: unknown) => ({ [TAG]: type, value });

/** Texts that are addresses may have to read differently on the other side. */
export type TextMap = (text: string) => string;

/**
 * The text map is applied to strings that are values, inside arrays, maps and sets too. Keys,
 * Base64 text, patterns and the parts of an error go out unmapped.
 */
export function encode(value: unknown, mapText: TextMap = (text) => text): string {
  // Holds just the objects on the way from the root to the current item, not everything seen so
  // far. Meeting one of them again means a circle.
  const parents = new Set<object>();
  const list = (items: Iterable<unknown>) => Array.from(items, walk);

  function record(source: object): Record<string, unknown> {
    const copy: Record<string, unknown> = {};
    // Own enumerable string keys are all that is copied, so an instance of some other class
    // arrives as a plain object without its methods.
    for (const key of Object.keys(source)) {
      // A plain assignment to this one key would set the copy's prototype.
      if (key === '__proto__') Object.defineProperty(copy, key, { value: walk(Reflect.get(source, key)), enumerable: true });
      else copy[key] = walk((source as Record<string, unknown>)[key]);
    }
    return copy;
  }

  function special(source: object): unknown {
    if (Array.isArray(source)) return list(source);
    if (source instanceof ArrayBuffer) return tagged('ArrayBuffer', bytesToText(new Uint8Array(source)));
    if (ArrayBuffer.isView(source)) {
      const bytes = new Uint8Array(source.buffer as ArrayBuffer, source.byteOffset, source.byteLength);
      // For a Uint16Array the call gives "[object Uint16Array]", and the slice leaves
      // "Uint16Array". A Node Buffer reports itself as Uint8Array and travels as one.
      const name = Object.prototype.toString.call(source).slice(8, -1);
      return tagged(name in typedArrays ? name : 'Uint8Array', bytesToText(bytes));
    }
    // The time goes through walk because that of an invalid date is NaN, which JSON would turn
    // into null.
    if (source instanceof Date) return tagged('Date', walk(source.getTime()));
    // Flattening by one level turns [[k1, v1], [k2, v2]] into [k1, v1, k2, v2]. Keys or values
    // that are arrays themselves stay whole.
    if (source instanceof Map) return tagged('Map', list([...source].flat()));
    if (source instanceof Set) return tagged('Set', list(source));
    if (source instanceof RegExp) return tagged('RegExp', [source.source, source.flags]);
    if (source instanceof Error) return tagged('Error', [source.name, source.message, source.stack]);
    if (source instanceof Promise || source instanceof WeakMap || source instanceof WeakSet) throw refuse(source);
    // An object that has the tag key of its own accord is wrapped once more, or decode would take
    // it for one of the special values.
    return TAG in source ? tagged('Object', record(source)) : record(source);
  }

  function walk(item: unknown): unknown {
    switch (typeof item) {
      case 'string':
        return mapText(item);
      case 'boolean':
        return item;
      case 'undefined':
        return tagged('undefined');
      case 'number':
        return Number.isFinite(item) && !Object.is(item, -0) ? item : tagged('number', Object.is(item, -0) ? '-0' : String(item));
      case 'bigint':
        return tagged('bigint', String(item));
      case 'object': {
        if (item === null) return null;
        if (parents.has(item)) throw new TypeError('An object could not be cloned: it contains itself.');
        parents.add(item);
        const copy = special(item);
        // Taken off again once its contents are done, so the same object may appear a second time
        // beside this one.
        parents.delete(item);
        return copy;
      }
      default:
        throw refuse(item);
    }
  }
  return JSON.stringify(walk(value));
}

export function decode(text: string, mapText: TextMap = (item) => item): unknown {
  function revive(type: string, value: unknown): unknown {
    if (type in typedArrays) {
      const { buffer } = textToBytes(value as string);
      return new typedArrays[type](buffer);
    }
    switch (type) {
      case 'undefined':
        return undefined;
      case 'number':
        return Number(value);
      case 'bigint':
        return BigInt(value as string);
      case 'ArrayBuffer':
        return textToBytes(value as string).buffer;
      case 'Date':
        // The time may itself be a tagged number, as for an invalid date, so it is walked before
        // use.
        return new Date(walk(value) as number);
      case 'Set':
        return new Set((value as unknown[]).map(walk));
      case 'Map': {
        const flat = (value as unknown[]).map(walk);
        // Undoes the flattening: a list of four gives two entries, the second made from places 2
        // and 3.
        return new Map(Array.from({ length: flat.length / 2 }, (_, index) => [flat[index * 2], flat[index * 2 + 1]]));
      }
      case 'RegExp': {
        const [source, flags] = value as [string, string];
        return new RegExp(source, flags);
      }
      case 'Error': {
        const [name, message, stack] = value as [string, string, string | undefined];
        const error = new (errors[name as keyof typeof errors] ?? Error)(message);
        if (!(name in errors)) error.name = name;
        error.stack = stack;
        return error;
      }
      case 'Object':
        // Goes straight to the fields: the wrapped object has the tag key itself, and walk would
        // read that as a type again.
        return fields(value as Record<string, unknown>);
      default:
        throw new TypeError(`Unknown value type "${type}".`);
    }
  }

  // Done in place: the parsed text's own keys stay own keys, whatever they are called.
  function fields(item: Record<string, unknown>) {
    for (const key of Object.keys(item)) {
      const value = item[key];
      // Numbers, booleans and null would come back from walk unchanged, so they are left where
      // they are.
      if (typeof value === 'string' || (typeof value === 'object' && value !== null)) item[key] = walk(value);
    }
    return item;
  }

  function walk(item: unknown): unknown {
    if (typeof item === 'string') return mapText(item);
    if (typeof item !== 'object' || item === null) return item;
    if (Array.isArray(item)) {
      for (let index = 0; index < item.length; index++) item[index] = walk(item[index]);
      return item;
    }
    const holder = item as Record<string, unknown>;
    return Object.hasOwn(holder, TAG) ? revive(String(holder[TAG]), holder.value) : fields(holder);
  }
  return walk(JSON.parse(text));
}
