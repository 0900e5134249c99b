/** For answers from tool servers on the web: one without an end must not fill the memory. */

/** A picture or document within a message is larger than any text. */
export const LONGEST_MESSAGE = 32 * 1024 * 1024;

export class MessageTooLong extends Error {
  constructor() {
    super(`It sent more than ${LONGEST_MESSAGE / 1024 ** 2} MB at once.`);
  }
}

/** Counts what has to be held at once: a whole answer, or one event of a stream, which ends with an empty line. */
function createCount(isStream: boolean): (piece: Uint8Array) => number {
  let size = 0;
  let isEmpty = true;
  return (piece) => {
    let from = 0;
    const readTo = (end: number) => {
      size += end - from;
      isEmpty &&= end === from || (end - from === 1 && piece[from] === 13);
      from = end + 1;
    };
    for (let end = isStream ? piece.indexOf(10) : -1; end >= 0; end = piece.indexOf(10, from)) {
      readTo(end);
      if (isEmpty) size = 0;
      isEmpty = true;
    }
    readTo(piece.length);
    return size;
  };
}

type Fetch = (input: string | URL, init?: RequestInit) => Promise<Response>;

/** `onTooLong`: whoever reads a stream may take its end for a lost connection, and try again. */
export function boundedFetch(onTooLong: (error: Error) => void = () => {}, request: Fetch = fetch): Fetch {
  return async (input, init) => {
    const response = await request(input, init);
    if (!response.body) return response;
    const count = createCount(/^text\/event-stream/i.test(response.headers.get('content-type') ?? ''));
    const counted = new TransformStream<Uint8Array, Uint8Array>({
      transform(piece, controller) {
        if (count(piece) <= LONGEST_MESSAGE) return controller.enqueue(piece);
        const error = new MessageTooLong();
        controller.error(error);
        onTooLong(error);
      },
    });
    return new Response(response.body.pipeThrough(counted), response);
  };
}
