/*
 * Holds shortcuts against key presses by the rules for Linux, where `CmdOrCtrl` means Control. The
 * cases cover Shift, other scripts and layouts, the number pad, and a modifier that doesn't exist.
 */
import { expect, it } from 'vitest';
import { pressed } from './accelerators';

/**
 * Builds a key press from initials: `CS` holds Control and Shift, and an empty text holds no
 * modifier. `key` is what gets printed, `code` the place on the keyboard.
 */
const press = (keys: string, key: string, code: string) => ({
  key,
  code,
  control: keys.includes('C'),
  alt: keys.includes('A'),
  shift: keys.includes('S'),
  meta: keys.includes('M'),
});

it.each([
  ['CmdOrCtrl+,', press('C', ',', 'Comma'), true],
  ['CmdOrCtrl+R', press('C', 'r', 'KeyR'), true],
  ['CmdOrCtrl+R', press('CS', 'R', 'KeyR'), false],
  ['Shift+CmdOrCtrl+R', press('CS', 'R', 'KeyR'), true],
  ['CmdOrCtrl+R', press('C', 'к', 'KeyR'), true],
  // A French keyboard prints A where others have Q: selecting all must not quit.
  ['CmdOrCtrl+Q', press('C', 'a', 'KeyQ'), false],
  ['CmdOrCtrl+0', press('C', 'à', 'Digit0'), true],
  ['CmdOrCtrl+Plus', press('CS', '+', 'Equal'), true],
  ['CmdOrCtrl+Plus', press('C', '+', 'NumpadAdd'), true],
  ['Ctrl++', press('C', '+', 'NumpadAdd'), true],
  ['F11', press('', 'F11', 'F11'), true],
  ['F11', press('A', 'F11', 'F11'), false],
  ['Ctrl+Alt+Up', press('CA', 'ArrowUp', 'ArrowUp'), true],
  ['Hyper+X', press('', 'x', 'KeyX'), false],
])('%s and %o: %s', (accelerator, keys, expected) => {
  expect(pressed(accelerator, keys, 'linux')).toBe(expected);
});
