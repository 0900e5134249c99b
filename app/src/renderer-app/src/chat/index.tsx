/** The working screen: the chats, the open one, and what stands beside it. */
import { type ComposerHandle, ConfirmDialog } from '@agent-vantle/ui';
import { type ComponentType, type RefObject, useEffect, useRef, useState } from 'react';
import { t } from '../i18n';
import { SidePanel } from '../panel/side-panel';
import { deleteSession, useStore } from '../store';
import { Conversation } from './conversation';
import { useDrawer } from './layout/drawer';
import { EmptyState } from './layout/empty-state';
import { FileDrop } from './layout/file-drop';
import { ChatSidebar } from './sidebar';
import { EngineBanner, Topbar, UnsavedBanner } from './top-bar';

/** `search` is filled with the box that searches the chats. */
export function ChatLayout({ search }: { search: RefObject<HTMLInputElement | null> }) {
  // The open chat may be an archived one, so both lists are searched. archived can be unset, and
  // then only sessions count. An id found in neither gives null, which brings up the new-chat
  // screen.
  const chat = useStore(({ sessions, archived, activeId }) => {
    const isOpen = ({ id }: { id: string }) => id === activeId;
    return sessions.find(isOpen) ?? archived?.find(isOpen) ?? null;
  });
  // There is a message box when a chat is open or a folder is connected. Without either, the
  // new-chat screen only offers to connect a folder, and the skip link would have no target.
  const canWrite = useStore((state) => chat !== null || state.folder !== null);
  const terminalOpen = useStore((state) => state.terminalOpen);
  // One handle is shared: the conversation or the new-chat screen receives it, and FileDrop uses
  // it to attach files to whichever message box is there.
  const composer = useRef<ComposerHandle>(null);
  const drawer = useDrawer();
  // The id of the chat whose deletion is being confirmed. null keeps the dialog closed.
  const [toDelete, setToDelete] = useState<string | null>(null);
  /** Its emulator is large: it comes when the rest stands, and before somebody opens it by keys and writes on. */
  const [Terminal, setTerminal] = useState<ComponentType>();
  // The panel is wrapped in a function because React calls a function given to a state setter as
  // an updater: passed bare, the component would be run instead of stored. Until the import is
  // done, an open terminal draws nothing.
  useEffect(() => void import('../panel/terminal-panel').then(({ TerminalPanel }) => setTerminal(() => TerminalPanel)), []);
  return (
    <div className="av-chat" data-drawer={drawer.open || undefined} onKeyDown={drawer.onKeyDown} onFocus={drawer.onFocus}>
      {canWrite && (
        <a href="#av-prompt" className="av-skip">
          {t('Skip to the message box')}
        </a>
      )}
      <button type="button" className="av-scrim" aria-label={t('Close chats')} tabIndex={drawer.open ? 0 : -1} onClick={drawer.close} />
      <ChatSidebar search={search} onClose={drawer.close} onDelete={setToDelete} />
      <main id="av-main" className="av-main">
        <Topbar chat={chat} onOpenChats={drawer.show} />
        <EngineBanner />
        <UnsavedBanner />
        {chat ? <Conversation key={chat.id} session={chat} composer={composer} /> : <EmptyState composer={composer} />}
        {terminalOpen && Terminal && <Terminal />}
      </main>
      <SidePanel chat={chat} />
      <FileDrop composer={composer} />
      <ConfirmDialog
        open={toDelete !== null}
        danger
        title={t('Delete this chat?')}
        message={t('The conversation is removed from this computer. Files in your project are not touched.')}
        confirm={t('Delete')}
        onCancel={() => setToDelete(null)}
        onConfirm={() => {
          // Closes the dialog without waiting for the deletion. toDelete still holds this render's
          // id on the next line, because setting state doesn't change it here.
          setToDelete(null);
          if (toDelete) void deleteSession(toDelete);
        }}
      />
    </div>
  );
}
