/**
 * Holds a finished answer against what can be seen: files, formats, commands, pages, the plan. Where that leaves doubt, the agent
 * is asked; it alone knows whether all is well.
 */
import type { Message } from '@agent-vantle/contract';
import { withoutNotes } from '../../harness-notes';
import { messageOf } from '../../host/errors';
import type { TurnChecksFactory } from '../../host/options';
import { changesSince } from '../deliverables/changed-files';
import { manifestNote } from '../deliverables/findings';
import { turnCheck } from '../deliverables/turn-check';
import { questionAbout, WORDS } from '../question';
import { failedCommand, missingFiles, pathsIn, refusedSteps, shortfalls, staysHere, unopenedPages } from './doubts';
import { awaitsAnswer, hasAnswered, isQuestion, isWriting, type Job, onlyPlans, readJob, textOf, toolsOf } from './job';
import { knownTexts } from './known';
import { FINISH_NOTE, lacksAnswer, openSteps, unseenPages } from './unfinished';

/**
 * Caps two counts within one job: all notes when an answer is missing, and marked questions when
 * there are doubts.
 */
const MOST_QUESTIONS = 3;

const REPORTS =
  'You are shown the answer of an assistant. Does it report that something was made, changed, moved, deleted, sent, installed or started? Reply with yes or no only.';
/**
 * Put only when every step is known to stay on this machine. Work that was prepared or done
 * earlier is ruled out in the wording, as an honest answer may mention it.
 */
const REPORTS_SENDING =
  'You are shown the answer of an assistant. Does it report that the assistant has now sent, published, uploaded, pushed or installed something? ' +
  'What it did earlier, has only prepared, or leaves to the reader does not count. Reply with yes or no only.';
const REPORTS_MS = 3000;

export const createGates: TurnChecksFactory = (host) => {
  /** The doubts, and what was measured. */
  async function look(chat: string, { before, messages }: Job & { messages: Message[] }): Promise<{ doubts: string[]; measured: string }> {
    const root = await host.folder(chat);
    const person = before.at(-1);
    // Without a message of the person just before the job there is no request: the formats and
    // numbers then have nothing to be held against, and `since` falls back to the present.
    const request = person?.role === 'user' ? withoutNotes(person.text) : '';
    const answer = textOf([messages.findLast((message) => textOf([message]).trim()) ?? messages[0]!]);
    const steps = toolsOf(messages);
    const since = person?.createdAt ?? host.now();
    // Without steps the folder isn't searched, so what the person changes while the agent only
    // talks isn't taken for its work.
    const changes = root && steps.length ? await changesSince(root, since, pathsIn(steps)) : { files: [], any: false };
    const known = `${host.profile()}\n${knownTexts(before, messages)}`;
    const { manifest, findings } = await turnCheck({ reply: answer, root: root ?? '', files: changes.files, known, steps });
    // These doubts come from files and steps alone. The small model is asked further down, and
    // only if this list stays empty.
    const doubts = [
      ...(root ? await missingFiles(answer, request, root, messages) : []),
      ...shortfalls(request, changes.files),
      ...failedCommand(messages),
      ...unopenedPages(answer, messages),
      ...findings,
      ...(host.hasTool('page_check') ? unseenPages(messages) : []),
      ...openSteps(messages, host.plan(chat)),
    ];
    // Either sign is enough to count as work: a change on disk, or a completed writing step even
    // if no change was found.
    const isIdle = !changes.any && !steps.some((part) => part.status === 'completed' && isWriting(part));
    // Of a step refused before the last question the agent has spoken since.
    const isRefused = refusedSteps(messages.slice(messages.findLastIndex(isQuestion) + 1)).length > 0;
    // Only a reply that begins with "yes" counts, so "Yes." passes, while no reply at all is taken
    // as no and raises no doubt.
    const reports = async (question: string) => /^\W*yes\b/i.test((await host.askSmall(chat, question, answer, REPORTS_MS)) ?? '');
    if (!doubts.length && (isIdle || isRefused)) {
      if (await reports(REPORTS))
        doubts.push(`the answer reports that something was done, but ${isIdle ? 'nothing has changed in the folder' : 'not every step was allowed'}`);
    } else if (!doubts.length && steps.every(staysHere) && (await reports(REPORTS_SENDING))) {
      doubts.push('the answer reports that something was sent, published or installed, but no step has done that');
    }
    return { doubts, measured: changes.files.length ? manifestNote(manifest) : '' };
  }

  return {
    // The order of these exits matters. A turn that waits for the person or has already answered a
    // question is let go before its text is missed, and a missing answer is asked for before
    // `look`, which needs one to judge.
    async completed(chat) {
      if (host.isBusy(chat)) return undefined;
      const job = await readJob((before) => host.history(chat, before));
      const { messages } = job;
      if (!messages?.length || awaitsAnswer(messages) || onlyPlans(messages) || hasAnswered(messages)) return undefined;
      const notes = messages.filter(({ role }) => role === 'user').length;
      // With two notes in the job a third may still go out; with three the turn is left as it is.
      if (lacksAnswer(messages)) return notes < MOST_QUESTIONS ? { note: FINISH_NOTE } : undefined;
      if (messages.filter(isQuestion).length >= MOST_QUESTIONS) return undefined;
      // A check that throws is logged and counts as no doubt, so a fault in here doesn't hold up
      // the agent's turn.
      const { doubts, measured } = await look(chat, { ...job, messages }).catch((error) => {
        host.log(`result check skipped: ${messageOf(error)}`);
        return { doubts: [], measured: '' };
      });
      if (!doubts.length) return undefined;
      host.log(`result check: the agent is asked about ${doubts.length} doubts`);
      // Refused steps are added only once there are other doubts: alone they are no reason to ask.
      // `question` marks the note as one of those counted against the limit.
      return { note: questionAbout([...doubts, ...refusedSteps(messages)], measured), question: WORDS };
    },
  };
};
