/**
 * What the system's own menus and notices say. The window, which alone reads the catalogs, hands them over in its language.
 * "Menu: " only tells a word from another of the same spelling.
 */
export const NATIVE_WORDS = [
  'Settings…',
  'Check for app updates…',
  'Restart to update…',
  'Restart engine',
  'Open skills folder',
  'Install browser extension…',
  'Open Agent Vantle',
  'Quit Agent Vantle',
  'Menu: View',
  'Reload',
  'Actual size',
  'Zoom in',
  'Zoom out',
  'Full screen',
  'Menu: Edit',
  'Menu: Undo',
  'Redo',
  'Cut',
  'Copy',
  'Paste',
  'Select all',
  'Agent Vantle finished',
  'Your task is done.',
  'Waiting for you',
  'The agent needs your approval to continue.',
  'That turn failed',
  'The agent could not finish.',
  'Skill installed',
] as const;

export type NativeWord = (typeof NATIVE_WORDS)[number];
