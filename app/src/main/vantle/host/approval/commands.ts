/** Which commands do harm that can't be undone. */
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { RISKY_SHELL } from '@agent-vantle/engine-host/shell-patterns';

/** A rule's pattern: "*" stands for any text, "?" for one character. */
export function wildcard(pattern: string): RegExp {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '[^]*')
    .replaceAll('?', '.');
  return new RegExp(`^${source}$`);
}
/** What is asked for in every mode. */
export const ASKED = [...RISKY_SHELL, `${FOR_GOOD}*`];
const RISKY = ASKED.map(wildcard);

export function riskyCommand(command: unknown): boolean {
  const text = typeof command === 'string' ? command.trim() : '';
  return RISKY.some((pattern) => pattern.test(text));
}
