/**
 * Judges the finished turns of a chat, one gate after the other: files that were asked for, pages that were made, steps of
 * the plan, the answer itself. The first that finds the job unfinished sends the agent back.
 */
import type { Todo } from '@agent-vantle/contract';
import { messageOf } from '../../host/errors';
import type { TurnChecksFactory, TurnVerdict } from '../../host/options';
import { insists, sendBack } from '../withdrawn';
import { checkDelivery, type DeliveryJob, openJob } from './delivery';
import { type Job, readJob } from './job';
import { FINISH_NOTE, lacksAnswer, pageNote, pagesToCheck, planNote, stepsLeft } from './unfinished';

const MOST_PAGE_NOTES = 2;
const MOST_PLAN_NOTES = 4;
/** Notes that changed nothing in the open steps. */
const MOST_IDLE_NOTES = 2;
const MOST_ANSWER_NOTES = 2;

interface PlanNotes {
  count: number;
  /** The open steps at the last note. */
  steps: string;
  /** How many notes before the last one met the same steps. */
  same: number;
}

export const createGates: TurnChecksFactory = (host) => {
  const deliveries = new Map<string, DeliveryJob>();
  const pageNotes = new Map<string, number>();
  const planNotes = new Map<string, PlanNotes>();
  const answerNotes = new Map<string, number>();

  async function delivery(chat: string, job: Job): Promise<TurnVerdict | null> {
    const open = deliveries.get(chat);
    if (!open) return null;
    const verdict = await checkDelivery(host, chat, open, job).catch((error) => {
      host.log(`delivery check skipped: ${messageOf(error)}`);
      return null;
    });
    if (!verdict) deliveries.delete(chat);
    return verdict;
  }

  function pages(chat: string, job: Job): string | null {
    const open = host.hasTool('page_check') ? pagesToCheck(job.messages) : [];
    const count = pageNotes.get(chat) ?? 0;
    if (!open.length) pageNotes.delete(chat);
    if (!open.length || count >= MOST_PAGE_NOTES) return null;
    pageNotes.set(chat, count + 1);
    host.log(`page gate: ${open.join(', ')}`);
    return pageNote(open);
  }

  function plan(chat: string, open: Todo[]): string | null {
    if (!open.length) return null;
    const steps = open.map(({ status, content }) => `${status}:${content}`).join('\n');
    const last = planNotes.get(chat) ?? { count: 0, steps: '', same: 0 };
    const same = last.steps === steps ? last.same + 1 : 0;
    if (last.count < MOST_PLAN_NOTES && same < MOST_IDLE_NOTES) {
      planNotes.set(chat, { count: last.count + 1, steps, same });
      host.log(`plan gate: ${open.length} open steps, note ${last.count + 1}`);
      return planNote(open);
    }
    if (last.count <= MOST_PLAN_NOTES) {
      // Closed until the person's next message.
      planNotes.set(chat, { ...last, count: MOST_PLAN_NOTES + 1 });
      host.log(`plan gate: stopped with ${open.length} open steps (${same >= MOST_IDLE_NOTES ? 'no progress' : 'note limit'})`);
    }
    return null;
  }

  function answer(chat: string, job: Job): string | null {
    const count = answerNotes.get(chat) ?? 0;
    if (count >= MOST_ANSWER_NOTES || !lacksAnswer(job.messages)) return null;
    answerNotes.set(chat, count + 1);
    host.log(`answer check: hidden finish note ${count + 1}`);
    return FINISH_NOTE;
  }

  return {
    prompted(prompt, opens) {
      const { chat } = prompt;
      if (opens) deliveries.set(chat, openJob(prompt, host.now()));
      planNotes.delete(chat);
      answerNotes.delete(chat);
    },
    broken: (chat) => void deliveries.delete(chat),
    async completed(chat) {
      if (host.isBusy(chat)) return undefined;
      const job = await readJob((before) => host.history(chat, before));
      const { messages } = job;
      if (messages && !insists(messages)) {
        const verdict = await delivery(chat, job);
        if (verdict) return verdict;
        const note = pages(chat, job) ?? plan(chat, stepsLeft(messages, host.plan(chat)));
        if (note) return sendBack(messages, note);
      }
      const finish = answer(chat, job);
      return finish ? { note: finish } : undefined;
    },
  };
};
