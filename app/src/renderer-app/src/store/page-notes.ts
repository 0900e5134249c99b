/** What the person has noted on previewed pages and not yet sent: it waits with its chat and its page, as a draft does. */
import type { Comment, Picked } from '../panel/picked';
import { relativePath } from '../thread/tool-summary';
import type { Page } from './page';

export interface PageNotes {
  comments: readonly Comment[];
  /** The note being written. */
  begun?: { element: Picked; nonce: number; note: string };
}

export const pageNotes = { account: { pageNotes: {} as Readonly<Record<string, PageNotes>> } };

export const NO_NOTES: PageNotes = { comments: [] };

/** A page is named by its path in full or as its folder sees it. */
export const notesKey = (chatId: string | null, folder: string, page: string): string => [chatId ?? '', folder, relativePath(page, folder)].join('\n');

export function createPageNotes({ onChatDeleted, setState }: Page): void {
  onChatDeleted((chatId) =>
    setState(({ pageNotes }) => ({ pageNotes: Object.fromEntries(Object.entries(pageNotes).filter(([key]) => !key.startsWith(`${chatId}\n`))) })),
  );
}
