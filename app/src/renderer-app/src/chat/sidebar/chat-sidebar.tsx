/** The sidebar of this window's chats: what it lists, and what its controls do. */
import { copyText, draftedChats, Icon, Sidebar, type SidebarFolder, sessionCode } from '@agent-vantle/ui';
import { type RefObject, useEffect, useMemo, useState } from 'react';
import { readFolderColors, saveFolderColors, shortcut } from '../../format';
import { t, useLanguage } from '../../i18n';
import {
  archiveSession,
  copyFolderPath,
  disconnectFolder,
  loadOlderChats,
  newChat,
  newChatIn,
  openSession,
  pinSession,
  relinkFolder,
  renameSession,
  revealFolder,
  setChat,
  terminalAt,
  toast,
  toggleArchived,
  useStore,
} from '../../store';
import { AccountFooter } from './account-footer';
import { useClosedFolders } from './closed-folders';
import { FolderButton } from './folder-button';
import { folderLabels, useFoldersExist } from './folders';
import { chatStatus, mapValues, sidebarGroups } from './groups';

/**
 * Waits for the next frame, because the new chat's message box may not be on the page yet when the
 * click is handled. If there is none by then, nothing happens.
 */
const focusMessageBox = () => requestAnimationFrame(() => document.getElementById('av-prompt')?.focus());

/** Marks the chats that hold an unsent message from an earlier run. From then on their message boxes do. */
function useSavedDrafts(): void {
  // Runs once per mount. Later changes to drafts are not looked for here.
  useEffect(() => {
    // The chat's id is the last part of a key between colons: a key of the form a:b:c gives c.
    const chats = [...draftedChats('desktop')].map((key) => key.split(':').at(-1)!);
    // The draft of the new-chat screen is stored under 'new'. It belongs to no chat in the list,
    // so there is no row to mark.
    for (const id of chats) if (id !== 'new') setChat(id, { drafted: true });
  }, []);
}

function SupportCode({ chatId, close }: { chatId: string; close(): void }) {
  const code = sessionCode(chatId);
  // The menu closes first, whatever becomes of the copy. If the clipboard refuses, the toast shows
  // the code itself, so the person can still read it off.
  const copy = () => {
    close();
    copyText(code).then(
      () => toast(t('Session ID {code} copied.', { code })),
      () => toast(t('Session ID: {code}', { code })),
    );
  };
  return (
    <button type="button" role="menuitem" className="av-menu__item" aria-label={t('Copy session ID {code}', { code })} onClick={copy}>
      <Icon name="copy" />
      {t('Session ID: {code}', { code })}
    </button>
  );
}

interface ChatSidebarProps {
  search: RefObject<HTMLInputElement | null>;
  /** The person has chosen something, or asked to leave the drawer. */
  onClose(): void;
  /**
   * Only reports the wish. The owner of the sidebar asks for confirmation before it deletes.
   */
  onDelete(chatId: string): void;
}

export function ChatSidebar({ search, onClose, onDelete }: ChatSidebarProps) {
  const [query, setQuery] = useState('');
  const [collapsed, setCollapsed] = useState(false);
  const [closedFolders, toggleFolder] = useClosedFolders();
  const [colors, setColors] = useState(readFolderColors);
  // These fields are picked together because the grouping below needs them all and takes them as
  // one dependency.
  const lists = useStore(({ sessions, archived, showArchived, connectedFolders, platform }) => ({
    sessions,
    archived,
    showArchived,
    connectedFolders,
    platform,
  }));
  // One status per chat, under the same ids as the chats. The drafts below have the same form, and
  // sidebarGroups gets both.
  const states = useStore(({ chats }) => mapValues(chats, chatStatus));
  const drafted = useStore(({ chats }) => mapValues(chats, (chat) => chat.drafted));
  const activeId = useStore((state) => state.activeId);
  const language = useLanguage();
  useSavedDrafts();

  const { sessions, archived, showArchived, connectedFolders, platform } = lists;
  // archived may be unset while the archive is already being shown, and then the list is empty
  // instead of failing.
  const listed = showArchived ? (archived ?? []) : sessions;
  // A chat counts under its project, or under its directory when it has none. Chats without either
  // are dropped, connected folders without chats are added, and the Set leaves each path once, so
  // a folder with ten chats is asked about once.
  const exists = useFoldersExist([...new Set([...listed.map((chat) => chat.project || chat.directory).filter(Boolean), ...connectedFolders])]);

  // language is a dependency although the body doesn't name it: the folder labels are worked out
  // in here, and without it they would stay in the old language.
  const groups = useMemo(() => {
    const labels = folderLabels();
    // Builds the header of one folder for sidebarGroups. A folder counts as missing only on a
    // definite false, so one not yet checked isn't shown as gone.
    const folderOf = (path: string): SidebarFolder => ({
      path,
      labels,
      collapsed: closedFolders.includes(path),
      missing: exists.get(path) === false,
      color: colors[path],
      onToggle: () => toggleFolder(path),
      // Goes from the latest colors, not from those of this render, so two quick changes don't
      // lose one another.
      onColor: (color) => setColors((now) => saveFolderColors(now, path, color)),
      actions: {
        reveal: () => void revealFolder(path),
        copy: () => void copyFolderPath(path),
        terminal: () => void terminalAt(path),
        // Changing a folder and locating a missing one are the same step: both link the path to
        // another place.
        change: () => void relinkFolder(path),
        locate: () => void relinkFolder(path),
        ...(connectedFolders.includes(path) && { disconnect: () => void disconnectFolder(path) }),
        newChat() {
          // The chat is started before the drawer closes, and the message box gets the focus last,
          // so that closing the drawer doesn't take it away again.
          newChatIn(path);
          onClose();
          focusMessageBox();
        },
      },
    });
    // The search text goes in here too, so filtering and grouping are one step and the sidebar
    // receives finished groups.
    return sidebarGroups({ ...lists, search: query, states, drafted, folderOf });
  }, [lists, states, drafted, query, closedFolders, exists, colors, language, onClose]);

  // The empty text depends on the view first and on the search second: an archive without matches
  // still reads "No archived chats." Archiving goes by the view as well: in the archive the same
  // action passes false and brings the chat back.
  return (
    <Sidebar
      groups={groups}
      activeId={activeId}
      query={query}
      onQuery={setQuery}
      emptyText={showArchived ? t('No archived chats.') : query ? t('No chats match your search.') : t('Your conversations appear here.')}
      collapsed={collapsed}
      onCollapse={() => setCollapsed((now) => !now)}
      archived={showArchived}
      onToggleArchived={() => void toggleArchived()}
      newChatShortcut={shortcut(platform, 'N')}
      onNew={() => {
        newChat();
        onClose();
        focusMessageBox();
      }}
      onOpen={(id) => {
        // The drawer closes without waiting for the chat to load. Unlike the new-chat actions,
        // this one doesn't move the focus to the message box.
        void openSession(id);
        onClose();
      }}
      onRename={(id, title) => void renameSession(id, title)}
      onArchive={(id) => void archiveSession(id, !showArchived)}
      onPin={(id, pinned) => void pinSession(id, pinned)}
      onDelete={onDelete}
      rowMenuExtra={(id, close) => <SupportCode chatId={id} close={close} />}
      onClose={onClose}
      onEnd={loadOlderChats}
      searchRef={search}
      actionsExtra={<FolderButton />}
      footer={<AccountFooter collapsed={collapsed} />}
    />
  );
}
