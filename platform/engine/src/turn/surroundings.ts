import { platform } from 'node:os';

const SYSTEMS: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

/** What the agent must know about where it works. The date has no time: a changing text would void the model's cache. */
export function environmentNote(directory: string, now = new Date()): string {
  const day = now.toLocaleDateString('en-GB', { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' });
  return `<environment>\nWorking folder: ${directory}\nSystem: ${SYSTEMS[platform()] ?? platform()}\nToday: ${day}\n</environment>`;
}
