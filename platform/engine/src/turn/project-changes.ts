/**
 * Changes that a chat in a folder of its own makes in the project around it. Other chats work there at the same time, so only
 * what the step's calls name counts as theirs, and nothing else is recorded: the folder may hold all that the person has.
 */
import { realpathSync, statSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { FOLDER_ENTRY, walk } from '../snapshots/walk';
import type { ProjectStates } from '../store/records';
import type { Snapshots } from '../tool';
import { isWithin, slashes } from '../tools/places';
import { filesIn, touchedBy } from './touched';

/** In a larger project it would hold up every command. */
const MOST_LOOKED_AT = 20_000;

const entryOf = (folder: string) => `${folder}/${FOLDER_ENTRY}`;

/** The project's state before a step; null when its calls name nothing there. */
export async function beforeInProject(snapshots: Snapshots, project: string, directory: string, inputs: readonly unknown[]): Promise<ProjectStates | null> {
  const own = slashes(relative(realpathSync(project), realpathSync(directory)));
  // Twice, as "mv a ..": what comes before a folder may go there.
  const touched = touchedBy(project, [...inputs, ...inputs], true, directory);
  const elsewhere = (file: string) => file !== own && !file.startsWith(`${own}/`);
  const files = touched.files.filter(elsewhere);
  const folders = touched.folders.filter(elsewhere);
  const named = [...files, ...folders, ...touched.free.filter(elsewhere)];
  if (!named.length) return null;
  const start = await snapshots.take(project, true);
  const from = start && ((await snapshots.cover(project, [...files, ...folders.map(entryOf)], touchedBy(project, inputs, false, directory).files)) ?? start);
  return from ? { directory: project, from, files: named, named: true } : null;
}

/** The same with the state after the step and the files that it changed; null when there are none. */
export async function afterInProject(snapshots: Snapshots, begun: ProjectStates, sessionID: string): Promise<ProjectStates | null> {
  const { directory, from } = begun;
  const root = realpathSync(directory);
  const there = begun.files.flatMap((name) => {
    const isFolder = statSync(join(root, name), { throwIfNoEntry: false })?.isDirectory();
    return isFolder ? [entryOf(name), ...filesIn(join(root, name)).map((file) => slashes(relative(root, file)))] : name;
  });
  await snapshots.cover(directory, there, []).catch(() => null); // the others still count
  const to = await snapshots.take(directory, true);
  if (!to || to === from) return null;
  const named = new Set(begun.files);
  const isNamed = (file: string): boolean => named.has(file) || (file.includes('/') && isNamed(dirname(file)));
  const files = (await snapshots.changed(directory, from, to, there)).filter(isNamed);
  if (!files.length) return null;
  for (const state of [from, to]) await snapshots.keep(directory, state, sessionID);
  return { ...begun, to, files };
}

/** How the project's files look, without those of the chat's own folder; null when there are too many. */
export async function lookAround(project: string, directory: string): Promise<Map<string, string> | null> {
  const marks = await walk(project, { own: directory, most: MOST_LOOKED_AT, known: new Map() });
  return marks && new Map([...marks].filter(([path]) => !path.endsWith(`/${FOLDER_ENTRY}`)));
}

/** How the chat's folder names a file of the project around it. */
export function seenFrom(chat: string, directory: string): (file: string) => string {
  const way = directory !== chat && isWithin(chat, directory) ? `${slashes(relative(chat, directory))}/` : '';
  return (file) => way + file;
}
