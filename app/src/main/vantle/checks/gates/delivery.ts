/** The first gate: what the agent says it has made must be there, sound, and as it says. */
import { readdir } from 'node:fs/promises';
import { basename } from 'node:path';
import type { Message, ToolPart } from '@agent-vantle/contract';
import { withoutNotes } from '../../harness-notes';
import type { CheckHost, SentPrompt, TurnVerdict } from '../../host/options';
import { changedFiles } from '../deliverables/changed-files';
import { filesNamed, reportsDone } from '../deliverables/claims';
import { manifestNote } from '../deliverables/findings';
import { ordersFile } from '../deliverables/orders';
import { turnCheck } from '../deliverables/turn-check';
import { sendBack } from '../withdrawn';
import { awaitsAnswer, isTool, isWriting, type Job, onlyPlans, textOf, toolsOf } from './job';
import { knownTexts } from './known';

const MOST_FOLLOW_UPS = 3;

export interface DeliveryJob {
  request: string;
  /** Files that came with the message. */
  given: string[];
  since: number;
  followUps: number;
}

export const openJob = ({ text, files }: SentPrompt, since: number): DeliveryJob => ({ request: text, given: files, since, followUps: 0 });

/** Steps that did something; a plan or a question proves no file. */
const workOf = (messages: Message[]): ToolPart[] =>
  toolsOf(messages).filter((part) => part.status === 'completed' && !part.exit && !isTool(part, 'todo_update', 'question', 'ask_user'));

/** Steps after which nothing is there that was not there before. */
const onlyLooks = (part: ToolPart) => isTool(part, 'read', 'list', 'glob', 'grep', 'skill', 'more_tools', 'web_search', 'web_fetch', 'document_read');

const PATHS = /[^\s"'`<>|;&()]+\.[a-z]{3,6}\b/gi;

const textsIn = (value: unknown): string[] => {
  if (typeof value === 'string') return [value];
  return value && typeof value === 'object' ? Object.values(value).flatMap(textsIn) : [];
};

function pathsIn(work: ToolPart[]): string[] {
  const texts = work.flatMap(({ input, output = '' }) => [...Object.values(input).filter((value) => typeof value === 'string'), output]);
  return [...new Set(texts.flatMap((text) => (text.length < 4096 && !text.includes('\n') ? [text, ...(text.match(PATHS) ?? [])] : (text.match(PATHS) ?? []))))];
}

interface Turn {
  reply: string;
  request: string;
  root: string;
  work: ToolPart[];
  before: Message[];
  given: string[];
  /** Nothing came of the agent's steps. */
  idle: boolean;
}

/** Files that the reply hands over, although neither the folder nor anything said or done in the chat knows them. */
async function missingFiles({ reply, request, root, work, before, given, idle }: Turn): Promise<string[]> {
  const { saved, reported, handed } = filesNamed(reply);
  const earlier = before.slice(0, -1);
  const done = [...textsIn([...work, ...toolsOf(earlier)].map(({ input, output }) => [input, output])), ...given, textOf(earlier)].join('\n');
  // Names stand in texts, tips and programs, too: without an order for a file, only "I saved" claims one.
  const claimed = idle && ordersFile(request) ? [...saved, ...reported, ...handed.filter((name) => !request.includes(name))] : saved;
  const open = [...new Set(claimed)].filter((name) => !done.includes(name));
  if (!open.length) return [];
  const names = (await readdir(root, { recursive: true }).catch(() => [])).map((path) => basename(path));
  return open
    .filter((name) => !names.some((known) => known.endsWith(name) || name.endsWith(known)))
    .map((name) => `the reply says that ${name} was made, but there is no such file`);
}

/** Sends the agent back, or null when the job is done. */
export async function checkDelivery(host: CheckHost, chat: string, delivery: DeliveryJob, { messages, before }: Job): Promise<TurnVerdict | null> {
  const root = await host.folder(chat);
  if (!root || !messages || awaitsAnswer(messages) || onlyPlans(messages)) return null;
  const { given, since } = delivery;
  const request = withoutNotes(delivery.request);
  // An answer that a note has sent back counts no more.
  const latest = messages.slice(messages.findLastIndex(({ role }) => role === 'user') + 1);
  const work = workOf(messages);
  const reply = textOf(latest);
  // Whatever changed in the folder while the agent only looked and talked is not its work.
  const hasActed = !work.every(onlyLooks);
  const idle = !work.some(isWriting) && !(hasActed && (await changedFiles(root, since, { max: 1, kind: /./ })).length);
  const missing = await missingFiles({ reply, request, root, work, before, given, idle });
  const hasIdled = !missing.length && idle && work.every(onlyLooks) && ordersFile(request) && reportsDone(reply);
  const written = textsIn(work.map(({ input }) => input)).join('\n');
  const { manifest, findings } = await turnCheck({
    reply,
    root,
    since: hasActed ? since : null,
    named: pathsIn(work),
    given,
    known: knownTexts(before, messages),
    written,
  });
  const open = [...missing, ...(hasIdled ? ['the reply says that the work is done, but nothing was made'] : []), ...findings];
  if (!open.length) return null;
  if (delivery.followUps >= MOST_FOLLOW_UPS) {
    host.log(`delivery check: gaps left after ${MOST_FOLLOW_UPS} follow-ups`);
    return null;
  }
  delivery.followUps += 1;
  host.log(`delivery check: follow-up ${delivery.followUps} (${open.length} gaps)`);
  const note = `Still to fix: ${open.join('; ')}. Fix these in the files now, in the same folder and under the same names.`;
  return sendBack(latest, note, manifestNote(manifest));
}
