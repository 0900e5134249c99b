/** What tests let the model do, and what came of it. */
import { setTimeout as sleep } from 'node:timers/promises';
import type { ToolPart } from '@agent-vantle/contract';
import { type Bench, PATIENCE } from './bench';

export const shell = (command: string) => ({ calls: [{ name: 'shell', input: { command } }] });
export const write = (filePath: string, content: string) => ({ calls: [{ name: 'write', input: { filePath, content } }] });
/**
 * As JSON, so that plain and structured content can be searched alike; quotes and line breaks
 * appear escaped in it.
 */
export const lastWords = (asked: { messages: { content: unknown }[] }) => JSON.stringify(asked.messages.at(-1)?.content);

/**
 * Polls about every 10 ms. `met` may return a promise, and if it throws, the wait ends with that
 * error instead of the timeout.
 */
export async function until(what: string, met: () => unknown): Promise<void> {
  for (const end = Date.now() + PATIENCE; Date.now() < end; await sleep(10)) if (await met()) return;
  throw new Error(`in vain: ${what}`);
}

export async function toolParts(bench: Bench, chat: string): Promise<ToolPart[]> {
  return (await bench.host.sessions.messages(chat)).flatMap(({ parts }) => parts.filter((part) => part.kind === 'tool'));
}
