// Every dialog passes through here, so that a test can see it and answer it, before or while it is shown.
import type { DialogAnswer, DialogEntry } from '../../control/requests';

/** Chosen paths, none when it was cancelled; or the number of the pressed button. */
export type Outcome = string[] | number;
type Kind = DialogEntry['kind'];

interface Entry extends DialogEntry {
  settle(outcome: Outcome): void;
}

/** Null when the answer is one for another kind of dialog. */
export function outcomeOf(answer: DialogAnswer, kind: Kind, { buttons = ['OK'], cancelId = 0 }: { buttons?: string[]; cancelId?: number }): Outcome | null {
  if (answer === 'cancel') return kind === 'message' ? cancelId : [];
  if (kind !== 'message') return 'paths' in answer ? answer.paths : null;
  if (!('button' in answer)) return null;
  const number = typeof answer.button === 'number' ? answer.button : buttons.indexOf(answer.button);
  if (!(number in buttons)) throw new Error(`The message box has no button "${answer.button}"; it has ${buttons.map((label) => `"${label}"`).join(', ')}.`);
  return number;
}

export function createDialogAnswers() {
  const entries: Entry[] = [];
  const queue: DialogAnswer[] = [];

  function answer(entry: Entry, given: DialogAnswer) {
    const outcome = outcomeOf(given, entry.kind, entry.options);
    if (outcome === null) throw new Error(`That is no answer to a dialog of the kind "${entry.kind}".`);
    entry.settle(outcome);
  }

  return {
    /** `show` draws the dialog and takes it away again when the signal says that it was answered elsewhere. */
    async ask<T extends Outcome>(kind: Kind, options: object, show: (signal: AbortSignal) => Promise<T>): Promise<T> {
      const elsewhere = new AbortController();
      const entry: Entry = { id: entries.length + 1, kind, options: options as Entry['options'], open: true, settle: () => undefined };
      entries.push(entry);
      try {
        const queued = queue.shift();
        if (queued) {
          const outcome = outcomeOf(queued, kind, options);
          if (outcome === null) throw new Error(`The queued answer does not fit a dialog of the kind "${kind}".`);
          return outcome as T;
        }
        const answered = new Promise<T>((resolve) => {
          entry.settle = (outcome) => resolve(outcome as T);
        });
        return await Promise.race([answered, show(elsewhere.signal)]);
      } finally {
        entry.open = false;
        elsewhere.abort();
      }
    },
    list: (): DialogEntry[] => entries.map(({ id, kind, options, open }) => ({ id, kind, options, open })),
    answer(id: number, given: DialogAnswer): void {
      const entry = entries.find((candidate) => candidate.id === id && candidate.open);
      if (!entry) throw new Error(`No dialog ${id} waits for an answer.`);
      answer(entry, given);
    },
    answerNext(given: DialogAnswer): void {
      const waiting = entries.find(({ open }) => open);
      if (waiting) answer(waiting, given);
      else queue.push(given);
    },
  };
}

export const dialogAnswers = createDialogAnswers();
