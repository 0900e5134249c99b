/** Judges a finished turn by fixed rules. The reports carry kinds of failure, never words of the person or contents of files. */
import type { AssistantMessage, Message, ToolPart } from '@agent-vantle/contract';

export type TurnFlag = 'interrupted' | 'repeated_failure' | 'gave_up' | 'pasted_file';

/**
 * In these expressions `\b` knows only ASCII word characters and finds no boundary between a blank
 * and an Arabic letter. The Arabic phrases therefore stand outside the group that `\b` encloses;
 * inside it they would not match.
 */
export const GAVE_UP =
  /\b(?:I could not (?:finish|complete|apply|do)|I (?:cannot|can['’]t) (?:finish|complete|apply)|I have to stop|not landing|I was unable to|I wasn['’]t able to)\b|لم أتمكن|لم أستطع|je n['’]ai pas pu/i;

export const NOT_FIXED =
  /\b(?:still (?:not|no|the same|white|broken|doesn['’]?t|isn['’]?t|show)|not working|nothing changed|no change|not fixed|again the same|not at all|d(?:oes|id)n['’]?t work|same (?:issue|problem|thing))\b|ما زال|مازال|لا يعمل|لم يتغير|نفس المشكلة|toujours pas|ne marche pas|rien n['’]a changé/i;

/**
 * A fenced block counts from 4000 characters on, whatever language its opening line names.
 */
const PASTED_FILE = /```[\w+-]*\n[\s\S]{4000,}?```/;
const PATH = /(?:[a-z]:)?[\\/~][^\s"'`,;)]*/gi;

/**
 * Without a message of the user `findLastIndex` gives -1, so the slice starts at 0 and the whole
 * history counts as the turn.
 */
function lastTurn(history: readonly Message[]): { after: Message[]; answers: AssistantMessage[] } {
  const after = history.slice(history.findLastIndex((message) => message.role === 'user') + 1);
  return { after, answers: after.filter((message) => message.role === 'assistant') };
}

const failureKey = (part: ToolPart) =>
  `${part.tool}: ${(part.error?.message ?? '').replace(PATH, '<path>').replace(/\d+/g, '#').replace(/\s+/g, ' ').trim().slice(0, 90)}`;

/** The kinds of failure that happened at least twice, with how often. */
function repeatedFailures(answers: AssistantMessage[]): [string, number][] {
  const counts = new Map<string, number>();
  for (const part of answers.flatMap((message) => message.parts)) {
    if (part.kind === 'tool' && part.status === 'error') counts.set(failureKey(part), (counts.get(failureKey(part)) ?? 0) + 1);
  }
  return [...counts].filter(([, count]) => count > 1);
}

export function turnFlags(history: readonly Message[]): TurnFlag[] {
  const { after, answers } = lastTurn(history);
  const last = answers.at(-1);
  // A turn without an answer has no flags, not even `interrupted`.
  if (!last) return [];
  // Only the last answer is searched for words, whereas repeated failures are counted over all
  // answers of the turn.
  const text = last.parts.flatMap((part) => (part.kind === 'text' ? [part.text] : [])).join('\n');
  const flags: [TurnFlag, boolean][] = [
    ['interrupted', after.some((message) => message.role === 'system' && message.kind !== 'compaction')],
    ['repeated_failure', repeatedFailures(answers).length > 0],
    ['gave_up', GAVE_UP.test(text)],
    ['pasted_file', PASTED_FILE.test(text)],
  ];
  return flags.filter(([, set]) => set).map(([flag]) => flag);
}

/**
 * Gives text such as "read: Cannot open <path> ×3; shell: Exit # ×2", cut to 400 characters.
 */
export function repeatedDetail(history: readonly Message[]): string {
  return repeatedFailures(lastTurn(history).answers)
    .map(([key, count]) => `${key} \u00d7${count}`)
    .join('; ')
    .slice(0, 400);
}
