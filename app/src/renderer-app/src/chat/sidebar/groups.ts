/** The chat lists as the sidebar shows them. */
import type { Session } from '@agent-vantle/contract';
import type { ChatStatus, SidebarFolder, SidebarGroup } from '@agent-vantle/ui';
import { groupByFolder, groupSessions } from '../../format';
import type { State } from '../../store';

export type ChatStates = Pick<State, 'busy' | 'approvals' | 'questions' | 'errors' | 'unseen' | 'drafted'>;

export function chatStatus(id: string, { busy, approvals, questions, errors, unseen }: ChatStates): ChatStatus | undefined {
  if (busy[id]) return approvals[id]?.length || questions[id]?.length ? 'waiting' : 'working';
  return errors[id] ? 'error' : unseen?.[id];
}

interface Lists extends Pick<State, 'sessions' | 'archived' | 'showArchived' | 'connectedFolders' | 'platform'> {
  search: string;
  states: ChatStates;
  folderOf(path: string): SidebarFolder;
}

export function sidebarGroups({ sessions, archived, showArchived, connectedFolders, platform, search, states, folderOf }: Lists): SidebarGroup[] {
  const row = (chat: Session) => ({ ...chat, hasDraft: Boolean(states.drafted?.[chat.id]), status: chatStatus(chat.id, states) });
  if (showArchived) return groupSessions(archived ?? [], search).map(({ name, items }) => ({ name, items: items.map(row) }));
  return groupByFolder(sessions, connectedFolders, search, platform).map(({ key, name, folder, items }) => ({
    key,
    name,
    items: items.map(row),
    ...(folder && { folder: folderOf(folder) }),
  }));
}
