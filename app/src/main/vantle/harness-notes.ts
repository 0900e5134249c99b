/** Messages of the application to the agent. They travel as the person's and are hidden from them by these markers. */

export const NOTE_OPEN = '<harness_note>';
export const NOTE_CLOSE = '</harness_note>';

export const RESUME_NOTE =
  'The app restarted (an update) while you were working on this task. Continue from where you stopped: ' +
  'look first at what is already done, do not do it again, and carry the task on to its end. ' +
  'A question to the person that was cut off has no answer yet: ask it again before you do what depends on it.';

export const CARRY_ON_NOTE =
  'Your work on this task was cut off by a failure, and the person wants you to try again. Continue from the last finished step: ' +
  'what is done stands, so do not do it again, and carry the task on to its end.';

export function isHarnessNote(text: unknown): boolean {
  if (typeof text !== 'string') return false;
  const trimmed = text.trim();
  return trimmed.startsWith(NOTE_OPEN) && trimmed.endsWith(NOTE_CLOSE);
}

const MODE_OPEN = '\n\n<work_mode>';
const MODE_CLOSE = '</work_mode>';

/** The block of notes that ends a person's message, with its markers; nobody but the agent reads it. */
export const noteBlock = (notes: string[]): string => {
  // The agent's own words stand in them, such as its plan: a mark there would make the person's of what is before it.
  const text = notes.filter(Boolean).join('\n\n').replaceAll('<work_mode>', '<work-mode>');
  return text && MODE_OPEN + text + MODE_CLOSE;
};

export const notesOf = (text: string): string => (text.endsWith(MODE_CLOSE) && text.includes(MODE_OPEN) ? text.slice(text.lastIndexOf(MODE_OPEN)) : '');
export const withoutNotes = (text: string): string => text.slice(0, text.length - notesOf(text).length);

const LONGEST_NOTE = 200_000;

/**
 * The note as it is posted; one that has its markers already stays as it is. A long one loses its own end, never the
 * closing marker: without it the person would read it.
 */
export function harnessNote(note: string, language?: string): string {
  if (isHarnessNote(note)) return note;
  const closing = [
    // Not into the last line of a list.
    note.includes('\n') ? '\n' : ' ',
    'Do not answer this note or summarise your work because of it: act on it and continue the task.',
    ...(language ? [` Keep writing to the person in ${language}.`] : []),
    NOTE_CLOSE,
  ].join('');
  const opening = `${NOTE_OPEN}System note, not from the person: ${note}`;
  return opening.slice(0, LONGEST_NOTE - closing.length) + closing;
}
