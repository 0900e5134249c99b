/** Which commands do harm that can't be undone. */
import { RISKY_SHELL } from '@agent-vantle/engine-host/shell-patterns';

/** A rule's pattern: "*" stands for any text, "?" for one character. */
export function wildcard(pattern: string): RegExp {
  const source = pattern
    .replace(/[.+^${}()|[\]\\]/g, '\\$&')
    .replaceAll('*', '[^]*')
    .replaceAll('?', '.');
  return new RegExp(`^${source}$`);
}
const RISKY = RISKY_SHELL.map(wildcard);

export function riskyCommand(command: unknown): boolean {
  const text = typeof command === 'string' ? command.trim() : '';
  return RISKY.some((pattern) => pattern.test(text));
}
