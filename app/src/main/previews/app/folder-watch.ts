/** Hears of changes anywhere below a folder, except in the folders that tools fill by themselves. */
import { type FSWatcher, watch } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

const SKIPPED = /(?:^|[\\/])(?:node_modules|\.git)(?:[\\/]|$)/;
const MAX_FOLDERS = 2000;

/** What can't be watched stays unwatched: the page then shows changes when somebody reloads it. */
const quiet = (watcher: FSWatcher) => watcher.on('error', () => {});

/** Linux watches single folders only, and the usual way around that would read every file of `node_modules` first. */
function watchEach(root: string, onChange: () => void): () => void {
  const watchers = new Map<string, FSWatcher>();
  let closed = false;

  async function add(folder: string): Promise<void> {
    if (closed || watchers.size >= MAX_FOLDERS || watchers.has(folder) || SKIPPED.test(folder.slice(root.length))) return;
    try {
      const watcher = watch(folder, (event, name) => {
        if (name && SKIPPED.test(name)) return;
        onChange();
        if (event === 'rename' && name) void add(join(folder, name));
      });
      watchers.set(folder, quiet(watcher));
      // A folder's watcher ends with it.
      watcher.on('close', () => watchers.delete(folder));
      const entries = await readdir(folder, { withFileTypes: true });
      for (const entry of entries) if (entry.isDirectory()) await add(join(folder, entry.name));
    } catch {
      // A file, or gone again.
      watchers.get(folder)?.close();
    }
  }
  void add(root);

  return () => {
    closed = true;
    for (const watcher of watchers.values()) watcher.close();
  };
}

export function watchFolder(root: string, onChange: () => void, platform: NodeJS.Platform = process.platform): () => void {
  if (platform === 'linux') return watchEach(root, onChange);
  try {
    const watcher = quiet(watch(root, { recursive: true }, (_event, name) => void (name && SKIPPED.test(name) ? undefined : onChange())));
    return () => watcher.close();
  } catch {
    return () => {};
  }
}
