/** The folders whose chats the sidebar does not list, kept on this computer. */
import { useState } from 'react';
import { savedValue, textsOf } from '../../saved-value';

const closedFolders = savedValue('av.collapsedFolders', textsOf);

export function useClosedFolders(): [closed: readonly string[], toggle: (folder: string) => void] {
  const [closed, setClosed] = useState(closedFolders.get);
  const toggle = (folder: string) => {
    const next = closed.includes(folder) ? closed.filter((other) => other !== folder) : [...closed, folder];
    setClosed(next);
    closedFolders.set(next);
  };
  return [closed, toggle];
}
