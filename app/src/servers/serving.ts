/** What a tool server has in common with the others: which of its tools the agent gets, and how a failure reaches it. */
import type { BuiltinTool } from '@agent-vantle/contract/agent-tools';
import type { RegisteredTool } from '@modelcontextprotocol/sdk/server/mcp.js';
import { watchWriting, writtenNote } from '../base/written-files';
import { type Extra, stayingAlive } from './signs-of-life';

/** The agent gets only the tools in `offered`: the application names those that it has a place for. */
export function offerOnly<T extends BuiltinTool>(tools: Record<T, RegisteredTool>, offered: readonly string[]): void {
  for (const [name, tool] of Object.entries<RegisteredTool>(tools)) if (!offered.includes(name)) tool.disable();
}

export type Content = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };

export const text = (value: string): Content => ({ type: 'text', text: value });
export const picture = (data: string | null | undefined, mimeType = 'image/jpeg'): Content[] => (data ? [{ type: 'image', data, mimeType }] : []);

const reasonIn = ({ message, cause }: Error): string => [message, (cause as Error | undefined)?.message].filter(Boolean).join(' ');

/** The answer of a call, a text or several parts; `reasonOf` tells a failure in words for the agent. */
export async function answer(work: () => Promise<string | Content[]>, reasonOf: (error: Error) => string = reasonIn) {
  const { done, written } = watchWriting(work);
  try {
    const said = await done;
    return { content: typeof said === 'string' ? [text(said)] : said, ...writtenNote(written) };
  } catch (error) {
    return { content: [text(reasonOf(error as Error))], isError: true, ...writtenNote(written) };
  }
}

/** For work that may take long. */
export const answerSlowly = (extra: Extra, work: () => Promise<string | Content[]>) => answer(() => stayingAlive(extra, work()));
