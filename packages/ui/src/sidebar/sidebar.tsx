/** The column of chats. It draws what it is given and calls back for every action. */
import { type ReactNode, type Ref, useEffect, useRef } from 'react';
import { Icon, Mark } from '../icon';
import { IconButton } from '../icon-button';
import { useUiStrings } from '../strings';
import { ChatRow, type ChatRowActions } from './chat-row';
import { FolderGroup } from './folder-group';
import { type ListFrame, RowList } from './row-list';
import type { SidebarGroup } from './types';

interface SidebarProps extends ChatRowActions {
  groups: SidebarGroup[];
  /**
   * Null when none of the chats is open; otherwise the row with this id is drawn as active.
   */
  activeId: string | null;
  query: string;
  /**
   * The search box shows query and keeps no text of its own, so the caller must hand the new text
   * back or typing has no effect.
   */
  onQuery(text: string): void;
  /** Shown when there is no group. */
  emptyText: string;
  /** Only a rail of icons. */
  collapsed: boolean;
  /**
   * Called for both directions; the caller holds the state and passes it back as collapsed.
   */
  onCollapse(): void;
  /** The archived chats are listed instead. */
  archived: boolean;
  onToggleArchived(): void;
  /** Where the brand leads. */
  homeHref?: string;
  /**
   * Only shown, in the button and its tooltip; the key itself is not handled here.
   */
  newChatShortcut: string;
  /**
   * Called by the new-chat button and by the brand link alike.
   */
  onNew(): void;
  /** Leaves the drawer that the sidebar is in narrow windows. */
  onClose(): void;
  /** The end of the list is near: older chats may follow. Asked again after each change of the list that leaves it in sight. */
  onEnd?(): void;
  searchRef?: Ref<HTMLInputElement>;
  actionsExtra?: ReactNode;
  footer?: ReactNode;
}

/**
 * Puts an empty mark after the groups and calls onEnd when it comes into view. An observer reports
 * once as soon as it starts, so a new one for each change of groups asks again even if the mark
 * has not moved. A caller that passes a new array or a new onEnd at each drawing therefore gets a
 * new observer, and perhaps a call, each time.
 */
function ListEnd({ groups, onEnd }: { groups: SidebarGroup[]; onEnd(): void }) {
  const mark = useRef<HTMLSpanElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new observer looks again, also where nothing has moved
  useEffect(() => {
    // Where the platform has no such observer, the list still works but onEnd is not called.
    if (typeof IntersectionObserver === 'undefined') return;
    const sight = new IntersectionObserver(([entry]) => entry?.isIntersecting && onEnd());
    sight.observe(mark.current!);
    // Disconnects the old observer before the next one starts, so that one sight of the end is not
    // reported twice.
    return () => sight.disconnect();
  }, [groups, onEnd]);
  return <span ref={mark} className="av-sidebar__end" aria-hidden />;
}

export function Sidebar({ groups, activeId, query, collapsed, archived, homeHref = '#', newChatShortcut, ...props }: SidebarProps) {
  const strings = useUiStrings();
  // Names the nav and changes with the view, while the aside around it is called the same in both.
  const listName = archived ? strings.archivedChats : strings.chats;
  const { onOpen, onRename, onArchive, onPin, onDelete, rowMenuExtra } = props;
  // Picks out what the rows need, so that the rest of the props, such as onQuery or footer, is not
  // spread into each ChatRow.
  const rowActions = { onOpen, onRename, onArchive, onPin, onDelete, rowMenuExtra };
  return (
    <aside id="av-sidebar" className="av-sidebar" aria-label={strings.chats} data-collapsed={collapsed || undefined}>
      <div className="av-sidebar__head">
        <a
          href={homeHref}
          className="av-sidebar__brand"
          aria-label="Agent Vantle"
          onClick={(event) => {
            event.preventDefault(); // Home is the new-chat screen of this same page.
            props.onNew();
          }}
        >
          <Mark />
          <span>Agent Vantle</span>
        </a>
        <IconButton
          icon="sidebar"
          label={collapsed ? strings.expandSidebar : strings.collapseSidebar}
          title={strings.toggleSidebar}
          className="av-sb-collapse"
          aria-expanded={!collapsed}
          aria-controls="av-sidebar"
          onClick={props.onCollapse}
        />
        <IconButton icon="x" label={strings.closeChats} className="av-sb-close" onClick={props.onClose} />
      </div>
      <div className="av-sidebar__actions">
        <button
          type="button"
          className="av-btn av-sidebar__new"
          aria-label={collapsed ? strings.newChat : undefined}
          title={`${strings.newChat} (${newChatShortcut})`}
          onClick={props.onNew}
        >
          <Icon name="plus" />
          <span className="av-grow">{strings.newChat}</span>
          <kbd aria-hidden className="av-kbd">
            {newChatShortcut}
          </kbd>
        </button>
        {props.actionsExtra}
        <div className="av-sidebar__search">
          <Icon name="search" />
          <label className="av-hidden" htmlFor="av-search">
            {strings.searchChats}
          </label>
          <input
            ref={props.searchRef}
            id="av-search"
            type="search"
            autoComplete="off"
            placeholder={strings.searchChats}
            value={query}
            onChange={(event) => props.onQuery(event.target.value)}
          />
          <kbd className="av-kbd">/</kbd>
        </div>
      </div>
      <nav className="av-sidebar__list" aria-label={listName}>
        {archived && <p className="av-sidebar__view">{strings.archivedChats}</p>}
        {groups.length === 0 && <p className="av-sidebar__empty">{props.emptyText}</p>}
        {groups.map(({ key, name, folder, items }) => {
          // Serves both kinds of group: FolderGroup calls it with the list's id and the new-chat
          // item, a plain section with nothing. RowList finds its scrolling area by the closest
          // nav, so these lists must stay inside this one; outside a nav it would draw all rows.
          const list = (frame?: ListFrame) => (
            <RowList rows={items} {...frame}>
              {(row, place) => <ChatRow key={row.id} row={row} place={place} active={row.id === activeId} archived={archived} {...rowActions} />}
            </RowList>
          );
          if (folder) {
            // The key falls back to the name, so two groups of the same name need keys of their
            // own, or React would confuse them.
            return (
              <FolderGroup key={key ?? name} name={name} folder={folder}>
                {list}
              </FolderGroup>
            );
          }
          // A group without a folder has no toggle, so its list is always drawn.
          return (
            <section key={key ?? name} aria-label={name}>
              <p className="av-sidebar__group av-label">{name}</p>
              {list()}
            </section>
          );
        })}
        {props.onEnd && <ListEnd groups={groups} onEnd={props.onEnd} />}
        <button type="button" className="av-sidebar__archive" onClick={props.onToggleArchived}>
          <Icon name={archived ? 'back' : 'archive'} className={archived ? 'av-forward' : undefined} />
          {archived ? strings.backToChats : strings.archivedChats}
        </button>
      </nav>
      <div className="av-sidebar__foot">{props.footer}</div>
    </aside>
  );
}
