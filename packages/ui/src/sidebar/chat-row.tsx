/** One chat in the list: opens it, tells how it stands, and holds what can be done with it. */
import type { ReactNode } from 'react';
import { Icon, type IconName } from '../icon';
import { IconButton } from '../icon-button';
import { usePopover } from '../popover';
import { useUiStrings } from '../strings';
import type { RowPlace } from './row-list';
import type { ChatStatus, SidebarRow } from './types';
import { useRename } from './use-rename';

export interface ChatRowActions {
  /**
   * Receives the id of the row, as the other actions do; the row itself changes nothing in the
   * list.
   */
  onOpen(id: string): void;
  onRename(id: string, title: string): void;
  /** Restores in the archive. */
  onArchive(id: string): void;
  /**
   * The second value is the state wanted, not the present one: a pinned chat is sent with false.
   */
  onPin(id: string, pinned: boolean): void;
  onDelete(id: string): void;
  /** Further items of a chat's menu. */
  rowMenuExtra?(id: string, close: () => void): ReactNode;
}

interface ChatRowProps extends ChatRowActions {
  row: SidebarRow;
  place: RowPlace;
  active: boolean;
  /**
   * Turns the archive item into one that restores, and takes pinning out of the menu.
   */
  archived: boolean;
}

/**
 * The record type demands a tone for every status. Waiting and error share one, so the label and
 * data-status have to tell them apart.
 */
const TONES: Record<ChatStatus, string> = { working: 'is-warn', waiting: 'is-danger', error: 'is-danger', done: 'is-good' };

/**
 * Shows either the rename box or the chat with its menu, never both. The draft badge is left out
 * on the open chat.
 */
export function ChatRow({ row, place, active, archived, ...actions }: ChatRowProps) {
  const strings = useUiStrings();
  // The fallback is for display only. Renaming starts from the row's own title, so the placeholder
  // does not become a chat's name.
  const title = row.title || strings.untitled;
  // Has to run before the early return below, since React needs the same hooks on each render.
  const rename = useRename({ name: row.title, label: strings.chatName, onRename: (next) => actions.onRename(row.id, next) });
  // While a name is being edited, the box stands in for the open button and the menu, but the list
  // item keeps its place attributes.
  if (rename.box) {
    return (
      <li className="av-chatrow" {...place}>
        {rename.box}
      </li>
    );
  }

  // Gives the coloured dot its words, both as spoken label and as tooltip, as colour alone would
  // not tell the status.
  const status = { working: strings.replying, waiting: strings.activityNeedsYou, error: strings.failed, done: strings.activityDone };
  return (
    <li className={active ? 'av-chatrow is-active' : 'av-chatrow'} {...place}>
      <button
        ref={rename.opener}
        type="button"
        className="av-chatrow__open"
        title={title}
        aria-current={active ? 'page' : undefined}
        onClick={() => actions.onOpen(row.id)}
      >
        {row.status && (
          <span role="img" aria-label={status[row.status]} title={status[row.status]} data-status={row.status} className={`av-dot ${TONES[row.status]}`} />
        )}
        <span className="av-grow av-cut" dir="auto">
          {title}
        </span>
        {row.hasDraft && !active && <span className="av-badge">{strings.draft}</span>}
      </button>
      <ChatMenu row={row} title={title} archived={archived} onStartRename={rename.start} {...actions} />
    </li>
  );
}

interface ChatMenuProps extends ChatRowActions {
  row: SidebarRow;
  title: string;
  archived: boolean;
  /**
   * Leads to the rename box of the row, which then takes this menu off the page.
   */
  onStartRename(): void;
}

function ChatMenu({ row, title, archived, onStartRename, onPin, onArchive, onDelete, rowMenuExtra }: ChatMenuProps) {
  const strings = useUiStrings();
  const menu = usePopover();
  // Builds one menu item. It is a plain function called during render, not a component, so it must
  // not use hooks.
  const item = (icon: IconName, label: string, act: () => void, danger = false) => (
    <button
      type="button"
      role="menuitem"
      className={danger ? 'av-menu__item is-danger' : 'av-menu__item'}
      onClick={() => {
        // Closing comes first because the action may remove this row, as deleting can, or swap it
        // for the rename box.
        menu.close();
        act();
      }}
    >
      <Icon name={icon} />
      {label}
    </button>
  );
  // Archiving and restoring go through the same callback, and the owner tells them apart. Extra
  // items are handed the close function because they are not built by the helper above and have to
  // close the menu themselves.
  return (
    <>
      <IconButton
        ref={menu.trigger}
        icon="dots"
        label={strings.actionsFor(title)}
        className="is-small av-chatrow__menu"
        aria-haspopup="menu"
        aria-expanded={menu.open}
        onClick={menu.toggle}
      />
      {menu.open && (
        <div ref={menu.panel} role="menu" aria-label={strings.chatActions} className="av-menu">
          {!archived && item('pin', row.pinned ? strings.unpin : strings.pin, () => onPin(row.id, !row.pinned))}
          {item('pencil', strings.rename, onStartRename)}
          {item('archive', archived ? strings.restore : strings.archive, () => onArchive(row.id))}
          {rowMenuExtra?.(row.id, menu.close)}
          <hr />
          {item('trash', strings.delete, () => onDelete(row.id), true)}
        </div>
      )}
    </>
  );
}
