/** The chat lists as the sidebar shows them. */
import type { Session } from '@agent-vantle/contract';
import type { ChatStatus, SidebarFolder, SidebarGroup } from '@agent-vantle/ui';
import { groupByFolder, groupSessions } from '../../format';
import { type ChatState, isWorking, type State } from '../../store';

/**
 * Keeps the keys and passes only the values through `to`: `{ a: 1 }` with a doubling `to` gives `{
 * a: 2 }`, as a new object.
 */
export const mapValues = <T, U>(entries: Readonly<Record<string, T>>, to: (value: T) => U): Readonly<Record<string, U>> =>
  Object.fromEntries(Object.entries(entries).map(([key, value]) => [key, to(value)]));

/**
 * Work under way outranks an error or an unseen result, so a chat that runs again after a failure
 * does not show as failed meanwhile.
 */
export function chatStatus(chat: ChatState): ChatStatus | undefined {
  const { approvals, questions, error, unseen } = chat;
  // One open request is enough: 0 approvals and 1 question give 'waiting', none of either gives
  // 'working'.
  if (isWorking(chat)) return approvals.length + questions.length > 0 ? 'waiting' : 'working';
  return error ? 'error' : (unseen ?? undefined);
}

interface Lists extends Pick<State, 'sessions' | 'archived' | 'showArchived' | 'connectedFolders' | 'platform'> {
  search: string;
  states: Readonly<Record<string, ChatStatus | undefined>>;
  drafted: Readonly<Record<string, boolean>>;
  folderOf(path: string): SidebarFolder;
}

export function sidebarGroups({ sessions, archived, showArchived, connectedFolders, platform, search, states, drafted, folderOf }: Lists): SidebarGroup[] {
  // A chat with no entry in `drafted` has no draft, and one with no entry in `states` has no
  // status.
  const row = (chat: Session) => ({ ...chat, hasDraft: Boolean(drafted[chat.id]), status: states[chat.id] });
  // The archive is grouped without folders, and a missing `archived` counts as an empty list.
  if (showArchived) return groupSessions(archived ?? [], search).map(({ name, items }) => ({ name, items: items.map(row) }));
  return groupByFolder(sessions, connectedFolders, search, platform).map(({ key, name, folder, items }) => ({
    key,
    name,
    items: items.map(row),
    ...(folder && { folder: folderOf(folder) }),
  }));
}
