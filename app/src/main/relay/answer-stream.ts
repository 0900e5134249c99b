/**
 * Passes a streamed answer on line by line: what the engine can use leaves at once, while usage numbers are read
 * and an error inside the stream gets the same wording as one before it.
 */
import { errorBody, type Refusal, refusalOf } from './refusals';

const NEWLINE = 10;

export interface AnswerStream {
  /** The bytes to send on for this chunk; empty while a line is still incomplete. */
  push(chunk: Uint8Array): Buffer;
  /** What is left when the answer ended. */
  rest(): Buffer;
}

export function createAnswerStream({ onAnswer, onRefusal }: { onAnswer(event: unknown): void; onRefusal(refusal: Refusal): void }): AnswerStream {
  let pending: Buffer[] = [];

  function translate(line: string): string {
    if (!line.startsWith('data:') || !(line.includes('"usage"') || line.includes('"error"'))) return line;
    let event: { usage?: unknown; error?: { status?: unknown } } | null;
    try {
      event = JSON.parse(line.slice(5));
    } catch {
      // Not an event we know: the engine judges it.
      return line;
    }
    if (event?.usage) onAnswer(event);
    if (!event?.error) return line;
    const refused = refusalOf(typeof event.error.status === 'number' ? event.error.status : 502, event);
    onRefusal(refused);
    return `data: ${errorBody(refused)}`;
  }

  function read(bytes: Buffer): Buffer {
    // Inside a JSON text quotes are escaped, so these two words can only be real keys.
    if (!bytes.includes('"usage"') && !bytes.includes('"error"')) return bytes;
    return Buffer.from(bytes.toString('utf8').split('\n').map(translate).join('\n'));
  }

  return {
    push(chunk) {
      const bytes = Buffer.from(chunk.buffer, chunk.byteOffset, chunk.byteLength);
      const end = bytes.lastIndexOf(NEWLINE) + 1;
      if (end === 0) {
        pending.push(bytes);
        return Buffer.alloc(0);
      }
      const ready = Buffer.concat([...pending, bytes.subarray(0, end)]);
      pending = end < bytes.length ? [bytes.subarray(end)] : [];
      return read(ready);
    },
    rest() {
      const left = read(Buffer.concat(pending));
      pending = [];
      return left;
    },
  };
}
