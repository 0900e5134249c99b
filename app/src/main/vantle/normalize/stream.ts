/** The engine's event stream, cut into its messages. */
const STREAM_BUFFER = 4 * 1024 * 1024;

export interface SseParser {
  /** The frames that this text completed. */
  push(text: string): unknown[];
}

export function createSseParser(): SseParser {
  let buffer = '';
  return {
    push(text) {
      buffer += text;
      const blocks = buffer.split('\n\n');
      buffer = blocks.pop() ?? '';
      if (buffer.length > STREAM_BUFFER) buffer = '';
      return blocks.flatMap((block) => {
        const data = block
          .split('\n')
          .filter((line) => line.startsWith('data:'))
          .map((line) => line.slice(5).trimStart())
          .join('\n');
        if (!data) return [];
        try {
          return [JSON.parse(data)];
        } catch {
          // A broken message says nothing that could be shown; the next one stands on its own.
          return [];
        }
      });
    },
  };
}
