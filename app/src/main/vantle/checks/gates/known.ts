/** What the agent was told besides the request: a text that repeats it has invented nothing. */
import type { Message, ToolPart } from '@agent-vantle/contract';
import { withoutNotes } from '../../harness-notes';
import { fileOf, isTool, isWriting, toolsOf } from './job';

const LONGEST = 2_000_000;
const TEXT_FILE = /\.(?:txt|md|csv|json|html?|xml|ya?ml)$/i;
/** Their answers show the work itself, not its sources. */
const SHOWS_WORK = ['page_check', 'render_pdf', 'deliverables', 'text_check', 'todo_update'];

/** Null when the agent saw something that can't be read here, such as a picture or a PDF. */
export function knownTexts(before: Message[], job: Message[]): string | null {
  const messages = [...before, ...job];
  const users = messages.filter((message) => message.role === 'user');
  const unread = users.some(({ files }) => files.some(({ name }) => !TEXT_FILE.test(name)));
  if (unread || toolsOf(messages).some(({ files }) => files?.length)) return null;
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
