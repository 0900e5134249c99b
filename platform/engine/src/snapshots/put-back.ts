/** Carries out the way back so that a full disk or a kill at any moment leaves whole files, and another try finishes it. */
import { chmod, copyFile, lstat, mkdir, readFile, rename, rm, rmdir, stat, utimes, writeFile } from 'node:fs/promises';
import { dirname, join, parse, relative } from 'node:path';
import { slashes } from '../tools/places';
import { type Git, isDiskFull } from './git';
import { isLink, markOf, readMark, rights, timeOf } from './marks';
import type { Entry, Trees } from './trees';
import type { Plan } from './undo-plan';
import { look, STAGING } from './walk';

/** A newer version of somebody else, and the name it has now. */
export interface Aside {
  file: string;
  name: string;
}

interface Folder {
  git: Git;
  gitDir: string;
  workTree: string;
  trees: Trees;
}

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code ?? '';

/** "report.md" makes room as "report (before undo).md". */
export function freeName(path: string): string {
  const { dir, name, ext } = parse(path);
  const named = (number: number) => join(dir, `${name} (before undo${number > 1 ? ` ${number}` : ''})${ext}`);
  let number = 1;
  while (look(named(number))) number++;
  return named(number);
}

/** Also where a part of the folder lies on another disk, or may not get new files. */
async function put(from: string, to: string): Promise<void> {
  try {
    await rename(from, to);
  } catch (error) {
    if (codeOf(error) === 'EXDEV') {
      const beside = join(dirname(to), `.${parse(from).base}.tmp`);
      try {
        await copyFile(from, beside);
        const { mode, atime, mtime } = await stat(from);
        await chmod(beside, mode & 0o7777);
        await utimes(beside, atime, mtime);
        await rename(beside, to);
      } catch (failure) {
        await rm(beside, { force: true });
        throw failure;
      }
    } else if (['EACCES', 'EPERM', 'EBUSY'].includes(codeOf(error)) && look(to)?.isFile()) await copyFile(from, to);
    else throw error;
    await rm(from, { force: true });
  }
}

export async function putBack(plan: Plan, { git, gitDir, workTree, trees }: Folder): Promise<Pick<Plan, 'lost' | 'stayed'> & { asides: Aside[] }> {
  const at = (file: string) => join(workTree, file);
  const lost = [...plan.lost];
  const stayed = [...plan.stayed];
  const asides = new Map<string, string>();
  const notes = join(gitDir, 'asides.json');
  // Set aside by a try that was cut off: the person hasn't been told yet.
  for (const { file, name } of await readFile(notes, 'utf8').then(JSON.parse, () => [] as Aside[])) if (look(at(name))) asides.set(name, file);

  /** Whether nobody has touched it since the plan was made. */
  const isAsPlanned = (file: string, now: Entry | null) => {
    const found = look(at(file));
    return now?.mark ? found !== null && markOf(found) === now.mark : !now === !found;
  };

  async function setAside(file: string): Promise<void> {
    const name = freeName(at(file));
    asides.set(slashes(relative(workTree, name)), file);
    await writeFile(notes, JSON.stringify([...asides].map(([name, file]) => ({ file, name }))));
    await rename(at(file), name);
  }

  /** Never through a link: what lies behind it is none of this folder's. */
  async function makeWay(file: string): Promise<boolean> {
    const folder = dirname(file);
    if (folder === '.') return true;
    if (!(await makeWay(folder))) return false;
    const found = look(at(folder));
    if (!found) await mkdir(at(folder));
    return found?.isDirectory() ?? true;
  }

  let staging = join(workTree, STAGING);
  const staged = (index: number) => join(staging, String(index));
  async function stage(): Promise<void> {
    await rm(staging, { recursive: true, force: true });
    try {
      await mkdir(staging, { mode: 0o700 });
    } catch (error) {
      if (!['EACCES', 'EPERM', 'EROFS'].includes(codeOf(error))) throw error;
      staging = join(gitDir, 'staging');
      await rm(staging, { recursive: true, force: true });
      await mkdir(staging, { mode: 0o700 });
    }
    await trees.withIndex(async (index) => {
      const input = trees.indexInfo(plan.writes.map(({ entry }, number) => [String(number), entry] as const));
      await git.run(['update-index', '-z', '--index-info'], { input, index });
      await git.run(['checkout-index', '--all', '--force', `--prefix=${staging}/`], { index });
    });
    for (const [number, { entry, isNewer }] of plan.writes.entries()) {
      const mark = entry.mark ? readMark(entry.mark) : null;
      if (!mark || isLink(mark) || entry.mode === '120000') continue;
      if (!isNewer && (await lstat(staged(number))).size !== mark.size) throw Object.assign(new Error('cut off'), { code: 'ENOSPC' });
      await chmod(staged(number), rights(mark));
      if (!isNewer) await utimes(staged(number), timeOf(mark), timeOf(mark));
    }
  }

  async function remove(): Promise<void> {
    for (const { file, now } of plan.removals.splice(0)) {
      if (!look(at(file))) continue;
      if (!isAsPlanned(file, now)) stayed.push(file);
      else await rm(at(file), { force: true });
    }
  }

  try {
    if (plan.writes.length) {
      await stage().catch(async (error) => {
        if (!isDiskFull(error) || !plan.removals.length) throw error;
        // What the agent made goes in any case, and may have filled the disk.
        await rm(staging, { recursive: true, force: true });
        await remove();
        await stage();
      });
    }
    await remove();

    // Where a place is still taken, by another moved file or the folder it was moved into, the file waits beside it.
    const waiting: [from: string, to: string][] = [];
    for (const { from, to, now } of plan.moves) {
      if (!isAsPlanned(from, now)) lost.push(to);
      else if (!look(at(to)) && (await makeWay(to))) await rename(at(from), at(to));
      else {
        const [top] = to.split('/');
        const beside = freeName(at(top!));
        await rename(at(from), beside);
        waiting.push([beside, to]);
      }
    }
    const folders = [...new Set(plan.madeFolders)].sort((a, b) => b.length - a.length);
    // Somebody else's files keep theirs.
    for (const folder of folders) if (look(at(folder))?.isDirectory()) await rmdir(at(folder)).catch(() => undefined);
    for (const { folder } of plan.goneFolders) if (await makeWay(`${folder}/.`)) await mkdir(at(folder), { recursive: true });
    for (const [beside, to] of waiting) {
      if (look(at(to))) await setAside(to);
      if (await makeWay(to)) await rename(beside, at(to));
    }

    const moved = new Set(plan.moves.map(({ from }) => from));
    for (const [number, { file, now }] of plan.writes.entries()) {
      if (!(await makeWay(file))) {
        lost.push(file);
        continue;
      }
      const isFree = moved.has(file) ? !look(at(file)) : isAsPlanned(file, now);
      if (plan.asides.includes(file) || !isFree) if (look(at(file))) await setAside(file);
      await put(staged(number), at(file));
    }
    for (const { folder, mode } of plan.goneFolders.toReversed()) await chmod(at(folder), mode).catch(() => undefined); // something else has its place
    for (const { file, mode } of plan.rights) if (look(at(file)) && !look(at(file))!.isSymbolicLink()) await chmod(at(file), mode);
    await rm(notes, { force: true });
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
  return { lost, stayed, asides: [...asides].map(([name, file]) => ({ file, name })) };
}
