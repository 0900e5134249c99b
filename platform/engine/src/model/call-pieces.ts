/** A piece of a tool call as services stream it. Some leave out the index or the id, or give all calls the same one. */
export interface CallPiece {
  index?: number | null;
  id?: string | null;
  function?: { name?: string | null; arguments?: string | object | null };
}

interface Known {
  index?: number | null;
  id?: string | null;
  name?: string | null;
  input: string;
}

function isComplete(input: string): boolean {
  if (!input.trimEnd().endsWith('}')) return false;
  try {
    JSON.parse(input);
    return true;
  } catch {
    return false;
  }
}

/** Tells which call a piece belongs to: the calls of an answer are numbered as they begin. */
export function createCallSorter(): (piece: CallPiece, position: number) => { call: number; input: string } {
  const calls: Known[] = [];

  function find({ index, id }: CallPiece): number {
    if (index != null) return calls.findLastIndex((each) => each.index === index);
    const named = id ? calls.findLastIndex((each) => each.id === id) : -1;
    return named < 0 ? calls.length - 1 : named;
  }

  /** Only a piece with a name can begin a call; some services repeat the name in every piece. */
  function begins({ index, id, function: { name } = {} }: CallPiece, input: string, position: number, known: Known): boolean {
    if (!name) return false;
    if (index == null && position > 0) return true;
    if (id && known.id) return id !== known.id;
    return name !== known.name || (input !== '' && isComplete(known.input));
  }

  return (piece, position) => {
    const given = piece.function?.arguments;
    const input = typeof given === 'string' ? given : given ? JSON.stringify(given) : '';
    const call = find(piece);
    const known = calls[call];
    if (known && !begins(piece, input, position, known)) {
      known.input += input;
      return { call, input };
    }
    return { call: calls.push({ index: piece.index, id: piece.id, name: piece.function?.name, input }) - 1, input };
  };
}
