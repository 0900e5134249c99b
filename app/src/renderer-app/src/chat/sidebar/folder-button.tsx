/*
 * A sidebar button that hands the whole job to the store's `chooseFolder` and does not wait for
 * its result.
 */
import { Icon } from '@agent-vantle/ui';
import { t } from '../../i18n';
import { chooseFolder } from '../../store';

/** Connects another project folder. */
export function FolderButton() {
  return (
    <button type="button" className="av-sidebar__folder" title={t('Connect a folder')} onClick={() => void chooseFolder()}>
      <Icon name="folder-plus" />
      <span>{t('Connect a folder')}</span>
    </button>
  );
}
