/** Which of the files that a turn wrote is worth a card. */
import type { UiFile } from '../rows';

export const baseKey = (path: string): string => path.split(/[\\/]/).at(-1)!.toLowerCase();

/** Names one file of one row, as `lastFilePerName` lists it. */
export const fileKey = (rowId: string, name: string): string => `${rowId}\0${name}`;

/** The last occurrence of each base name: a file that was written again shows once, where it was finished. */
export function lastFilePerName(rows: readonly { id: string; files: readonly UiFile[] }[]): Set<string> {
  const last = new Map<string, string>();
  for (const row of rows) for (const file of row.files) last.set(baseKey(file.name), fileKey(row.id, file.name));
  return new Set(last.values());
}

/** Files that serve a program, not a reader. Tested on a base name. */
export const NEVER_SHOWN_FILE = /\.(?:jsonl?|ndjson|ya?ml|toml|ini|env|lock|log|map|tsbuildinfo)$|^(?:\.ds_store|thumbs\.db|package-lock\.json)$/i;
