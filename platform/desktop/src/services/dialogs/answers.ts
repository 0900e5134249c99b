// Every dialog passes through here, so that a test can see it and answer it, before or while it is shown.
import type { MessageBoxOptions } from 'electron';
import type { DialogAnswer, DialogEntry } from '../../control/requests';

export interface MessageOutcome {
  response: number;
  checkboxChecked: boolean;
}
/** Chosen paths, none when it was cancelled; or the pressed button. */
export type Outcome = string[] | MessageOutcome;
type Kind = DialogEntry['kind'];

interface Entry extends DialogEntry {
  settle(outcome: Outcome): void;
}

/** What a test's answer means for this dialog. */
function outcomeOf(answer: DialogAnswer, kind: Kind, options: object): Outcome {
  if (kind !== 'message') {
    if (answer === 'cancel') return [];
    if ('paths' in answer) return answer.paths;
    throw new Error('A file dialog is answered with paths.');
  }
  const box = options as MessageBoxOptions;
  const pressed = (response: number) => ({ response, checkboxChecked: box.checkboxChecked === true });
  if (answer === 'cancel') return pressed(cancelButton(box));
  if (!('button' in answer)) throw new Error('A message box is answered with a button.');
  const buttons = box.buttons?.length ? box.buttons : ['OK'];
  const number = typeof answer.button === 'number' ? answer.button : buttons.indexOf(answer.button);
  if (!(number in buttons)) throw new Error(`The message box has no button "${answer.button}"; it has ${buttons.map((label) => `"${label}"`).join(', ')}.`);
  return pressed(number);
}

/** What closing the box means, where the application doesn't say. */
export function cancelButton({ buttons = [], cancelId }: MessageBoxOptions): number {
  return (
    cancelId ??
    Math.max(
      0,
      buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
    )
  );
}

function createDialogAnswers() {
  const entries: Entry[] = [];
  const queue: DialogAnswer[] = [];

  const answer = (entry: Entry, given: DialogAnswer) => entry.settle(outcomeOf(given, entry.kind, entry.options));

  return {
    /** `show` draws the dialog and takes it away again when the signal says that it was answered elsewhere. */
    async ask<T extends Outcome>(kind: Kind, options: object, show: (signal: AbortSignal) => Promise<T>): Promise<T> {
      const elsewhere = new AbortController();
      const entry: Entry = { id: entries.length + 1, kind, options: options as Entry['options'], open: true, settle: () => undefined };
      entries.push(entry);
      try {
        const queued = queue.shift();
        if (queued) return outcomeOf(queued, kind, options) as T;
        const answered = new Promise<T>((resolve) => {
          entry.settle = (outcome) => resolve(outcome as T);
        });
        // An application may take its question back, which counts as cancelling it.
        const { signal } = options as MessageBoxOptions;
        const takeBack = () => answer(entry, 'cancel');
        if (signal?.aborted) takeBack();
        else signal?.addEventListener('abort', takeBack, { signal: elsewhere.signal });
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
