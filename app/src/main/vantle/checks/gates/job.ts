/** A job: all that has happened in a chat since the person's last message, through every turn that notes have started. */
import type { AssistantMessage, HistoryPage, Message, ToolPart } from '@agent-vantle/contract';
import { isHarnessNote } from '../../harness-notes';

const MOST_PAGES = 20;

const isPersons = (message: Message): boolean => message.role === 'user' && !isHarnessNote(message.text);

/** The messages of the job and what came before on the same pages. */
export interface Job {
  /** Null in a chat where the person has said nothing. */
  messages: Message[] | null;
  before: Message[];
}

export async function readJob(history: (before?: string) => Promise<HistoryPage>): Promise<Job> {
  let messages: Message[] = [];
  let earlier: string | undefined;
  for (let page = 0; page < MOST_PAGES; page += 1) {
    const read = await history(earlier);
    messages = [...read.messages, ...messages];
    const start = messages.findLastIndex(isPersons);
    if (start >= 0) return { messages: messages.slice(start + 1), before: messages.slice(0, start + 1) };
    earlier = read.earlier;
    if (!earlier) break;
  }
  return { messages: null, before: messages };
}

export const isAnswer = (message: Message): message is AssistantMessage => message.role === 'assistant';

export const toolsOf = (messages: Message[]): ToolPart[] => messages.flatMap(({ parts }) => parts.filter((part) => part.kind === 'tool'));

export const textOf = (messages: Message[]): string =>
  messages
    .filter(isAnswer)
    .flatMap(({ parts }) => parts.flatMap((part) => (part.kind === 'text' ? [part.text] : [])))
    .join('\n');

export const isQuestion = (message: Message) => message.role === 'user' && !!message.question;

/** The agent was asked about its answer and stands by it, or took no step: its word is taken. */
export function hasAnswered(job: Message[]): boolean {
  const asked = job.findLastIndex(isQuestion);
  const question = job[asked];
  return question?.role === 'user' && (question.question === 'stands' || !toolsOf(job.slice(asked)).length);
}

/** The name without its server's: `todo_update` for `agent-vantle-tasks_todo_update`. */
export const isTool = ({ tool }: ToolPart, ...names: string[]): boolean => names.some((name) => tool === name || tool.endsWith(`_${name}`));

export const isWriting = ({ tool }: ToolPart): boolean => /^(?:write|edit|multiedit|patch|apply_patch)$/i.test(tool);

export function fileOf({ input }: ToolPart): string {
  const path = [input.filePath, input.file_path, input.path].find((value) => typeof value === 'string' && value);
  return String(path ?? '')
    .split(/[\\/]/)
    .at(-1)!
    .toLowerCase();
}

/** The agent's last step is a question, and it waits for the answer. */
export function awaitsAnswer(messages: Message[]): boolean {
  const last = toolsOf(messages).at(-1);
  return !!last && isTool(last, 'question', 'ask_user');
}

/** It asks the person something, be it in the last words of its answer. */
export const askedPerson = (messages: Message[]): boolean => awaitsAnswer(messages) || /[?؟？][^\p{L}\p{N}]*$/u.test(textOf(messages.slice(-1)));

/** In plan mode the agent settles what to do and leaves the doing to the person's go-ahead. */
export const onlyPlans = (messages: Message[]): boolean => messages.findLast(isAnswer)?.agent === 'plan';
