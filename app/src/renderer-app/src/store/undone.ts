/** What the last undo of a chat could not put back, until the person has read it. */
import type { Undone } from '@agent-vantle/contract';
import type { Page } from './page';

export const undoNotes = { chat: { undone: null as Undone | null } };

export const hasNotes = ({ unrecorded, lost, stayed, asides, history }: Undone) => Boolean(unrecorded || lost || stayed || asides || history);

/** Whether there was something to note. */
export function noteUndone({ setChat, setState }: Page, chatId: string, undone: Undone): boolean {
  const isNews = hasNotes(undone);
  setChat(chatId, { undone: isNews ? undone : null });
  // An earlier refusal must not cover the notes.
  if (isNews) setState({ toast: null });
  return isNews;
}
