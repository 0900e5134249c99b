import { homedir } from 'node:os';
import { isAbsolute, join, relative } from 'node:path';
import { realPath } from './programs.mjs';

/**
 * The application's own folder, which lies in a chat's when somebody opens their whole home folder. What it keeps there, such
 * as keys and what the person allowed, is closed to the agent; the rest is made for chats.
 */
export const OWN_FOLDER = '.agent-vantle';
const CLOSED = /[\\/]\.agent-vantle(?:$|[\\/](?!(?:attachments|tools|models|agents-home|logs)(?:$|[\\/])))/i;

/** For real paths: links followed. */
export const isClosed = (path: string): boolean => CLOSED.test(path);

/** Programs and models of every chat. */
const SHARED = /[\\/]\.agent-vantle[\\/](?:tools|models|agents-home)(?:$|[\\/])/i;

/** Where the person's skills live, shared with other agents on this computer. */
export const skillsFolder = (): string => process.env.AV_SKILLS_HOME || join(homedir(), '.agents', 'skills');

const isBelow = (path: string, folder: string) => {
  const way = relative(folder, path);
  return !/^\.\.(?:$|[\\/])/.test(way) && !isAbsolute(way);
};

/**
 * What later chats obey or run: skills, programs, models. The agent may use them, and asks before it changes any, also where
 * somebody opened their whole home folder. Whoever opened a folder among them works on just that. For real paths.
 */
export function isShared(path: string, opened: string, skills: readonly string[] = [skillsFolder()]): boolean {
  const folders = skills.map(realPath);
  const isPart = (place: string) => SHARED.test(place) || folders.some((folder) => isBelow(place, folder));
  // What holds them within the opened folder can be moved or filled with all in it.
  const isHolder = path !== opened && isBelow(path, opened) && folders.some((folder) => isBelow(folder, path));
  return (isPart(path) || isHolder) && !isPart(opened);
}
