/**
 * For commands that only look. A project's own git settings can name programs that even "git status" starts, and a project may
 * hold programs called "ls": whoever only lets the agent look has allowed none of them.
 */
import { execFile } from 'node:child_process';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, join, resolve } from 'node:path';
import { promisify } from 'node:util';
import { isClosed } from '@agent-vantle/system/own-folder';
import { findProgram, pathFolders, pathName, realPath } from '@agent-vantle/system/programs';
import { isText, isWithin } from './places';

const execute = promisify(execFile);

const SWITCHED_OFF: [name: string, value: string][] = [
  ['core.fsmonitor', 'false'],
  // Else a comparison writes the index.
  ['diff.autoRefreshIndex', 'false'],
  // Else it enters the repositories in this one, or merges anew.
  ['diff.submodule', 'short'],
  ['status.submoduleSummary', 'false'],
  ['log.diffMerges', 'separate'],
  ['log.showSignature', 'false'],
  // Git notes in the settings that a partial copy was completed, even where it may fetch nothing: this ends it before.
  ['fetch.recurseSubmodules', 'nothing is fetched by a command that only looks'],
  ...['gpg', 'gpg.x509', 'gpg.ssh'].map((name): [string, string] => [`${name}.program`, 'false']),
];

/** An index that was not made by git may list any file on the disk, and a comparison shows what stands in it. */
const LEADS_OUT = /(?:^|[\0/\\])\.\.(?:$|[\0/\\])|(?:^|\0)(?:[/\\]|[A-Za-z]:)/;

/**
 * The surroundings in which git starts none of them, and where the repository lies, or keeps parts of itself, that is not this
 * folder's own. Throws where the settings can't be read.
 */
export async function lookingWorld(directory: string, env: NodeJS.ProcessEnv, startsGit: boolean) {
  const root = realPath(directory);
  const home = realPath(homedir());
  // Whoever works in their whole home folder has their own programs there.
  const isHome = isWithin(home, root);
  const folders = pathFolders(env, directory).filter((folder) => isHome || !isWithin(realPath(folder), root));
  const base: NodeJS.ProcessEnv = {
    ...env,
    [pathName(env)]: folders.join(delimiter),
    // Files that a partial copy lacks would come through whatever program its settings name.
    GIT_ALLOW_PROTOCOL: 'none',
  };
  const program = startsGit && findProgram('git', folders);
  if (!program) return { env: base, outside: [] };

  const legible = (text: string) => {
    if (!isText(text)) throw new Error('a name that is no text');
    return text;
  };
  const read = async (...args: string[]) => (await execute(program, args, { cwd: directory, env: base, timeout: 10_000, maxBuffer: 2 ** 28 })).stdout;
  const git = async (...args: string[]) => legible(await read(...args));
  const fields = (await git('config', '--list', '--show-scope', '--includes', '-z', '--name-only')).split('\0');
  // What stands in the person's own settings is theirs.
  const local = fields.filter((_, index) => /^(?:local|worktree)$/.test(fields[index - 1] ?? ''));
  const own = local.filter((name) => /^(?:filter\..*\.(?:clean|smudge|process)|lfs\.extension\..*|core\.worktree)$/s.test(name));
  // "core.attributesFile", "mailmap.file": git shows what stands in them, and they may be anybody's.
  const files = local.filter((name) => name.endsWith('file')).map((name): [string, string] => [name, '/dev/null']);
  const filters = new Set(
    own.filter((name) => name !== 'core.worktree').map((name) => (name.startsWith('lfs.') ? 'filter.lfs' : name.slice(0, name.lastIndexOf('.')))),
  );
  const off = [...filters].flatMap((name): [string, string][] => [
    [`${name}.clean`, ''],
    [`${name}.process`, ''],
    [`${name}.required`, 'false'],
  ]);
  const first = Number(env.GIT_CONFIG_COUNT) || 0;
  const all = [...SWITCHED_OFF, ...off, ...files];
  for (const [index, [name, value]] of all.entries()) {
    base[`GIT_CONFIG_KEY_${first + index}`] = name;
    base[`GIT_CONFIG_VALUE_${first + index}`] = value;
  }
  base.GIT_CONFIG_COUNT = String(first + all.length);
  const isMoved = own.includes('core.worktree');
  const placesIn = (text: string, pattern = /^.+/gm) => (text.match(pattern) ?? []).map((place) => realPath(resolve(directory, place)));
  const found = await git('rev-parse', '--git-dir', '--git-common-dir').catch((error) => {
    if (error.code === 128) return ''; // there is none
    throw error;
  });
  const stores = placesIn(found);
  if (!stores.length) return { env: base, outside: [] };
  if (LEADS_OUT.test(await read('ls-files', '-z', '--full-name', ':/'))) throw new Error('an index with files from elsewhere');
  // A file called ".git" may lead to any repository: its own list tells whether this folder belongs to it.
  const claims = isMoved ? [placesIn(await git('rev-parse', '--show-toplevel'))] : [];
  // Settings that move the files lie in a store of their own, which may take all else from another one.
  if (!isMoved || new Set(stores).size > 1) claims.push(placesIn(await git('worktree', 'list', '--porcelain'), /(?<=^worktree ).+/gm));
  // One around it may hold this folder's project. One for the whole home folder holds all that is the person's.
  const isOwn = (place: string) => isWithin(place, root) || (!isMoved && isWithin(root, place) && !isWithin(home, place));
  // It may take files from other stores, too, by its settings or by links.
  const kept = await git('-c', 'core.quotePath=false', 'count-objects', '-v');
  if (kept.includes('"')) throw new Error('a name that git writes in signs of its own');
  const others = placesIn(kept, /(?<=^alternate: ).+/gm);
  const parts = new Set([...stores, ...others]);
  // A repository around this folder may come from strangers as well.
  const near = [root, ...stores.map((store) => (basename(store) === '.git' ? dirname(store) : store))];
  const isNear = (place: string) => near.some((folder) => isWithin(place, folder));
  for (const part of parts) {
    // Where any folder in it can't be read, nobody knows of the links there.
    const isFolder = isNear(part) && (await stat(part).catch(() => null))?.isDirectory();
    const entries = isFolder ? await readdir(part, { recursive: true, withFileTypes: true }) : [];
    for (const entry of entries) {
      legible(entry.name);
      if (entry.isSymbolicLink()) parts.add(realPath(join(entry.parentPath, entry.name)));
    }
  }
  return {
    env: base,
    outside: [
      ...claims.flatMap((places) => (places.some(isOwn) ? [] : places.slice(0, 1))),
      ...[...parts].filter((part) => !stores.includes(part) && (!isNear(part) || isClosed(part))),
    ],
  };
}
