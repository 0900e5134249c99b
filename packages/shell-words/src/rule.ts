/** What the rules for programs are made of. */
import { UNKNOWN } from './expand';

/**
 * Whether a program that is told this is asked for. `input`: texts that it reads; what they get from a file or another program is
 * unknown.
 */
export type Rule = (args: readonly string[], input: readonly string[]) => boolean;

/** One that needs no input. */
export type Test = (args: readonly string[]) => boolean;

export const names = (text: string): ReadonlySet<string> => new Set(text.split(/\s+/));
/** All but options. */
export const plain = (args: readonly string[]) => args.filter((word) => !word.startsWith('-'));
/** What stands anywhere among the words, divided by blanks. */
export const told =
  (text: RegExp): Test =>
  (args) =>
    text.test(` ${args.join(' ')} `);
/** By the names of programs, of which several may share one; an expression is looked for among the words. */
export const rulesFor = (all: Record<string, Rule | RegExp>): ReadonlyMap<string, Rule> =>
  new Map(Object.entries(all).flatMap(([programs, rule]) => [...names(programs)].map((name) => [name, typeof rule === 'function' ? rule : told(rule)])));

/** Strict, since programs read "http://localhost@elsewhere" and the like each in their own way. */
const HERE = /^:\d|^(?:\w+:\/\/)?(?:(?:[a-z\d-]+\.)*localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[::1\])(?::[\d\uE001]*)?(?:[/?#]|$)/i;
export const isHere = (address: string) => HERE.test(address);
export const isUnknown = (text: string) => text.includes(UNKNOWN);

/** "host:path", and no drive of this computer. */
const ELSEWHERE = /^(?![A-Za-z]:[\\/])[^-/\\][^/\\]*:/;
/** "a host:b" gives something away, and "host:b a" only fetches. */
export const copiesThere: Test = (args) => {
  const last = args.map((word) => ELSEWHERE.test(word)).lastIndexOf(true);
  return last >= 0 && !/^[^-]/.test(args[last + 1] ?? '');
};
export const copiesHere: Test = (args) => args.some((word) => ELSEWHERE.test(word)) && !copiesThere(args);
