/** Messages of the application to the agent. They travel as the person's and are hidden from them by these markers. */

export const NOTE_OPEN = '<harness_note>';
export const NOTE_CLOSE = '</harness_note>';

export const RESUME_NOTE =
  'The app restarted (an update) while you were working on this task. Continue from where you stopped: ' +
  'look first at what is already done, do not do it again, and carry the task on to its end.';

export function isHarnessNote(text: unknown): boolean {
  if (typeof text !== 'string') return false;
  const trimmed = text.trim();
  return trimmed.startsWith(NOTE_OPEN) && trimmed.endsWith(NOTE_CLOSE);
}

const LONGEST_NOTE = 200_000;

/** The note as it is posted. A long one loses its own end, never the closing marker: without it the person would read it. */
export function harnessNote(note: string, language?: string): string {
  const closing = [
    ' Do not answer this note or summarise your work because of it: act on it and continue the task.',
    ...(language ? [` Keep writing to the person in ${language}.`] : []),
    NOTE_CLOSE,
  ].join('');
  const opening = `${NOTE_OPEN}System note, not from the person: ${note}`;
  return opening.slice(0, LONGEST_NOTE - closing.length) + closing;
}
