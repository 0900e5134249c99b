/** One end of a shared clipboard: passes on what the person copies, and never sends back what it has just received. */
import type { Clipboard } from 'electron';

const MAX_CLIPBOARD = 100_000;

export function createClipboardLine(clipboard: Pick<Clipboard, 'readText' | 'writeText'>) {
  let last: string | null = null;
  return {
    /** The text when it is new, else null. */
    async read(): Promise<string | null> {
      // Some desktops take a moment to answer.
      const text = await clipboard.readText();
      if (!text || text === last || text.length > MAX_CLIPBOARD) return null;
      last = text;
      return text;
    },
    async write(text: unknown): Promise<void> {
      if (typeof text !== 'string' || !text || text.length > MAX_CLIPBOARD) return;
      last = text;
      await clipboard.writeText(text);
    },
    forget(): void {
      last = null;
    },
  };
}
