/** What the last undo of a chat could not put back, until the person has read it. */
import type { Undone } from '@agent-vantle/contract';
import { t } from '../i18n';
import type { Page } from './page';

export const undoNotes = { chat: { undone: null as Undone | null } };

export function undoneText({ files: { length: n } }: Undone): string {
  if (n === 1) return t('Undone. 1 file restored.');
  return n > 0 ? t('Undone. {n} files restored.', { n }) : t('Undone.');
}

export const hasNotes = ({ unrecorded, lost, stayed, asides }: Undone) => Boolean(unrecorded || lost || stayed || asides);

export function tellUndone({ toast, setChat, setState }: Page, chatId: string, undone: Undone): void {
  const isNews = hasNotes(undone);
  setChat(chatId, { undone: isNews ? undone : null });
  // An earlier refusal must not cover the notes.
  if (isNews) setState({ toast: null });
  else toast(undoneText(undone));
}
