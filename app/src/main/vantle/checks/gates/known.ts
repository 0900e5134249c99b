/** What the agent was told besides the request: a text that repeats it has invented nothing. */
import type { Message, ToolPart } from '@agent-vantle/contract';
import { withoutNotes } from '../../harness-notes';
import { fileOf, isTool, isWriting, toolsOf } from './job';

const LONGEST = 2_000_000;
/** Their answers show the work itself, not its sources. */
const SHOWS_WORK = ['page_check', 'render_pdf', 'deliverables', 'text_check', 'todo_update'];

export function knownTexts(before: Message[], job: Message[]): string {
  const messages = [...before, ...job];
  const users = messages.filter((message) => message.role === 'user');
  const written = new Set<string>();
  const sources: string[] = [];
  for (const part of toolsOf(messages)) {
    if (isWriting(part)) written.add(fileOf(part));
    else if (!isTool(part, ...SHOWS_WORK) && !showsWritten(part, written)) sources.push(part.output ?? '');
  }
  return [...users.map(({ text }) => withoutNotes(text)), ...sources].join('\n').slice(0, LONGEST);
}

const showsWritten = (part: ToolPart, written: Set<string>): boolean =>
  part.tool === 'shell' ? [...written].some((file) => JSON.stringify(part.input).toLowerCase().includes(file)) : written.has(fileOf(part));
