/** The folders whose chats the sidebar does not list, kept on this computer. */
import { useState } from 'react';

const KEY = 'av.collapsedFolders';

function read(): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(KEY) ?? '[]');
    return Array.isArray(stored) ? stored : [];
  } catch {
    return []; // no storage, or a value that is no list
  }
}

export function useClosedFolders(): [closed: readonly string[], toggle: (folder: string) => void] {
  const [closed, setClosed] = useState(read);
  const toggle = (folder: string) => {
    const next = closed.includes(folder) ? closed.filter((other) => other !== folder) : [...closed, folder];
    setClosed(next);
    try {
      localStorage.setItem(KEY, JSON.stringify(next));
    } catch {
      // Closed for as long as this page lives.
    }
  };
  return [closed, toggle];
}
