import { existsSync } from 'node:fs';
import { platform } from 'node:os';
import { relative, sep } from 'node:path';
import type { StoredSession } from '../store/records';
import { isWithin } from '../tools/places';

const SYSTEMS: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };
const MOST_FOLDERS = 20;

/** The chat's own folder came along when the whole project was moved or renamed. */
export function aroundMoved({ location, around }: Pick<StoredSession, 'location' | 'around'>, directory: string): string | undefined {
  const own = around && relative(around, location.directory);
  return own && directory.endsWith(`${sep}${own}`) ? directory.slice(0, -own.length - 1) : undefined;
}

/** What the agent must know about where it works. The date has no time: a changing text would void the model's cache. */
export function environmentNote(
  { location: { directory }, around }: Pick<StoredSession, 'location' | 'around'>,
  others: Iterable<string> = [],
  now = new Date(),
): string {
  const inside = [...new Set(others)].filter((folder) => folder !== directory && isWithin(folder, directory) && existsSync(folder)).sort();
  const day = now.toLocaleDateString('en-GB', { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' });
  const lines = [
    around ? `Working folder (new files go here): ${directory}` : `Working folder: ${directory}`,
    around && `Project folder around it (the person's files): ${around}`,
    inside.length > 0 && `Folders of other chats, which stop working when these are moved or renamed: ${inside.slice(0, MOST_FOLDERS).join(', ')}`,
    `System: ${SYSTEMS[platform()] ?? platform()}`,
    `Today: ${day}`,
  ];
  return `<environment>\n${lines.filter(Boolean).join('\n')}\n</environment>`;
}
