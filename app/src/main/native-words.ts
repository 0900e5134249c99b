/** The words of the system's menus and notices, in the window's language as soon as it has told them. */
import type { NativeWord } from '@agent-vantle/contract';

export type NativeWords = ReturnType<typeof createNativeWords>;

export function createNativeWords() {
  let known: Readonly<Record<string, string>> = {};
  let onChange = () => {};
  return {
    say: (word: NativeWord): string => known[word] ?? word.replace(/^Menu: /, ''),
    /** A notice may also hold words of the agent or the service, which stay as they are. */
    sayAny: (text: string): string => (Object.hasOwn(known, text) ? known[text]! : text),
    learn(words: Readonly<Record<string, string>>): void {
      known = words;
      onChange();
    },
    /** Runs now, and again with each language. */
    follow(draw: () => void): void {
      onChange = draw;
      draw();
    },
  };
}
