// Shortcuts as menus write them ("CmdOrCtrl+Shift+P"), held against the keys that a page reports.
import type { KeyPress } from '../page/notes';

const MODIFIERS: Record<string, 'control' | 'alt' | 'shift' | 'meta'> = {
  ctrl: 'control',
  control: 'control',
  alt: 'alt',
  option: 'alt',
  altgr: 'alt',
  shift: 'shift',
  cmd: 'meta',
  command: 'meta',
  super: 'meta',
  meta: 'meta',
};

const KEYS: Record<string, string> = {
  plus: '+',
  space: ' ',
  return: 'enter',
  esc: 'escape',
  up: 'arrowup',
  down: 'arrowdown',
  left: 'arrowleft',
  right: 'arrowright',
};

const CODES: Record<string, string> = {
  Comma: ',',
  Period: '.',
  Slash: '/',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Backquote: '`',
  Minus: '-',
  Equal: '=',
  NumpadAdd: '+',
  NumpadSubtract: '-',
};

/** The key's letter or sign on a Latin keyboard. */
const latin = (code: string) => CODES[code] ?? /^(?:Key|Digit|Numpad)(.)$/.exec(code)?.[1].toLowerCase() ?? code.toLowerCase();

export function pressed(accelerator: string, press: KeyPress, platform: NodeJS.Platform = process.platform): boolean {
  const words = accelerator.toLowerCase().split('+');
  // "Ctrl++" ends in an empty word.
  const last = words.pop() || '+';
  const wanted = { control: false, alt: false, shift: false, meta: false };
  for (const word of words.filter(Boolean)) {
    const common = /^(cmd|command)orctrl$|^(cmd|command)orcontrol$/.test(word);
    const name = common ? (platform === 'darwin' ? 'meta' : 'control') : MODIFIERS[word];
    if (!name) return false;
    wanted[name] = true;
  }
  if (press.control !== wanted.control || press.alt !== wanted.alt || press.meta !== wanted.meta) return false;
  const want = KEYS[last] ?? last;
  const key = press.key.toLowerCase();
  // A sign that needs Shift on this keyboard is meant all the same.
  if (key === want && (press.shift === wanted.shift || !/^[a-z0-9]|^ $/.test(want))) return true;
  // The letter that is printed on the key counts; its place only where the keyboard writes another script.
  return !/^[a-z]$/.test(key) && press.shift === wanted.shift && latin(press.code) === want;
}
