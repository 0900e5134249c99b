/** Posts pointer, wheel and key events into the system as if they came from this computer's own mouse and keyboard. */
import { createRequire } from 'node:module';
import type { SystemPreferences } from 'electron';
import { macInput } from './mac';
import type { ForeignFunctions, InputSender } from './sender';
import { windowsInput } from './windows';
import { x11Input } from './x11';

export interface NativeInputOptions {
  platform?: string;
  preferences?: Pick<SystemPreferences, 'isTrustedAccessibilityClient'>;
  /** Control can be tried on a Linux display, but is not offered there. */
  trying?: boolean;
  load?: () => ForeignFunctions;
}

/** The library brings a program of its own for each system, so it is not part of the bundle. */
const loadKoffi = (): ForeignFunctions => {
  const require = createRequire(import.meta.url);
  return require('koffi');
};

/** Null where there is none, also when a function of the system is missing. */
export function nativeInput({ platform = process.platform, preferences, trying = false, load = loadKoffi }: NativeInputOptions): InputSender | null {
  try {
    if (platform === 'win32') return windowsInput(load());
    if (platform === 'darwin' && preferences) return macInput(load(), preferences);
    return platform === 'linux' && trying ? x11Input(load()) : null;
  } catch {
    return null;
  }
}
