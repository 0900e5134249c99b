/** The agent's questions: listed, answered, dismissed, and answered as the agent advised when nobody does. */
import type { Question } from '@agent-vantle/contract';
import type { WireForm } from '@agent-vantle/contract/wire';
import type { ChildRouter } from '../child-sessions';
import { formAnswer, questionFrom } from '../normalize';
import type { StepLog } from './chats/step-log';
import { type Calls, sessionPath } from './engine/calls';
import { checkId, EngineHostError, messageOf } from './errors';
import type { QuestionOperations } from './options';
import type { HostState } from './state';
import { adviceFor } from './unanswered';

/**
 * Open questions live in the shared `state.questions` map, keys included; what goes back to
 * callers is stripped of them. A question enters through `asked` or `list` and leaves through a
 * successful reply, a dismissal or `resolved`. `asked` also arms a timer when there is advice to
 * fall back on, and that timer takes the same `answer` path as a reply from the person, only
 * marked automatic.
 */
export interface Questions extends QuestionOperations {
  /** Keeps a new question with its keys and sets its time; answers what the window may see. */
  asked(chat: string | undefined, question: Question): Question;
  resolved(questionId: string): void;
}

const DEFAULT_WAIT_MS = 600_000;

const withoutKeys = ({ keys: _keys, ...question }: Question): Question => question;

export function createQuestions(state: HostState, { call, data }: Calls, steps: StepLog, router: ChildRouter): Questions {
  const timers = new Map<string, NodeJS.Timeout>();
  // The session in the path is the one the router names for the question, which can differ from
  // the chat that shows it.
  const path = (chat: string, id: string, rest = '') => sessionPath(router.sessionFor(id, chat), `/form/${encodeURIComponent(id)}${rest}`);

  async function list(chat: string): Promise<Question[]> {
    const forms = await data<(WireForm | { form: WireForm })[]>('GET', sessionPath(checkId(chat), '/form'));
    // A row is either the form itself or a wrapper around it. One that yields no question becomes
    // an empty list and so drops out.
    const questions = (Array.isArray(forms) ? forms : []).flatMap((row) => questionFrom('form' in row ? row.form : row) ?? []);
    for (const question of questions) state.questions.set(question.questionId, question);
    return questions.map(withoutKeys).map((question) => (question.sessionId === chat ? question : { ...question, fromSessionId: question.sessionId }));
  }

  async function answer(chat: string, questionId: string, answers: string[][], automatic: boolean): Promise<void> {
    checkId(chat);
    checkId(questionId, 'question');
    // A question that was never announced here gets one fresh listing before it counts as gone.
    if (!state.questions.has(questionId)) await list(router.sessionFor(questionId, chat));
    const question = state.questions.get(questionId);
    if (!question) throw new EngineHostError('not_found', 'That question was already answered.');
    await call('POST', path(chat, questionId, '/reply'), { body: { answer: formAnswer(question, answers), automatic } });
    // Removed only once the engine has taken the answer, so a failed reply can be tried again.
    state.questions.delete(questionId);
  }

  async function answerForThem(chat: string, question: Question, answers: string[][]): Promise<void> {
    timers.delete(question.questionId);
    // The timer can outlive a reply or dismissal. Without this check `answer` would list the forms
    // again for a settled question.
    if (!state.questions.has(question.questionId)) return;
    try {
      await answer(chat, question.questionId, answers, true);
      steps.log(chat, { kind: 'answered', answers, reason: 'timeout' });
    } catch (error) {
      state.log(`auto answer: ${messageOf(error)}`);
    }
  }

  return {
    list,
    reply: (chat, questionId, answers) => answer(chat, questionId, answers, false),
    async dismiss(chat, questionId) {
      checkId(chat);
      checkId(questionId, 'question');
      await call('DELETE', path(chat, questionId));
      state.questions.delete(questionId);
    },
    asked(chat, question) {
      state.questions.set(question.questionId, question);
      const answers = adviceFor(question);
      const asker = chat || question.sessionId;
      if (answers && asker) {
        // A question announced twice starts its wait anew; a leftover first timer could no longer
        // be cancelled by `resolved`.
        clearTimeout(timers.get(question.questionId));
        const wait = state.options.questionWaitMs ?? DEFAULT_WAIT_MS;
        // `unref` keeps a waiting question from holding the process open.
        timers.set(question.questionId, setTimeout(() => void answerForThem(asker, question, answers), wait).unref());
      }
      return withoutKeys(question);
    },
    resolved(questionId) {
      state.questions.delete(questionId);
      clearTimeout(timers.get(questionId));
      timers.delete(questionId);
    },
  };
}
