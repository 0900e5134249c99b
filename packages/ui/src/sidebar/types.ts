import type { Session } from '@agent-vantle/contract';
import type { FolderColor } from '../folder-colors';

export type ChatStatus = 'working' | 'waiting' | 'error' | 'done';

export type SidebarRow = Pick<Session, 'id' | 'title' | 'pinned'> & {
  /** Holds a message that was not sent. */
  hasDraft?: boolean;
  status?: ChatStatus;
};

export interface SidebarGroup {
  name: string;
  /** Needed where two groups may share a name. */
  key?: string;
  items: SidebarRow[];
  folder?: SidebarFolder;
}

export interface SidebarFolder {
  path: string;
  collapsed: boolean;
  missing: boolean;
  color?: FolderColor;
  labels: FolderLabels;
  actions: FolderActions;
  onToggle(): void;
  onColor?(color: FolderColor | null): void;
}

/** What can be done with a folder; an absent action is not offered. */
export interface FolderActions {
  reveal?(): void;
  copy?(): void;
  terminal?(): void;
  change?(): void;
  locate?(): void;
  disconnect?(): void;
  newChat?(): void;
}

export type FolderLabels = Record<'open' | 'copy' | 'terminal' | 'change' | 'disconnect' | 'locate' | 'newChat' | 'options' | 'missing', string>;
