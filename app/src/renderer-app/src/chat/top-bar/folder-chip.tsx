/*
 * Binds the shared folder chip to one directory: the store carries out its actions, and the
 * sidebar's helpers supply the labels and tell whether the directory still exists.
 */
import { FolderChip } from '@agent-vantle/ui';
import { basename } from '../../format';
import { chooseFolder, copyFolderPath, disconnectFolder, relinkChat, revealFolder, terminalAt } from '../../store';
import { folderLabels, useFoldersExist } from '../sidebar/folders';

/** The folder that the open chat, or the next new one, works in. */
export function HeaderFolderChip({ dir, sessionId }: { dir: string; sessionId: string | null }) {
  // The map has no entry until the lookup answers, so only an explicit false marks the folder as
  // missing.
  const exists = useFoldersExist([dir]);
  // Changing and locating are the same step: an existing chat is relinked, otherwise a folder is
  // chosen.
  const move = () => void (sessionId ? relinkChat(sessionId) : chooseFolder());
  return (
    <FolderChip
      path={dir}
      name={basename(dir)}
      missing={exists.get(dir) === false}
      labels={folderLabels()}
      actions={{
        reveal: () => void revealFolder(dir),
        copy: () => void copyFolderPath(dir),
        terminal: () => void terminalAt(dir),
        change: move,
        locate: move,
        disconnect: () => void disconnectFolder(dir),
      }}
    />
  );
}
