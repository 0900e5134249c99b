/** What the person has noted on previewed pages and not yet sent: it waits with its chat and its page, as a draft does. */
import type { Comment, Picked } from '../panel/picked';
import { relativePath } from '../thread/tool-summary';
import { without } from './entries';
import type { State } from './slices';

export interface PageNotes {
  comments: readonly Comment[];
  /** The note being written. */
  begun?: { element: Picked; nonce: number; note: string };
}

/** They outlast a sign-out: their chats are there again for the same person, and for nobody else. */
export const pageNotes = { window: { pageNotes: {} as Readonly<Record<string, PageNotes>> } };

export const NO_NOTES: PageNotes = { comments: [] };

export const isPageNotes = (stored: unknown): stored is PageNotes => Array.isArray((stored as PageNotes | null)?.comments);

/** What is being written joins the notes: only "Cancel" throws words away. */
export function settled({ comments, begun }: PageNotes): PageNotes {
  const note = begun?.note.trim();
  return { comments: note ? [...comments, { ...begun!.element, note }] : comments };
}

/** A page is named by its path in full or as its folder sees it. */
export const notesKey = (chatId: string | null, folder: string, page: string): string => [chatId ?? '', folder, relativePath(page, folder)].join('\n');

export function setPageNotes(notes: State['pageNotes'], key: string, { comments, begun }: PageNotes): State['pageNotes'] {
  return comments.length > 0 || begun ? { ...notes, [key]: { comments, ...(begun && { begun }) } } : without(notes, key);
}
