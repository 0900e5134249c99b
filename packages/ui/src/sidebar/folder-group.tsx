/** A project folder's place in the list: its name, its menu and its chats. */
import { type ReactNode, useId } from 'react';
import { FOLDER_COLORS, type FolderColor } from '../folder-colors';
import { Icon } from '../icon';
import { IconButton } from '../icon-button';
import { usePopover } from '../popover';
import { useUiStrings } from '../strings';
import { pathTip } from './folder-chip';
import { FolderChipMenu } from './folder-menu';
import type { ListFrame } from './row-list';
import type { SidebarFolder } from './types';

/**
 * Draws the head and the menu itself but leaves the rows to the caller: children is a function
 * that gets the list's id and its last item, and it is called only while the folder is not
 * collapsed.
 */
export function FolderGroup({ name, folder, children }: { name: string; folder: SidebarFolder; children(list: ListFrame): ReactNode }) {
  const strings = useUiStrings();
  const menu = usePopover();
  // Ties the toggle's aria-controls to the list, so whatever children returns must carry this id;
  // Sidebar passes it on through RowList. A collapsed folder has no list, and the toggle then
  // names none.
  const listId = useId();
  const { missing, labels, actions, color, onColor } = folder;
  const tip = pathTip(folder.path);
  return (
    <section className={missing ? 'av-foldergroup is-missing' : 'av-foldergroup'} aria-label={name}>
      <div
        className="av-foldergroup__head"
        onContextMenu={(event) => {
          // Without this the browser's own context menu would open as well.
          event.preventDefault();
          menu.setOpen(true);
        }}
      >
        <button
          type="button"
          className="av-foldergroup__toggle"
          aria-expanded={!folder.collapsed}
          aria-controls={folder.collapsed ? undefined : listId}
          title={tip}
          onClick={folder.onToggle}
        >
          <Icon name="chev-right" className="av-fold" />
          {/* A short way for the pointer; the menu offers the same to the keyboard. */}
          <span
            className="av-foldergroup__icon"
            title={tip}
            style={color && { color: `var(--folder-${color})` }}
            onClick={(event) => {
              // The icon lies inside the toggle button, so without this a click on it would also
              // reach folder.onToggle and fold the group.
              event.stopPropagation();
              // A missing folder can not be revealed, so its menu opens instead, where locate is
              // offered if that action is given. For a folder that is there but has no reveal
              // action, the click does nothing.
              if (missing) menu.setOpen(true);
              else actions.reveal?.();
            }}
          >
            <Icon name="folder" />
          </span>
          {missing && <Icon name="alert" className="av-missing" label={labels.missing} />}
          <span className="av-grow av-cut" dir="auto">
            {name}
          </span>
        </button>
        <IconButton
          ref={menu.trigger}
          icon="dots"
          label={strings.actionsFor(name)}
          className="is-small"
          aria-haspopup="menu"
          aria-expanded={menu.open}
          onClick={menu.toggle}
        />
        {menu.open && (
          <div ref={menu.panel} role="menu" aria-label={strings.folderActions} className="av-menu">
            <FolderChipMenu missing={missing} actions={actions} labels={labels} close={menu.close} />
            {onColor && (
              <Colors
                chosen={color}
                onPick={(next) => {
                  // Closes before it reports the colour, in the same order as the items of
                  // FolderChipMenu. The value passed on is null when the colour is taken away.
                  menu.close();
                  onColor(next);
                }}
              />
            )}
          </div>
        )}
      </div>
      {!folder.collapsed &&
        children({
          id: listId,
          last: actions.newChat && (
            <button type="button" className="av-foldergroup__new" onClick={actions.newChat}>
              <Icon name="plus" />
              {strings.newSession}
            </button>
          ),
        })}
    </section>
  );
}

/**
 * Shows the choice as a group of radio items of which one is checked. A folder without a colour
 * has chosen undefined, which is compared as null, so the last swatch is then the checked one.
 */
function Colors({ chosen, onPick }: { chosen?: FolderColor; onPick(color: FolderColor | null): void }) {
  const strings = useUiStrings();
  const label = useId();
  // The name is the React key as well as the accessible name, so no two swatches may share one.
  const swatch = (color: FolderColor | null, name: string) => (
    <button
      key={name}
      type="button"
      role="menuitemradio"
      aria-checked={(chosen ?? null) === color}
      aria-label={name}
      title={name}
      className="av-swatch"
      style={color ? { background: `var(--folder-${color})` } : undefined}
      onClick={() => onPick(color)}
    >
      {!color && <Icon name="x" />}
    </button>
  );
  // A new entry in FOLDER_COLORS also needs its folderColor_ string and its --folder- CSS
  // variable.
  return (
    <>
      <hr />
      <p id={label} className="av-menu__label">
        {strings.folderColor}
      </p>
      <div role="group" aria-labelledby={label} className="av-swatches">
        {FOLDER_COLORS.map((color) => swatch(color, strings[`folderColor_${color}`]))}
        {swatch(null, strings.noFolderColor)}
      </div>
    </>
  );
}
