/** The words of the system's menus, notices and dialogs, in the window's language as soon as it has told them. */
import { NATIVE_WORDS, type NativeWord } from '@agent-vantle/contract';
import type { Dialog, MessageBoxOptions, OpenDialogOptions } from 'electron';

export type NativeWords = ReturnType<typeof createNativeWords>;

const plain = (word: string) => word.replace(/^Menu: /, '');

/** What stands in these places is a word of the application too. */
const WORDED = ['reason', 'here', 'there'];

const NAMING = NATIVE_WORDS.filter((word) => word.includes('{')).map((word) => {
  const literal = word.replace(/[.?()]/g, '\\$&').replace(/\{(\w+)\}/g, '(?<$1>.+)');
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
        if (names) return known[word]?.replace(/\{(\w+)\}/g, (_, name: string) => (WORDED.includes(name) && known[names[name]!]) || names[name]!) ?? text;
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

/** The system's dialogs, worded in the window's language wherever they are asked for. */
export function wordedDialog(dialog: Dialog, say: (text: string) => string): Dialog {
  const paragraph = (text: string) => {
    const whole = text.replaceAll('\n', ' ');
    const said = say(whole);
    return said === whole ? text.split('\n').map(say).join('\n') : said;
  };
  const worded = ({ title, message, detail, buttons, buttonLabel, filters, ...rest }: MessageBoxOptions & OpenDialogOptions) => ({
    ...rest,
    ...(title && { title: say(title) }),
    ...(message && { message: say(message) }),
    ...(detail && { detail: detail.split('\n\n').map(paragraph).join('\n\n') }),
    ...(buttons && { buttons: buttons.map(say) }),
    ...(buttonLabel && { buttonLabel: say(buttonLabel) }),
    ...(filters && { filters: filters.map(({ name, extensions }) => ({ name: say(name), extensions })) }),
  });
  // The window that a dialog belongs to may stand before its options.
  const wording = (name: 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog') => ({
    value: (...given: unknown[]) => {
      const options = given.pop() as MessageBoxOptions & OpenDialogOptions;
      return (dialog[name] as (...all: unknown[]) => unknown)(...given, worded(options));
    },
  });
  return Object.create(dialog, {
    showMessageBox: wording('showMessageBox'),
    showOpenDialog: wording('showOpenDialog'),
    showSaveDialog: wording('showSaveDialog'),
  });
}
