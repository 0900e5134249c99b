/** Names of files as the agent gives them, seen from the chat's folder. */
import type { UiFile } from '@agent-vantle/ui/rows';

const withoutEnd = (folder: string) => folder.replace(/[\\/]+$/, '');

export const isAbsolute = (path: string) => /^(?:[a-z]:[\\/]|\/)/i.test(path);

export const isWebAddress = (address: string) => /^https:\/\//i.test(address);

export function relativePath(folder: string, name: string): string {
  const base = withoutEnd(folder);
  const inside = name.length > base.length + 1 && /[\\/]/.test(name[base.length]!) && name.slice(0, base.length).toLowerCase() === base.toLowerCase();
  return inside ? name.slice(base.length + 1) : name;
}

export function fullPath(folder: string, path: string): string {
  if (isAbsolute(path)) return path;
  return withoutEnd(folder) + (folder.includes('\\') ? '\\' : '/') + path.replace(/^(?:\.?[\\/])/, '');
}

export const isInProject = (folder: string, { url, name }: Pick<UiFile, 'url' | 'name'>) => !url && !isAbsolute(relativePath(folder, name));
