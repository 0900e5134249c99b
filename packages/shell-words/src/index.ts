/**
 * Reads a shell command by the shell's own grammar, so that rules can judge what it would run. Both the engine and the
 * application's approval rules read commands here: where two readers differ, something runs that neither meant.
 */
export { TOKEN, UNKNOWN } from './expand';
export { followCommand, type Step } from './follow';
export { lookIn } from './looks';
export { INTERPRETERS, losesForGood } from './losses';
export { soughtNames } from './printed';
export { programName, readCommand, type ShellCommand } from './read';
export { isHere } from './rule';
export { programIn } from './runners';
export { followWindowsCommand, nameOf, plainWindowsName } from './windows';
