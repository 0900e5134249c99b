/** Posts pointer, wheel and key events into the system as if they came from this computer's own mouse and keyboard. */
import { createRequire } from 'node:module';
import type { SystemPreferences } from 'electron';
import { macInput } from './mac';
import { windowsInput } from './windows';
import { x11Input } from './x11';

/** Left, middle, right. */
export type MouseButton = 0 | 1 | 2;

export interface InputSender {
  /** Only where the system has to be asked: whether it takes input from this application. */
  trusted?(): boolean;
  /** To a point of the whole desktop, in the system's own units. */
  move(x: number, y: number): void;
  button(button: MouseButton, down: boolean): void;
  /** 120 make a notch; positive turns up, or right. */
  wheel(horizontal: boolean, amount: number): void;
  /** By the browser's name of the key's place; unknown ones are ignored. */
  key(code: string, down: boolean): void;
}

type Call = (...args: unknown[]) => unknown;

/** What is used of the library that calls the system's functions. */
export interface ForeignFunctions {
  load(library: string): { func(definition: string): Call; func(name: string, result: unknown, parameters: unknown[]): Call };
  struct(fields: Record<string, string>): unknown;
}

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
