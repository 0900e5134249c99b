/** The words of the system's menus and notices, in the window's language as soon as it has told them. */
import { NATIVE_WORDS, type NativeWord } from '@agent-vantle/contract';

export type NativeWords = ReturnType<typeof createNativeWords>;

const plain = (word: string) => word.replace(/^Menu: /, '');

const NAMING = NATIVE_WORDS.filter((word) => word.includes('{')).map((word) => {
  const literal = word.replace(/[.?]/g, '\\$&').replace(/\{(\w+)\}/g, '(?<$1>.+)');
  return { word, pattern: new RegExp(`^${literal}$`, 's') };
});

export function createNativeWords() {
  let known: Readonly<Record<string, string>> = {};
  let onChange = () => {};
  return {
    say: (word: NativeWord): string => known[plain(word)] ?? plain(word),
    /** A notice may also hold words of the agent or the service, which stay as they are. */
    sayAny(text: string): string {
      if (Object.hasOwn(known, text)) return known[text]!;
      for (const { word, pattern } of NAMING) {
        const names = pattern.exec(text)?.groups;
        if (names) return known[word]?.replace(/\{(\w+)\}/g, (_, name: string) => names[name] ?? '') ?? text;
      }
      return text;
    },
    learn(words: Readonly<Record<string, string>>): void {
      known = Object.fromEntries(Object.entries(words).map(([word, text]) => [plain(word), text]));
      onChange();
    },
    /** Runs now, and again with each language. */
    follow(draw: () => void): void {
      onChange = draw;
      draw();
    },
  };
}
