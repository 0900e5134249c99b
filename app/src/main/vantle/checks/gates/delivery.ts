/** The first gate: what the request asks for and what the reply claims must be there, and sound. */
import { readdir } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Message, ToolPart } from '@agent-vantle/contract';
import { NOTE_CLOSE, NOTE_OPEN } from '../../harness-notes';
import type { CheckHost, SentPrompt, TurnVerdict } from '../../host/options';
import { filesClaimed } from '../deliverables/claims';
import { manifestNote } from '../deliverables/findings';
import { parseDeliverables } from '../deliverables/request';
import { type TurnCheckResult, turnCheck } from '../deliverables/turn-check';
import { askedPerson, isAnswer, isTool, type Job, onlyPlans, textOf, toolsOf } from './job';
import { knownTexts } from './known';

const MOST_FOLLOW_UPS = 3;
const LONGEST_NOTE = 200_000;
const OPENING = `${NOTE_OPEN}System note, not from the person: the turn cannot end yet.`;

export interface DeliveryJob {
  request: string;
  /** Files that came with the message. */
  given: string[];
  since: number;
  followUps: number;
}

export const openJob = ({ text, files }: SentPrompt, since: number): DeliveryJob => ({ request: text, given: files, since, followUps: 0 });

/** A long file list loses its end, never the closing marker. */
export function followUpText({ checklist, manifest, findings }: TurnCheckResult): string {
  const note =
    `${OPENING} Still to fix: ${findings.join('; ')}. ` +
    'Fix these in the files now, in the same folder and under the same names. Then write the final reply from the measured list of files, whole, ' +
    `in the language of the chat, as if it were your first.\n${manifestNote(checklist, manifest)}`;
  return note.slice(0, LONGEST_NOTE - NOTE_CLOSE.length) + NOTE_CLOSE;
}

/**
 * The messages as the person reads them: an answer that was sent back has been replaced by the next one, and would only
 * contradict it.
 */
export function withoutReplaced(messages: Message[]): Message[] {
  const isReplaced = (index: number) => {
    const next = messages.slice(index + 1).find(({ role }) => role !== 'system');
    return next?.role === 'user' && next.text.startsWith(OPENING);
  };
  return messages.flatMap((message, index) => {
    if (!isAnswer(message) || !isReplaced(index)) return [message];
    const parts = message.parts.filter(({ kind }) => kind !== 'text');
    return parts.length ? [{ ...message, parts }] : [];
  });
}

/** Says that something can't be done, in the languages of the window. */
const DECLINES = new RegExp(
  [
    "(?<!\\p{L})(?:can['’]?t|cannot|can not|won['’]t|unable|not able|couldn['’]t|could not|sorry|blocked|impossible|désolée?|ne peux pas|n['’]ai pas pu|kann (?:ich )?\\p{L}{0,12} ?nicht|konnte\\p{L}* (?:ich )?\\p{L}{0,12} ?nicht|leider)(?!\\p{L})",
    '(?<!\\p{L})(?:no puedo|no pude|lo siento|não posso|não consegui|desculpe|yapamam|yapamadım|üzgünüm|maalesef|не могу|не удалось|к сожалению)(?!\\p{L})',
    'لا أستطيع|لا يمكنني|لم أتمكن|عذر|آسف|नहीं (?:कर|बना)|क्षमा|できません|申し訳|수 없|죄송',
  ].join('|'),
  'iu',
);
const ENDS_ASKING = /[?؟？]\s*$/;

/** Steps that did something; a plan or a question proves no file. */
const workOf = (messages: Message[]): ToolPart[] =>
  toolsOf(messages).filter((part) => part.status === 'completed' && !part.exit && !isTool(part, 'todo_update', 'question', 'ask_user'));

const PATHS = /[^\s"'`<>|;&()]+\.[a-z]{3,6}\b/gi;

function pathsIn(work: ToolPart[]): string[] {
  const texts = work.flatMap(({ input, output = '' }) => [...Object.values(input).filter((value) => typeof value === 'string'), output]);
  return [...new Set(texts.flatMap((text) => (text.length < 4096 && !text.includes('\n') ? [text, ...(text.match(PATHS) ?? [])] : (text.match(PATHS) ?? []))))];
}

/** Files that the reply says were made, although neither the folder nor any step of the agent knows them. */
async function falseClaims(reply: string, root: string, work: ToolPart[]): Promise<string[]> {
  const steps = JSON.stringify(work.map(({ input, output }) => [input, output]));
  const open = filesClaimed(reply).filter((name) => !steps.includes(name));
  if (!open.length) return [];
  const names = (await readdir(root, { recursive: true }).catch(() => [])).map((path) => basename(path));
  return open
    .filter((name) => !names.some((known) => known.endsWith(name) || name.endsWith(known)))
    .map((name) => `the reply says that ${name} was made, but there is no such file`);
}

/** Sends the agent back, or null when the job is done. */
export async function checkDelivery(host: CheckHost, chat: string, delivery: DeliveryJob, { messages, before }: Job): Promise<TurnVerdict | null> {
  const root = await host.folder(chat);
  if (!root || !messages || askedPerson(messages) || onlyPlans(messages)) return null;
  const { request, given, since } = delivery;
  const work = workOf(messages);
  // An answer that a note has sent back counts no more.
  const latest = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const reply = textOf(latest);
  const claims = await falseClaims(reply, root, work);
  // Who says plainly that it can't be done, or asks first, is not sent to do it.
  const isHonest = (DECLINES.test(reply) || ENDS_ASKING.test(reply)) && (delivery.followUps > 0 || !work.length);
  const hasGivenUp = delivery.followUps > 0 && !workOf(latest).length;
  const result =
    isHonest || hasGivenUp ? null : await turnCheck({ request, reply, root, since, named: pathsIn(work), given, known: knownTexts(before, messages) });
  const findings = [...claims, ...(result?.findings ?? [])];
  if (!findings.length) return null;
  if (delivery.followUps >= MOST_FOLLOW_UPS) {
    host.log(`delivery check: gaps left after ${MOST_FOLLOW_UPS} follow-ups`);
    return null;
  }
  delivery.followUps += 1;
  host.log(`delivery check: follow-up ${delivery.followUps} (${findings.length} gaps)`);
  const replaced = latest.findLast(isAnswer)?.id;
  return { note: followUpText({ checklist: parseDeliverables(''), manifest: [], ...result, findings }), ...(replaced && { replaced }) };
}
