/** What each system's input offers, and what it needs of the library that calls the system. */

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
