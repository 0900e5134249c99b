import { existsSync, readdirSync, statSync } from 'node:fs';
import { homedir, platform } from 'node:os';
import { dirname, parse, relative, resolve, sep } from 'node:path';
import type { StoredSession } from '../store/records';
import { isWithin } from '../tools/places';

const SYSTEMS: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };
const JUST_MADE = 10_000;
const MOST_FOLDERS = 20;

/** The project around a folder that was made for this chat alone: the files that the person speaks of lie there. */
export function projectAround(directory: string, now = Date.now()): string | undefined {
  const around = dirname(directory);
  if (around === parse(around).root || resolve(around) === homedir()) return undefined;
  try {
    const isNew = now - statSync(directory).birthtimeMs < JUST_MADE && readdirSync(directory).length === 0;
    return isNew && readdirSync(around).length > 1 ? around : undefined;
  } catch {
    return undefined; // a folder that can't be read tells nothing
  }
}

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
