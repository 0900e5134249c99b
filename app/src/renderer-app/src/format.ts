/** How the window words and groups things: names, dates, allowance, versions, chats by folder or by age. */
import type { AccountStatus, Session } from '@agent-vantle/contract';
import { FOLDER_COLORS, type FolderColor } from '@agent-vantle/ui/folder-colors';
import { language, t } from './i18n';
import { foldersNewestFirst, newestFirst, recency } from './order';
import { recordOf, savedValue } from './saved-value';

const DAY_MS = 86_400_000;
/**
 * Both the time an update may be put off and the reach of the "Previous 7 days" group hang on
 * this, so changing it moves both.
 */
const LATER_DAYS = 7;

/**
 * Empty pieces are skipped, so "/home/sam/" gives "sam"; a path of separators alone, such as "/",
 * comes back whole.
 */
export const basename = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

export function formatDate(value: string | number | null | undefined): string {
  // Null has to be caught first, because `new Date(null)` is a valid date in 1970. The number 0
  // passes and is formatted.
  if (value === null || value === undefined || value === '') return '';
  const date = new Date(value);
  if (Number.isNaN(date.getTime())) return '';
  try {
    return new Intl.DateTimeFormat(language(), { dateStyle: 'medium' }).format(date);
  } catch {
    return date.toDateString(); // a language that the platform has no data for
  }
}

export function greeting(at: Date | number = Date.now()): string {
  const hour = new Date(at).getHours();
  if (hour < 5) return t('Working late?');
  if (hour < 12) return t('Good morning');
  return hour < 18 ? t('Good afternoon') : t('Good evening');
}

/**
 * A billing or monthly window decides before all others; without one, the most used window does,
 * the earlier of two equals. Both values are null when the account has no windows.
 */
export function allowance(account: Pick<AccountStatus, 'windows'> | null | undefined): { left: number | null; resets: string | null } {
  const windows = account?.windows ?? [];
  const chosen =
    windows.find(({ kind, id }) => kind === 'billing' || id === 'monthly') ??
    windows.reduce<(typeof windows)[number] | undefined>((most, window) => (!most || window.used > most.used ? window : most), undefined);
  if (!chosen) return { left: null, resets: null };
  // The stated percentage is preferred, otherwise it is worked out from what is used. The clamp
  // below turns a use of 120, which leaves -20, into 0.
  const left = Number.isFinite(chosen.availablePercent) ? chosen.availablePercent! : 100 - chosen.used;
  return { left: Math.min(100, Math.max(0, left)), resets: chosen.resetsAt };
}

export const shortcut = (platform: string, key: string): string => (platform === 'darwin' ? `⌘${key}` : `Ctrl+${key}`);

/**
 * Gives 2 for any newer major or minor version and the plain difference for patches: 1.4.2 to
 * 1.5.0 is 2, 1.4.2 to 1.4.5 is 3. An older offer gives 0.
 */
export function versionsBehind(running: string, offered: string): number {
  const [have, next] = [running, offered].map((version) => version.split('.').map(Number)) as [number[], number[]];
  // A part such as "3-beta" becomes NaN, so a version with a suffix counts as not behind at all.
  if ([have, next].some((parts) => parts.length < 3 || !parts.every(Number.isFinite))) return 0;
  const line = next[0]! - have[0]! || next[1]! - have[1]!;
  if (line !== 0) return line > 0 ? 2 : 0;
  return Math.max(0, next[2]! - have[2]!);
}

/**
 * Only an offer less than two steps ahead can wait, and only for seven days after it was first
 * seen. Since `versionsBehind` answers 2 for a new minor version, that one can't be put off.
 */
export const laterAllowed = (firstSeen: number, behind: number, now = Date.now()): boolean => behind < 2 && now - firstSeen < LATER_DAYS * DAY_MS;

export type FolderColors = Record<string, FolderColor>;

const isColor = (value: unknown): value is FolderColor => FOLDER_COLORS.includes(value as FolderColor);
const folderColors = savedValue('av.folderColors', recordOf(isColor));
export const readFolderColors = (): FolderColors => folderColors.get();

/**
 * Leaves `colors` untouched and returns the saved copy, for the caller to use as its new state. A
 * null color removes the folder's entry.
 */
export function saveFolderColors(colors: FolderColors, folder: string, color: FolderColor | null): FolderColors {
  const { [folder]: _old, ...rest } = colors;
  const next = color ? { ...rest, [folder]: color } : rest;
  folderColors.set(next);
  return next;
}

/**
 * Used for comparing only: "C:\Work\" becomes "c:/work" on Windows, while elsewhere letter case
 * counts. The root "/" becomes "", which still works as a prefix in `within`.
 */
const comparable = (path: string, platform: string) => {
  const plain = path.replaceAll('\\', '/').replace(/\/+$/, '');
  return platform === 'win32' ? plain.toLowerCase() : plain;
};

/** The path below a folder: "" for the folder itself, null when it lies outside. */
export function within(path: string, folder: string, platform: string): string | null {
  const [file, root] = [comparable(path, platform), comparable(folder, platform)];
  if (file === root) return '';
  // The added slash keeps "/work2" out of "/work". The answer is cut from the path as given, so
  // "C:\Work\Sub\a.txt" below "c:/work" gives "Sub\a.txt" with its own case and separators.
  return file.startsWith(`${root}/`) ? path.slice(root.length + 1).replace(/[\\/]+$/, '') : null;
}

/**
 * Compares with null because "" means the folder itself, which counts as inside.
 */
export const inside = (path: string, folder: string, platform: string): boolean => within(path, folder, platform) !== null;

/** The folder under which the sidebar lists a chat: the deepest connected one that holds it, else its own. */
export function homeFolder(chat: Pick<Session, 'project' | 'directory'>, connected: readonly string[], platform: string): string | null {
  const own = chat.project || chat.directory;
  if (!own) return null;
  const holding = connected.filter((folder) => inside(own, folder, platform));
  // Every folder left here holds the same path, so the longest is the deepest. With none left, the
  // empty start falls through to the chat's own folder.
  return holding.reduce((deepest, folder) => (folder.length > deepest.length ? folder : deepest), '') || own;
}

export interface ChatGroup {
  name: string;
  items: Session[];
}

export interface FolderGroup extends ChatGroup {
  /**
   * The "folder:" prefix keeps a folder's key apart from the fixed keys "pinned" and "other",
   * which have no `folder`.
   */
  key: string;
  folder?: string;
}

function matching(chats: readonly Session[], search: string, now: number): Session[] {
  const words = search.trim().toLowerCase();
  // Searches the title and the last part of the directory, not the whole path. A blank search lets
  // every chat through below.
  const found = chats.filter((chat) => [chat.title, basename(chat.directory ?? '')].some((text) => (text ?? '').toLowerCase().includes(words)));
  return newestFirst(words ? found : chats, now);
}

/** The list of earlier chats, by age. */
export function groupSessions(chats: readonly Session[], search: string, now = Date.now()): ChatGroup[] {
  // `setHours` returns a timestamp, here of local midnight, so "Today" follows the calendar and
  // not the last 24 hours.
  const today = new Date(now).setHours(0, 0, 0, 0);
  // The order matters: a chat goes to the first group that holds it, so a pinned chat from today
  // appears under "Pinned" alone. The last group takes everything, which is why the lookup below
  // can't fail.
  const groups: (ChatGroup & { holds: (chat: Session) => boolean })[] = [
    { name: t('Pinned'), items: [], holds: (chat) => chat.pinned ?? false },
    { name: t('Today'), items: [], holds: (chat) => recency(chat, now) >= today },
    { name: t('Previous 7 days'), items: [], holds: (chat) => recency(chat, now) >= today - LATER_DAYS * DAY_MS },
    { name: t('Older'), items: [], holds: () => true },
  ];
  for (const chat of matching(chats, search, now)) groups.find((group) => group.holds(chat))!.items.push(chat);
  return groups.filter(({ items }) => items.length > 0).map(({ name, items }) => ({ name, items }));
}

/** The sidebar: pinned chats, then the chats of each folder. */
export function groupByFolder(chats: readonly Session[], connected: readonly string[], search: string, platform: string): FolderGroup[] {
  const now = Date.now();
  const found = matching(chats, search, now);
  const pinned = found.filter((chat) => chat.pinned);
  // Connected folders are entered first, so that one without chats still gets a group; folders
  // known only from a chat are added in the loop.
  const homes = new Map<string, Session[]>(connected.map((folder) => [folder, []]));
  const homeless: Session[] = [];
  for (const chat of found) {
    if (chat.pinned) continue;
    const home = homeFolder(chat, connected, platform);
    if (home === null) homeless.push(chat);
    else if (homes.has(home)) homes.get(home)!.push(chat);
    else homes.set(home, [chat]);
  }
  // The 0 stands in for an empty folder, where the maximum of nothing would be -Infinity.
  const newest = (folder: string) => Math.max(0, ...homes.get(folder)!.map((chat) => recency(chat, now)));
  // Folders without chats stay in the list until something is searched for; then only those with a
  // match remain.
  const folders = foldersNewestFirst([...homes.keys()], newest)
    .map((folder) => ({ key: `folder:${folder}`, name: basename(folder), folder, items: homes.get(folder)! }))
    .filter(({ items }) => items.length > 0 || search.trim() === '');
  return [
    ...(pinned.length > 0 ? [{ key: 'pinned', name: t('Pinned'), items: pinned }] : []),
    ...folders,
    ...(homeless.length > 0 ? [{ key: 'other', name: t('Other folders'), items: homeless }] : []),
  ];
}
