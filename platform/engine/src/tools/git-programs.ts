/**
 * A project's own git settings can name programs that even "git status" starts. A repository that came from elsewhere
 * must not run them under a rule that only lets the agent look.
 */
import { execFile } from 'node:child_process';
import { readdir, realpath, stat } from 'node:fs/promises';
import { join, parse, resolve, sep } from 'node:path';
import { promisify } from 'node:util';
import { isLook, programName, readCommand, type Step, UNKNOWN } from '@agent-vantle/shell-words';
import { needProgram, pathFolders } from '@agent-vantle/system/programs';
import picomatch from 'picomatch';
import { isWithin, real } from './places';

const execute = promisify(execFile);

const ALWAYS_STARTED = 'core\\.fsmonitor';
const STARTED_FOR_FILES = [
  'diff\\.external|diff\\..*\\.(command|textconv)|filter\\..*\\.(clean|smudge|process)|gpg\\.(.*\\.)?program',
  // The large file storage starts programs of its own.
  'lfs\\.extension\\..*\\.(clean|smudge)|lfs\\.customtransfer\\..*\\.path',
].join('|');
/** Switches, and the large file storage that many repositories are set up with. */
const HARMLESS = /^(?:|true|false|yes|no|on|off|\d+|git-lfs (?:clean|smudge|filter-process)(?: --skip)?(?: -- %f)?)$/i;

const SWITCHED_OFF = {
  'core.fsmonitor': 'false',
  'core.hooksPath': process.platform === 'win32' ? 'NUL' : '/dev/null',
  'core.sshCommand': 'false',
  'credential.helper': '',
  // Else a comparison enters repositories that no list names.
  'diff.submodule': 'short',
  'log.showSignature': 'false',
  'status.submoduleSummary': 'false',
};

/** For commands that only look: git and what it starts in nested repositories then run no program of the repository's choice, and fetch nothing. */
export function lookingOnly(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const first = Number(env.GIT_CONFIG_COUNT) || 0;
  const settings = Object.entries(SWITCHED_OFF).flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${first + index}`, key],
    [`GIT_CONFIG_VALUE_${first + index}`, value],
  ]);
  return {
    ...env,
    ...Object.fromEntries(settings),
    GIT_CONFIG_COUNT: String(first + settings.length / 2),
    // Files that a partial copy lacks would come through whatever transport its settings name.
    GIT_ALLOW_PROTOCOL: 'none',
    GIT_NO_LAZY_FETCH: '1',
    GIT_OPTIONAL_LOCKS: '0',
  };
}

/** Whether nothing in a text needs the network or the settings. What it prints may go to a file. */
export function isLookingOnly(command: string): boolean {
  const reading = readCommand(command);
  return reading.ok && reading.commands.every((each) => isLook({ ...each, redirects: [] }));
}

const MOST_REPOSITORIES = 200;
const MOST_ENTRIES = 5000;
const MOST_FOLDERS = 50_000;
const LIMITS = { timeout: 10_000, maxBuffer: 2 ** 28 };

interface Repository {
  /** Programs that its settings name. */
  programs: string[];
  /** Repositories that git enters from this one. */
  inner: string[];
  /** Links among its files. */
  links: string[];
  /** Where its files lie when its settings say so. */
  moved: string | null;
}

/** Throws where something about it can't be found out. */
async function inspect(directory: string, env: NodeJS.ProcessEnv, pattern: string): Promise<Repository> {
  const git = async (...args: string[]) => (await execute(needProgram('git', pathFolders(env)), args, { cwd: directory, env, ...LIMITS })).stdout;
  const settings = await git('config', '--show-scope', '--includes', '-z', '--get-regexp', `^(${pattern}|core\\.worktree)$`).catch((error) => {
    if (error.code === 1) return ''; // nothing is set
    throw error;
  });
  let isMoved = false;
  const fields = settings.split('\0');
  const programs = fields.flatMap((setting, index) => {
    const [name] = setting.split('\n', 1);
    const program = setting.slice(name!.length + 1);
    // What stands in the person's own settings is theirs.
    if (index % 2 === 0 || !/^(?:local|worktree)$/.test(fields[index - 1]!)) return [];
    if (name === 'core.worktree') isMoved = true;
    return name === 'core.worktree' || HARMLESS.test(program) ? [] : program;
  });
  // Exits with 128 outside of a repository, and for one that git refuses to read.
  const printed = await git('rev-parse', '--show-toplevel').catch((error) => {
    if (error.code === 128) return null;
    throw error;
  });
  if (printed === null) return { programs, inner: [], links: [], moved: null };
  const top = resolve(printed.replace(/\r?\n$/, ''));
  const entries = (await git('ls-files', '-s', '-z', '--full-name', ':/')).split('\0');
  const named = (mode: string) => entries.filter((entry) => entry.startsWith(mode)).map((entry) => resolve(top, entry.slice(entry.indexOf('\t') + 1)));
  return { programs, inner: named('160000 '), links: named('120000 '), moved: isMoved ? top : null };
}

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

/** Every folder that the command may stand in, whichever of its "cd" work. */
async function foldersOf(steps: readonly Step[], directory: string): Promise<string[]> {
  const folders = new Set([directory]);
  for (const { words, folders: known, files } of steps) {
    for (const folder of known) {
      folders.add(folder);
      // Git is sent elsewhere by options, and by variables such as GIT_DIR.
      const named = words.flatMap((word, index) =>
        /^(?:-C|--git-dir|--work-tree)$/.test(words[index - 1] ?? '')
          ? word
          : (/^(?:--git-dir|--work-tree|GIT_DIR|GIT_WORK_TREE)=(.*)$/s.exec(word)?.[1] ?? []),
      );
      // "{}" is each of the names that are passed on.
      const passed = named.some((place) => place.includes('{}')) ? words.filter((word) => word.includes('*')) : [];
      for (const place of [...named, ...passed, ...files]) folders.add(resolve(folder, place));
    }
    if (!/^(?:cd|pushd|chdir)$/.test(programName(words[0] ?? ''))) continue;
    for (const folder of [...folders]) for (const word of words.slice(1)) folders.add(resolve(folder, word));
    if (folders.size > MOST_REPOSITORIES) break;
  }
  return (await Promise.all([...folders].map(matching))).flat();
}

/** All folders below that git would take for a repository. */
async function repositoriesBelow(top: string): Promise<string[]> {
  const folders = [top];
  const found: string[] = [];
  for (const folder of folders) {
    if (folders.length > MOST_FOLDERS) return [UNKNOWN];
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []); // closed to git as well
    if (entries.some(({ name }) => name === '.git' || name === 'HEAD')) found.push(folder);
    for (const entry of entries) if (entry.isDirectory() && entry.name !== '.git') folders.push(join(folder, entry.name));
  }
  return found;
}

/** The folders that a pattern such as "*\/" stands for. */
async function matching(pattern: string): Promise<string[]> {
  if (!/[*?[]/.test(pattern) || pattern.includes(UNKNOWN)) return [pattern];
  const { root } = parse(pattern);
  let found = [root];
  for (const segment of pattern.slice(root.length).split(sep)) {
    if (segment === '**') return (await Promise.all(found.map(repositoriesBelow))).flat();
    const fits = /[*?[]/.test(segment) && picomatch(segment);
    const next = found.map(async (folder) =>
      (fits ? (await readdir(folder).catch(() => [])).filter((name) => fits(name)) : [segment]).map((name) => join(folder, name)),
    );
    found = (await Promise.all(next)).flat();
    if (found.length > MOST_ENTRIES) return [UNKNOWN];
  }
  return found;
}

export interface GitSurprises {
  /** Programs that the repositories make git start. Where that can't be found out, it says so in their place. */
  programs: string[];
  /** Places outside the chat's folder that a repository takes for its files, or has links to that the command may follow. */
  places: string[];
}

/** What the settings of the repositories that a command works in add to it. */
export async function gitSurprises(command: string, steps: readonly Step[], directory: string, env: NodeJS.ProcessEnv): Promise<GitSurprises> {
  const programs = new Set<string>();
  const places = new Set<string>();
  const answer = () => ({ programs: [...programs], places: [...places] });
  const startsGit = steps.some(({ words, programs: count }) => words.slice(0, count).some((word) => /(?:^|[\\/])git(?:\.exe)?$/i.test(word)));
  if (!startsGit) return answer();
  const passesNames =
    steps.length > 1 && steps.some(({ words }) => words.some((word) => /^(?:ls-files|ls-tree|--name-only|-l|--files-with-matches)$/.test(word)));
  const root = await realpath(directory);
  const pattern = isLookingOnly(command) ? STARTED_FOR_FILES : `${ALWAYS_STARTED}|${STARTED_FOR_FILES}`;
  const seen = new Set<string>();
  const left = await foldersOf(steps, directory);
  for (const folder of left) {
    if (folder.includes(UNKNOWN) || seen.size >= MOST_REPOSITORIES) {
      programs.add('(not all repositories could be looked at)');
      return answer();
    }
    if (!(await isFolder(folder))) continue;
    const place = await realpath(folder);
    if (seen.has(place)) continue;
    seen.add(place);
    try {
      const found = await inspect(place, lookingOnly(env), pattern);
      for (const program of found.programs) programs.add(program);
      if (found.moved && !isWithin(found.moved, root)) places.add(found.moved);
      if (passesNames) for (const link of await Promise.all(found.links.map((each) => real(each)))) if (!isWithin(link, root)) places.add(link);
      left.push(...found.inner);
    } catch {
      programs.add(`(unreadable: ${place})`);
    }
  }
  return answer();
}
