/*
 * Draws a project folder as a chip with two buttons: the name, which reveals the folder, and an
 * arrow for the menu. Both buttons and a right click work on one popover, so there is a single
 * open state. For a missing folder the name opens the menu instead, since there is nothing to
 * reveal.
 */
import { shortenMiddle } from '../assistant/short-text';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { usePopover } from '../popover';
import { FolderChipMenu } from './folder-menu';
import type { FolderActions, FolderLabels } from './types';

/**
 * Limits the path alone; the word for a missing folder is put in front after the shortening and
 * comes on top.
 */
const LONGEST_PATH = 80;

/** A folder's whole path where there is room for it, without its middle where there is not. */
export const pathTip = (path: string, missing?: string): string => `${missing ? `${missing} ` : ''}${shortenMiddle(path, LONGEST_PATH)}`;

interface FolderChipProps {
  path: string;
  name: string;
  missing: boolean;
  actions: FolderActions;
  labels: FolderLabels;
}

/** Names a project folder and opens it; its menu holds the rest. */
export function FolderChip({ path, name, missing, actions, labels }: FolderChipProps) {
  const menu = usePopover();
  return (
    <span
      className={missing ? 'av-folderchip is-missing' : 'av-folderchip'}
      onContextMenu={(event) => {
        // Keeps the browser's own context menu from appearing as well.
        event.preventDefault();
        // Opens rather than toggles, so a second right click leaves the menu open.
        menu.setOpen(true);
      }}
    >
      <button
        type="button"
        className="av-chip"
        title={pathTip(path, missing ? labels.missing : undefined)}
        onClick={() => (missing ? menu.setOpen(true) : actions.reveal?.())}
      >
        <Icon name="folder" />
        <span className="av-cut" dir="auto">
          {name}
        </span>
        {missing && <Icon name="alert" className="av-missing" label={labels.missing} />}
      </button>
      <IconButton
        ref={menu.trigger}
        icon="chev-down"
        label={labels.options}
        className="is-small"
        aria-haspopup="menu"
        aria-expanded={menu.open}
        onClick={menu.toggle}
      />
      {menu.open && (
        <div ref={menu.panel} role="menu" aria-label={labels.options} className="av-menu">
          <FolderChipMenu missing={missing} actions={actions} labels={labels} close={menu.close} />
        </div>
      )}
    </span>
  );
}
