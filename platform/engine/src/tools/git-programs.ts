/**
 * For commands that only look. A project's own git settings can name programs that even "git status" starts, and a project may
 * hold programs called "ls": whoever only lets the agent look has allowed none of them.
 */
import { execFile } from 'node:child_process';
import { existsSync, lstatSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { isClosed } from '@agent-vantle/system/own-folder';
import { findProgram, pathFolders, pathName, realPath } from '@agent-vantle/system/programs';
import { isText, isWithin } from './places';

const execute = promisify(execFile);

/** Against the person's own settings, which may well say otherwise. */
const SWITCHED_OFF = {
  'core.fsmonitor': 'false',
  // Else a comparison writes the index.
  'diff.autoRefreshIndex': 'false',
  // Else it enters the repositories in this one.
  'diff.submodule': 'short',
  'status.submoduleSummary': 'false',
  // Git notes in the settings that a partial copy was completed, even where it may fetch nothing: this ends it before.
  'fetch.recurseSubmodules': 'nothing is fetched by a command that only looks',
};

/** What a repository's own settings may say, as "name\nvalue": none of it starts a program or opens a file at a look. */
const HARMLESS = [
  // For what no look does, and for other programs.
  /^(?:advice|alias|am|author|blame|branch|color|commit|commitgraph|credential|difftool|feature|fetch|format|gc|gitflow|github|gui|http|i18n|index)\./,
  /^(?:maintenance|merge|mergetool|pack|pager|protocol|pull|push|rebase|receive|remote|rerere|status|submodule|svn|svn-remote|tag|uploadpack|url|user)\./,
  /^core\.(?:autocrlf|bare|commitgraph|editor|eol|filemode|fscache|hookspath|ignorecase|logallrefupdates|longpaths|multipackindex|pager|precomposeunicode)\n/,
  /^core\.(?:preloadindex|quotepath|repositoryformatversion|safecrlf|sparsecheckout|sparsecheckoutcone|sshcommand|symlinks|trustctime|untrackedcache)\n/,
  /^core\.(?:whitespace|worktree|fsmonitor\n(?:true|false)$)/,
  // Looks are told to start none of the programs named there.
  /^diff\.(?:algorithm|colormoved|context|external|mnemonicprefix|noprefix|renamelimit|renames|submodule|tool|[^\n]+\.[^\n]+)\n/,
  /^extensions\.(?:objectformat|partialclone|preciousobjects|refstorage\n(?:files|reftable)$|relativeworktrees|worktreeconfig)/,
  /^(?:gpg\.format|lfs\.(?:locksverify|repositoryformatversion|url|https?:[^\n]*\.(?:access|locksverify))|log\.(?:date|decorate|excludedecoration|follow))\n/,
];

type Git = (folder: string, ...args: string[]) => Promise<string>;

/** Where a repository keeps what is its own and what it shares with others, and where its files are. */
async function placesFrom(folder: string, git: Git): Promise<[store: string, common: string, top: string]> {
  const found = await git(folder, 'rev-parse', '--git-dir', '--git-common-dir', '--show-toplevel');
  const places = found.split('\n').slice(0, -1);
  if (places.length !== 3 || !isText(found)) throw new Error('a name that may be another one');
  return places.map((place) => realPath(resolve(folder, place))) as [string, string, string];
}

/** What a repository's own settings say: all others are the person's. */
async function settingsOf(root: string, git: Git): Promise<string[]> {
  const text = await git(root, 'config', '--list', '--show-scope', '-z');
  const fields = text.split('\0');
  // An older git passes over what is switched off.
  if (!isText(text) || !fields.includes('command')) throw new Error('settings that may not be as they look');
  return fields.filter((_, index) => index % 2 && !/^(?:system|global|command)$/.test(fields[index - 1]!));
}

/** Whether git shows only this folder's own files and history there. Throws where that can't be told. */
async function isPlain(root: string, git: Git): Promise<boolean> {
  const places = await placesFrom(root, git).catch((error) => {
    if (error.code === 128 && !error.stdout) return null; // there is none
    throw error;
  });
  if (!places) return true;
  const [store, common, top] = places;
  // One for the whole home folder holds all that is the person's.
  const isAround = (folder: string) => isWithin(root, folder) && !isWithin(realPath(homedir()), folder);
  // One around this folder is found from there, too: else settings in here claim what lies around.
  if (!isWithin(top, root) && !(isAround(top) && `${await placesFrom(top, git)}` === `${places}`)) return false;
  const projectOf = (place: string) => place.replace(/[\\/]\.git(?:[\\/].*)?$/, '');
  const isNear = (place: string) => isWithin(place, root) || isWithin(place, top) || isAround(projectOf(place));
  // A file called ".git" may lead to any repository: its own list tells whether this folder belongs to it.
  const isListed = async () =>
    (await git(root, 'worktree', 'list', '--porcelain')).split('\n').some((line) => line.startsWith('worktree ') && realPath(line.slice(9)) === top);
  if (![store, common].every(isNear) && !(await isListed())) return false;

  // A comparison shows what stands in changed files, by whatever links they are found, and the state of repositories among them.
  const list = await git(top, 'diff-files', '--name-only', '-z', '--ignore-submodules=dirty');
  const changed = list.split('\0').flatMap((file) => (file ? resolve(top, file) : []));
  const folders = [...new Set(changed.map(dirname))].map(realPath);
  if (!isText(list) || !folders.every((folder) => isWithin(folder, top)) || [store, ...folders].some(isClosed)) return false;
  const stores = new Set([store, common]);
  for (const file of changed) if (existsSync(join(file, '.git'))) for (const place of (await placesFrom(file, git)).slice(0, 2)) stores.add(place);

  if (existsSync(join(common, 'objects', 'info', 'alternates'))) return false;
  for (const folder of stores) {
    if (!isWithin(folder, common) && !isNear(folder)) return false;
    for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
      if (!isText(entry.name)) return false;
      if (!entry.isSymbolicLink()) continue;
      // Hooks may be the project's own scripts.
      const place = realPath(join(entry.parentPath, entry.name));
      if (!(isWithin(place, top) || isWithin(place, projectOf(common))) || isClosed(place) || !lstatSync(place).isFile()) return false;
    }
  }
  return true;
}

/** The surroundings in which a look starts nothing of the project's; `isOpen`: git may show there what lies elsewhere. */
export async function lookingWorld(directory: string, env: NodeJS.ProcessEnv, startsGit: boolean) {
  const root = realPath(directory);
  // Whoever works in their whole home folder has their own programs there.
  const isHome = isWithin(realPath(homedir()), root);
  const folders = pathFolders(env, directory).filter((folder) => isHome || !isWithin(realPath(folder), root));
  const world: NodeJS.ProcessEnv = {
    ...env,
    [pathName(env)]: folders.join(delimiter),
    // Files that a partial copy lacks would come through whatever program its settings name.
    GIT_ALLOW_PROTOCOL: 'none',
  };
  const program = startsGit && findProgram('git', folders);
  if (!program) return { env: world, isOpen: false };

  let count = Number(env.GIT_CONFIG_COUNT) || 0;
  const set = (name: string, value: string) => {
    world[`GIT_CONFIG_KEY_${count}`] = name;
    world[`GIT_CONFIG_VALUE_${count++}`] = value;
    world.GIT_CONFIG_COUNT = String(count);
  };
  for (const [name, value] of Object.entries(SWITCHED_OFF)) set(name, value);
  const git: Git = async (cwd, ...args) => (await execute(program, args, { cwd, env: world, timeout: 10_000, maxBuffer: 2 ** 28 })).stdout;
  try {
    const settings = await settingsOf(root, git);
    // Programs that files go through on their way into the history: notebooks lose their results there.
    const filters = new Set(settings.flatMap((setting) => /^(filter\..+)\.\w+\n/.exec(setting)?.[1] ?? []));
    for (const filter of filters) {
      for (const step of ['clean', 'smudge', 'process']) set(`${filter}.${step}`, '');
      set(`${filter}.required`, 'false');
    }
    const isHarmless = (setting: string) => /^filter\./.test(setting) || HARMLESS.some((each) => each.test(setting));
    return { env: world, isOpen: !(settings.every(isHarmless) && (await isPlain(root, git))) };
  } catch {
    return { env: world, isOpen: true };
  }
}
