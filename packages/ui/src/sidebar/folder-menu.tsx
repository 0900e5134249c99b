/** What can be done with a project folder, as menu items. */
import { Icon, type IconName } from '../icon';
import type { FolderActions, FolderLabels } from './types';

interface FolderMenuProps {
  missing: boolean;
  actions: FolderActions;
  labels: FolderLabels;
  close(): void;
}

/**
 * The action picks the callback and is also the React key, so it may stand only once in a list.
 * The label is chosen apart from it: reveal is shown with the text of open.
 */
type Item = [action: keyof FolderActions, icon: IconName, label: keyof FolderLabels];

const PRESENT: readonly Item[] = [
  ['reveal', 'folder', 'open'],
  ['copy', 'copy', 'copy'],
  ['terminal', 'terminal', 'terminal'],
  ['newChat', 'plus', 'newChat'],
  ['change', 'pencil', 'change'],
  ['disconnect', 'x', 'disconnect'],
];

/**
 * Leaves out reveal, terminal and change even when the caller gives them, and is the only list
 * with locate.
 */
const MISSING: readonly Item[] = [
  ['locate', 'folder', 'locate'],
  ['copy', 'copy', 'copy'],
  ['newChat', 'plus', 'newChat'],
  ['disconnect', 'x', 'disconnect'],
];

export function FolderChipMenu({ missing, actions, labels, close }: FolderMenuProps) {
  return (
    <>
      {missing && <p className="av-menu__label">{labels.missing}</p>}
      {(missing ? MISSING : PRESENT).map(([action, icon, label]) => {
        const run = actions[action];
        // Without a disconnect action, for example, PRESENT gives five items instead of six.
        if (!run) return null;
        return (
          <button
            key={action}
            type="button"
            role="menuitem"
            className="av-menu__item"
            onClick={() => {
              // Closing comes first, so an action that throws does not keep the menu open.
              close();
              run();
            }}
          >
            <Icon name={icon} />
            {labels[label]}
          </button>
        );
      })}
    </>
  );
}
