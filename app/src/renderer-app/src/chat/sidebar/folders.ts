/** What the window's folder chips and folder menus share. */
import type { FolderLabels } from '@agent-vantle/ui';
import { useEffect, useState } from 'react';
import { t } from '../../i18n';
import { folderExists } from '../../store';

export const folderLabels = (): FolderLabels => ({
  open: t('Open folder'),
  copy: t('Copy path'),
  terminal: t('Open in terminal'),
  change: t('Change folder'),
  disconnect: t('Disconnect folder'),
  locate: t('Locate folder…'),
  newChat: t('New chat in this folder'),
  options: t('Folder options'),
  missing: t('This folder is not there any more.'),
});

/** Which of the folders are there, looked up again whenever the person comes back to the window. Those not in the map are still being looked up. */
export function useFoldersExist(folders: readonly string[]): ReadonlyMap<string, boolean> {
  const [found, setFound] = useState<ReadonlyMap<string, boolean>>(new Map());
  const list = folders.join('\n');
  useEffect(() => {
    let newest = 0;
    const look = async () => {
      const round = ++newest;
      const answers = await Promise.all((list ? list.split('\n') : []).map(async (folder) => [folder, await folderExists(folder)] as const));
      if (round === newest) setFound(new Map(answers));
    };
    void look();
    window.addEventListener('focus', look);
    return () => {
      newest = -1;
      window.removeEventListener('focus', look);
    };
  }, [list]);
  return found;
}
