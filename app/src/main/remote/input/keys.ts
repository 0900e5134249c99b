/** Where the keys that browsers name by their place (`KeyA`, `ArrowUp`) stand in the systems' own numbering. */

/** Names in the order of their codes; a dash stands for a code without a key here. */
const numbered = (first: number, names: string): [string, number][] =>
  names.split(/\s+/).flatMap((name, index): [string, number][] => (name === '-' ? [] : [[name, first + index]]));

/** Marks a key that the keyboard sends with the prefix E0. */
export const EXTENDED = 256;
const extended = (first: number, names: string): [string, number][] => numbered(EXTENDED + first, names);

/** The make codes of the PC keyboard's scan code set 1. */
export const SCAN: ReadonlyMap<string, number> = new Map([
  ...numbered(1, 'Escape Digit1 Digit2 Digit3 Digit4 Digit5 Digit6 Digit7 Digit8 Digit9 Digit0 Minus Equal Backspace'),
  ...numbered(15, 'Tab KeyQ KeyW KeyE KeyR KeyT KeyY KeyU KeyI KeyO KeyP BracketLeft BracketRight Enter'),
  ...numbered(29, 'ControlLeft KeyA KeyS KeyD KeyF KeyG KeyH KeyJ KeyK KeyL Semicolon Quote Backquote'),
  ...numbered(42, 'ShiftLeft Backslash KeyZ KeyX KeyC KeyV KeyB KeyN KeyM Comma Period Slash ShiftRight NumpadMultiply'),
  ...numbered(56, 'AltLeft Space CapsLock F1 F2 F3 F4 F5 F6 F7 F8 F9 F10 NumLock ScrollLock'),
  ...numbered(71, 'Numpad7 Numpad8 Numpad9 NumpadSubtract Numpad4 Numpad5 Numpad6 NumpadAdd Numpad1 Numpad2 Numpad3 Numpad0 NumpadDecimal'),
  ...numbered(86, 'IntlBackslash F11 F12'),
  ...numbered(115, 'IntlRo'),
  ...numbered(125, 'IntlYen'),
  ...extended(0x1c, 'NumpadEnter ControlRight'),
  ...extended(0x35, 'NumpadDivide - PrintScreen AltRight'),
  ...extended(0x47, 'Home ArrowUp PageUp - ArrowLeft - ArrowRight - End ArrowDown PageDown Insert Delete'),
  ...extended(0x5b, 'MetaLeft MetaRight ContextMenu'),
]);

/** The virtual key codes of macOS. */
export const MAC_KEYS: ReadonlyMap<string, number> = new Map([
  ...numbered(0, 'KeyA KeyS KeyD KeyF KeyH KeyG KeyZ KeyX KeyC KeyV IntlBackslash KeyB KeyQ KeyW KeyE KeyR KeyY KeyT'),
  ...numbered(18, 'Digit1 Digit2 Digit3 Digit4 Digit6 Digit5 Equal Digit9 Digit7 Minus Digit8 Digit0'),
  ...numbered(30, 'BracketRight KeyO KeyU BracketLeft KeyI KeyP Enter KeyL KeyJ Quote KeyK Semicolon Backslash Comma Slash KeyN KeyM Period'),
  ...numbered(48, 'Tab Space Backquote Backspace - Escape MetaRight MetaLeft'),
  ...numbered(56, 'ShiftLeft CapsLock AltLeft ControlLeft ShiftRight AltRight ControlRight'),
  ...numbered(65, 'NumpadDecimal - NumpadMultiply - NumpadAdd - NumLock - - - NumpadDivide NumpadEnter - NumpadSubtract'),
  ...numbered(82, 'Numpad0 Numpad1 Numpad2 Numpad3 Numpad4 Numpad5 Numpad6 Numpad7 - Numpad8 Numpad9'),
  ...numbered(96, 'F5 F6 F7 F3 F8 F9 - F11 - - - - - F10 ContextMenu F12 - - Insert Home PageUp Delete F4 End F2 PageDown F1'),
  ...numbered(123, 'ArrowLeft ArrowRight ArrowDown ArrowUp'),
]);

/** The modifiers' event flags on macOS; left and right share one. */
export const MAC_FLAGS: ReadonlyMap<string, number> = new Map(
  Object.entries({ Shift: 0x20000, Control: 0x40000, Alt: 0x80000, Meta: 0x100000 }).flatMap(([name, flag]): [string, number][] => [
    [`${name}Left`, flag],
    [`${name}Right`, flag],
  ]),
);
