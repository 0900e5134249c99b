// The page and the bridge script live in separate script worlds of one document. An event's detail is cloned when the
// other world reads it, at once and with everything a structured clone keeps, so calls can cross synchronously.
// Functions and promises stay where they are; the other side gets a stand-in that calls back.

type Remote = { [MARK]: 'function' | 'promise'; id: number } | { [MARK]: 'file'; file: File; path: string };
type Outcome = { value: unknown } | { error: unknown };
type Note = { call: number; args: unknown[] } | { answer: Outcome } | { settle: number; outcome: Outcome };
type Callable = (...args: unknown[]) => unknown;

const MARK = '$crossing';

export interface FilePaths {
  of(file: File): string | undefined;
  learn(file: File, path: string): void;
}

export interface Crossing {
  /** Makes `function 0`, the one that the other side can call without having been handed it. */
  open(entry: Callable): void;
  /** Calls the other side's function 0. */
  enter(...args: unknown[]): unknown;
}

export function createCrossing(mine: string, theirs: string, paths: FilePaths): Crossing {
  // Taken now: the page may replace any of these later.
  const dispatch = window.dispatchEvent.bind(window);
  const NoteEvent = CustomEvent;
  const local = new Map<number, Callable>();
  const ids = new WeakMap<Callable, number>();
  const remote = new Map<number, Callable>();
  const promises = new Map<number, (outcome: Outcome) => void>();
  let nextId = 0;
  let answer: Outcome | undefined;

  const post = (note: Note) => dispatch(new NoteEvent(theirs, { detail: note }));
  const plain = (value: object) => {
    const prototype = Object.getPrototypeOf(value);
    return prototype === null || Object.getPrototypeOf(prototype) === null;
  };

  function pack(value: unknown): unknown {
    if (typeof value === 'function') {
      const callable = value as Callable;
      const id = ids.get(callable) ?? ++nextId;
      ids.set(callable, id);
      local.set(id, callable);
      return { [MARK]: 'function', id };
    }
    if (typeof value !== 'object' || value === null) return value;
    if (value instanceof Promise) {
      const id = ++nextId;
      value.then(
        (result) => post({ settle: id, outcome: { value: pack(result) } }),
        (error) => post({ settle: id, outcome: { error: pack(error) } }),
      );
      return { [MARK]: 'promise', id };
    }
    if (value instanceof File) return { [MARK]: 'file', file: value, path: paths.of(value) ?? '' };
    if (Array.isArray(value)) return value.map(pack);
    return plain(value) ? Object.fromEntries(Object.entries(value).map(([key, item]) => [key, pack(item)])) : value;
  }

  function unpack(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) return value.map(unpack);
    if (!plain(value)) return value;
    if (!(MARK in value)) return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, unpack(item)]));
    const item = value as Remote;
    if (item[MARK] === 'file') {
      if (item.path) paths.learn(item.file, item.path);
      return item.file;
    }
    const { id } = item;
    if (item[MARK] === 'promise') {
      return new Promise((resolve, reject) => promises.set(id, (outcome) => ('error' in outcome ? reject(outcome.error) : resolve(outcome.value))));
    }
    const known = remote.get(id) ?? ((...args: unknown[]) => call(id, args));
    remote.set(id, known);
    return known;
  }

  function call(id: number, args: unknown[]): unknown {
    answer = undefined;
    post({ call: id, args: args.map(pack) });
    const outcome = answer as Outcome | undefined;
    answer = undefined;
    if (!outcome) throw new TypeError('An object could not be cloned.');
    if ('error' in outcome) throw outcome.error;
    return outcome.value;
  }

  function run(id: number, args: unknown[]): Outcome {
    try {
      return { value: pack(local.get(id)?.(...args)) };
    } catch (error) {
      return { error };
    }
  }

  const open = (outcome: Outcome): Outcome => ('error' in outcome ? { error: unpack(outcome.error) } : { value: unpack(outcome.value) });

  window.addEventListener(mine, (event) => {
    event.stopImmediatePropagation();
    // What can't be cloned arrives as nothing; the caller then finds no answer and says so.
    const note = (event as CustomEvent<Note | null>).detail;
    if (!note) return;
    if ('call' in note) post({ answer: run(note.call, note.args.map(unpack)) });
    else if ('answer' in note) answer = open(note.answer);
    else {
      promises.get(note.settle)?.(open(note.outcome));
      promises.delete(note.settle);
    }
  });

  return {
    open: (entry) => local.set(0, entry),
    enter: (...args) => call(0, args),
  };
}
